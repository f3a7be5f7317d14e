// Documents for tests, opened through the slots as callers do.
#pragma once

#include <memory>
#include <string>

#include "engine/api/brio_support.h"
#include "engine/api/qor.h"
#include "engine/api/raruziv.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

// An open document, closed at the end.
struct TestDocument {
  explicit TestDocument(std::string const& bytes);
  explicit TestDocument(CoreDoc opened) : doc(opened) {}
  ~TestDocument();
  TestDocument(TestDocument const&) = delete;
  TestDocument& operator=(TestDocument const&) = delete;

  operator CoreDoc() const { return doc; }
  QorObj Object(int32_t number) const { return Qor::FindByNumber(RARuziv::GetObjectStore(doc), number); }

  struct Closer {
    void operator()(CoreFile file) const { BrioSupport::CloseFile(file); }
  };
  std::unique_ptr<std::remove_pointer_t<CoreFile>, Closer> file;  // that it reads, in memory
  CoreDoc doc;
};

CoreDoc OpenOnDisk(std::string const& path, char const* password = nullptr);

// Of the page with that number, in one line.
std::string ContentOf(CoreDoc doc, int32_t page);

Atom Name(char const* name);
