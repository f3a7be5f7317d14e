#include "engine/content/content_source.h"

#include <algorithm>
#include <memory>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/codecs/filters.h"
#include "engine/document/pages.h"
#include "engine/document/stream_target.h"
#include "engine/objects/object.h"

namespace {

// What can be read of a stream; other readers show that much, too. Answers whether its filters are known, and those of
// pictures deliver all that they hold.
bool AppendStream(QorObj stream, std::string& text, bool& isSound) {
  constexpr size_t kPiece = 1 << 15;
  std::unique_ptr<char[]> const piece(new char[kPiece]);  // not on the stack, which may be small
  auto const read = [&](auto&& take) {
    return Attempt([&] {
      FlateEnd flateEnd = FlateEnd::Good;
      std::unique_ptr<Reader> const reader = OpenStream(stream, StreamMode::FullyDecoded, &flateEnd);
      while (size_t const count = reader->Read(piece.get(), kPiece)) {
        EndIfCancelled();
        take(count);
      }
      isSound = isSound && flateEnd != FlateEnd::Broken;
    });
  };
  // Room that is not used costs nothing, while growing costs more than the decoding.
  constexpr int32_t kUsualRatio = 8, kMostEncoded = 1 << 22;
  size_t const begin = text.size();
  text.reserve(begin + kUsualRatio * std::clamp(GetInteger(GetEntry(stream, Names::Length)), 0, kMostEncoded));
  size_t end = begin;
  bool const isWhole = read([&](size_t count) {
    constexpr size_t kMuch = 1 << 24;  // the rest is only counted at first
    end += count;
    if (end > ContentSource::kMostText) ContentSource::FailAsTooLong();
    if (end - begin <= kMuch) text.append(piece.get(), count);
  });
  if (text.size() == end) return isWhole;
  text.resize(begin);
  text.reserve(end);
  return read([&](size_t count) { text.append(piece.get(), count); });
}

}  // namespace

void ContentSource::NeedWhole() const {
  if (!isWhole) Refuse("Changing content that cannot be unpacked");
}

void ContentSource::FailAsTooLong() { Fail(EngineError::MemoryLimit, "the content of a page is too long"); }

ContentSource ContentSource::OfPage(Document& document, QorObj page) {
  document.CheckFileOnDisk();
  CheckStream(document.Source());
  ContentSource source;
  source.owner = page;
  source.resources = document.Part<Pages>().Attribute(page, Names::Resources);
  QorObj const contents = GetEntry(page, Names::Contents);
  auto const append = [&source](QorObj stream) {
    if (TypeOf(stream) == ObjectType::Stream)
      source.isWhole = AppendStream(stream, source.text, source.isSound) && source.isWhole;
  };
  append(contents);
  for (int32_t i = 0; i < CountItems(contents); i++) {
    append(GetItem(contents, i));
    source.text += '\n';
  }
  return source;
}

ContentSource ContentSource::OfStream(QorObj stream) {
  ContentSource source;
  source.owner = stream;
  source.resources = GetEntry(stream, Names::Resources);
  source.isWhole = AppendStream(stream, source.text, source.isSound);
  return source;
}
