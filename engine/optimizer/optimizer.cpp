#include "engine/optimizer/optimizer.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/api/kx_extras.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/base/tables.h"
#include "engine/content/used_resources.h"
#include "engine/document/document_copy.h"
#include "engine/document/pages.h"
#include "engine/document/progress.h"
#include "engine/document/replacement.h"
#include "engine/document/save.h"
#include "engine/document/stream_target.h"
#include "engine/document/xmp.h"
#include "engine/editing/cut_fonts.h"
#include "engine/optimizer/duplicates.h"
#include "engine/optimizer/pictures.h"
#include "engine/optimizer/streams.h"
#include "engine/structure/signatures.h"
#include "engine/writing/writer.h"

namespace {

using Share = std::function<void(double share)>;

// From one share of the work to another.
Share Part(Share const& all, double from, double to) {
  return [&all, from, to](double share) { all(from + share * (to - from)); };
}

// Both answer whether there were any.

bool DropThumbnails(Document& copy) {
  bool hadOne = false;
  Pages& pages = copy.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    hadOne |= HasEntry(pages.At(i), Names::Thumb);
    RemoveEntry(pages.At(i), Names::Thumb);
  }
  return hadOne;
}

// Also of files that this one was put together from: their titles, authors and dates stay beside their pages and tags.
bool IsInformation(QorObj object) {
  if (!IsDictionary(object) || HasEntry(object, Names::Type) || HasEntry(object, Names::Subtype)) return false;
  Atom const makers[] = {Names::Author, Names::Creator, Names::Producer};
  return std::any_of(std::begin(makers), std::end(makers),
                     [object](Atom key) { return TypeOf(GetEntry(object, key)) == ObjectType::String; });
}

// Looks through all that lies in one indirect object.
bool DropMetadataIn(QorObj object) {
  // With their types: fonts, layers and the like may have the same names.
  static std::pair<Atom, ObjectType> const anywhere[] = {{Names::Metadata, ObjectType::Stream},
                                                         {Names::PieceInfo, ObjectType::Dictionary},
                                                         {MakeAtom("LastModified"), ObjectType::String},
                                                         {MakeAtom("SpiderInfo"), ObjectType::Dictionary},
                                                         {MakeAtom("PTEX.FileName"), ObjectType::String}};
  static std::vector<Atom> const information = {Names::Title,   Names::Author,   Names::Subject,      Names::Keywords,
                                                Names::Creator, Names::Producer, Names::CreationDate, Names::ModDate};
  bool hadOne = false;
  std::vector<QorObj> open = {object};
  auto const remove = [&](QorObj from, std::vector<Atom> const& keys) {
    for (Atom const key : keys) {
      if (!HasEntry(from, key)) continue;
      RemoveEntry(from, key);
      hadOne = true;
    }
  };
  while (!open.empty()) {
    QorObj const next = open.back();
    open.pop_back();
    for (auto const& [key, type] : anywhere) {
      if (!IsArray(next) && TypeOf(GetEntry(next, key)) == type) remove(next, {key});
    }
    if (IsInformation(next)) remove(next, information);
    EnumerateEntries(next, [&](QorObj, QorObj value) {
      if ((IsArray(value) || IsDictionary(value)) && !IsIndirect(value)) open.push_back(value);
      return true;
    });
  }
  return hadOne;
}

bool DropMetadata(Document& copy) {
  bool hadOne = HasEntry(copy.Store().Trailer(), Names::Info);
  RemoveEntry(copy.Store().Trailer(), Names::Info);
  for (QorObj const object : copy.Store().IndirectObjects()) {
    ObjectType const type = IsReadable(object) ? TypeOf(object) : ObjectType::Null;
    bool const hasEntries = type == ObjectType::Array || type == ObjectType::Dictionary || type == ObjectType::Stream;
    if (hasEntries) hadOne |= DropMetadataIn(object);
  }
  return DropPictureNotes(copy) || hadOne;
}

