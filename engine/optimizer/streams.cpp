#include "engine/optimizer/streams.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/workers.h"
#include "engine/codecs/codec.h"
#include "engine/document/pages.h"
#include "engine/imagecodecs/image_codecs.h"
#include "engine/images/image.h"
#include "engine/images/new_image.h"
#include "engine/objects/handle.h"
#include "engine/optimizer/idle_moves.h"

namespace {

constexpr size_t kMostAtOnce = size_t{1} << 26, kMostOfOne = size_t{1} << 28;  // bytes of data as they are unpacked

struct Job {
  QorObj stream;
  uint64_t oldSize;
  int32_t undone;            // filters
  bool isImageData = false;  // which other filters encode
  bool isJpeg = false;
  bool isPacked = false;  // once more, by Flate
  bool isPageContent = false;
  std::string data = {};
  size_t dropped = 0;                         // of these
  std::optional<FilterParameters> rows = {};  // of samples, which a predictor may help
  bool hasPredictor = false;
};

int32_t CountFilters(QorObj filter) { return IsArray(filter) ? CountItems(filter) : !IsNull(filter); }
QorObj FilterAt(QorObj filter, int32_t index) { return IsArray(filter) ? GetItem(filter, index) : filter; }

std::optional<FilterParameters> RowsOf(QorObj stream) {
  if (GetName(GetEntry(stream, Names::Subtype)) == Names::Image) {
    try {
      return RowPrediction(Image::Of(stream).shape);
    } catch (CoreError const&) {  // a name for its colors that only its page knows
      return std::nullopt;
    }
  }
  QorObj const old = FilterAt(GetEntry(stream, Names::DecodeParms), 0);
  if (GetInteger(GetEntry(old, Names::Predictor)) < 2) return std::nullopt;
  auto const get = [&](Atom key, int otherwise) {
    return HasEntry(old, key) ? GetInteger(GetEntry(old, key)) : otherwise;
  };
  FilterParameters parameters;
  parameters.predictor = 15;
  parameters.colors = get(Names::Colors, 1);
  parameters.bitsPerComponent = get(Names::BitsPerComponent, 8);
  parameters.columns = get(Names::Columns, 1);
  return parameters;
}

uint64_t StoredSize(ObjectStore& store, QorObj stream) {
  return store.StoredSize(static_cast<objects::StreamNode&>(*store.ValueOf(objects::PayloadOf(stream)).AsNode()));
}

std::optional<Job> JobFor(ObjectStore& store, QorObj stream) {
  // Programs that know nothing of PDF look for metadata in the file.
  if (GetName(GetEntry(stream, Names::Type)) == Names::Metadata) return std::nullopt;
  QorObj const filter = GetEntry(stream, Names::Filter);
  int32_t const count = CountFilters(filter);
  if (GetName(FilterAt(filter, 0)) == Names::Crypt) return std::nullopt;  // which says how the stream is encrypted
  auto const kindAt = [&](int32_t index) { return ImageFilterOf(AtomText(GetName(FilterAt(filter, index)))); };
  int32_t undone = 0;
  while (undone < count && kindAt(undone) == ImageFilter::None) undone++;
  Job job{stream, StoredSize(store, stream), undone};
  job.isImageData = undone < count;
  job.isJpeg = undone + 1 == count && kindAt(undone) == ImageFilter::Dct;
  if (count && !undone && !job.isJpeg) return std::nullopt;
  std::optional<std::string> data = ReadWhole(stream, kMostOfOne);
  if (!data) return std::nullopt;
  job.data = std::move(*data);
  if (!job.isImageData) job.rows = RowsOf(stream);
  return job;
}

// Judges by some rows from the middle.
bool DoesPredictorHelp(FilterParameters const& rows, std::string_view data) {
  constexpr int kQuick = 3;
  constexpr size_t kMostTried = size_t{1} << 19;
  size_t const row = (size_t(rows.colors) * rows.bitsPerComponent * rows.columns + 7) / 8;
  if (row && data.size() > kMostTried) data = data.substr(data.size() / 2 / row * row, std::max(kMostTried, row));
  return Encode("FlateDecode", rows, data, kQuick).size() < Deflate(data, kQuick).size();
}

// Both run on any thread.

void Shorten(Job& job) {
  size_t const size = job.data.size();
  if (job.isPageContent && !job.isImageData) DropIdleMoves(job.data);
  job.dropped = size - job.data.size();
}

// `hasSaved`: much has been dropped already, and time counts more than the last hundredths.
void Pack(Job& job, bool hasSaved) {
  if (job.isJpeg) IgnoreFailure([&] { job.data = RepackJpeg(job.data); });
  if (job.isImageData) return;
  constexpr int kSmallest = 10, kSmall = 9, kQuick = 8;  // 12 takes half as long again for a thousandth
  constexpr size_t kLarge = 1 << 19, kHuge = 1 << 22;
  int level = hasSaved && job.data.size() > kLarge ? kSmall : kSmallest;
  if ((hasSaved && job.isPageContent) || job.data.size() > kHuge) level = kQuick;
  if (job.rows) {
    try {
      job.hasPredictor = DoesPredictorHelp(*job.rows, job.data);
    } catch (CoreError const&) {  // rows that no image has
    }
  }
  job.data = Encode("FlateDecode", job.hasPredictor ? *job.rows : FilterParameters(), job.data, level);
}

void Store(Job const& job) {
  QorObj const filter = GetEntry(job.stream, Names::Filter), old = GetEntry(job.stream, Names::DecodeParms);
  int32_t const count = CountFilters(filter);
  constexpr size_t kEntries = 70;  // bytes that tell of a predictor
  if (job.data.size() + (job.hasPredictor ? kEntries : 0) >= job.oldSize) return;
  QorObj const entries = NewDictionary({});
  if (!job.isImageData) {
    PutEntry(entries, Names::Filter, NewName({}, Names::FlateDecode));
    if (job.hasPredictor) PutEntry(entries, Names::DecodeParms, NewParameters(*job.rows));
  } else {
    QorObj const filters = NewArray({}), parameters = NewArray({});
    if (job.isPacked) {
      InsertItem(filters, 0, NewName({}, Names::FlateDecode));
      InsertItem(parameters, 0, {});
    }
    for (int32_t i = job.undone; i < count; i++) {
      InsertItem(filters, CountItems(filters), FilterAt(filter, i));
      InsertItem(parameters, CountItems(parameters), FilterAt(old, i));
    }
    PutEntry(entries, Names::Filter, filters);
    if (!IsNull(old)) PutEntry(entries, Names::DecodeParms, parameters);
  }
  ViewReader data(job.data);
  ReplaceStreamData(job.stream, data, Encoding::AsGiven, entries);
  Destroy(entries);
}

std::unordered_set<uint64_t> FindPageContents(Document& document) {
  std::unordered_set<uint64_t> streams;
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    QorObj const contents = GetEntry(pages.At(i), Names::Contents);
    streams.insert(contents.value);
    if (!IsArray(contents)) continue;
    for (int32_t j = 0; j < CountItems(contents); j++) streams.insert(GetItem(contents, j).value);
  }
  return streams;
}

