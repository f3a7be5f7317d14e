#include "tests/engine/save_support.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "engine/api/brio_support.h"
#include "engine/api/raruziv.h"

namespace fs = std::filesystem;

Folder::Folder() {
  char name[] = "/tmp/save-test-XXXXXX";
  path = mkdtemp(name);
}

Folder::~Folder() { fs::remove_all(path); }

std::set<std::string> Folder::Names() const {
  std::set<std::string> names;
  for (auto const& entry : fs::directory_iterator(path)) names.insert(entry.path().filename());
  return names;
}

std::string ReadFile(std::string const& path) {
  std::ifstream file(path, std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(file), {});
}

void WriteFile(std::string const& path, std::string const& bytes) { std::ofstream(path, std::ios::binary) << bytes; }

std::string SomePdf(size_t padding) {
  std::string const packet =
      "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description "
      "xmlns:xmp='http://ns.adobe.com/xap/1.0/'"
      " xmp:ModifyDate='2001-01-01'><xmp:MetadataDate>2001-01-01</xmp:MetadataDate><xmp:CreateDate>2001</"
      "xmp:CreateDate>"
      "</r:Description></r:RDF>";
  std::string const filler = "<</Length " + std::to_string(padding) + ">>stream\n" + std::string(padding, 'x');
  std::string pdf =
      MakePdf({"<</Type/Catalog/Pages 2 0 R/Metadata 4 0 R/Filler 5 0 R>>",
               "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 99 99]>>", "<</Type/Page/Parent 2 0 R>>",
               "<</Type/Metadata/Length " + std::to_string(packet.size()) + ">>stream\n" + packet + "\nendstream",
               filler + "\nendstream", "<</Title(Old)/ModDate(D:2001)>>"});
  size_t const root = pdf.rfind("/Root 1 0 R");
  return pdf.insert(root, "/Info 6 0 R");
}

Target::Target(SaveFlags flags, std::string const& path) : Target(flags) {
  record.target = BrioSupport::MakePath(nullptr, Name("Cstring"), path.c_str(), nullptr);
}

Target::~Target() {
  if (!record.fileSystem) BrioSupport::ReleasePath(nullptr, record.target);
}

void Save(CoreDoc doc, Target const& target) {
  ThrowErrors const errors;
  RARuziv::SaveDocument(doc, &target.record);
}

void SetTitle(CoreDoc doc, char const* title) {
  ThrowErrors const errors;
  QorObj const info = Qor::GetInfoDictionary(RARuziv::GetObjectStore(doc));
  Qor::PutByKey(info, "Title", Qor::NewString({}, 0, title, static_cast<int32_t>(std::strlen(title))));
}

std::string Title(CoreDoc doc) {
  QorObj const info = Qor::GetInfoDictionary(RARuziv::GetObjectStore(doc));
  return Qor::GetStringBytes(Qor::GetByKey(info, "Title"), nullptr);
}

std::string TitleOf(std::string const& path) { return Title(TestDocument(OpenOnDisk(path))); }

bool NeedsSave(CoreDoc doc) { return Has(RARuziv::GetDocumentFlags(doc), DocumentFlags::NeedsSave); }
