// Draws a display list into pixels, whole or a band of rows at a time: the bytes are the same.
//
//   Player player;
//   player.Play(list, surface, {0, 64, width, 128});
//
// One thread at a time. A player keeps its memory for the next band.
#pragma once

#include <memory>
#include <vector>

#include "engine/render/display_list.h"

// The target of pixels. Without alpha they are opaque, and painted over as they are. With alpha, colors are multiplied
// by it.
struct Surface {
  PixelKind kind;
  PixelBox box;  // that it holds
  uint8_t* pixels = nullptr;
  size_t rowBytes = 0;
  uint8_t* alpha = nullptr;  // may be null
  size_t alphaRowBytes = 0;
};

class Player {
 public:
  Player();
  ~Player();

  void Play(DisplayList const& list, Surface const& surface, PixelBox const& band);

  size_t Memory() const;  // that it keeps, in bytes

 private:
  friend Cells;
  struct Layer;
  class TriangleColors;
  struct BandMask;
  using HeldMask = std::shared_ptr<BandMask>;

  void PlayItems(uint32_t first, uint32_t count);
  void PlayItem(DisplayList::Item const& item, PixelBox const& box);
  void PlayLayer(DisplayList::Item const& item, PixelBox const& box);
  void PlayMesh(DisplayList::Item const& item, PixelBox const& box);
  void PlayTriangle(DisplayList::Triangle const& triangle, DisplayList::Mesh const& mesh, PixelBox const& box);
  void PlayEdge(DisplayList::Triangle const& triangle, DisplayList::Mesh const& mesh, PixelBox const& box);

  Layer& Push(PixelBox const& box, DisplayList::Layer const& facts, bool hasShape);
  void Pop();
  void LayDown(Layer& layer, DisplayList::Layer const& facts);

  // What things are painted with from now on.
  void Take(DisplayList::Paint const& paint, int32_t clip);

  // Painting one stretch of a row into the uppermost layer, with what was taken.
  void Solid(int x, int y, int count, uint8_t coverage);
  void Mask(int x, int y, int count, uint8_t const* coverage);
  bool MixesColor() const;
  void Put(int x, int y, int count, uint8_t const* straight, uint8_t const* shape, uint8_t const* alpha);
  uint8_t const* ColorRow(int count);
  bool ReadBelow(size_t depth, int x, int y, int count, uint8_t* colors, uint8_t* alpha);
  bool ReadBackdrop(size_t depth, int x, int y, int count, uint8_t* colors, uint8_t* alpha);

  template <class Painter>
  void Cover(DisplayList::Contours contours, FillRule rule, PixelBox const& box, Painter&& painter);
  template <class Painter>
  void CoverGlyphs(uint32_t first, uint32_t count, PixelBox const& box, Painter&& painter);

  HeldMask MaskOf(int32_t index);
  void FillMask(BandMask& mask, DisplayList::Mask const& facts);
  void FillSoftMask(BandMask& mask, DisplayList::Mask const& facts);

  DisplayList const* list_ = nullptr;
  PixelBox band_;
  Cells cells_;

  std::vector<std::unique_ptr<Layer>> layers_;  // the first `depth_` are in use
  size_t depth_ = 0;
  std::vector<HeldMask> masks_;  // those used last, the newest at the end
  size_t masksKept_ = 0;

  int64_t work_ = 0;  // since the last item, see EndIfCancelled

  // What was taken.
  DisplayList::Paint const* paint_ = nullptr;
  HeldMask clip_, softMask_;
  bool isPlain_ = false;  // no more to do than to mix the color in by its coverage, once that is as sharp as the paint
  size_t colorRowBytes_ = 0;

  // Rows for a moment, with room for the widest one.
  std::vector<uint8_t> colorRow_, colors_, backdrop_, backdropAlpha_, spread_, spreadShape_, shape_, alpha_, full_;
};
