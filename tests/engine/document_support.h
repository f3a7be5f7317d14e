// Small documents for tests, written as text and opened from memory through the slots, as callers do.
#pragma once

#include <string>
#include <vector>

#include "engine/api/qor.h"
#include "engine/api/raruziv.h"
#include "tests/engine/support.h"

// A PDF file of these objects, numbered from 1; the first is the catalog.
std::string MakePdf(std::vector<std::string> const& objects);

// An open document, closed at the end.
struct TestDocument {
  explicit TestDocument(std::string const& bytes);
  explicit TestDocument(CoreDoc opened) : doc(opened) {}
  ~TestDocument();
  TestDocument(TestDocument const&) = delete;
  TestDocument& operator=(TestDocument const&) = delete;

  operator CoreDoc() const { return doc; }
  QorObj Object(int32_t number) const { return Qor::FindByNumber(RARuziv::GetObjectStore(doc), number); }

  CoreFile file = nullptr;
  CoreDoc doc;
};

CoreDoc OpenOnDisk(std::string const& path, char const* password = nullptr);

// An object as PDF text, such as "<</A 1/B[true(x)]>>". References stand as "N 0 R", so that nothing is followed.
std::string Text(QorObj object);

Atom Name(char const* name);
