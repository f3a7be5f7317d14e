// What a document says about itself, in its information dictionary and in XMP. Where both have an entry, they say the
// same.
#include "engine/document/metadata.h"

#include <algorithm>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "engine/api/pd_metadata.h"
#include "engine/api/raruziv_documents.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/containers.h"
#include "engine/document/date.h"
#include "engine/document/document.h"
#include "engine/document/xmp.h"
#include "engine/objects/damage.h"

namespace {

// ---- Entries of the information dictionary --------------------------------------------------------------------------

Atom InfoKey(CoreDoc doc, std::string_view key) { return KeyIn(Document::Of(doc).Store().InfoDictionary(), key); }

// The entry may be a name instead of a string, as PutInfo writes "Trapped". Names are UTF-8, while
// strings have an encoding of their own, so each kind is decoded in its own way.
std::u16string GetInfo(Document& document, Atom key) {
  QorObj const entry = GetEntry(document.Store().InfoDictionary(), key);
  return TypeOf(entry) == ObjectType::Name ? Utf8ToUtf16(AtomText(GetName(entry))) : DecodeTextString(GetString(entry));
}

bool IsTrapped(std::u16string const& value) { return value == u"True" || value == u"False" || value == u"Unknown"; }

// Some programs write an entry that all have once more as their own, "ABCD:Keywords".
void RemoveCopies(QorObj info, Atom key) {
  std::initializer_list<Atom> const all = {Names::Title, Names::Author, Names::Subject, Names::Keywords};
  if (std::find(all.begin(), all.end(), key) == all.end()) return;
  std::string const end = ':' + std::string(AtomText(key));
  // The keys are collected first and removed afterwards, so that the dictionary does not change
  // while it is walked. For Keywords the ending is ":Keywords", and a key that consists of nothing
  // but the ending is no copy.
  std::vector<Atom> copies;
  EnumerateEntries(info, [&](QorObj name, QorObj) {
    std::string_view const text = AtomText(GetName(name));
    if (text.size() > end.size() && text.substr(text.size() - end.size()) == end) copies.push_back(GetName(name));
    return true;
  });
  for (Atom const copy : copies) RemoveEntry(info, copy);
}

// Writes the information dictionary alone; whoever calls it looks after XMP. An empty value
// removes the entry. An entry that already says the same is left as it is, together with its
// copies, so that setting it again makes no change to save.
void PutInfo(Document& document, Atom key, std::u16string const& value) {
  QorObj const info = document.Store().InfoDictionary();
  if (value.empty() || GetInfo(document, key) != value) RemoveCopies(info, key);
  if (value.empty()) {
    RemoveEntry(info, key);
  } else if (key == Names::Trapped) {
    if (!IsTrapped(value)) Fail(EngineError::BadArgument, "\"Trapped\" is True, False or Unknown.");
    PutEntry(info, key, NewName({}, MakeAtom(Utf16ToUtf8(value))));
  } else if (GetInfo(document, key) != value) {
    PutText(info, key, value);
  }
}

}  // namespace

// ---- Packets --------------------------------------------------------------------------------------------------------

static bool HasPacket(QorObj owner) { return TypeOf(GetEntry(owner, Names::Metadata)) == ObjectType::Stream; }

// Gives the packet as UTF-8 whatever encoding the stream has, and an empty text when there is
// none. Damage in the stream raises, so callers that can do without the packet wrap this in
// MeetsDamage.
std::string ReadPacket(QorObj owner) {
  if (!HasPacket(owner)) return {};
  std::unique_ptr<Reader> const reader = OpenStream(GetEntry(owner, Names::Metadata), StreamMode::Decoded);
  std::string bytes;
  char buffer[4096];
  while (size_t const count = reader->Read(buffer, sizeof buffer)) {
    constexpr size_t kLargest = 1 << 26;
    // The limit of 67,108,864 bytes is for decoded data, since a small stream can unpack to a huge
    // one. It is tested before a block is added, so the text can pass it by one buffer at most.
    if (bytes.size() > kLargest) Fail(EngineError::MemoryLimit);
    bytes.append(buffer, count);
  }
  // Without a mark, UTF-16 shows itself by the first "<".
  if (bytes.compare(0, 2, "\0<", 2) == 0) bytes.insert(0, "\xFE\xFF");
  // The explicit length keeps the NUL in the comparison. The mark put in front is what the next
  // line looks for: the bytes 3C 00 become FF FE 3C 00 and are then decoded as UTF-16.
  if (bytes.compare(0, 2, "<\0", 2) == 0) bytes.insert(0, "\xFF\xFE");
  bool const isUtf16 = bytes.compare(0, 2, "\xFE\xFF") == 0 || bytes.compare(0, 2, "\xFF\xFE") == 0;
  return MendXml(isUtf16 ? Utf16ToUtf8(DecodeTextString(bytes)) : std::move(bytes));
}

// Searches the plain text for the prefixes by which PDF/A and PDF/UA files name their standard.
// The packet need not be well-formed for that. One whose stream cannot be read names nothing, and
// the answer is false.
bool NeedsEmbeddedFonts(Document& document) {
  bool isNamed = false;
  MeetsDamage([&] {
    std::string const text = ReadPacket(document.Store().Catalog());
    for (char const* const label : {"pdfaid", "pdfuaid"}) isNamed |= text.find(label) != text.npos;
  });
  return isNamed;
}

static constexpr XmpPath kArchivePart{"http://www.aiim.org/pdfa/ns/id/", "pdfaid", "part"};

// True for PDF/A-1 alone. The search for the prefix comes first because it is cheap and spares
// most documents without a label the parsing. A packet that cannot be parsed gives false.
bool NeedsGlyphLists(Document& document) {
  bool isOldest = false;
  MeetsDamage([&] {
    std::string const text = ReadPacket(document.Store().Catalog());
    if (text.find("pdfaid") == text.npos) return;
    isOldest = XmpPacket(text).Get(kArchivePart) == "1";
  });
  return isOldest;
}

namespace {

// The document's own packet, once it was written.
struct WrittenPacket : DocumentPart {
  // Null until WritePacket has made a stream for the catalog. It is compared with the catalog's
  // entry before it is used again, since callers may have put another stream there.
  QorObj stream;

  explicit WrittenPacket(Document&) {}
};

}  // namespace

