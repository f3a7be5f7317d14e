// An XPS package: a ZIP file whose parts refer to each other by name.
//
//   XpsPackage package(std::make_unique<File>(nullptr, path, FileOpenMode::Read));
//   std::shared_ptr<XpsPart const> const page = package.Read(package.Resolve(document->name, "Pages/1.fpage"));
//
// Names begin with a slash and have small letters only; percent signs are decoded. References lead to parts of the
// package and nowhere else. What is wrong with a part raises an error that names it.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/file.h"

class XpsPackage {
 public:
  explicit XpsPackage(std::unique_ptr<File> file);  // raises Damaged for what is no ZIP file

  // The part that a reference means which stands in another part. What follows a "#" does not count.
  static std::string Resolve(std::string_view from, std::string_view reference);

  bool Has(std::string const& part) const { return parts_.count(part); }
  std::string Read(std::string const& part);

  // What a part refers to by its relationships, in their order; "/" is the package itself. `type` is the end of the
  // relationship's type, such as "/thumbnail".
  std::vector<std::string> Related(std::string const& part, std::string_view type);

 private:
  struct Piece {
    uint64_t place, packed, size;
    uint32_t checksum;
    uint16_t method, flags;
  };

  void ReadDirectory();
  void AddEntry(std::string_view name, Piece const& piece);
  std::string ReadPiece(std::string const& part, Piece const& piece);

  std::unique_ptr<File> const file_;
  std::unordered_map<std::string, std::map<uint32_t, Piece>> parts_;  // most have one piece
  uint64_t left_;                                                     // how much may still be unpacked
};

[[noreturn]] void RefusePart(std::string const& part, std::string_view why);  // raises Damaged
