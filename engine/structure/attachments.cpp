// Files embedded in a document. An attachment is its file specification.
#include <sys/stat.h>

#include <algorithm>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/api/raruziv_attachments.h"
#include "engine/base/file.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/codecs/filters.h"
#include "engine/crypto/crypto.h"
#include "engine/document/containers.h"
#include "engine/document/date.h"
#include "engine/document/handles.h"
#include "engine/document/metadata.h"
#include "engine/document/tree.h"
#include "engine/document/xmp.h"
#include "engine/objects/damage.h"
#include "engine/objects/watch.h"
#include "engine/structure/file_specifications.h"

namespace {

// Reads a whole file, and then knows what "Params" says of it.
class FileReader : public Reader {
 public:
  // The hash starts here because the data goes past only once: checksum and size are gathered
  // while the stream is being made, without a second reading of the file.
  explicit FileReader(CoreFile file) : file_(FileOf(file)), path_(file->path) { hasher_.Start(Digest::Md5); }

  // Each call goes on where the last one ended. Hash and position take the count that was really
  // read, not the one asked for, so a short last block is described correctly.
  size_t Read(char* buffer, size_t count) override {
    size_t const read = file_.Read(position_, buffer, count);
    hasher_.Add({buffer, read});
    position_ += read;
    return read;
  }

  // Call this once, after the reader has been read to its end: size and checksum cover only what
  // has passed through Read, and the hash is finished here.
  QorObj NewParameters() {
    QorObj const parameters = NewDictionary({});
    // Integers are made from int32_t, so for a file above 2147483647 bytes the entry is left out
    // rather than written with a wrong number.
    if (position_ <= INT32_MAX) PutEntry(parameters, Names::Size, NewInteger({}, static_cast<int32_t>(position_)));
    struct stat status;
    // Only a file on the disk has a path that stat can look up. For others, or when stat fails,
    // the present time stands in.
    bool const isOnDisk = file_.FileSystem() == DiskFileSystem() && !stat(path_.c_str(), &status);
    PutEntry(parameters, Names::ModDate, NewString({}, FormatDate(isOnDisk ? status.st_mtime : std::time(nullptr))));
    QorObj const checkSum = NewString({}, hasher_.Finish());
    SetHex(checkSum, true);
    PutEntry(parameters, Names::CheckSum, checkSum);
    return parameters;
  }

 private:
  // Borrowed: the file behind the handle must outlive the reader, which SetData keeps only for its
  // own duration.
  File& file_;
  std::string const path_;
  uint64_t position_ = 0;
  Hasher hasher_;
};

// In order of preference, as DataOf takes the first key that holds a stream.
constexpr Atom const* kPlatforms[] = {&Names::UF, &Names::F, &Names::Unix, &Names::DOS, &Names::Mac};

// The embedded file; null when there is none.
QorObj DataOf(QorObj specification) {
  QorObj const files = GetEntry(specification, Names::EF);
  for (Atom const* const key : kPlatforms) {
    QorObj const data = GetEntry(files, *key);
    // Entries of another type are passed over, so a malformed one under "UF" does not hide a good
    // one under "F".
    if (TypeOf(data) == ObjectType::Stream) return data;
  }
  return {};
}

// For calls that need the data: a specification that merely names a file is refused here, before
// anything is changed or written.
QorObj AttachmentOf(CoreAttachment handle) {
  QorObj const specification = DictionaryOf(handle);
  if (!DataOf(specification)) Fail(EngineError::BadArgument);
  return specification;
}

// Replaces the whole "EF" dictionary, so streams listed there before are no longer reached from
// this specification. The parameters must be made after the stream, whose making draws the file
// through the reader.
void SetData(QorObj specification, CoreFile file, QorObj dictionary, QorObj filterParameters) {
  FileReader reader(file);
  QorDoc const store = GetStore(specification);
  QorObj const data = NewStream(store, reader, Encoding::ByFilter, dictionary, filterParameters);
  PutEntry(data, Names::Params, reader.NewParameters());
  QorObj const files = NewDictionary(store);
  // One stream under both keys, for readers that know only the older "F".
  PutEntry(files, Names::F, data);
  PutEntry(files, Names::UF, data);
  PutEntry(specification, Names::EF, files);
}

// What people call the attachments of a document. Other programs list them under keys that say nothing of it.
class AttachmentNames : public DocumentPart {
 public:
  explicit AttachmentNames(Document& document) : document_(document) {}