// Stores the text as it is, without looking whether it is XML. An empty text removes the entry.
// The information dictionary is not touched, so callers that change shared entries have to write
// both.
void WritePacket(QorObj owner, std::string const& text) {
  if (text.empty()) return RemoveEntry(owner, Names::Metadata);
  Document& document = Document::Of(owner);
  QorObj& written = document.Part<WrittenPacket>().stream;
  std::unique_ptr<Reader> const reader = ReadCopy(text);
  // Documents that live long may get another title for each of their copies.
  if (written && written == GetEntry(owner, Names::Metadata)) {
    // The stream was made here and is still in use, so its data can be replaced in place.
    // Otherwise each new title would leave one more stream behind in the document.
    return ReplaceStreamData(written, *reader, Encoding::AsGiven);
  }
  // A new stream, since objects may share one. It stays readable for programs that know nothing of PDF.
  QorObj const dictionary = NewDictionary({});
  PutEntry(dictionary, Names::Type, NewName({}, Names::Metadata));
  PutEntry(dictionary, Names::Subtype, NewName({}, Names::XML));
  PutEntry(owner, Names::Metadata, NewStream(GetStore(owner), *reader, Encoding::AsGiven, dictionary));
  // Just the catalog's stream is remembered. The packet of an image or a page does not take its
  // place in the part.
  if (owner == document.Store().Catalog()) written = GetEntry(owner, Names::Metadata);
}

namespace {

// ---- Both in step ---------------------------------------------------------------------------------------------------

constexpr char kPdf[] = "http://ns.adobe.com/pdf/1.3/", kPdfx[] = "http://ns.adobe.com/pdfx/1.3/",
               kXmp[] = "http://ns.adobe.com/xap/1.0/", kDublinCore[] = "http://purl.org/dc/elements/1.1/",
               kMediaManagement[] = "http://ns.adobe.com/xap/1.0/mm/";

// Ties a key of the information dictionary to the XMP property with the same meaning and converts
// between the two. Most values are the same text in both; dates have a form for each side.
struct SharedEntry {
  Atom key;
  XmpPath path;

  bool IsDate() const { return key == Names::CreationDate || key == Names::ModDate; }

  // A date that cannot be understood becomes an empty text. ShareNewInformation and HasNewOddDate
  // recognize odd dates by that.
  std::string ToXmp(std::u16string const& value) const {
    std::string const text = Utf16ToUtf8(value);
    return IsDate() ? PdfDateToXmp(text) : text;
  }

