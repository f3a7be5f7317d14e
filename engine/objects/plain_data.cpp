/*
 * Keeps data plain and compresses them on first demand through Packed. An object joins a list that
 * belongs to the thread when it is made, and its constructor packs the oldest members to make
 * room. Packing or destruction takes it out again through Leave, so being in the list and having
 * `plain_` go together.
 */
#include "engine/objects/plain_data.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/thread.h"
#include "engine/codecs/codec.h"

struct PlainData::CrowdOfThread : ThreadPart {
  std::shared_ptr<Crowd> const crowd = std::make_shared<Crowd>();
};

namespace {

std::string_view TextOf(PictureBytes const& bytes) {
  return {reinterpret_cast<char const*>(bytes.data()), bytes.size()};
}

// Each row says how it is predicted, so that any way will do. Some of them tell which is the best.
std::string Pack(std::string_view data, FilterParameters rows) {
  if (rows.predictor < 2) return Deflate(data);
  constexpr size_t kPieces = 8, kPiece = size_t{1} << 14;
  constexpr int kNone = 10, kAbove = 12, kPaeth = 14, kQuick = 1;
  size_t const row = size_t(rows.columns) * size_t(rows.colors) * size_t(rows.bitsPerComponent) / 8;
  std::string some;
  for (size_t i = 0; i < kPieces; i++) {
    // Whole rows from eight places, at least two at a time, since predictor 12 looks at the row
    // above. Rows of 3000 bytes give five at a time, 15000 bytes.
    some += data.substr(data.size() * i / kPieces / row * row, std::max(kPiece / row, size_t{2}) * row);
  }
  double least = INFINITY;
  int best = kNone;
  // No prediction wins unless another way saves more than 5 %: its 1000 bytes count as 950.
  for (auto const& [way, weight] : {std::pair(kNone, 0.95), {kAbove, 1.}, {kPaeth, 1.}}) {
    rows.predictor = way;
    double const size = double(Encode("FlateDecode", rows, some, kQuick).size()) * weight;
    if (size < least) best = way, least = size;
  }
  rows.predictor = best;
  return Encode("FlateDecode", rows, data);
}

class PlainReader : public Reader {
 public:
  explicit PlainReader(std::shared_ptr<PictureBytes const> bytes)
      : bytes_(std::move(bytes)), reader_(TextOf(*bytes_)) {}
  size_t Read(char* buffer, size_t count) override { return reader_.Read(buffer, count); }

 private:
  // Shares the bytes, so that a reader goes on after Packed has let go of them. Must stay before
  // reader_, which looks into them.
  std::shared_ptr<PictureBytes const> const bytes_;
  ViewReader reader_;
};

}  // namespace

// With 30 and 30 MB in the list, another 20 packs the first, and 50 MB stay plain.
PlainData::PlainData(PictureBytes bytes, FilterParameters const& rows)
    : rows_(rows), plain_(std::make_shared<PictureBytes const>(std::move(bytes))), crowd_(Part<CrowdOfThread>().crowd) {
  while (crowd_->members.size() > 1 && crowd_->size + plain_->size() > kMost) crowd_->members.front()->Packed();
  place_ = crowd_->members.insert(crowd_->members.end(), this);
  crowd_->size += plain_->size();
}

PlainData::~PlainData() { Leave(); }

void PlainData::Leave() {
  if (!plain_) return;
  crowd_->members.erase(place_);
  crowd_->size -= plain_->size();
  plain_.reset();
}

std::unique_ptr<Reader> PlainData::Open() const { return plain_ ? std::make_unique<PlainReader>(plain_) : nullptr; }

std::string_view PlainData::View() const { return plain_ ? TextOf(*plain_) : std::string_view(); }

std::shared_ptr<HeldData const> const& PlainData::Packed() {
  if (!packed_) {
    HoldingWriter writer;
    writer.Write(Pack(TextOf(*plain_), rows_));
    packed_ = writer.Take();
    // Lets go of the plain bytes, so it has to wait until they are written.
    Leave();
  }
  return packed_;
}

bool PlainData::HasRows(FilterParameters const& rows) const {
  if (rows.predictor < 2 && rows_.predictor < 2) return true;
  return rows.predictor == rows_.predictor && rows.colors == rows_.colors && rows.columns == rows_.columns &&
         rows.bitsPerComponent == rows_.bitsPerComponent;
}