void PackAll(std::vector<Job>& jobs, std::function<bool(int)> const& goesOn) {
  int const count = static_cast<int>(jobs.size());
  ShareWork(
      count, [&](int index) { Shorten(jobs[index]); }, goesOn);
  size_t dropped = 0, left = 0;
  for (Job const& job : jobs) {
    if (!job.isPageContent) continue;
    dropped += job.dropped;
    left += job.data.size();
  }
  // The smallest level takes five times as long, for three hundredths of text.
  bool const hasSaved = dropped > left / 24;
  ShareWork(
      count, [&](int index) { Pack(jobs[index], hasSaved); }, goesOn);
}

}  // namespace

void PackStreams(Document& document, std::function<void(double share)> const& progress) {
  ObjectStore& store = document.Store();
  std::vector<QorObj> const objects = store.IndirectObjects();
  std::unordered_set<uint64_t> const pageContents = FindPageContents(document);
  std::vector<Job> jobs;
  size_t waiting = 0;
  for (size_t i = 0; i < objects.size(); i++) {
    std::optional<Job> job;
    if (IsReadable(objects[i]) && TypeOf(objects[i]) == ObjectType::Stream) {
      Attempt([&] { job = JobFor(store, objects[i]); });
    }
    if (job) {
      job->isPageContent = pageContents.count(objects[i].value);
      waiting += job->data.size();
      jobs.push_back(std::move(*job));
    }
    if (waiting < kMostAtOnce && i + 1 < objects.size()) continue;
    double const share = double(i) / double(objects.size());
    PackAll(jobs, [&](int) {
      progress(share);
      return true;
    });
    for (Job const& each : jobs) Store(each);
    jobs.clear();
    waiting = 0;
  }
}

bool DropPictureNotes(Document& document) {
  ObjectStore& store = document.Store();
  bool hadOne = false;
  for (QorObj const object : store.IndirectObjects()) {
    if (!IsReadable(object) || TypeOf(object) != ObjectType::Stream) continue;
    QorObj const filter = GetEntry(object, Names::Filter);
    if (GetName(FilterAt(filter, CountFilters(filter) - 1)) != Names::DCTDecode) continue;
    Attempt([&] {
      std::optional<Job> job = JobFor(store, object);
      if (!job || !job->isJpeg) return;
      std::string rest = DropJpegNotes(job->data);
      if (rest.size() == job->data.size()) return;
      job->data = std::move(rest);
      if (job->undone) {  // as programs do with pages that are mostly white
        std::string packed = Deflate(job->data);
        job->isPacked = packed.size() < job->data.size();
        if (job->isPacked) job->data = std::move(packed);
      }
      job->oldSize = UINT64_MAX;
      Store(*job);
      hadOne = true;
    });
  }
  return hadOne;
}