  // XMP lists authors one by one where the information dictionary has a single text: the items "A"
  // and "B" give "A; B". An item equal to the text so far is skipped, so "A" twice gives "A".
  // Where no list was read, the plain value of the property counts.
  std::u16string FromXmp(XmpPacket const& packet) const {
    std::string text;
    for (std::string const& item : packet.GetItems(path)) {
      if (key != Names::Author) break;  // the others have one value
      if (item == text) continue;
      text += (text.empty() ? "" : "; ") + item;
    }
    if (text.empty()) text = packet.Get(path);
    return Utf8ToUtf16(IsDate() ? XmpDateToPdf(text) : text);
  }
};

// A key stands here once, and SetProperty relies on the order staying the same between its two
// passes.
SharedEntry const kShared[] = {
    {Names::Title, {kDublinCore, "dc", "title"}},         {Names::Author, {kDublinCore, "dc", "creator"}},
    {Names::Subject, {kDublinCore, "dc", "description"}}, {Names::Keywords, {kPdf, "pdf", "Keywords"}},
    {Names::Creator, {kXmp, "xmp", "CreatorTool"}},       {Names::Producer, {kPdf, "pdf", "Producer"}},
    {Names::CreationDate, {kXmp, "xmp", "CreateDate"}},   {Names::ModDate, {kXmp, "xmp", "ModifyDate"}},
    {Names::Trapped, {kPdf, "pdf", "Trapped"}},
};

// PDF/A-4 documents say in XMP alone what others say in both places. Null: this one does not.
SharedEntry const* EntryInXmpAlone(Document& document, XmpPacket const& packet, Atom key) {
  // An entry that the information dictionary does have is kept in both places even in a PDF/A-4
  // document. "Trapped" is never treated as being in XMP alone.
  if (HasEntry(document.Store().InfoDictionary(), key) || packet.Get(kArchivePart) != "4") return nullptr;
  auto const entry = std::find_if(std::begin(kShared), std::end(kShared),
                                  [&](SharedEntry const& one) { return one.key == key && key != Names::Trapped; });
  return entry == std::end(kShared) ? nullptr : &*entry;
}

// The information dictionary wins; XMP is asked when that has nothing, and then just for PDF/A-4.
// A damaged packet leaves the value empty instead of raising.
std::u16string GetInfoOrXmp(Document& document, Atom key) {
  std::u16string value = GetInfo(document, key);
  if (!value.empty()) return value;
  MeetsDamage([&] {
    std::string const text = ReadPacket(document.Store().Catalog());
    if (text.find("pdfaid") == text.npos) return;
    XmpPacket const packet(text);
    if (SharedEntry const* const entry = EntryInXmpAlone(document, packet, key)) value = entry->FromXmp(packet);
  });
  return value;
}

// Where many programs say the same once more.
constexpr char kPhotoshop[] = "http://ns.adobe.com/photoshop/1.0/";
SharedEntry const kSaidAgain[] = {
    {Names::Author, {kPdfx, "pdfx", "creator"}},
    {Names::Author, {kDublinCore, "dc", "author"}},
    {Names::Subject, {kPhotoshop, "photoshop", "headline"}},
    {Names::Subject, {kPhotoshop, "photoshop", "Headline"}},
    {Names::Subject, {kXmp, "xmp", "Description"}},
    {Names::Subject, {kPdfx, "pdfx", "Description"}},
};

// Compares in the form of the information dictionary, so a date that XMP spells in another way but
// means the same is not rewritten. An empty value takes the property away.
void SetShared(XmpPacket& packet, SharedEntry const& entry, std::u16string const& value) {
  if (entry.FromXmp(packet) == value) return;
  std::string const text = entry.ToXmp(value);
  if (entry.key == Names::Author) {
    // The authors are not split again: "A; B" becomes one item with that text, which FromXmp reads
    // back unchanged. Splitting could tear a name that contains a semicolon.
    packet.SetItems(entry.path, text.empty() ? std::vector<std::string>() : std::vector<std::string>{text});
    return;
  }
  // The old text and the translations have to be read before Set changes the first of them. With
  // the items "Plan", "Plan", "Projet" and the new text "Report", items 0 and 1 become "Report"
  // and "Projet" stays.
  std::string const old = packet.Get(entry.path);
  std::vector<std::string> const inLanguages = packet.GetItems(entry.path);
  packet.Set(entry.path, text);
  // A title may be there in several languages: those that said the same still do.
  for (size_t i = 0; !text.empty() && inLanguages.size() > 1 && i < inLanguages.size(); i++) {
    std::string const path = std::string(entry.path.path) + '[' + std::to_string(i) + ']';
    if (inLanguages[i] == old) packet.Set({entry.path.namespaceUri, entry.path.prefix, path}, text);
  }
}

// ---- Keywords -------------------------------------------------------------------------------------------------------

constexpr XmpPath kKeywords{kPdf, "pdf", "Keywords"}, kSubject{kDublinCore, "dc", "subject"};

constexpr char kBlanks[] = " \t\r\n";

// Takes a keyword without the blanks around it. One that is blank or already in the list is
// dropped, so the order is that in which keywords appear first.
void AddKeyword(std::string_view keyword, std::vector<std::string>& keywords) {
  size_t const first = keyword.find_first_not_of(kBlanks);
  if (first == keyword.npos) return;
  keyword = keyword.substr(first, keyword.find_last_not_of(kBlanks) + 1 - first);
  if (std::find(keywords.begin(), keywords.end(), keyword) == keywords.end()) keywords.emplace_back(keyword);
}

void AddKeywords(std::string_view list, std::vector<std::string>& keywords) {
  // Where there are semicolons, commas belong to the keywords.
  char const separator = list.find(';') == list.npos ? ',' : ';';
  while (!list.empty()) {
    // When nothing but blanks is left, find_first_not_of gives npos; the minimum turns that into
    // the whole length, and the list becomes empty.
    list.remove_prefix(std::min(list.find_first_not_of(kBlanks), list.size()));
    // Some programs put a keyword in quotes that has commas itself: "Doe, Ann", report.
    size_t const quote = list.substr(0, 1) == "\"" ? list.find('"', 1) : list.npos;
    // Quotes count if the closing one is followed by the separator or the end, blanks aside. In
    // "Doe, Ann", report the closing quote is at 9 and the comma at 10, so the eight characters
    // between the quotes are one keyword. Otherwise quotes are ordinary text: "a" b, c gives "a" b
    // and c.
    size_t end = quote == list.npos ? quote : list.find_first_not_of(kBlanks, quote + 1);
    bool const isQuoted = quote != list.npos && (end == list.npos || list[end] == separator);
    if (!isQuoted) end = list.find(separator);
    end = std::min(end, list.size());
    AddKeyword(isQuoted ? list.substr(1, quote - 1) : list.substr(0, end), keywords);
    // Skips the separator, too. At the last keyword there is none, and the minimum keeps the step
    // within the list, which ends the loop.
    list.remove_prefix(std::min(end + 1, list.size()));
  }
}

// Keywords of the information dictionary come first, then those of the packet, then subjects that
// neither had. A subject is taken as one keyword even with a comma in it, unless it repeats a
// whole list.
std::vector<std::string> MergedKeywords(Document& document, XmpPacket const& packet) {
  std::string const lists[] = {Utf16ToUtf8(GetInfo(document, Names::Keywords)), packet.Get(kKeywords)};
  std::vector<std::string> merged;
  for (std::string const& list : lists) AddKeywords(list, merged);
  for (std::string const& subject : packet.GetItems(kSubject)) {
    // Some programs have the whole list there as one subject.
    if (subject != lists[0] && subject != lists[1]) AddKeyword(subject, merged);
  }
  return merged;
}

// Must give what AddKeywords takes apart again. Several keywords are joined by semicolons, which
// protects commas: "a, b" and "c" give "a, b; c". A single one with a comma has no semicolon to
// protect it and gets quotes.
std::string Join(std::vector<std::string> const& keywords) {
  // Alone, it would be read as several.
  if (keywords.size() == 1 && keywords[0].find(',') != std::string::npos) return '"' + keywords[0] + '"';
  std::string text;
  for (std::string const& keyword : keywords) text += (text.empty() ? "" : "; ") + keyword;
  return text;
}

// Most programs write the keywords a second time, as a list of subjects. It follows, but for what was only there.
void ReplaceSubjects(XmpPacket& packet, std::string const& oldKeywords, std::string const& newKeywords) {
  std::vector<std::string> const subjects = packet.GetItems(kSubject);
  // `old` has the whole former list as one item and its keywords one by one, since subjects are
  // found in both forms. With the subjects a, b, x, the old list "a, b" and the new one "a; c", x
  // is left and the result is a, c, x.
  std::vector<std::string> old{oldKeywords}, left;
  AddKeywords(oldKeywords, old);
  for (std::string const& subject : subjects) {
    if (std::find(old.begin(), old.end(), subject) == old.end()) left.push_back(subject);
  }
  // None of the subjects came from the old keywords, so the list has a life of its own and is not
  // changed.
  if (left.size() == subjects.size()) return;
  std::vector<std::string> keywords;
  AddKeywords(newKeywords, keywords);
  for (std::string const& subject : left) AddKeyword(subject, keywords);
  packet.SetItems(kSubject, keywords);
}

// ---- Changes --------------------------------------------------------------------------------------------------------

// Entries may be called what nothing in XML can be. Programs that write them there spell a blank as "ↂ0020".
std::string XmlNameOf(std::string_view key) {
  std::string name;
  for (char const c : key) {
    // Bytes from 0x80 on belong to longer UTF-8 characters and pass as they are.
    bool const isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || (c & 0x80);
    bool const isDigit = (c >= '0' && c <= '9') || c == '-' || c == '.';
    // XML names cannot begin with a digit, a hyphen or a dot, so these are spelled out in first
    // place: "2nd Title" becomes "ↂ0032ndↂ0020Title".
    if (isLetter || (isDigit && !name.empty())) {
      name += c;
    } else {
      constexpr char kDigits[] = "0123456789ABCDEF";
      // Just bytes below 0x80 get here, so both halves are valid indexes and "00" in front makes
      // four digits.
      name += std::string("ↂ00") + kDigits[c >> 4] + kDigits[c & 0xF];
    }
  }
  return name;
}

// False when the packet has no such entry and needs none.
bool SetInPacket(XmpPacket& packet, Atom key, std::string const& old, std::u16string const& value) {
  // Changes the packet in memory; the caller has to write it. `old` must be the value from before
  // the change, since copies and subjects are recognized by it.
  std::string text = Utf16ToUtf8(value);
  if (key == Names::Keywords && text != old) ReplaceSubjects(packet, old, text);
  bool isThere = false;
  for (SharedEntry const& entry : kShared) {
    if (entry.key != key) continue;
    SetShared(packet, entry, value);
    // From here on `text` has the form of XMP, so a date goes into the copies below as an XMP
    // date.
    text = entry.ToXmp(value);
    isThere = true;
  }
  // Some programs write entries once more by their own names, such as the company.
  std::string const name = XmlNameOf(AtomText(key));
  std::vector<XmpPath> copies = {{kPdfx, "pdfx", name}, {kPdf, "pdf", name}, {kXmp, "xmp", name}};
  for (SharedEntry const& other : kSaidAgain) {
    // A property that says something else than the old value was filled in for its own sake and is
    // left alone.
    if (other.key == key && packet.Get(other.path) == old) copies.push_back(other.path);
  }
  for (XmpPath const& copy : copies) {
    bool hasCopy = false;
    // Even reading raises when the key makes no valid name for XML. There can be no copy under
    // such a name then, and the next one is tried.
    bool const isName = StatusOf([&] { hasCopy = !packet.Get(copy).empty(); }) == EngineError::None;
    if (!isName || !hasCopy) continue;
    packet.Set(copy, text);
    isThere = true;
  }
  return isThere;
}

// Sets an entry wherever the document has it. The packet is changed in memory first, then the
// information dictionary is written, and the packet last: PutInfo may refuse a value for
// "Trapped", and then the stored packet is still the old one.
void SetInfo(Document& document, Atom key, std::u16string const& value) {
  QorObj const catalog = document.Store().Catalog();
  std::u16string const old = GetInfoOrXmp(document, key);
  std::optional<std::string> changed;
  bool isInXmpAlone = false;
  if (HasPacket(catalog)) {
    bool const isLost = MeetsDamage([&] {
      XmpPacket packet(ReadPacket(catalog));
      // Asked before the packet changes, as the answer depends on what it says about its standard.
      isInXmpAlone = EntryInXmpAlone(document, packet, key);
      if (SetInPacket(packet, key, Utf16ToUtf8(old), value)) changed = packet.Text();
    });
    // Nobody can read that packet as XML, but people could still find the old value in it.
    if (isLost && (value.empty() || (!old.empty() && old != value))) changed.emplace();
  }
  if (!isInXmpAlone) PutInfo(document, key, value);
  if (changed) WritePacket(catalog, *changed);
}

std::unique_ptr<XmpPacket> PacketOf(std::string const& textOfCaller) {
  std::unique_ptr<XmpPacket> packet;
  // A packet that came from a caller is the caller's mistake if it cannot be parsed, not damage in
  // the document. Other errors, such as a lack of memory, are passed on as they are.
  EngineError const status = StatusOf([&] { packet = std::make_unique<XmpPacket>(textOfCaller); });
  if (status == EngineError::Damaged) Fail(EngineError::BadArgument, "The text is not XML.");
  if (status != EngineError::None) Fail(status);
  return packet;
}

// An empty text removes the packet.
void SetPacket(Document& document, std::string const& text) {
  QorObj const catalog = document.Store().Catalog();
  if (text.empty()) return WritePacket(catalog, text);
  // The text is parsed before anything is written, so a bad one leaves the document as it was.
  std::unique_ptr<XmpPacket> const packet = PacketOf(text);
  WritePacket(catalog, packet->Text());
  for (SharedEntry const& entry : kShared) {
    std::u16string const value = entry.FromXmp(*packet);
    // What the packet does not say stays in the information dictionary. Entries that a PDF/A-4
    // document has in XMP alone are not brought into it.
    if (value.empty() || EntryInXmpAlone(document, *packet, entry.key)) continue;
    // PutInfo would raise for an unknown value of "Trapped" after the packet has been stored, so
    // such a value is passed over.
    if (entry.key != Names::Trapped || IsTrapped(value)) PutInfo(document, entry.key, value);
  }
}

// A document without a packet has one that says what its information dictionary says. It is written with the first
// change.
std::unique_ptr<XmpPacket> PacketOf(Document& document) {
  QorObj const catalog = document.Store().Catalog();
  // A packet that is there but cannot be parsed raises here; it is not replaced by a new one,
  // which would lose what it says.
  if (std::string const text = ReadPacket(catalog); !text.empty()) return std::make_unique<XmpPacket>(text);
  auto packet = std::make_unique<XmpPacket>();
  for (SharedEntry const& entry : kShared) SetShared(*packet, entry, GetInfo(document, entry.key));
  return packet;
}

// Callers may name a property in many ways, with an index for example, so the path is not compared
// with the table. Instead the shared entries are read before and after: those that differ go into
// the information dictionary. Setting dc:title changes Title, and emptying it removes Title.
void SetProperty(Document& document, XmpPath const& path, std::string const& value) {
  std::unique_ptr<XmpPacket> const packet = PacketOf(document);
  std::vector<std::u16string> before;
  for (SharedEntry const& entry : kShared) before.push_back(entry.FromXmp(*packet));
  packet->Set(path, value);
  // `before` has one value for each entry of kShared in the same order, which lets one index serve
  // both.
  for (size_t i = 0; i < before.size(); i++) {
    std::u16string const after = kShared[i].FromXmp(*packet);
    if (after == before[i] || EntryInXmpAlone(document, *packet, kShared[i].key)) continue;
    PutInfo(document, kShared[i].key, after);
  }
  WritePacket(document.Store().Catalog(), packet->Text());
}

// ---- For the slots --------------------------------------------------------------------------------------------------

// A path as callers give it, in texts of their own.
struct CallersPath {
  // XmpPath has just views of these texts. A CallersPath must therefore live as long as the path
  // made from it is in use.
  std::string const namespaceUri, prefix, path;

