// What all steps of one conversion from XPS share, and the steps that call each other.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "engine/xps/colors.h"
#include "engine/xps/content.h"
#include "engine/xps/fonts.h"
#include "engine/xps/links.h"
#include "engine/xps/node.h"
#include "engine/xps/pictures.h"

struct XpsConversion {
  XpsConversion(XpsPackage& package, Document& document, XpsPictureQuality const& quality)
      : package(package),
        document(document),
        dictionaries(package),
        colors(package, document),
        pictures(package, colors, quality),
        fonts(package) {}

  XpsPackage& package;
  Document& document;
  XpsRemoteDictionaries dictionaries;
  XpsColors colors;
  XpsPictures pictures;
  XpsFonts fonts;
  XpsLinks links;

  // Tiles of brushes that the page has used, by their elements and what is said of the tile.
  std::map<std::pair<void const*, std::string>, QorObj> patterns;

  // Elements may be used again and again, by brushes that have others in them. No sound file does that so often.
  void CountElement(uint64_t weight = 1) {
    used_ += weight;
    if (used_ > kAlways + kTimes * read_) {
      Fail(EngineError::MemoryLimit, "The XPS package repeats its elements far too often.");
    }
  }
  void CountParts(size_t parts) { CountElement(parts / 16); }  // numbers or letters in one
  void CountRead(XpsXml const& xml) {
    if (known_.insert(xml.Part()).second) read_ += xml.ElementCount();
  }

  // Makes content lie deeper while it lives, by what it takes of the stack and of what readers of the document draw.
  enum Weight : int { kElement = 1, kGroup = 3, kBrush = 7 };
  class Level {
   public:
    Level(XpsConversion& conversion, XpsNode const& node, Weight weight)
        : levels_(conversion.levels_), weight_(weight) {
      constexpr int kMost = 150;
      if (levels_ + weight > kMost) node.Refuse("its elements lie too deep in each other, or in themselves");
      levels_ += weight;
    }
    ~Level() { levels_ -= weight_; }
    Level(Level const&) = delete;
    Level& operator=(Level const&) = delete;

   private:
    int& levels_;
    int const weight_;
  };

  // Keeps elements, while it lives, from being places to click on or to lead to.
  class InBrush {
   public:
    explicit InBrush(XpsConversion& conversion) : brushes_(conversion.brushes_) { brushes_++; }
    ~InBrush() { brushes_--; }
    InBrush(InBrush const&) = delete;
    InBrush& operator=(InBrush const&) = delete;

   private:
    int& brushes_;
  };
  bool IsInBrush() const { return brushes_; }

 private:
  static constexpr uint64_t kAlways = 1 << 18, kTimes = 16;
  uint64_t used_ = 0, read_ = 0;
  std::set<std::string> known_;
  int levels_ = 0, brushes_ = 0;
};

// Elements of a page or brush (elements.cpp). Both answer what is covered on the page.
Box ShowXpsElement(XpsConversion& conversion, XpsContent& content, XpsNode const& element, double opacity = 1);
Box ShowXpsChildren(XpsConversion& conversion, XpsContent& content, XpsNode const& parent);
// A ResourceDictionary, which may stand in a part of its own.
void AddXpsResources(XpsConversion& conversion, XpsNode const& list, XpsDictionary& dictionary);

// A Glyphs element, but for what all elements have (text.cpp). Answers what it covers in its own space.
Box ShowXpsGlyphs(XpsConversion& conversion, XpsContent& content, XpsNode const& glyphs, double opacity);
