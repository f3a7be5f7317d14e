// What the tests of saving share.
#pragma once

#include <set>
#include <string>

#include "engine/api/raruziv_documents.h"
#include "tests/engine/document_support.h"

// A folder of its own for each test.
struct Folder {
  Folder();
  ~Folder();
  std::string operator/(char const* name) const { return path + "/" + name; }
  std::set<std::string> Names() const;

  std::string path;
};

std::string ReadFile(std::string const& path);
void WriteFile(std::string const& path, std::string const& bytes);

// Some pages, an information dictionary with the title "Old", an XMP packet, and something that takes a while to write.
std::string SomePdf(size_t padding = 1000);

struct Target {
  CoreSaveRecord record;
  Target(SaveFlags flags) { record.SetFlags(flags); }
  Target(SaveFlags flags, std::string const& path);
  ~Target();
};
void Save(CoreDoc doc, Target const& target);

void SetTitle(CoreDoc doc, char const* title);
std::string Title(CoreDoc doc);
std::string TitleOf(std::string const& path);
bool NeedsSave(CoreDoc doc);