  CallersPath(CoreTextHandle namespaceText, CoreTextHandle pathText, CoreTextHandle prefixText = nullptr)
      : namespaceUri(Utf16ToUtf8(TextOf(namespaceText))),
        prefix(prefixText ? Utf16ToUtf8(TextOf(prefixText)) : std::string()),
        path(Utf16ToUtf8(TextOf(pathText))) {}
  operator XmpPath() const { return {namespaceUri, prefix, path}; }
};

// For a document without a packet this answers from its information dictionary, as PacketOf builds
// one for the purpose. Nothing is written.
std::vector<std::string> GetItems(CoreDoc doc, XmpPath const& path) {
  return PacketOf(Document::Of(doc))->GetItems(path);
}

void FillInfoSlots() {
  Fill(RARuziv::GetInfo, [](CoreDoc doc, CoreTextHandle key, CoreTextHandle value) {
    TextOf(value) = GetInfoOrXmp(Document::Of(doc), InfoKey(doc, Utf16ToUtf8(TextOf(key))));
  });
  Fill(RARuziv::SetInfo, [](CoreDoc doc, CoreTextHandle key, CoreTextHandle value) {
    std::string const name = Utf16ToUtf8(TextOf(key));
    if (name.empty()) Fail(EngineError::BadArgument, "The entry has no name.");
    SetInfo(Document::Of(doc), InfoKey(doc, name), TextOf(value));
  });
  Fill(RARuziv::GetInfoBytes, [](CoreDoc doc, char const* key, char* buffer, int32_t size) {
    if (!key || (buffer && size < 0)) Fail(EngineError::BadArgument);
    std::string const text = Utf16ToUtf8(GetInfoOrXmp(Document::Of(doc), InfoKey(doc, key)));
    // Writes no NUL and cuts between characters. The result is the length of the whole text, so a
    // caller can ask with a null buffer first and sees by a larger number that the text was cut.
    if (buffer) CutUtf8(text, static_cast<size_t>(size)).copy(buffer, text.size());
    return static_cast<int32_t>(text.size());
  });
}

}  // namespace

