#include "engine/objects/plain_data.h"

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

class PlainReader : public Reader {
 public:
  explicit PlainReader(std::shared_ptr<PictureBytes const> bytes)
      : bytes_(std::move(bytes)), reader_(TextOf(*bytes_)) {}
  size_t Read(char* buffer, size_t count) override { return reader_.Read(buffer, count); }

 private:
  std::shared_ptr<PictureBytes const> const bytes_;
  ViewReader reader_;
};

}  // namespace

PlainData::PlainData(PictureBytes bytes)
    : plain_(std::make_shared<PictureBytes const>(std::move(bytes))), crowd_(Part<CrowdOfThread>().crowd) {
  while (!crowd_->members.empty() && crowd_->size + plain_->size() > kMost) crowd_->members.front()->Packed();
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
    writer.Write(Deflate(TextOf(*plain_)));
    packed_ = writer.Take();
    Leave();
  }
  return packed_;
}
