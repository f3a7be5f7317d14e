// What a page paints, as finished things in pixels: the recorder writes it (recorder.h), players draw it (player.h).
//
// It refers to nothing that belongs to a thread or to a document, so that any number of threads may read it once it is
// complete. Indexes lead from one table of the list to another; -1 is none.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/color/color_conversion.h"
#include "engine/render/cells.h"
#include "engine/render/pixels.h"

// Coverage of a glyph, its corner counted from the pixel that it stands in.
struct GlyphMask {
  int left = 0, top = 0, width = 0, height = 0;
  std::vector<uint8_t> coverage;  // with kMixMargin bytes behind the last row
  bool isSharp = false;           // pixels are covered or not, and nothing in between
};

// Colors that differ from pixel to pixel: images, shadings, tilings. Straight, and valid for all places that are asked
// for. Never changes.
class Source {
 public:
  virtual ~Source() = default;
  virtual bool HasAlpha() const = 0;
  virtual void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const = 0;  // both are always written
};

struct DisplayList {
  static constexpr uint64_t kAllChannels = ~uint64_t{0};

  struct Paint {
    std::array<uint8_t, PixelKind::kMostChannels> color{};
    std::shared_ptr<Source const> source;  // in the place of the color
    uint64_t channels = kAllChannels;      // that are painted, the first in the lowest bit; others keep what they have
    BlendMode blendMode = BlendMode::Normal;
    uint8_t opacity = 255;
    bool isSharp = false;         // pixels are covered or not, and nothing in between
    bool isOpacityShape = false;  // "AIS": in knockout groups
    bool hasGaps = false;         // of a pattern, or cut into an image: below them, knockout groups keep what is there
    int32_t softMask = -1;

    bool IsPlain() const { return opacity == 255 && blendMode == BlendMode::Normal && softMask < 0; }
  };

  // Contours that belong together: the points of each end where the next one's begin.
  struct Contours {
    uint32_t first = 0, count = 0;
  };

  struct PlacedGlyph {
    GlyphMask const* mask;
    int x, y;
  };

  struct Triangle {
    PixelPoint corners[3];
    uint32_t colors[3];  // where each begins in `meshColors`
    bool isAtEdge;       // it may be at that of the mesh, which may lie a bit farther out
    static constexpr double kReach = 0.7;
  };
  struct Mesh {
    uint32_t first = 0, count = 0;  // of `triangles`
    std::vector<uint8_t> table;     // then its corners have no colors, but places in this one
    // Top and bottom of every so many triangles: a band of the page skips those that don't reach it.
    static constexpr uint32_t kGroup = 32;
    std::vector<std::pair<float, float>> rows;
  };

  struct Item {
    enum Kind : uint8_t {
      Path,         // `first` and `count` are those of its contours
      EvenOddPath,  // the same
      Rectangle,    // the whole box
      Square,       // of an image that is turned: the pixels whose middles lie in it. `first` is its contour
      Glyphs,       // of `glyphs`
      Mesh,         // `first` is its place in `meshes`. It has a layer of its own, and covers whole pixels there
      Layer,  // `first` is its place in `layers`; the next `count` items are what it holds. The paint lays it down
      MaskContent,  // the next `count` items are for a mask and not for here
    } kind;
    PixelBox box;  // it touches nothing else, and the clip is 0 outside
    uint32_t paint = 0;
    int32_t clip = -1;  // of `masks`
    uint32_t first = 0, count = 0;
  };

  // A group that is painted by itself first.
  struct Layer {
    PixelKind kind;
    Conversion toLayerBelow;  // null when that has the same kind of pixels
    bool isIsolated = false, isKnockout = false;
  };

  // What is cut out: the intersection of each mask with those before it.
  struct Mask {
    enum Kind : uint8_t { Path, EvenOddPath, Glyphs, Alpha, Luminosity } kind = Path;
    int32_t before = -1;
    PixelBox box;                   // around the intersection
    uint8_t outside = 0;            // what it is there; only soft masks have more than 0
    uint32_t first = 0, count = 0;  // contours, glyphs, or items
    // What soft masks have besides:
    PixelKind pixels;
    std::array<uint8_t, PixelKind::kMostChannels> backdrop{};
    std::shared_ptr<std::array<uint8_t, 256> const> transfer;  // null: none
  };

  std::vector<Item> items;
  std::vector<Paint> paints;
  std::vector<Layer> layers;
  std::vector<Mask> masks;
  std::vector<PixelPoint> points;
  std::vector<uint32_t> contourEnds;  // in `points`
  std::vector<PlacedGlyph> glyphs;
  std::vector<std::shared_ptr<void const>> owners;  // of their masks
  std::vector<Triangle> triangles;
  std::vector<Mesh> meshes;
  std::vector<float> meshColors;  // from 0 to 255
  int depth = 0;                  // how many groups lie within each other at most
  size_t heldBytes = 0;           // what others own for it, such as images, masks of glyphs and tiles

  // Raises MemoryLimit: pages can say in a few bytes what takes any amount. To be asked while it grows.
  void CheckSize() const;
  void Hold(size_t bytes) {
    heldBytes += bytes;
    CheckSize();
  }

  uint32_t ContourBegin(uint32_t contour) const { return contour ? contourEnds[contour - 1] : 0; }
};