// Puts the date of a save into `edits` instead of the objects, so that it appears in what is
// written. The one exception is an information dictionary inside the trailer, which has to become
// an object of its own before it can be edited.
void EditDates(Document& document, time_t now, Edits& edits) {
  std::string const date = FormatDate(now);
  Tolerance const tolerance(document.Store(), Damage::Accept);
  QorObj info = GetEntry(document.Store().Trailer(), Names::Info);
  // The callback stops at the first entry, so this asks for a dictionary that is not empty. A
  // document that says nothing about itself does not get a date there.
  bool const hasInfo = IsDictionary(info) && !EnumerateEntries(info, [](QorObj, QorObj) { return false; });
  if (hasInfo && !IsIndirect(info)) {  // some files have it in the trailer itself, where nothing can be edited
    info = Copy(info, document.Store().Handle(), Indirect::Yes);
    PutEntry(document.Store().Trailer(), Names::Info, info);
  }
  if (hasInfo) edits.Put(info, Names::ModDate, NewString({}, date));
  QorObj const catalog = document.Store().Catalog();
  if (!HasPacket(catalog)) return;
  // A packet that nobody can read stays as it is.
  MeetsDamage([&] {
    XmpPacket packet(ReadPacket(catalog));
    packet.Set({kXmp, "xmp", "ModifyDate"}, PdfDateToXmp(date));
    XmpPath const ofPacket{kXmp, "xmp", "MetadataDate"};
    // The date of the packet itself is renewed where there is one, but not introduced, in contrast
    // to the date of the document above.
    if (!packet.Get(ofPacket).empty()) packet.Set(ofPacket, PdfDateToXmp(date));
    edits.PutData(GetEntry(catalog, Names::Metadata), packet.Text());
  });
}

// The information dictionary has to come first: where there is no packet, PacketOf makes one from
// it, which then has the new entries. Without entries no packet is made.
void DescribeDocument(Document& document, std::vector<InfoEntry> const& entries) {
  for (InfoEntry const& entry : entries) PutInfo(document, entry.key, entry.value);
  if (!entries.empty()) WritePacket(document.Store().Catalog(), PacketOf(document)->Text());
}

// What XML can hold.
static std::u16string Cleaned(std::u16string_view text) {
  std::u16string clean;
  for (size_t i = 0; i < text.size(); i++) {
    char32_t const character = CharacterAt(text, i);
    if (character > 0xFFFF) {
      // A character above 0xFFFF takes two units. Both are copied, and the extra step passes the
      // second, which would otherwise be met as half a pair.
      clean += text.substr(i++, 2);
    } else if (character == '\r') {
      // XML knows a line end as "\n". A "\r" before "\n" is dropped and a lone one replaced:
      // "a\r\nb\rc" becomes "a\nb\nc".
      if (i + 1 == text.size() || text[i + 1] != '\n') clean += '\n';
    } else if ((character >= ' ' && character < 0xFFFE && (character & 0xF800) != 0xD800) || character == '\n' ||
               character == '\t') {
      // Other control characters, halves of pairs from 0xD800 to 0xDFFF, and 0xFFFE and 0xFFFF do
      // not get here and are left out.
      clean += static_cast<char16_t>(character);
    }
  }
  return clean;
}

// Down to the seconds, which some readers miss.
static std::string WholeDate(std::string date) {
  static constexpr std::string_view kFirst = "0000-01-01T00:00:00Z";
  // Fills up from the same position in kFirst: "2024-05" has seven characters and gets
  // "-01T00:00:00Z". A date that has a time stays as it is, and an empty one stays empty.
  if (!date.empty() && date.find('T') == date.npos) date += kFirst.substr(date.size());
  return date;
}

static bool IsOfType(std::string const& value, std::string_view type) {
  // The search begins behind a minus sign, so "-12" is a number and "-" alone is not. An empty
  // value would pass as well; KeepDescribed sorts those out before it asks.
  if (type == "Integer") return value.find_first_not_of("0123456789", value[0] == '-') == value.npos && value != "-";
  if (type == "Boolean") return value == "True" || value == "False";
  // Text and addresses are not looked into. Any other type, such as a structure, is refused
  // because its values cannot be checked here.
  return type == "Text" || type == "URI" || type == "URL";
}

// How packets describe properties that not every program knows.
struct Description {
  std::string schema, namespaceUri, prefix, name, type, category, text;
};

static XmpPath InDescriptions(std::string_view path) {
  // The result points into `path`, so a text made on the spot lasts just to the end of the
  // statement that uses it.
  return {"http://www.aiim.org/pdfa/ns/extension/", "pdfaExtension", path};
}
static std::string SchemaAt(size_t i) { return "schemas[" + std::to_string(i) + "]/pdfaSchema:"; }
// Goes behind SchemaAt. The name of the third property in the first schema is at
// "schemas[0]/pdfaSchema:property[2]/pdfaProperty:name".
static std::string PropertyAt(size_t i) { return "property[" + std::to_string(i) + "]/pdfaProperty:"; }

// Flattens the two levels: each property gets a Description of its own that repeats schema,
// namespace and prefix. A schema without properties gives none. The limits keep a packet with
// endless lists from costing endless time, at 100 times 100 descriptions.
static std::vector<Description> DescriptionsIn(XmpPacket const& packet) {
  constexpr size_t kMost = 100;  // schemas, and properties in each
  auto const countIn = [&](std::string const& array) {
    return std::min(packet.GetItems(InDescriptions(array)).size(), kMost);
  };
  std::vector<Description> descriptions;
  for (size_t i = 0, schemas = countIn("schemas"); i < schemas; i++) {
    std::string const schema = SchemaAt(i);
    for (size_t k = 0, count = countIn(schema + "property"); k < count; k++) {
      std::string const property = schema + PropertyAt(k);
      auto const read = [&](std::string const& field) { return packet.Get(InDescriptions(field)); };
      descriptions.push_back({read(schema + "schema"), read(schema + "namespaceURI"), read(schema + "prefix"),
                              read(property + "name"), read(property + "valueType"), read(property + "category"),
                              read(property + "description")});
    }
  }
  return descriptions;
}

static bool BeginsWithOneOf(std::string_view text, std::initializer_list<std::string_view> beginnings) {
  return std::any_of(beginnings.begin(), beginnings.end(),
                     [&](std::string_view one) { return text.substr(0, one.size()) == one; });
}

// Which standard a file follows: a copy gets a label of its own, or none.
static bool IsLabel(std::string_view namespaceUri) {
  return BeginsWithOneOf(namespaceUri,
                         {"http://www.aiim.org/pdfa/", "http://www.aiim.org/pdfe/", "http://www.npes.org/"});
}

