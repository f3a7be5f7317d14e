// Content within other content: how deep it may lie, and that a small stack bears it.
#include <gtest/gtest.h>

#include "engine/content/painted_walk.h"
#include "engine/document/pages.h"
#include "engine/editing/layer_flattening.h"
#include "engine/render/page_drawing.h"
#include "engine/words/words.h"
#include "tests/engine/document_support.h"
#include "tests/engine/support.h"

namespace {

// One way for content to use other content. Chain builds the nested page from the texts, and most
// is the number of levels that must still be drawn.
struct Kind {
  char const *name, *use, *resource, *entries;  // % stands for the content that is used
  int most;
};
constexpr Kind kKinds[] = {
    {"forms", "/N Do", "/XObject<</N %>>", "/Subtype/Form/BBox[0 0 9 9]", 60},
    {"tiles", "/Pattern cs /N scn 0 0 9 9 re f", "/Pattern<</N %>>",
     "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9", 20},
    {"masks", "/N gs 0 0 9 9 re f", "/ExtGState<</N<</SMask<</S/Alpha/G %>>>>>>",
     "/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency>>", 20},
    {"glyphs", "BT /N 1 Tf (A) Tj ET",
     "/Font<</N<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[1 0 0 1 0 0]/CharProcs<</a %>>"
     "/Encoding<</Differences[65/a]>>/FirstChar 65/LastChar 65/Widths[9]>>>>",
     "", 20},
};

// A page whose content uses content that uses content … The last one fills [1 1 8 8].
std::string Chain(Kind const& kind, int levels) {
  // Objects 1 to 3 are the catalog, the page tree and the page, so the content of level n is
  // object 4+n.
  constexpr int kFirst = 4;  // the page's own
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>",
                                      "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>"};
  // The resources of a level name the object of the next one: level 0, the page, gets "5 0 R" for
  // the %.
  auto const resourcesOf = [&](int level) {
    std::string resource = kind.resource;
    return "/Resources<<" + resource.replace(resource.find('%'), 1, std::to_string(kFirst + level + 1) + " 0 R") + ">>";
  };
  objects.push_back("<</Type/Page/Parent 2 0 R/Contents 4 0 R" + resourcesOf(0) + ">>");
  // With 2 levels this makes objects 4, 5 and 6. The last one also names a next object, which does
  // not exist, but its content never uses it. Level 0 gets no entries, as it is the plain content
  // of the page.
  for (int level = 0; level <= levels; level++) {
    std::string const content = level < levels ? kind.use : "1 1 7 7 re f";
    objects.push_back("<<" + (level ? kind.entries + resourcesOf(level) : "") + "/Length " +
                      std::to_string(content.size()) + ">>stream\n" + content + "\nendstream");
  }
  return MakePdf(objects);
}

struct Paths : PaintedWalk {
  using PaintedWalk::PaintedWalk;
  // Boxes are taken after the matrix, so they can be compared in the coordinates of the page.
  void TakePath(PaintedPath const& path) override { boxes.push_back(Bounds(path.path, path.state.matrix)); }
  std::vector<Box> boxes;
};

uint8_t MiddleOf(Document& document, QorObj page) {
  PageDrawing drawing;
  drawing.flags = DrawFlags::ClearToPaper;
  drawing.bitmap.format = PageBitmap::Gray;
  drawing.bitmap.width = drawing.bitmap.height = 9;
  drawing.bitmap.rowBytes = 9;
  // Turns y around, since rows of the bitmap run downwards: y 9 on the page becomes row 0.
  drawing.matrix = {1, 0, 0, -1, 0, 9};
  uint8_t pixels[81];
  drawing.bitmap.pixels = pixels;
  DrawPage(document, page, drawing);
  // Row 4, column 4 of 9 by 9 pixels, which is 4*9+4. It lies well inside [1 1 8 8], so it is 0
  // where the innermost path is drawn and 255 where only paper is.
  return pixels[40];
}

TEST(Nesting, HasOneLimitThatASmallStackBears) {
  for (Kind const& kind : kKinds) {
    for (bool const isTooDeep : {false, true}) {
      SmallThread const thread([&] {
        // Set inside the thread, because GoogleTest keeps these traces for each thread separately.
        SCOPED_TRACE(std::string(kind.name) + (isTooDeep ? ", too deep" : ""));
        // The bool adds one level: 60 forms must work and 61 must not.
        TestDocument const opened(Chain(kind, kind.most + isTooDeep));
        Document& document = Document::Of(opened.doc);
        QorObj const page = document.Part<Pages>().At(0);
        Paths paths(document);
        paths.RunPage(page);
        Box const last{1, 1, 8, 8};
        // Exactly one such path within the limit, none beyond it.
        EXPECT_EQ(!isTooDeep, std::count(paths.boxes.begin(), paths.boxes.end(), last));
        EXPECT_EQ(isTooDeep ? 255 : 0, MiddleOf(document, page));
        // Finding words has to get through without a failure at either depth; there is at most one
        // glyph to find.
        EXPECT_TRUE(FindWords(document, page, {}).page.glyphs.size() <= 1);
        // What a filter does not see must not stay.
        EXPECT_EQ(isTooDeep ? EngineError::Unsupported : EngineError::None,
                  StatusOf([&] { FlattenLayers(document, {page}, {}); }));
      });
    }
  }
}

}  // namespace
