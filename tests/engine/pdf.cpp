#include "tests/engine/pdf.h"

#include <cstdio>

#include "engine/objects/store_body.h"
#include "engine/writing/spelling.h"

std::string MakePdf(std::vector<std::string> const& objects, std::string const& trailer) {
  std::string text = "%PDF-1.7\n";
  std::string table = "0000000000 65535 f \n";
  for (size_t i = 0; i < objects.size(); i++) {
    char line[32];
    std::snprintf(line, sizeof line, "%010zu 00000 %c \n", objects[i].empty() ? 0 : text.size(),
                  objects[i].empty() ? 'f' : 'n');
    table += line;
    if (!objects[i].empty()) text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
  }
  std::string const size = std::to_string(objects.size() + 1), start = std::to_string(text.size());
  return text + "xref\n0 " + size + "\n" + table + "trailer\n<</Size " + size + trailer + ">>\nstartxref\n" + start +
         "\n%%EOF\n";
}

std::unique_ptr<File> FileOf(std::string const& bytes) {
  auto file = std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create);
  file->Write(0, bytes.data(), bytes.size());
  return file;
}

std::unique_ptr<ObjectStore> OpenPdf(std::string const& bytes, Damage damage) {
  return ObjectStore::Open(FileOf(bytes), damage);
}

std::string TextOf(QorObj object) {
  struct Rules : SpellingRules {
    StoreBody* body;
    void SpellReference(EntryId entry, std::string& text) const override {
      text +=
          std::to_string(body->entries[entry].number) + " " + std::to_string(body->entries[entry].generation) + " R";
    }
  } rules;
  objects::Found const found = objects::Resolve(object);
  rules.body = found.body;
  std::string text;
  Spell(found.value, rules, text);
  return text;
}
