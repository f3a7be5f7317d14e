#include "tests/engine/document_support.h"

#include "engine/api/brio_support.h"
#include "engine/api/core.h"
#include "engine/base/memory.h"
#include "engine/base/number.h"

std::string MakePdf(std::vector<std::string> const& objects) {
  std::string file = "%PDF-1.7\n", table;
  char entry[32];
  for (size_t i = 0; i < objects.size(); i++) {
    std::snprintf(entry, sizeof entry, "%010zu 00000 n \n", file.size());
    table += entry;
    file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
  }
  std::string const size = std::to_string(objects.size() + 1), start = std::to_string(file.size());
  return file + "xref\n0 " + size + "\n0000000000 65535 f \n" + table + "trailer\n<</Size " + size +
         "/Root 1 0 R>>\nstartxref\n" + start + "\n%%EOF\n";
}

TestDocument::TestDocument(std::string const& bytes) {
  ThrowErrors const errors;
  BrioSupport::OpenFile(BrioSupport::GetMemoryFileSystem(), nullptr, FileOpenMode::Create, &file);
  BrioSupport::WriteFile(file, bytes.data(), static_cast<int32_t>(bytes.size()));
  doc = RARuziv::OpenDocumentFile(file, {}, 1);
}

TestDocument::~TestDocument() {
  RARuziv::ReleaseDocument(doc);
  if (file) BrioSupport::CloseFile(file);
}

CoreDoc OpenOnDisk(std::string const& path, char const* password) {
  ThrowErrors const errors;
  CorePath const corePath = BrioSupport::MakePath(nullptr, Name("Cstring"), path.c_str(), nullptr);
  auto const authorize = [](CoreDoc doc, void* data) {
    return Bool16(RARuziv::RequestPermission(doc, 1, PermOperation::Open, static_cast<char const*>(data)) ==
                  PermStatus::Granted);
  };
  CoreCallback const callback{reinterpret_cast<CoreProc>(+authorize)};
  struct Release {
    CorePath path;
    ~Release() { BrioSupport::ReleasePath(nullptr, path); }
  } const release{corePath};
  return password ? RARuziv::OpenDocumentWithPassword(corePath, nullptr, callback, const_cast<char*>(password), 1)
                  : RARuziv::OpenDocument(corePath, nullptr, {}, 1);
}

namespace {

void Print(QorObj object, bool follows, std::string& text) {
  if (Qor::IsIndirect(object) && !follows) {
    text += std::to_string(Qor::GetNumber(object)) + " 0 R";
    return;
  }
  static auto const item = [](QorObj, QorObj value, void* data) {
    std::string& text = *static_cast<std::string*>(data);
    if (text.back() != '[') text += ' ';
    Print(value, false, text);
    return Bool16(1);
  };
  static auto const entry = [](QorObj key, QorObj value, void* data) {
    std::string& text = *static_cast<std::string*>(data);
    text += "/" + std::string(Core::GetAtomText(Qor::GetNameAtom(key))) + " ";
    Print(value, false, text);
    return Bool16(1);
  };
  switch (ObjectType(Qor::TypeOf(object))) {
    case ObjectType::Null:
      text += "null";
      break;
    case ObjectType::Integer:
      text += std::to_string(Qor::GetInteger(object));
      break;
    case ObjectType::Real:
      text += FormatReal(Qor::GetDouble(object));
      break;
    case ObjectType::Boolean:
      text += Qor::GetBoolean(object) ? "true" : "false";
      break;
    case ObjectType::Name:
      text += "/" + std::string(Core::GetAtomText(Qor::GetNameAtom(object)));
      break;
    case ObjectType::String: {
      int32_t count;
      char const* const bytes = Qor::GetStringBytes(object, &count);
      text += "(" + std::string(bytes, count) + ")";
      break;
    }
    case ObjectType::Array:
      text += '[';
      Qor::EnumEntries(object, item, &text);
      text += ']';
      break;
    case ObjectType::Dictionary:
    case ObjectType::Stream:
      text += "<<";
      Qor::EnumEntries(object, entry, &text);
      text += ">>";
      break;
  }
}

}  // namespace

std::string Text(QorObj object) {
  std::string text;
  Print(object, true, text);
  return text;
}

Atom Name(char const* name) { return Core::MakeAtom(name); }
