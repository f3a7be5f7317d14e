// What an interpreter is running, one within the other, and the one limit for it.
#pragma once

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <vector>

#include "engine/content/content_source.h"
#include "engine/content/sink.h"

class Nesting {
 public:
  size_t textObjects = 0;  // interpreted so far

  // Content of some hundred bytes can place a form any number of times.
  void Take(size_t length) {
    text_ += length;
    if (text_ > 2 * ContentSource::kMostText) ContentSource::FailAsTooLong();
  }

  static constexpr int kMostLevels = 60, kForm = 1, kInner = 3;

  // Whether content may run now that counts as so many levels.
  Nested StateOf(QorObj content, int levels) const {
    auto const isSame = [content](Open const& open) { return open.content == content; };
    if (!IsNull(content) && std::any_of(open_.begin(), open_.end(), isSame)) return Nested::WithinItself;
    return open_.empty() || levels_ + levels <= kMostLevels ? Nested::Runs : Nested::TooDeep;
  }
  bool IsOutermost() const { return open_.empty(); }
  QorObj Resources() const { return open_.empty() ? QorObj() : open_.back().resources; }
  QorObj ResourcesOf(InnerContent const& inner) const {
    QorObj const own = IsNull(inner.resources) ? GetEntry(inner.stream, Names::Resources) : inner.resources;
    return IsNull(own) ? Resources() : own;
  }

  // Marks the content as being run while it lives.
  class Level {
   public:
    Level(Nesting& nesting, QorObj content, QorObj resources, int levels) : nesting_(nesting), levels_(levels) {
      if (nesting.open_.empty()) nesting.text_ = 0;
      nesting.open_.push_back({content, resources});
      nesting.levels_ += levels;
    }
    ~Level() {
      nesting_.open_.pop_back();
      nesting_.levels_ -= levels_;
    }
    Level(Level const&) = delete;
    Level& operator=(Level const&) = delete;

   private:
    Nesting& nesting_;
    int const levels_;
  };

  // Small ones are remembered.
  std::shared_ptr<ContentSource const> Read(QorObj stream) {
    constexpr size_t kLeastSize = 1 << 9, kMostSize = 1 << 16, kMostSizes = 1 << 25;
    auto const known = known_.find(stream.value);
    if (known != known_.end()) return known->second;
    auto source = std::make_shared<ContentSource>(ContentSource::OfStream(stream));
    size_t const size = source->text.size() + kLeastSize;
    if (size > kMostSize || knownSize_ + size > kMostSizes) return source;
    source->text.shrink_to_fit();
    knownSize_ += size;
    return known_[stream.value] = std::move(source);
  }

 private:
  struct Open {
    QorObj content, resources;
  };
  std::vector<Open> open_;
  int levels_ = 0;
  size_t text_ = 0;                                                           // of the outermost content, and in it
  std::unordered_map<uint64_t, std::shared_ptr<ContentSource const>> known_;  // by their streams
  size_t knownSize_ = 0;
};
