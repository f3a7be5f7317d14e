/*
 * Turns the paths that callers give into names as PDF writes them, and reads names and media types
 * back from file specifications. A new path goes through StoredPath, which leaves web addresses as
 * they are, hands paths with a drive or server to ForeignPath, and makes the rest absolute or
 * relative to a base. NewFileSpecification then stores the result twice. FileNameIn is the common
 * way back, for the slots as well as for MediaTypeOf.
 */
#include "engine/structure/file_specifications.h"

#include <algorithm>
#include <filesystem>

#include "engine/api/raruziv_navigation.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"

namespace {

// A path of another system stands with a slash before its drive or server, as PDF has it. Nothing for all others.
std::string ForeignPath(std::string const& path) {
  bool const hasDrive = path.size() > 2 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':' &&
                        (path[2] == '\\' || path[2] == '/');
  if (!hasDrive && path.compare(0, 2, "\\\\")) return {};
  // "C:\a\b.pdf" becomes "/C/a/b.pdf": the colon goes. Of "\\server\share" only the first
  // backslash is cut, which leaves "/server/share".
  std::string result = hasDrive ? '/' + path.substr(0, 1) + path.substr(2) : path.substr(1);
  std::replace(result.begin(), result.end(), '\\', '/');
  return result;
}

// With a base the path from there, else from the root.
std::string StoredPath(std::string const& path, std::string const* base) {
  if (path.empty()) Fail(EngineError::BadArgument);
  size_t const scheme = path.find_first_of(":/\\");
  // A single letter before the colon is a drive, hence more than 1. Without a separator `scheme`
  // is npos, and the minimum keeps compare from throwing.
  if (scheme > 1 && path.compare(std::min(scheme, path.size()), 3, "://") == 0) return path;  // on the net
  if (std::string foreign = ForeignPath(path); !foreign.empty()) return foreign;
  std::string own = path;
  if (own[0] != '/') std::replace(own.begin(), own.end(), '\\', '/');
  std::filesystem::path full = own;
  std::filesystem::path from = base ? *base : std::string();
  std::error_code error;
  // Two relative paths need no current directory: "in/a.pdf" from the base "out" gives
  // "../in/a.pdf". When one is absolute and the other is not, lexically_relative would answer an
  // empty path, so both are made absolute first.
  if (!base || full.is_absolute() != from.is_absolute()) {
    full = std::filesystem::absolute(full, error);
    if (base && !error) from = std::filesystem::absolute(from, error);
    if (error) Fail(EngineError::FileNotFound);
  }
  full = full.lexically_normal();
  return (base ? full.lexically_relative(from.lexically_normal()) : full).string();
}

void CheckFileSystem(CoreFileSystem const* fileSystem) {
  if (fileSystem && fileSystem != DiskFileSystem() && fileSystem != MemoryFileSystem()) Fail(EngineError::BadArgument);
}

}  // namespace

QorObj NewFileSpecification(Document& document, std::u16string_view path) {
  QorObj const specification = NewDictionary(document.Store().Handle(), Indirect::Yes);
  PutEntry(specification, Names::Type, NewName({}, Names::Filespec));
  PutText(specification, Names::F, path);
  PutText(specification, Names::UF, path);
  return specification;
}

std::u16string FileNameIn(QorObj specification) {
  if (!IsDictionary(specification)) return DecodeTextString(GetString(specification));
  // UF goes first because it holds Unicode; an entry with an empty text does not end the search.
  for (Atom const key : {Names::UF, Names::F, Names::Unix, Names::DOS, Names::Mac}) {
    std::u16string name = GetText(specification, key);
    if (!name.empty()) return name;
  }
  return {};
}

std::string_view MediaTypeOf(QorObj specification) {
  std::u16string ending = FileNameIn(specification);
  // Keeps the last four characters, or the whole of a shorter name. "Bill.XML" leaves ".XML",
  // which the next line makes ".xml".
  ending.erase(0, ending.size() - std::min<size_t>(ending.size(), 4));
  for (char16_t& letter : ending) letter |= u'A' <= letter && letter <= u'Z' ? 0x20 : 0;
  if (ending == u".xml") return "text/xml";
  if (ending == u".pdf") return "application/pdf";
  return "application/octet-stream";
}

void FillFileSpecificationSlots() {
  Fill(RARuziv::CreateFileSpecification, [](CoreDoc doc, CoreFileSystem const* fileSystem, CorePath path,
                                            CoreFileSystem const* baseFileSystem, CorePath base) {
    CheckFileSystem(fileSystem);
    CheckFileSystem(baseFileSystem);
    std::string const stored = StoredPath(PathText(path), base ? &PathText(base) : nullptr);
    return CoreFileSpecification{NewFileSpecification(Document::Of(doc), PathToUtf16(stored))};
  });
  Fill(RARuziv::IsFileSpecificationValid, [](CoreFileSpecification file) { return Bool16(!FileNameIn(file).empty()); });
  Fill(RARuziv::GetFileSpecificationPath, [](CoreFileSpecification file, CoreTextHandle path) {
    if (IsNull(file)) Fail(EngineError::BadArgument);
    TextOf(path) = FileNameIn(file);
  });
  Fill(RARuziv::GetFileSpecificationObject,
       [](CoreFileSpecification file) { return IsNull(file) ? QorObj() : static_cast<QorObj>(file); });
}
