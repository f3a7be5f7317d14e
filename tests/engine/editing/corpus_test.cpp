// Pages of other people's files whose elements are written anew where they are: nobody should see it.
#include <cmath>
#include <functional>

#include "engine/api/zuridid_read.h"
#include "engine/api/zuridid_write.h"
#include "engine/base/names.h"
#include "engine/base/text.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "engine/editing/records.h"
#include "engine/objects/temporary_store.h"
#include "engine/render/page_drawing.h"
#include "engine/words/words.h"
#include "tests/engine/corpus.h"
#include "tests/engine/save_support.h"

namespace {

struct Look {
  std::vector<uint8_t> pixels;  // RGB, a pixel for each point
  std::string words;
};

// Draws the page at one pixel per point and reads its words. A page without a usable MediaBox
// counts as 612 by 792. Each side is kept between 1 and 1000 pixels, so of a larger page only the
// top left part is compared.
Look LookOf(Document& document, QorObj page) {
  Look look;
  Box const box = ReadBox(document.Part<Pages>().Attribute(page, Names::MediaBox)).value_or(Box{0, 0, 612, 792});
  PageDrawing drawing;
  drawing.bitmap.format = PageBitmap::Rgb;
  drawing.bitmap.width = static_cast<int>(std::clamp(box.Width(), 1.0, 1000.0));
  drawing.bitmap.height = static_cast<int>(std::clamp(box.Height(), 1.0, 1000.0));
  drawing.bitmap.rowBytes = size_t(drawing.bitmap.width) * 3;
  // Turns the page upside down, as bitmaps begin at the top: in a box from 10 20 to 110 220, the
  // corner 10 220 lands on 10 - 10 = 0 and 220 - 220 = 0.
  drawing.matrix = {1, 0, 0, -1, -box.left, box.top};
  // The vector needs its final size before its address is handed on, as resizing may move it.
  look.pixels.resize(drawing.bitmap.rowBytes * drawing.bitmap.height);
  drawing.bitmap.pixels = look.pixels.data();
  DrawPage(document, page, drawing);
  PageWords const words = FindWords(document, page, {});
  for (Word const& word : words.words) look.words += Utf16ToUtf8(words.TextOf(word)) + ' ';
  return look;
}

// Also those in containers, and as many levels of forms.
void Collect(Document& document, ElementList& list, std::vector<Ref<Element>>& elements, int forms = 4) {
  for (Ref<Element> const& element : list.elements) {
    auto* const container = dynamic_cast<ContainerElement*>(element.Get());
    if (container) {
      // The container itself is not collected, and going into it uses up no level of forms.
      Collect(document, *container->content, elements, forms);
      continue;
    }
    elements.push_back(element);
    auto* const form = dynamic_cast<FormElement*>(element.Get());
    // The form has been collected by now; this decides only about what is in it. The count of
    // levels also ends the search where forms draw each other.
    if (!form || form->Type() != ElementType::Form || !forms) continue;
    Collect(document, *document.Part<LiveContent>().OfForm(*form), elements, forms - 1);
  }
}

// Positions are written with six decimals, which can bring a glyph to the next quarter of a pixel.
bool AreAlike(std::vector<uint8_t> const& a, std::vector<uint8_t> const& b) {
  // Colour bytes are counted here, not pixels, and one in 5000 may differ by more than this. A
  // page of 612 by 792 has 1454112 bytes, so 290 may differ. Two empty vectors are alike, which
  // lets pages without elements pass.
  constexpr int kVisible = 8;
  if (a.size() != b.size()) return false;
  size_t differences = 0;
  for (size_t i = 0; i < a.size(); i++) differences += std::abs(a[i] - b[i]) > kVisible;
  return differences <= a.size() / 5000;
}

// One element at a time, evenly spread over the first page. Answers what has changed.
std::string Try(CorpusFile const& file) {
  constexpr size_t kTries = 12;
  std::string changes;
  Look before;
  // The count starts as 1 so that the first round takes place, which then finds the real one. Each
  // round opens the file again, so that one element's change cannot hide behind another's.
  for (size_t i = 0, count = 1; i < std::min(count, kTries); i++) {
    changes += FailureWith(file, [&] {
      TestDocument const opened(OpenOnDisk(file.path, file.password.c_str()));
      Document& document = Document::Of(opened.doc);
      QorObj const page = document.Part<Pages>().At(0);
      // Taken once, before anything is written; later rounds compare with the same look.
      if (!i) before = LookOf(document, page);
      std::vector<Ref<Element>> elements;
      Ref<ElementList> const content = document.Part<LiveContent>().OfPage(page);
      Collect(document, *content, elements);
      count = elements.size();
      if (!count) return;
      // With 100 elements, round 5 takes 5 * 100 / 12 = 41. With 7, the divisor is 7 as well, and
      // each element has its turn.
      size_t const index = i * count / std::min(count, kTries);
      // The element gets the matrix that it already has, so any difference comes from writing and
      // not from the change.
      elements[index]->SetMatrix(elements[index]->GetMatrix());
      document.Part<LiveContent>().WritePage(page);
      Look const after = LookOf(document, page);
      if (!AreAlike(before.pixels, after.pixels)) changes += "pixels with element " + std::to_string(index) + ", ";
      if (before.words != after.words) changes += "words with element " + std::to_string(index) + ", ";
    });
  }
  return changes;
}

// ---- Gone in several ways -------------------------------------------------------------------------------------------

bool Remove(ElementList& list, Element& element) {
  // Looks for the element by its address, going into containers but not into forms, and takes it
  // out of the list that directly holds it. Answers whether it was found.
  for (size_t i = 0; i < list.elements.size(); i++) {
    auto* const container = dynamic_cast<ContainerElement*>(list.elements[i].Get());
    if (container && Remove(*container->content, element)) return true;
    if (list.elements[i].Get() != &element) continue;
    list.elements.erase(list.elements.begin() + static_cast<ptrdiff_t>(i));
    // The erasing goes straight to the vector, so the list's edit is renewed here by hand.
    list.lastEdit = NewEdit();
    return true;
  }
  return false;
}

// As callers do it, in an extended graphic state of its own.
void MakeTransparent(Element& element) {
  std::vector<Ref<Element>> parts{&element};
  // A text is changed run by run, since each run has a state of its own.
  if (auto* const text = dynamic_cast<TextElement*>(&element)) parts.assign(text->runs.begin(), text->runs.end());
  for (Ref<Element> const& part : parts) {
    CoreGraphicStateRecord record = ToRecord(*part->state);
    record.extended = ZURIdidWrite::CreateExtGState(TemporaryStore().Handle());
    // The part gets the new object first, and its opacities become zero only afterwards, so they
    // must take effect through the object that the part already refers to.
    FromRecord(record, part->ChangeState());
    ZURIdidWrite::SetFillOpacity(record.extended, {});
    ZURIdidWrite::SetStrokeOpacity(record.extended, {});
    ZURIdidRead::Release(record.extended);
  }
}

// The clip is a rectangle without width or height, so nothing of the element is left within it.
void ClipAway(Element& element) {
  auto path = MakeRef<PathElement>();
  path->path.Rectangle(0, 0, 0, 0);
  path->paint = PaintOp::Fill;
  path->ChangeState();
  auto clip = MakeRef<ClipList>();
  clip->elements.push_back(path);
  element.SetClip(clip);
}

// The first page without one of its elements, of which `count` are told.
std::vector<uint8_t> DrawWithout(CorpusFile const& file, size_t index, size_t& count, std::string& failures,
                                 std::function<void(ElementList& list, Element& element)> const& hide) {
  std::vector<uint8_t> pixels;
  failures += FailureWith(file, [&] {
    TestDocument const opened(OpenOnDisk(file.path, file.password.c_str()));
    Document& document = Document::Of(opened.doc);
    QorObj const page = document.Part<Pages>().At(0);
    Ref<ElementList> const content = document.Part<LiveContent>().OfPage(page);
    std::vector<Ref<Element>> elements;
    // No level of forms: elements within a form are out of reach for Remove, and all ways of
    // hiding must count the same elements.
    Collect(document, *content, elements, 0);
    count = elements.size();
    if (index >= count) return;
    hide(*content, *elements[index]);
    document.Part<LiveContent>().WritePage(page);
    pixels = LookOf(document, page).pixels;
  });
  return pixels;
}

// What still shows when it should be hidden.
std::string TryToHide(CorpusFile const& file) {
  constexpr size_t kTries = 4;
  std::string remains;
  // The first call tells the real count. The step is rounded down, so there can be more than four
  // tries: 11 elements give a step of 2 and the indexes 0, 2, 4, 6, 8 and 10.
  for (size_t index = 0, count = 1; index < count; index += std::max<size_t>(1, count / kTries)) {
    auto const without = DrawWithout(file, index, count, remains, &Remove);
    auto const transparent =
        DrawWithout(file, index, count, remains, [](auto&, Element& one) { MakeTransparent(one); });
    auto const clipped = DrawWithout(file, index, count, remains, [](auto&, Element& one) { ClipAway(one); });
    if (!AreAlike(without, transparent)) remains += "transparent element " + std::to_string(index) + ", ";
    if (!AreAlike(without, clipped)) remains += "clipped element " + std::to_string(index) + ", ";
  }
  return remains;
}

// Text that clips is written once more for its clip, and so found twice.
constexpr char const* kFoundTwice = "text-render-modes-handwritten.pdf";
// Its glyphs set an opacity of their own.
constexpr char const* kStaysOpaque = "font-colour-layers-fpdf2.pdf";

// Characters that their own fonts refuse.
std::string FindRefused(CorpusFile const& file) {
  std::string refused;
  refused += FailureWith(file, [&] {
    TestDocument const opened(OpenOnDisk(file.path, file.password.c_str()));
    Document& document = Document::Of(opened.doc);
    std::vector<Ref<Element>> elements;
    Ref<ElementList> const content = document.Part<LiveContent>().OfPage(document.Part<Pages>().At(0));
    Collect(document, *content, elements);
    for (Ref<Element> const& element : elements) {
      auto const* const text = dynamic_cast<TextElement const*>(element.Get());
      for (Ref<TextRun> const& run : text ? text->runs : TwoEndedVector<Ref<TextRun>>()) {
        Font const& font = *run->state->text.font;
        std::string const codes = run->Codes();
        // Next takes a code off the front of rest, which ends the loop. As rest only looks into
        // codes, that string has to stay alive and unchanged meanwhile.
        for (std::string_view rest = codes; !rest.empty();) {
          std::u16string const character(font.TextOf(font.Next(rest)));
          // A character that the font gives for a code must also lead back to some code, else text
          // could not be written with the font that shows it.
          if (!font.Encode(character)) refused += Utf16ToUtf8(character);
        }
      }
    }
  });
  return refused;
}

TEST(EditingCorpus, HaveFontsForTheCharactersThatTheyShow) {
  std::vector<CorpusFile> const files = CorpusFiles();
  ForEachFile(files, [&](size_t i, std::string const&) { EXPECT_EQ(FindRefused(files[i]), "") << files[i].Name(); });
}

TEST(EditingCorpus, LookTheSameHoweverAnElementIsHidden) {
  if (kIsSanitized) GTEST_SKIP() << "it would take minutes";
  std::vector<CorpusFile> const files = CorpusFiles();
  // Each call fills the place of its own file, and the checks come when all are done, in the order
  // of the files. Files to be left out below are tried nevertheless; only their results are
  // ignored.
  std::vector<std::string> remains(files.size());
  ForEachFile(files, [&](size_t i, std::string const&) { remains[i] = TryToHide(files[i]); });
  for (size_t i = 0; i < files.size(); i++) {
    if (files[i].Name() == kStaysOpaque) continue;
    EXPECT_EQ(remains[i], "") << files[i].Name();
  }
}

TEST(EditingCorpus, LookTheSameWithAnElementWrittenAnew) {
  if (kIsSanitized) GTEST_SKIP() << "it would take minutes";
  std::vector<CorpusFile> const files = CorpusFiles();
  std::vector<std::string> changes(files.size());
  ForEachFile(files, [&](size_t i, std::string const&) { changes[i] = Try(files[i]); });
  for (size_t i = 0; i < files.size(); i++) {
    if (files[i].Name() == kFoundTwice) continue;
    EXPECT_EQ(changes[i], "") << files[i].Name();
  }
}

}  // namespace
