/*
 * Builds small PDF files from the texts of their objects, opens them in memory, and turns objects
 * back into text that tests can compare. The offsets in the cross-reference table are taken while
 * the file grows, so the table always fits the bytes. On the way back, references are spelled by
 * rules: with the numbers of the store for a single object, or in the order of discovery for a
 * whole document. Documents that differ in numbering alone therefore give the same text.
 */
#include "tests/engine/pdf.h"

#include <cstdio>
#include <map>

#include "engine/base/atom.h"
#include "engine/objects/handle.h"
#include "engine/objects/whole_objects.h"
#include "engine/writing/spelling.h"

std::string Stream(std::string const& content, std::string const& entries) {
  return "<<" + entries + "/Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream";
}

std::string MakePdf(std::vector<std::string> const& objects, std::string const& trailer) {
  std::string text = "%PDF-1.7\n";
  std::string table = "0000000000 65535 f \n";
  for (size_t i = 0; i < objects.size(); i++) {
    // An entry takes 20 bytes: ten digits, five digits, the letter, a blank and a line break. The
    // offset is the length of the text before the object is added, so the entry must be made
    // first.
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

std::string BytesOf(File const& file) {
  std::string bytes(file.Size(), '\0');
  file.Read(0, bytes.data(), bytes.size());
  return bytes;
}

std::unique_ptr<ObjectStore> OpenPdf(std::string const& bytes, Damage damage) {
  return ObjectStore::Open(FileOf(bytes), damage);
}

std::string TextOf(QorObj object) {
  struct Rules : SpellingRules {
    QorObj object;
    void SpellReference(EntryId entry, std::string& text) const override {
      ObjectStore const& store = *ObjectStore::Find(GetStore(object));
      text += std::to_string(store.NumberOf(entry)) + " " + std::to_string(store.GenerationOf(entry)) + " R";
    }
  } rules;
  rules.object = object;
  std::string text;
  Spell(objects::ValueOf(object), rules, text);
  return text;
}

std::string GraphOf(ObjectStore& store) {
  struct Rules : SpellingRules {
    std::map<EntryId, size_t> mutable numbers;
    std::vector<EntryId> mutable met;
    ObjectStore* store;
    void SpellReference(EntryId entry, std::string& text) const override {
      if (store->ValueOf(entry).IsNull()) {
        text += "null";
        return;
      }
      // The size is read before the insertion, so the first object met gets 0, the next 1. Only a
      // new one joins the list of those still to be spelled.
      if (numbers.emplace(entry, numbers.size()).second) met.push_back(entry);
      text += "#" + std::to_string(numbers[entry]);
    }
  } rules;
  rules.store = &store;
  std::string text;
  for (char const* key : {"Root", "Info"}) {
    QorObj const object = GetEntry(store.Trailer(), MakeAtom(key));
    if (IsIndirect(object)) rules.SpellReference(objects::PayloadOf(object), text);
  }
  // Spelling an object may add others to the list, so the loop counts and asks for the size each
  // time.
  for (size_t i = 0; i < rules.met.size(); i++) {
    objects::Value const value = store.ValueOf(rules.met[i]);
    auto* const node = value.AsNode();
    text += "\n" + std::to_string(i) + ": ";
    if (!node || node->kind != objects::Node::Kind::Stream) {
      Spell(value, rules, text);
      continue;
    }
    auto& stream = static_cast<objects::StreamNode&>(*node);
    for (uint32_t k = 0; k < stream.dictionary->size; k++) {
      if (stream.dictionary->Keys()[k] == MakeAtom("Length")) continue;
      SpellName(stream.dictionary->Keys()[k], text);
      Spell(stream.dictionary->values[k], rules, text);
    }
    text += " stream " + ReadAll(*store.OpenStoredData(stream));
  }
  return text;
}

// The numbers replace placeholders of the same length, so nothing moves. With "<00>" at 57 they
// become "0057" and "0061", the places where it begins and ends. This needs places below 10,000.
std::string WithSignedBytes(std::string pdf) {
  size_t const begin = pdf.find("<00>", pdf.find("1111 2222"));
  for (auto const& [placeholder, place] : {std::pair{"1111", begin}, std::pair{"2222", begin + 4}}) {
    std::string const digits = std::to_string(place);
    pdf.replace(pdf.find(placeholder), 4, std::string(4 - digits.size(), '0') + digits);
  }
  return pdf;
}
