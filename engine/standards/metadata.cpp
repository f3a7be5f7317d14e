#include <ctime>

#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/crypto/crypto.h"
#include "engine/document/containers.h"
#include "engine/document/date.h"
#include "engine/document/metadata.h"
#include "engine/standards/conforming.h"

namespace {

constexpr char kArchive[] = "http://www.aiim.org/pdfa/ns/id/", kPrint[] = "http://www.npes.org/pdfx/ns/id/",
               kMedia[] = "http://ns.adobe.com/xap/1.0/mm/", kXmp[] = "http://ns.adobe.com/xap/1.0/",
               kPdf[] = "http://ns.adobe.com/pdf/1.3/";

constexpr XmpPath kPart{kArchive, "pdfaid", "part"}, kConformance{kArchive, "pdfaid", "conformance"},
    kRevision{kArchive, "pdfaid", "rev"}, kPrintVersion{kPrint, "pdfxid", "GTS_PDFXVersion"},
    kAccessible{"http://www.aiim.org/pdfua/ns/id/", "pdfuaid", "part"};

// What print shops want to know of every file.
void CompleteInfo(Document& document) {
  QorObj const info = document.Store().InfoDictionary();
  std::string const now = FormatDate(std::time(nullptr));
  std::u16string const title = GetText(info, Names::Title);
  if (title.find_first_not_of(u" \t\r\n") == title.npos) PutText(info, Names::Title, u"Untitled");
  for (Atom const key : {Names::CreationDate, Names::ModDate}) {
    if (PdfDateToXmp(GetString(GetEntry(info, key))).empty()) PutEntry(info, key, NewString({}, now));
  }
  if (!IsOneOf(GetName(GetEntry(info, Names::Trapped)), {"True", "False"})) {
    PutEntry(info, Names::Trapped, NewName({}, "False"));
  }
}

std::string NewIdentity() {
  char bytes[16];
  FillRandomly(bytes, sizeof bytes);
  std::string identity = "uuid:";
  for (size_t i = 0; i < sizeof bytes; i++) {
    constexpr char kDigits[] = "0123456789abcdef";
    if (i == 4 || i == 6 || i == 8 || i == 10) identity += '-';
    identity += {kDigits[static_cast<uint8_t>(bytes[i]) >> 4], kDigits[bytes[i] & 0xF]};
  }
  return identity;
}

}  // namespace

void ConformMetadata(Document& document, Standard standard) {
  if (!standard.IsForArchives()) CompleteInfo(document);
  RenewPacket(document, [&](XmpPacket& packet) {
    // Only newer archives may name authors apart, who are one text in the information dictionary.
    std::u16string const authors = GetText(document.Store().InfoDictionary(), Names::Author);
    if ((standard.IsOld() || !standard.IsForArchives()) && !authors.empty()) {
      packet.SetItems({"http://purl.org/dc/elements/1.1/", "dc", "creator"}, {Utf16ToUtf8(authors)});
    }
    if (standard.IsForArchives()) {
      packet.Set(kPart, std::to_string(standard.kind - Standard::A1 + 1));
      packet.Set(kConformance, standard.needsCharacters ? "U" : "B");
    } else {
      packet.Set(kAccessible, "");  // copies for print shops lose what only people with other readers miss
    }
    if (standard.kind == Standard::X4) {
      packet.Set(kPrintVersion, "PDF/X-4");
      packet.Set({kPdf, "pdf", "Trapped"},
                 AtomText(GetName(GetEntry(document.Store().InfoDictionary(), Names::Trapped))));
      XmpPath const identity{kMedia, "xmpMM", "DocumentID"};
      if (packet.Get(identity).empty()) packet.Set(identity, NewIdentity());
      packet.Set({kMedia, "xmpMM", "VersionID"}, "1");
      packet.Set({kMedia, "xmpMM", "RenditionClass"}, "default");
      packet.Set({kXmp, "xmp", "MetadataDate"}, PdfDateToXmp(FormatDate(std::time(nullptr))));
    }
  });
  QorObj const info = document.Store().InfoDictionary();
  DropLongTexts(info, standard);  // which the packet has whole
  for (std::string_view const key : {"GTS_PDFXVersion", "GTS_PDFXConformance"}) RemoveEntry(info, KeyIn(info, key));
  if (standard.kind == Standard::X1a) PutText(info, KeyIn(info, "GTS_PDFXVersion"), u"PDF/X-1a:2003");
  if (standard.kind == Standard::X3) PutText(info, KeyIn(info, "GTS_PDFXVersion"), u"PDF/X-3:2003");
}