// Its properties are told to archives as the texts that they are. For the others there are standards.
static bool IsPrivate(std::string_view namespaceUri) {
  // kPdfx needs its own test because it begins like the namespaces of the standards, yet holds
  // whatever entries a program made up.
  return namespaceUri == kPdfx || !BeginsWithOneOf(namespaceUri, {"http://ns.adobe.com/", "http://purl.org/dc/",
                                                                  "http://iptc.org/", "http://www.w3.org/"});
}

// Whether an archive wants a description of it although there is a standard for its namespace: that names others alone.
static bool IsAddition(XmpPacket::Property const& property, bool isOldest) {
  // A blank stands before and behind each name, and the search includes both, so that just whole
  // names match: "Date" is not found within "CreateDate".
  static constexpr std::pair<std::string_view, std::string_view> kNames[] = {
      {kDublinCore,
       " contributor coverage creator date description format identifier language publisher relation rights source "
       "subject title type "},
      {kXmp, " Advisory BaseURL CreateDate CreatorTool Identifier MetadataDate ModifyDate Nickname Thumbnails "},
      {kPdf, " Keywords PDFVersion Producer "},
      {kMediaManagement,
       " DerivedFrom DocumentID History InstanceID LastURL ManageTo ManageUI ManagedFrom Manager ManagerVariant "
       "RenditionClass RenditionOf RenditionParams SaveID VersionID Versions "},
  };
  bool const isNewer = property.namespaceUri == kXmp && (property.name == "Label" || property.name == "Rating");
  // PDF/A-1 is older than these two names and wants them described; later parts know them.
  if (isNewer) return isOldest;
  return std::any_of(std::begin(kNames), std::end(kNames), [&](auto const& known) {
    return property.namespaceUri == known.first && known.second.find(' ' + property.name + ' ') == known.second.npos;
  });
}

// Office programs say without a description that people can read a document who don't see it.
static Description const kAccessible = {
    "PDF/UA identification", "http://www.aiim.org/pdfua/ns/id/", "pdfuaid", "part", "Integer", "internal",
    "Part of ISO 14289"};

namespace {

// Writes descriptions into a packet, behind those that it has.
class Describing {
 public:
  // Takes stock of the schemas that the packet has, so that new properties are added behind theirs
  // and new schemas behind the last. If a namespace is described twice, the first description
  // counts.
  explicit Describing(XmpPacket& packet) : packet_(packet), count_(packet.GetItems(InDescriptions("schemas")).size()) {
    for (size_t i = 0; i < count_; i++) {
      std::string const place = SchemaAt(i);
      auto const read = [&](char const* field) { return packet.Get(InDescriptions(place + field)); };
      size_t const properties = packet.GetItems(InDescriptions(place + "property")).size();
      schemas_.try_emplace(read("namespaceURI"), Schema{read("prefix"), place, properties});
    }
  }

  // False where the packet knows the namespace by another prefix.
  bool CanAdd(Description const& one) {
    // Also registers a namespace that is new, still without a place in the packet. Add depends on
    // that, so this has to be called first for each description.
    return schemas_.try_emplace(one.namespaceUri, Schema{one.prefix, {}}).first->second.prefix == one.prefix;
  }

  // Writes one description and, before the first of a new namespace, its schema. With two schemas
  // present the new one goes to index 2. The caller makes sure that a property is not described
  // twice.
  void Add(Description const& one, std::string const& type) {
    Schema& schema = schemas_.at(one.namespaceUri);
    auto const write = [&](std::string const& field, std::string const& text, std::string const& other) {
      packet_.Set(InDescriptions(field), text.empty() ? other : text);
    };
    // The paths below use both prefixes, so the packet has to know them before the first write.
    packet_.Declare("pdfaSchema", "http://www.aiim.org/pdfa/ns/schema#");
    packet_.Declare("pdfaProperty", "http://www.aiim.org/pdfa/ns/property#");
    if (schema.place.empty()) {
      schema.place = SchemaAt(count_++);
      write(schema.place + "schema", one.schema, one.prefix);
      write(schema.place + "namespaceURI", one.namespaceUri, {});
      write(schema.place + "prefix", one.prefix, {});
    }
    std::string const property = schema.place + PropertyAt(schema.properties++);
    write(property + "name", one.name, {});
    write(property + "valueType", type, {});
    // Archives accept two categories; whatever is not "internal" is called "external".
    write(property + "category", one.category == "internal" ? one.category : "external", {});
    write(property + "description", one.text, one.name);
  }

 private:
  struct Schema {
    std::string prefix, place;  // without a place, it is not written yet
    size_t properties = 0;
  };
  XmpPacket& packet_;
  size_t count_;
  std::map<std::string, Schema> schemas_;  // by namespace
};

}  // namespace

// Properties that no archive knows by itself, such as the ones by which programs know an invoice. They stay with a
// description, as archives ask for.
static void KeepDescribed(XmpPacket const& old, XmpPacket& packet) {
  // The order decides which description a property gets: the document's own come first, then the
  // one for accessibility, then plain "Text" for private properties. Once a property has been
  // copied, later descriptions of it are passed over because the new packet has it already.
  std::vector<Description> descriptions = DescriptionsIn(old);
  descriptions.push_back(kAccessible);
  for (XmpPacket::Property const& one : old.Properties()) {
    if (IsPrivate(one.namespaceUri))
      descriptions.push_back({{}, one.namespaceUri, one.prefix, one.name, "Text", {}, {}});
  }
  constexpr size_t kMost = 500;
  // The limit cuts at the end, so described properties are kept before those that have just the
  // makeshift description.
  descriptions.resize(std::min(descriptions.size(), kMost));
  Describing describing(packet);
  for (Description const& one : descriptions) {
    if (!describing.CanAdd(one) || IsLabel(one.namespaceUri)) continue;
    // A name that cannot be one costs the property.
    Attempt([&] {
      XmpPath const path{one.namespaceUri, one.prefix, one.name};
      std::vector<std::string> const items = old.GetItems(path);
      bool const isText = std::none_of(items.begin(), items.end(), [](auto const& item) { return item.empty(); });
      std::string const type = items.size() > 1 ? "seq Text" : one.type;
      // Leaves out what is not there, what has an empty item, and what the new packet says
      // already, be it from an earlier round or from RenewPacket.
      if (items.empty() || !isText || !packet.GetItems(path).empty()) return;
      if (items.size() > 1) {
        packet.SetItems(path, items);
      } else if (IsOfType(items[0], type)) {
        packet.Set(path, items[0]);
      } else {
        return;
      }
      // Comes after the property was set, so nothing is described that did not get into the
      // packet.
      describing.Add(one, type);
    });
  }
}