  // Brings the set up to date in the cheapest way that holds. With an unchanged tree, only changed
  // attachments are read again; with exactly one more entry, which is the expected one, that is
  // added too; in any other case all names are read anew.
  void Refresh(QorObj tree) {
    uint64_t const version = IsDictionary(tree) ? NameTree(tree).Version() : 0;
    // Whoever adds thousands need not wait for all names each time.
    bool const isLastOneMore = tree == tree_ && version == version_ + 1 && last_ &&
                               NameTree(tree).Find(EncodeTextString(FileNameIn(last_))) == last_;
    if (isLastOneMore || (tree == tree_ && version == version_)) {
      // Emptied on use, so that the same attachment is not taken for a newcomer at the next
      // version.
      if (isLastOneMore) Add(std::exchange(last_, {}));
      // The former name stays in the set until the next full reading. Until then it just counts as
      // taken.
      for (QorObj const changed : watch_.TakeChanges()) names_.insert(FileNameIn(changed));
    } else {
      names_.clear();
      watch_ = ObjectWatch(document_.Store());
      if (IsDictionary(tree)) {
        for (NameTree::Entry const& entry : NameTree(tree).Entries()) Add(entry.value);
      }
    }
    watch_.Accept();
    tree_ = tree;
    version_ = version;
  }

  bool Has(std::u16string const& name) const { return names_.count(name); }
  // Only a hint: Refresh believes it when the tree has grown by one version and holds this object
  // under its own file name.
  void Expect(QorObj specification) { last_ = specification; }  // which the caller lists next

 private:
  void Add(QorObj specification) {
    names_.insert(FileNameIn(specification));
    watch_.Add(specification);
  }

  Document& document_;
  std::unordered_set<std::u16string> names_;
  ObjectWatch watch_;  // of the attachments
  QorObj tree_, last_;
  uint64_t version_ = 0;
};

// The last part of a path, with a number when the document has an attachment under that name.
std::u16string FreeName(Document& document, std::string_view path) {
  // Without a slash, rfind gives npos, and npos + 1 wraps to 0, so the whole path is the name.
  std::u16string const name = PathToUtf16(path.substr(path.rfind('/') + 1));
  size_t const point = name.rfind('.');
  // The number goes before the last extension: "report.pdf" becomes "report (2).pdf". A point at
  // the very start begins no extension, so ".profile" becomes ".profile (2)".
  size_t const end = point == 0 || point == name.npos ? name.size() : point;
  QorObj const tree = GetEntry(GetEntry(document.Store().Catalog(), Names::Names), Names::EmbeddedFiles);
  AttachmentNames& names = document.Part<AttachmentNames>();
  names.Refresh(tree);
  auto const numbered = [&](int number) {
    if (number == 1) return name.empty() ? u"attachment" : name;
    return name.substr(0, end) + u" (" + Utf8ToUtf16(std::to_string(number)) + u")" + name.substr(end);
  };
  auto const isTaken = [&](int number) {
    std::u16string const wanted = numbered(number);
    // Both are asked, since an attachment may be listed under a key that differs from its file
    // name.
    return names.Has(wanted) || (IsDictionary(tree) && !IsNull(NameTree(tree).Find(EncodeTextString(wanted))));
  };
  // There may be thousands of one name.
  int taken = 0, free = 1;
  // Doubles until a number is free, then halves the gap, with `taken` always in use (or 0) and
  // `free` always free. With 1 to 5 in use, it tries 1, 2, 4 and 8, then 6 and 5, and gives 6.
  // Where numbers have gaps, the result is free but need not be the lowest: with 1, 2 and 4 in use
  // it is 5, not 3.
  for (; isTaken(free); free *= 2) taken = free;
  while (free - taken > 1) {
    int const middle = taken + (free - taken) / 2;
    (isTaken(middle) ? taken : free) = middle;
  }
  return numbered(free);
}

// Whether the document is an archive that says of each attachment what it is to it, as invoices do.
class ArchiveOfFiles : public DocumentPart {
 public:
  explicit ArchiveOfFiles(Document& document) : document_(document) {}

  bool IsOne() {
    QorObj const catalog = document_.Store().Catalog(), packet = GetEntry(catalog, Names::Metadata);
    if (packet == packet_) return isOne_;
    // Remembered before the reading, so that a packet that cannot be read is tried once and then
    // counts as no such archive.
    packet_ = packet;
    std::string part;
    Attempt([&] { part = XmpPacket(ReadPacket(catalog)).Get({"http://www.aiim.org/pdfa/ns/id/", "pdfaid", "part"}); });
    return isOne_ = part == "3" || part == "4";
  }

