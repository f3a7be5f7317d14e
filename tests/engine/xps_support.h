// XPS packages for tests and fuzzers.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "engine/base/file.h"
#include "engine/codecs/filters.h"
#include "engine/xps/xps.h"

struct XpsPart {
  std::string name, data;
  uint32_t claimedSize = 0;  // in place of the true one
};

inline std::string LittleEndian(uint64_t number, int size) {
  std::string bytes;
  for (; size > 0; size--, number >>= 8) bytes += static_cast<char>(number);
  return bytes;
}

// Stored, with the sizes in the directory only.
inline std::string ZipOf(std::vector<XpsPart> const& parts) {
  std::string file, directory;
  for (XpsPart const& part : parts) {
    std::string const checksum = LittleEndian(Crc32(part.data), 4), size = LittleEndian(part.data.size(), 4);
    std::string const claimed = part.claimedSize ? LittleEndian(part.claimedSize, 4) : size;
    std::string const nameSize = LittleEndian(part.name.size(), 2);
    directory += "PK\1\2" + LittleEndian(20, 4) + LittleEndian(8, 2) + LittleEndian(part.claimedSize ? 8 : 0, 2) +
                 LittleEndian(0, 4) + checksum + size + claimed + nameSize + LittleEndian(0, 12) +
                 LittleEndian(file.size(), 4) + part.name;
    file += "PK\3\4" + LittleEndian(20, 2) + LittleEndian(8, 2) + LittleEndian(0, 18) + nameSize + LittleEndian(0, 2) +
            part.name + part.data;
  }
  std::string const count = LittleEndian(parts.size(), 2);
  return file + directory + "PK\5\6" + LittleEndian(0, 4) + count + count + LittleEndian(directory.size(), 4) +
         LittleEndian(file.size(), 4) + LittleEndian(0, 2);
}

// A document of these pages, each as what stands in its FixedPage of 100 by 100 units, and other parts.
inline std::vector<XpsPart> XpsPartsOf(std::vector<std::string> const& pages, std::vector<XpsPart> const& others = {}) {
  std::vector<XpsPart> parts = others;
  std::string contents;
  for (size_t i = 0; i < pages.size(); i++) {
    std::string const name = "Pages/" + std::to_string(i + 1) + ".fpage";
    contents += "<PageContent Source='" + name + "'/>";
    parts.push_back({name, "<FixedPage Name='Page" + std::to_string(i + 1) +
                               "' Width='100' Height='100' xmlns='http://schemas.microsoft.com/xps/2005/06' "
                               "xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key'>" +
                               pages[i] + "</FixedPage>"});
  }
  parts.push_back({"_rels/.rels",
                   "<Relationships><Relationship Type='http://schemas.microsoft.com/xps/2005/06/fixedrepresentation' "
                   "Target='/All.fdseq'/><Relationship Type='x/core-properties' Target='core.xml'/></Relationships>"});
  parts.push_back(
      {"All.fdseq", "<FixedDocumentSequence><DocumentReference Source='One.fdoc'/></FixedDocumentSequence>"});
  parts.push_back({"One.fdoc", "<FixedDocument>" + contents + "</FixedDocument>"});
  return parts;
}

// The document has one reference.
inline Document& ConvertXpsBytes(std::string const& bytes, XpsPictureQuality const& quality = {}) {
  auto file = std::make_unique<File>(MemoryFileSystem(), nullptr, FileOpenMode::Create);
  file->Write(0, bytes.data(), bytes.size());
  return ConvertXps(std::move(file), quality);
}
