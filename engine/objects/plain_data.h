// Data that are packed by Flate when somebody wants them as they are stored, and not before: many pictures are only
// looked at. A thread keeps 64 MB of them plain; with more, the oldest are packed. Two are always kept: they may be a
// large picture and its mask, or one that goes as soon as its successor is made.
//
//   QorObj const image = NewPlainStream(store, std::move(samples), entries, rows);
#pragma once

#include <cstdint>
#include <list>
#include <memory>

#include "engine/api/large_pages.h"
#include "engine/api/types.h"
#include "engine/base/held_data.h"
#include "engine/codecs/filters.h"

// Makes a stream with the entries of a dictionary, which may be null, besides those that describe the data. With a PNG
// predictor for rows the entries must say so, too; which one helps is found out when the data are packed.
QorObj NewPlainStream(QorDoc store, PictureBytes data, QorObj entries, FilterParameters const& rows = {});

class PlainData {
 public:
  static constexpr size_t kMost = size_t{1} << 26, kMostOfOne = size_t{1} << 28;

  explicit PlainData(PictureBytes bytes, FilterParameters const& rows = {});
  ~PlainData();
  PlainData(PlainData const&) = delete;
  PlainData& operator=(PlainData const&) = delete;

  uint64_t Size() const { return plain_ ? plain_->size() : packed_->size; }  // that is taken
  std::unique_ptr<Reader> Open() const;                                      // null once they are packed
  std::string_view View() const;                                             // empty then
  std::shared_ptr<HeldData const> const& Packed();
  // Whether these are the parameters that it is packed with.
  bool HasRows(FilterParameters const& rows) const;

 private:
  struct Crowd {
    std::list<PlainData*> members;  // the oldest first
    size_t size = 0;
  };
  struct CrowdOfThread;
  void Leave();

  FilterParameters const rows_;
  std::shared_ptr<PictureBytes const> plain_;
  std::shared_ptr<HeldData const> packed_;
  std::shared_ptr<Crowd> crowd_;
  std::list<PlainData*>::iterator place_;
};