void RemoveLabel(Document& document) {
  QorObj const catalog = document.Store().Catalog();
  if (std::string const text = ReadPacket(catalog); !text.empty()) {
    XmpPacket packet(text);
    for (XmpPath const& path : {kPart, kConformance, kRevision, kPrintVersion}) packet.Set(path, "");
    WritePacket(catalog, packet.Text());
  }
  QorObj const info = document.Store().InfoDictionary();
  RemoveEntry(info, KeyIn(info, "GTS_PDFXVersion"));
}

bool IsNamedAccessible(Document& document) {
  bool isNamed = false;
  MeetsDamage([&] {
    std::string const text = ReadPacket(document.Store().Catalog());
    if (text.find("pdfaid") == text.npos && text.find("pdfuaid") == text.npos) return;
    XmpPacket const packet(text);
    isNamed = !packet.Get(kAccessible).empty() || packet.Get(kConformance) == "A";
  });
  return isNamed;
}

bool HasLostTitle(Document& document) {
  QorObj const info = GetEntry(document.Store().Trailer(), Names::Info);
  return IsDictionary(info) && HasChanged(info, Names::Title) && !HasEntry(info, Names::Title);
}

bool IsNamedPdfUa(Document& document) {
  return !XmpPacket(ReadPacket(document.Store().Catalog())).Get(kAccessible).empty();
}

bool HasXmpTitle(Document& document) {
  constexpr XmpPath kTitle{"http://purl.org/dc/elements/1.1/", "dc", "title"};
  return !XmpPacket(ReadPacket(document.Store().Catalog())).Get(kTitle).empty();
}

void RemoveAccessibleLabel(Document& document) {
  QorObj const catalog = document.Store().Catalog();
  XmpPacket packet(ReadPacket(catalog));
  packet.Set(kAccessible, "");
  // The level below it.
  if (packet.Get(kConformance) == "A") packet.Set(kConformance, packet.Get(kPart) == "1" ? "B" : "U");
  WritePacket(catalog, packet.Text());
}

std::optional<Standard> NamedStandard(Document& document) {
  std::string part, conformance, print;
  MeetsDamage([&] {
    std::string const text = ReadPacket(document.Store().Catalog());
    if (text.find("pdfaid") == text.npos && text.find("pdfxid") == text.npos) return;
    XmpPacket const packet(text);
    part = packet.Get(kPart);
    conformance = packet.Get(kConformance);
    print = packet.Get(kPrintVersion);
  });
  bool const needsCharacters = conformance == "U" || conformance == "A";
  if (part == "1") return Standard{Standard::A1, needsCharacters};
  if (part == "2") return Standard{Standard::A2, needsCharacters};
  if (part == "3") return Standard{Standard::A3, needsCharacters};
  // Only some of these may have attachments of all kinds.
  if (part == "4") return Standard{conformance.empty() ? Standard::A2 : Standard::A3, true, true};
  QorObj const info = GetEntry(document.Store().Trailer(), Names::Info);
  if (print.empty()) print = GetString(GetEntry(info, KeyIn(info, "GTS_PDFXVersion")));
  std::string const kind = print.substr(0, 7);
  if (kind == "PDF/X-1") return Standard{Standard::X1a};
  if (kind == "PDF/X-3") return Standard{Standard::X3};
  if (kind == "PDF/X-4") return Standard{Standard::X4};
  return std::nullopt;
}