 private:
  Document& document_;
  QorObj packet_;
  bool isOne_ = false;
};

// Needs the embedded stream in place, since the media type is written to the stream and the
// relationship to the specification.
void Associate(Document& document, QorObj attachment) {
  QorObj const catalog = document.Store().Catalog(), data = DataOf(attachment);
  PutEntry(attachment, MakeAtom("AFRelationship"), NewName({}, "Unspecified"));
  PutEntry(data, Names::Subtype, NewName({}, MediaTypeOf(attachment)));
  Append(NeedArray(GetStore(catalog), catalog, KeyIn(catalog, "AF")), attachment);
}

// The result is not yet in the tree of embedded files; listing it is left to the caller.
QorObj CreateAttachment(Document& document, CoreFile file, Atom const* filters, int32_t filterCount,
                        QorObj filterParameters) {
  FileOf(file);
  if (filterCount < 0 || (filterCount && !filters)) Fail(EngineError::BadArgument);
  QorObj const dictionary = NewDictionary({}), names = NewArray({});
  for (int32_t i = 0; i < filterCount; i++) Append(names, NewName({}, filters[i]));
  PutEntry(dictionary, Names::Type, NewName({}, Names::EmbeddedFile));
  if (filterCount) PutEntry(dictionary, Names::Filter, names);
  QorObj const specification = NewFileSpecification(document, FreeName(document, file->path));
  SetData(specification, file, dictionary, filterParameters);
  // Must follow FreeName, whose Refresh still needs the attachment expected before this one.
  document.Part<AttachmentNames>().Expect(specification);
  return specification;
}

void UpdateAttachment(QorObj specification, CoreFile file) {
  // A new stream, since attachments may share one.
  QorObj const dictionary = NewDictionary({});
  PutEntry(dictionary, Names::Type, NewName({}, Names::EmbeddedFile));
  PutEntry(dictionary, Names::Subtype, GetEntry(DataOf(specification), Names::Subtype));
  PutEntry(dictionary, Names::Filter, NewName({}, Names::FlateDecode));
  // Fetched before SetData, after which DataOf finds the new stream, whose parameters have no
  // creation date.
  QorObj const made = GetEntry(GetEntry(DataOf(specification), Names::Params), Names::CreationDate);
  SetData(specification, file, dictionary, {});
  PutEntry(GetEntry(DataOf(specification), Names::Params), Names::CreationDate, made);
}

// Decodes in blocks of 65536 bytes, so that large attachments are never held in memory whole.
void WriteAttachment(QorObj specification, File& file) {
  QorObj const data = DataOf(specification), size = GetEntry(GetEntry(data, Names::Params), Names::Size);
  FlateEnd end = FlateEnd::Good;
  std::unique_ptr<Reader> const reader = OpenStream(data, StreamMode::Decoded, &end);
  std::vector<char> buffer(1 << 16);
  uint64_t position = 0;
  while (size_t const count = reader->Read(buffer.data(), buffer.size())) {
    file.Write(position, buffer.data(), count);
    position += count;
  }
  // A target that was longer keeps no tail of its former content.
  if (file.Size() > position) file.SetSize(position);
  // Some programs leave out the mark at the end of packed data.
  bool const isAll = TypeOf(size) == ObjectType::Integer && static_cast<uint64_t>(GetInteger(size)) == position;
  // A missing end mark is forgiven when "Size" equals the number of bytes decoded: 5000 promised
  // and 5000 written means nothing is lost. Without a matching "Size" it is reported as damage,
  // after the decoded bytes have been written.
  if (end != FlateEnd::Good && !isAll) MeetDamage(data, Damage::Accept, "has lost the end of its data");
}

}  // namespace

void FillAttachmentSlots() {
  Fill(RARuziv::IsAttachmentValid,
       [](CoreAttachment attachment) { return Bool16(bool(DataOf(FindDictionary(attachment)))); });
  Fill(RARuziv::GetAttachmentFromObject, [](QorObj object) {
    // A name or data is enough. A specification with a name alone thus gets a handle, though
    // IsAttachmentValid answers no for it.
    bool const isBroken = !IsDictionary(object) || (FileNameIn(object).empty() && !DataOf(object));
    if (isBroken) Fail(EngineError::BadObject);
    return HandleOf<CoreAttachment>(object);
  });
  Fill(RARuziv::GetAttachmentObject, [](CoreAttachment attachment) { return FindDictionary(attachment); });
  Fill(RARuziv::GetAttachmentName,
       [](CoreAttachment attachment) { return HandOut(FileNameIn(DictionaryOf(attachment))); });
  Fill(RARuziv::GetAttachmentSize, [](CoreAttachment attachment) {
    // Capped, since the slot returns an int32_t and a larger length would not fit.
    return static_cast<int32_t>(std::min<uint64_t>(GetStreamLength(DataOf(AttachmentOf(attachment))), INT32_MAX));
  });

  Fill(RARuziv::CreateAttachment, [](QorDoc store, CoreFile file, Atom const* filters, int32_t filterCount,
                                     QorObj parameters, void*, void*, void*) {
    Document& document = Document::Of(store);
    QorObj const attachment = CreateAttachment(document, file, filters, filterCount, parameters);
    if (document.Part<ArchiveOfFiles>().IsOne()) Associate(document, attachment);
    return HandleOf<CoreAttachment>(attachment);
  });
  Fill(RARuziv::UpdateAttachment, [](CoreAttachment attachment, CoreFile file, void*, void*, void*) {
    UpdateAttachment(AttachmentOf(attachment), file);
  });
  Fill(RARuziv::WriteAttachment,
       [](CoreAttachment attachment, CoreFile file) { WriteAttachment(AttachmentOf(attachment), FileOf(file)); });
}
