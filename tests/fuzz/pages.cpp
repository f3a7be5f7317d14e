// Takes whatever objects it gets for those of a page, such as patterns, images, soft masks and fonts: draws the page,
// finds its words and redacts a part of it. Its content is object 4, its resources object 5.
#include <cstdint>
#include <cstdlib>

#include "engine/annotations/annotations.h"
#include "engine/annotations/redaction_mark.h"
#include "engine/base/names.h"
#include "engine/content/spelling.h"
#include "engine/redaction/redaction.h"
#include "tests/fuzz/small_page.h"

namespace {

std::string AllObjects(Document& document) {
  std::string all;
  for (QorObj const object : document.Store().IndirectObjects()) {
    IgnoreFailure([&] { all += SpellObject(object).text + '\n'; });
    if (TypeOf(object) == ObjectType::Stream) all += std::to_string(GetStreamLength(object)) + '\n';
  }
  return all;
}

// It works, or nothing has changed.
void TryRedaction(std::string const& text) {
  TryPage(text, [](Document& document, QorObj page) {
    RedactionMark mark;
    mark.quads = {{{{20, 50}, {60, 55}, {20, 20}, {60, 25}}}};
    mark.text.assign(1, u'X');  // GCC 12 warns of literals here
    QorObj const annotation = NewAnnotation(page, Names::Redact, {});
    WriteRedactionMark(annotation, mark);
    ListAnnotation(page, AnnotationPosition::Last, annotation);
    std::string const before = AllObjects(document);
    if (StatusOf([&] { ApplyRedactions(document, nullptr); }) == EngineError::None) {
      if (!IsNull(annotation)) std::abort();
    } else if (AllObjects(document) != before) {
      std::abort();
    }
  });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  StartEngine();
  std::string const text =
      "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj "
      "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources 5 0 R/Annots 6 0 R>>endobj\n" +
      std::string(reinterpret_cast<char const*>(data), size) + "\ntrailer<</Root 1 0 R>>";
  TryDrawing(text);
  TryWords(text);
  TryRedaction(text);
  TryPrinting(text);
  return 0;
}