// Brings entries that were changed directly in the information dictionary into XMP, cleaned of
// what XML cannot hold. Entries that nobody changed are left alone even where the two differ. A
// packet that cannot be read ends it without any change.
void ShareNewInformation(Document& document) {
  std::optional<XmpPacket> packet;
  if (MeetsDamage([&] { packet.emplace(ReadPacket(document.Store().Catalog())); })) return;
  for (SharedEntry const& entry : kShared) {
    if (entry.key == Names::Trapped || !HasChanged(document.Store().InfoDictionary(), entry.key)) continue;
    std::u16string const value = GetInfo(document, entry.key);
    // Saving renews the date of the last change anyway.
    bool const isOddChange = entry.key == Names::ModDate && !value.empty() && entry.ToXmp(value).empty();
    std::u16string const clean = isOddChange      ? Utf8ToUtf16(FormatDate(std::time(nullptr)))
                                 : entry.IsDate() ? value
                                                  : Cleaned(value);
    // Writes if cleaning changed the value or if XMP says something else. SetInfo then updates
    // both places.
    if (clean != value || clean != entry.FromXmp(*packet)) SetInfo(document, entry.key, clean);
  }
}

// Finds a changed date that has no XMP form and no counterpart in the packet either. A packet that
// cannot be read counts as having none.
bool HasNewOddDate(Document& document) {
  return std::any_of(std::begin(kShared), std::end(kShared), [&](SharedEntry const& entry) {
    bool const isNewDate = entry.IsDate() && HasChanged(document.Store().InfoDictionary(), entry.key);
    std::u16string const value = isNewDate ? GetInfo(document, entry.key) : std::u16string();
    if (value.empty() || !entry.ToXmp(value).empty()) return false;
    bool isInXmp = false;
    MeetsDamage([&] { isInXmp = !XmpPacket(ReadPacket(document.Store().Catalog())).Get(entry.path).empty(); });
    return !isInXmp;
  });
}

// Gives an empty text on success, or the first property that cannot be described, as
// "prefix:name". The descriptions are gathered in memory and stored at the end, so a failure
// leaves the document's packet as it was.
std::string DescribeProperties(Document& document) {
  QorObj const catalog = document.Store().Catalog();
  XmpPacket packet(ReadPacket(catalog));
  std::set<std::pair<std::string, std::string>> known;
  for (Description const& one : DescriptionsIn(packet)) known.emplace(one.namespaceUri, one.name);
  Describing describing(packet);
  bool isChanged = false, isOldest = packet.Get(kArchivePart) == "1";
  for (XmpPacket::Property const& one : packet.Properties()) {
    // A property in a known namespace is skipped when its type is unknown. For a private one the
    // same makes the whole call fail further down.
    bool const isAddition = IsAddition(one, isOldest) && !one.type.empty();
    if ((!IsPrivate(one.namespaceUri) && !isAddition) || IsLabel(one.namespaceUri)) continue;
    // Fails to insert what has a description already, and also a property that comes a second
    // time.
    if (!known.emplace(one.namespaceUri, one.name).second) continue;
    bool const isAccessible = one.namespaceUri == kAccessible.namespaceUri && one.name == kAccessible.name;
    Description const description =
        isAccessible ? kAccessible : Description{{}, one.namespaceUri, one.prefix, one.name, {}, {}, {}};
    if (one.type.empty() || !describing.CanAdd(description)) return one.prefix + ':' + one.name;
    describing.Add(description, isAccessible ? description.type : one.type);
    isChanged = true;
  }
  if (isChanged) WritePacket(catalog, packet.Text());
  return {};
}

// What was done to the document, in the words that all archives know.
static void KeepHistory(XmpPacket& old, XmpPacket& packet) {
  constexpr size_t kMost = 100;  // the newest steps
  auto const pathTo = [](size_t step, std::string const& rest) {
    return "History[" + std::to_string(step) + ']' + rest;
  };
  for (XmpPacket* const one : {&old, &packet}) {
    one->Declare("stEvt", "http://ns.adobe.com/xap/1.0/sType/ResourceEvent#");
  }
  size_t const count = old.GetItems({kMediaManagement, "xmpMM", "History"}).size();
  size_t kept = 0;
  // Starts so far in that the newest 100 remain: with 130 steps it takes those from 30 to 129.
  for (size_t i = count - std::min(count, kMost); i < count; i++) {
    bool isKept = false;
    for (char const* const field : {"action", "instanceID", "parameters", "softwareAgent", "when"}) {
      std::string const name = std::string("/stEvt:") + field;
      std::string const value = old.Get({kMediaManagement, "xmpMM", pathTo(i, name)});
      // A step loses a date that cannot be understood but keeps its other fields.
      if (value.empty() || (name == "/stEvt:when" && XmpDateToPdf(value).empty())) continue;
      packet.Set({kMediaManagement, "xmpMM", pathTo(kept, name)}, value);
      isKept = true;
    }
    // Moves on just when something was written, so a step without usable fields leaves no gap in
    // the new list.
    kept += isKept;
  }
}