// Which know neither object streams nor JPEG 2000.
OptimizerSettings ForOldStandards(OptimizerSettings settings) {
  settings.Set(OptimizerOption::ObjectStreams, false);
  for (OptimizerSettings::Pictures& pictures : settings.pictures) {
    if (pictures.recompression == ImageCompression::JPX) pictures.recompression = ImageCompression::DCT;
  }
  return settings;
}

void Write(Document& document, Document& copy, OptimizerSettings const& settings, File& target, Share const& progress) {
  WriteSettings write;
  PdfVersion const version = copy.Version();
  write.major = version.major;
  write.minor = version.minor;
  write.encryption = document.EncryptionToSave();
  write.objectStreams = settings.Has(OptimizerOption::ObjectStreams);
  write.packing = 10;
  std::vector<EntryId> standIns;
  if (settings.Has(OptimizerOption::MergeDuplicates)) standIns = FindDuplicates(copy.Store());
  write.standIns = &standIns;
  if (!settings.Has(OptimizerOption::Linearize)) {
    write.progress = progress;
    WriteWhole(copy.Store(), target, write);
    return;
  }
  std::unique_ptr<File> plain = MakeTemporaryFile();
  std::shared_ptr<Encryption const> const encryption = std::exchange(write.encryption, nullptr);
  write.keepsCryptFilters = true;
  WriteWhole(copy.Store(), *plain, write);
  write.keepsCryptFilters = false;
  std::unique_ptr<ObjectStore> const store = ObjectStore::Open(std::move(plain), Damage::Repair);
  store->SuppressErrors(Has(copy.Flags(), DocumentFlags::SuppressErrors));
  write.standIns = nullptr;
  write.encryption = encryption;
  write.isLinearized = true;
  write.progress = progress;
  WriteWhole(*store, target, write);
}

}  // namespace

std::unique_ptr<File> Optimize(Document& document, OptimizerSettings const& wanted, Share const& progress) {
  if (document.Store().Lock()) Fail(EngineError::PasswordNeeded);
  document.Settle(Purpose::Reading);
  DocumentFile const& source = document.Source();
  bool const isInFile =
      source.file && !document.Store().IsChanged() && document.EncryptionToSave() == document.Store().FileEncryption();
  std::unique_ptr<File> result = MakeTemporaryFile();
  auto const copyAsItIs = [&] {
    document.CheckFile();
    result->SetSize(0);
    CopyBytes(*source.file, *result);
    document.CheckFile();
    return std::move(result);
  };
  if (isInFile && SignsFile(document)) {
    // It signs the bytes. Any other copy fails where something is lost, and so shall this one.
    if (Has(document.Flags(), DocumentFlags::WasRepaired)) DocumentCopy{document};
    progress(1);
    return copyAsItIs();
  }

  document.Settle(Purpose::Saving, SaveFlags::Full | SaveFlags::Copy);  // new fonts are embedded then, for example
  bool const isOldStandard = StandardCheck::beforeSaving(document);
  DocumentCopy const copy(document);
  OptimizerSettings const settings = isOldStandard ? ForOldStandards(wanted) : wanted;
  progress(0.1);
  bool mayGrow = settings.Has(OptimizerOption::Linearize) ||
                 (!settings.Has(OptimizerOption::ObjectStreams) && document.Store().Facts().hasObjectStreams);
  if (settings.Has(OptimizerOption::DropThumbnails)) mayGrow |= DropThumbnails(*copy);
  if (settings.Has(OptimizerOption::DropMetadata)) mayGrow |= DropMetadata(*copy);
  if (settings.Has(OptimizerOption::DropUnusedObjects)) DropUnusedResources(*copy);
  if (settings.Has(OptimizerOption::SubsetFonts)) {
    CutFonts(*copy, isOldStandard ? GlyphLists::Added : GlyphLists::Dropped, [&](int32_t) { progress(0.1); });
  }
  ShrinkPictures(*copy, settings, Part(progress, 0.1, 0.5));
  if (settings.Has(OptimizerOption::CompressStreams)) PackStreams(*copy, Part(progress, 0.5, 0.9));
  Write(document, *copy, settings, *result, Part(progress, 0.9, 1));

  bool const isSound = !document.Store().Facts().wasRepaired && document.Store().Errors().empty();
  return isInFile && isSound && !mayGrow && result->Size() >= source.file->Size() ? copyAsItIs() : std::move(result);
}

