// An XMP packet. Properties are read and changed in its text: what nobody touches stays as it was, byte for byte.
//
//   XmpPacket packet(text);
//   packet.Set({"http://purl.org/dc/elements/1.1/", "dc", "title"}, "Report");
//
// All texts are UTF-8.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

// The place of a property. The path is its name, with /field and [index] for parts of it, such as
// xmpMM:History[0]/stEvt:when. The prefix serves only where the packet has none for the namespace.
struct XmpPath {
  std::string_view namespaceUri, prefix, path;
};

// Office programs write "R&D" and "p < 5" as they are, and others null characters, where XML has no place for them.
std::string MendXml(std::string text);

class XmpPacket {
 public:
  XmpPacket();                                // without properties
  explicit XmpPacket(std::string_view text);  // raises Damaged unless it is well-formed XML
  ~XmpPacket();

  std::string const& Text() const;

  // Gives the default one of a list of languages, the first item of another array. Empty when missing.
  std::string Get(XmpPath const& path) const;
  std::vector<std::string> GetItems(XmpPath const& path) const;  // one for a property that is no array

  struct Property {
    std::string namespaceUri, prefix, name;
    std::string type;  // as archives name it; empty for structures, and for arrays of them
  };
  std::vector<Property> Properties() const;  // without their parts

  // Makes what is missing; an empty value removes the property. Raises BadArgument where the path leads to something
  // that has no value of its own, and BadIndex behind the index that adds an item.
  void Set(XmpPath const& path, std::string_view value);
  void SetItems(XmpPath const& path, std::vector<std::string> const& values);  // all of an array

  // What a text is in one of its languages, beside the default one.
  struct Translation {
    std::string language, text;
  };
  std::vector<Translation> GetTranslations(XmpPath const& path) const;
  void Add(XmpPath const& path, Translation const& translation);  // to a text that is there

  // Paths name the fields of structures by prefixes that the packet knows.
  void Declare(std::string_view prefix, std::string_view namespaceUri);

 private:
  class Tree;
  std::unique_ptr<Tree> tree_;
};