// Builds the packet anew and takes over from the old one just what is known to be in order. The
// shared entries come first and are cleaned in both places, then standard properties, history and
// described ones. `add` has the last word before the packet is written, so its changes are not
// overwritten.
void RenewPacket(Document& document, std::function<void(XmpPacket& packet)> const& add) {
  QorObj const catalog = document.Store().Catalog();
  // Stays empty if the document has no packet or an unreadable one. The information dictionary is
  // then the sole source.
  auto old = std::make_unique<XmpPacket>();
  MeetsDamage([&] {
    if (HasPacket(catalog)) old = std::make_unique<XmpPacket>(ReadPacket(catalog));
  });
  XmpPacket packet;
  for (SharedEntry const& entry : kShared) {
    std::u16string value = GetInfo(document, entry.key);
    // Some programs say only the first of several authors here.
    bool const isFirst = entry.key == Names::Author && Utf16ToUtf8(value) == old->Get(entry.path);
    if (value.empty() || isFirst) value = entry.FromXmp(*old);
    // Dates go through XMP and back, which fills them up to the second and turns odd ones into an
    // empty text. PutInfo then leaves the entry out.
    value = entry.IsDate() ? Utf8ToUtf16(XmpDateToPdf(WholeDate(entry.ToXmp(value)))) : Cleaned(value);
    if (entry.key == Names::Trapped && !IsTrapped(value)) value.clear();
    // PutInfo does not write an entry that already reads as the value, so a title stored as a name
    // would stay a name. With the entry gone it is written as a string.
    RemoveEntry(document.Store().InfoDictionary(), entry.key);  // where it may be no text
    PutInfo(document, entry.key, value);
    if (entry.key == Names::Author && entry.FromXmp(*old) == value) {
      packet.SetItems(entry.path, old->GetItems(entry.path));  // each by himself
    } else if (entry.key != Names::Trapped) {                  // which is younger than some readers
      SetShared(packet, entry, value);
    }
  }
  static constexpr char kRights[] = "http://ns.adobe.com/xap/1.0/rights/";
  static constexpr XmpPath kTexts[] = {
      {kDublinCore, "dc", "rights"},
      {kDublinCore, "dc", "identifier"},
      {kDublinCore, "dc", "source"},
      {kDublinCore, "dc", "coverage"},
      {kMediaManagement, "xmpMM", "DocumentID"},
      {kMediaManagement, "xmpMM", "InstanceID"},
      {kRights, "xmpRights", "WebStatement"},
  };
  static constexpr XmpPath kLists[] = {
      {kDublinCore, "dc", "subject"},  {kDublinCore, "dc", "contributor"}, {kDublinCore, "dc", "language"},
      {kDublinCore, "dc", "relation"}, {kDublinCore, "dc", "publisher"},   {kDublinCore, "dc", "type"},
  };
  for (XmpPath const& path : kTexts) packet.Set(path, old->Get(path));
  for (XmpPath const& path : kLists) packet.SetItems(path, old->GetItems(path));
  XmpPath const dates{kDublinCore, "dc", "date"}, isProtected{kRights, "xmpRights", "Marked"};
  std::vector<std::string> days = old->GetItems(dates);
  auto const isNone = [](std::string const& day) { return XmpDateToPdf(day).empty(); };
  // One unreadable day costs just itself, not the list.
  days.erase(std::remove_if(days.begin(), days.end(), isNone), days.end());
  packet.SetItems(dates, days);
  if (IsOfType(old->Get(isProtected), "Boolean")) packet.Set(isProtected, old->Get(isProtected));
  for (std::string_view const name : {"title", "description", "rights"}) {
    XmpPath const path{kDublinCore, "dc", name};
    // Translations are taken over if the main text is still the old one. Beside a new title they
    // would translate something that is no longer said.
    if (packet.Get(path).empty() || packet.Get(path) != old->Get(path)) continue;
    for (XmpPacket::Translation const& translation : old->GetTranslations(path)) packet.Add(path, translation);
  }
  // The history is welcome but not needed, so an error in it does not stop the renewal.
  Attempt([&] { KeepHistory(*old, packet); });
  KeepDescribed(*old, packet);
  add(packet);
  WritePacket(catalog, packet.Text());
}

void FillMetadataSlots() {
  FillInfoSlots();
  Fill(PDMetadata::GetPacket,
       [](CoreDoc doc) { return HandOut(Utf8ToUtf16(ReadPacket(Document::Of(doc).Store().Catalog()))); });
  Fill(PDMetadata::SetPacket,
       [](CoreDoc doc, CoreTextHandle packet) { SetPacket(Document::Of(doc), Utf16ToUtf8(TextOf(packet))); });
  Fill(PDMetadata::GetObjectPacket, [](QorObj dictionary, CoreTextHandle* packet) {
    if (!packet) Fail(EngineError::BadArgument);
    // The result says whether there is a packet. Without one the caller's variable is not touched.
    if (!HasPacket(dictionary)) return Bool16(0);
    *packet = HandOut(Utf8ToUtf16(ReadPacket(dictionary)));
    return Bool16(1);
  });
  Fill(PDMetadata::SetObjectPacket, [](QorObj dictionary, CoreTextHandle packet) {
    std::string const text = Utf16ToUtf8(TextOf(packet));
    Document& document = Document::Of(dictionary);
    // The catalog's packet speaks for the document, so the information dictionary has to follow.
    // For other objects the text is just parsed and stored; bad XML raises before anything
    // changes.
    if (dictionary == document.Store().Catalog()) return SetPacket(document, text);
    WritePacket(dictionary, text.empty() ? text : PacketOf(text)->Text());
  });

  Fill(PDMetadata::GetProperty, [](CoreDoc doc, CoreTextHandle namespaceUri, CoreTextHandle path) {
    CallersPath const wanted(namespaceUri, path);
    return HandOut(Utf8ToUtf16(PacketOf(Document::Of(doc))->Get(wanted)));
  });
  Fill(PDMetadata::SetProperty,
       [](CoreDoc doc, CoreTextHandle namespaceUri, CoreTextHandle prefix, CoreTextHandle path, CoreTextHandle value) {
         CallersPath const wanted(namespaceUri, path, prefix);
         SetProperty(Document::Of(doc), wanted, Utf16ToUtf8(TextOf(value)));
       });
  Fill(PDMetadata::CountItems, [](CoreDoc doc, CoreTextHandle namespaceUri, CoreTextHandle path) {
    return static_cast<int32_t>(GetItems(doc, CallersPath(namespaceUri, path)).size());
  });
  Fill(PDMetadata::GetItem, [](CoreDoc doc, CoreTextHandle namespaceUri, CoreTextHandle path, int32_t index) {
    std::vector<std::string> const items = GetItems(doc, CallersPath(namespaceUri, path));
    // An index outside the list gives an empty text and no error, so callers can read on until
    // nothing comes.
    bool const isThere = index >= 0 && static_cast<size_t>(index) < items.size();
    return HandOut(isThere ? Utf8ToUtf16(items[index]) : std::u16string());
  });
  Fill(PDMetadata::SetItem, [](CoreDoc doc, CoreTextHandle namespaceUri, CoreTextHandle prefix, CoreTextHandle path,
                               int32_t index, CoreTextHandle value) {
    CallersPath const array(namespaceUri, path, prefix);
    // The index becomes part of the path: "subject" with index 2 is "subject[2]". SetProperty then
    // handles it like any other path and keeps shared entries in step, such as an author in the
    // list.
    std::string const item = array.path + '[' + std::to_string(index) + ']';
    SetProperty(Document::Of(doc), {array.namespaceUri, array.prefix, item}, Utf16ToUtf8(TextOf(value)));
  });

  Fill(PDMetadata::GetMergedKeywords, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    return HandOut(Utf8ToUtf16(Join(MergedKeywords(document, *PacketOf(document)))));
  });
  Fill(PDMetadata::MergeKeywords, [](CoreDoc doc) {
    Document& document = Document::Of(doc);
    std::unique_ptr<XmpPacket> const packet = PacketOf(document);
    std::vector<std::string> const keywords = MergedKeywords(document, *packet);
    // Nothing to merge, so the document gets neither an empty entry nor a packet.
    if (keywords.empty()) return;
    packet->Set(kKeywords, Join(keywords));
    // The subjects get the keywords one by one, while the two other places get them joined, so
    // that a later merge finds the same list in all three.
    packet->SetItems(kSubject, keywords);
    PutInfo(document, Names::Keywords, Utf8ToUtf16(Join(keywords)));
    WritePacket(document.Store().Catalog(), packet->Text());
  });
}