// ---- For callers ----------------------------------------------------------------------------------------------------

struct CoreOptimizerBody {
  OptimizerSettings settings;
};

namespace {

OptimizerSettings& SettingsOf(CoreOptimizer optimizer) {
  if (!optimizer) Fail(EngineError::BadArgument);
  return optimizer->settings;
}

OptimizerSettings::Pictures& PicturesOf(CoreOptimizer optimizer, OptimizerImageKind kind) {
  auto& pictures = SettingsOf(optimizer).pictures;
  if (static_cast<size_t>(kind) >= pictures.size()) Fail(EngineError::BadArgument);
  return pictures[static_cast<size_t>(kind)];
}

void PutInPlace(Document& document, File const& file, CoreFileSystem const* fileSystem, CorePath path) {
  if (fileSystem && fileSystem != DiskFileSystem()) return FillStream(fileSystem, path, file, document);
  FilePlace const place(nullptr, path);
  if (!place.DiskPath()) Fail(EngineError::BadArgument);
  Replacement replacement(*place.DiskPath());
  CopyBytes(file, replacement.Target());
  replacement.Commit();
}

}  // namespace

void FillOptimizerSlots() {
  Fill(KXExtras::CreateOptimizer, [] { return new CoreOptimizerBody; });
  Fill(KXExtras::DestroyOptimizer, [](CoreOptimizer optimizer) { delete optimizer; });
  Fill(KXExtras::SetImageSettings, [](CoreOptimizer optimizer, OptimizerImageKind kind, int16_t maxResolution,
                                      int16_t resampleTo, ImageCompression recompression, ImageQuality quality) {
    PicturesOf(optimizer, kind) = {maxResolution, resampleTo, recompression, quality};
  });
  Fill(KXExtras::GetImageSettings, [](CoreOptimizer optimizer, OptimizerImageKind kind, int16_t* maxResolution,
                                      int16_t* resampleTo, ImageCompression* recompression, ImageQuality* quality) {
    OptimizerSettings::Pictures const& pictures = PicturesOf(optimizer, kind);
    *maxResolution = pictures.maxResolution;
    *resampleTo = pictures.resampleTo;
    *recompression = pictures.recompression;
    *quality = pictures.quality;
  });
  Fill(KXExtras::SetOptimizerOption, [](CoreOptimizer optimizer, OptimizerOption option, uint8_t on) {
    if (static_cast<size_t>(option) >= SettingsOf(optimizer).options.size()) Fail(EngineError::BadArgument);
    optimizer->settings.Set(option, on);
  });
  Fill(KXExtras::GetOptimizerOption, [](CoreOptimizer optimizer, OptimizerOption option) {
    bool const isKnown = static_cast<size_t>(option) < SettingsOf(optimizer).options.size();
    return uint16_t(isKnown && optimizer->settings.Has(option));
  });
  Fill(KXExtras::Optimize,
       [](CoreDoc doc, CorePath path, CoreFileSystem const* fileSystem, CoreOptimizer optimizer,
          CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel, void* cancelData) {
         constexpr int32_t kSteps = 1000;
         Document& document = Document::Of(doc);
         struct Reference {  // a procedure of the caller may close the document
           Document& document;
           explicit Reference(Document& document) : document(document) { document.Retain(); }
           ~Reference() { document.Release(); }
         } const reference(document);
         OptimizerSettings const settings = SettingsOf(optimizer);
         Progress progress(monitor, monitorData, cancel, cancelData, kSteps);
         std::unique_ptr<File> const file =
             Optimize(document, settings, [&](double share) { progress.Reach(static_cast<int32_t>(share * kSteps)); });
         PutInPlace(document, *file, fileSystem, path);
       });
}
