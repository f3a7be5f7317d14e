// The pages of other people's files, changed in ways that nobody should see, or see in one place only.
#include <cstdio>
#include <fstream>

#include "engine/api/raruziv_layers.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "tests/engine/corpus.h"
#include "tests/engine/save_support.h"

namespace {

// Has to match the -r 40 in Draw: a sheet 612 points wide becomes 340 pixels wide.
constexpr double kScale = 40 / 72.0;  // pixels for each point

// Without a name for its output the tool writes the pictures to standard output, one page after
// the other. The pages argument is joined on directly, so it must begin with a space, as in " -f 1
// -l 1".
std::string Draw(std::string const& path, std::string const& password, std::string const& pages = "") {
  std::string const login = password.empty() ? "" : " -upw '" + password + "'";
  return OutputOfTool("pdftoppm -r 40" + pages + login + " '" + path + "'");
}

// Calls the procedure for all elements that have a state of their own, also deep in containers.
template <class Procedure>
void ForEachElement(ElementList& list, Procedure const& procedure) {
  // Walks over a copy of the list, so a procedure may change the list itself without upsetting the
  // loop.
  for (Ref<Element> const& element : TwoEndedVector<Ref<Element>>(list.elements)) {
    // The container itself is not handed to the procedure, only what lies in it.
    if (auto* const container = dynamic_cast<ContainerElement*>(element.Get())) {
      ForEachElement(*container->content, procedure);
    } else {
      procedure(*element);
    }
  }
}

void TouchEach(Document& document, size_t step) {
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    Ref<ElementList> const content = document.Part<LiveContent>().OfPage(pages.At(i));
    // Counts anew on each page and through all containers, so the first element of a page is
    // always touched; with a step of 2 it is the first, third, fifth and so on.
    size_t number = 0;
    ForEachElement(*content, [&](Element& element) {
      // Sets the matrix the element has already: it passes through a change, but nothing may look
      // different.
      if (number++ % step == 0) element.SetMatrix(element.GetMatrix());
    });
    document.Part<LiveContent>().WritePage(pages.At(i));
  }
}

// Moves the first path that fills something, and answers what may look different then.
Box MoveOnePath(Document& document) {
  QorObj const page = document.Part<Pages>().At(0);
  Ref<ElementList> const content = document.Part<LiveContent>().OfPage(page);
  PathElement* found = nullptr;
  ForEachElement(*content, [&](Element& element) {
    auto* const path = dynamic_cast<PathElement*>(&element);
    // Keeps the first match only. Paths no more than one unit wide or high are passed over, as
    // moving them would hardly show.
    if (!found && path && path->Bounds().Width() > 1 && path->Bounds().Height() > 1) found = path;
  });
  // An empty box tells Try that nothing was moved, and it then skips the comparison.
  if (!found) return Box::Empty();
  // The old place has to be noted before the move and the new one added after it, since both may
  // look different: [10 10 30 20] moved by 7 and 5 gives [10 10 37 25].
  Box changed = found->Bounds();
  found->SetMatrix(found->GetMatrix() * Matrix::Move(7, 5));
  changed.Add(found->Bounds());
  document.Part<LiveContent>().WritePage(page);
  return changed;
}

struct Picture {
  int width = 0, height = 0;
  std::string pixels;

  explicit Picture(std::string const& ppm) {
    int begin = 0;
    // The %n is reached only if the whole header matched; otherwise begin stays 0 and there are no
    // pixels.
    std::sscanf(ppm.c_str(), "P6 %d %d 255%n", &width, &height, &begin);
    // One white space stands between 255 and the pixels. After "P6", "340 440" and "255" on lines
    // of their own, begin is 14 and the pixels start at 15.
    if (begin) pixels = ppm.substr(begin + 1);
  }
};

// Whether two pictures differ within the box only. A few pixels may differ elsewhere: positions are written with six
// decimals, which can bring a glyph to the next quarter of a pixel.
bool DifferOnlyIn(Box const& box, Picture const& a, Picture const& b) {
  if (a.pixels.size() != b.pixels.size()) return false;
  size_t others = 0;
  for (size_t i = 0; i < a.pixels.size(); i++) {
    // Three bytes make a pixel, and y counts upwards as on the page. At a width of 340, byte 1023
    // is pixel 341, so x is 1 and y is the height less 1. This fits a single page only, so a box
    // that is not empty needs pictures of one page.
    size_t const pixel = i / 3, x = pixel % a.width, y = a.height - pixel / a.width;
    others += a.pixels[i] != b.pixels[i] && !box.Contains({static_cast<double>(x), static_cast<double>(y)});
  }
  // Counts bytes, not pixels: a page of 340 by 440 has 448800 of them, and 89 may differ.
  return others <= a.pixels.size() / 5000;
}

// Answers an empty string if all is well, otherwise the failures and the names of the changes that
// could be seen.
std::string Try(CorpusFile const& file, std::string const& target) {
  Picture const before(Draw(file.path, file.password));
  auto const looksAsBefore = [&] {
    return DifferOnlyIn(Box::Empty(), before, Picture(Draw(target, file.password)));  // the pages one below the other
  };
  std::string result;
  // Opens the file anew for each edit, so the edits don't add up, and writes over the same target,
  // which must be drawn before the next one. After a failure it answers false, and the target is
  // not compared.
  auto const change = [&](auto edit) {
    std::string const failure = FailureWith(file, [&] {
      TestDocument const document(OpenOnDisk(file.path, file.password.empty() ? nullptr : file.password.c_str()));
      ThrowErrors const errors;
      edit(Document::Of(document.doc));
      Save(document, Target(SaveFlags::Full | SaveFlags::Copy, target));
    });
    result += failure;
    return failure.empty();
  };

  if (change([](Document& document) { TouchEach(document, 1); }) && !looksAsBefore()) {
    result += "ALL TOUCHED ";
  }
  // Leaves every second element alone, so rewritten and untouched ones stand side by side.
  if (change([](Document& document) { TouchEach(document, 2); }) && !looksAsBefore()) {
    result += "HALF TOUCHED ";
  }
  auto const flatten = [](Document& document) {
    RARuziv::FlattenDocumentContent(document.Handle(), RARuziv::GetDocumentContext(document.Handle()));
  };
  if (change(flatten) && !looksAsBefore()) result += "FLATTENED ";

  // Filled while the document is open and used after it is closed and saved.
  Box moved, sheet;
  bool isTurned = false;
  auto const move = [&](Document& document) {
    Pages& pages = document.Part<Pages>();
    moved = MoveOnePath(document);
    // The box of the path is in the coordinates of the page before it is turned, so turned pages
    // are not compared.
    isTurned = pages.Rotation(pages.At(0));
    sheet = ReadBox(pages.Attribute(pages.At(0), Names::MediaBox)).value_or(Box{0, 0, 612, 792});
  };
  if (change(move) && !moved.IsEmpty() && !isTurned) {
    // First the corner of the sheet goes to 0, then points become pixels: with a left edge of 36,
    // x 108 becomes 72 and then 40.
    Matrix const toPixels = Matrix::Move(-sheet.left, -sheet.bottom) * Matrix::Scale(kScale, kScale);
    Picture const first(Draw(file.path, file.password, " -f 1 -l 1")), now(Draw(target, file.password, " -f 1 -l 1"));
    // Two pixels more on each side leave room for softened edges and rounding.
    if (!DifferOnlyIn(moved.Transformed(toPixels).Grown(2), first, now)) result += "ONE PATH MOVED ";
  }
  return result;
}

// Files that may look different, and why.
constexpr char const* kExceptions[][2] = {
    {"font-standard-14-handwritten.pdf",
     "the other reader lacks a few signs of Symbol and ZapfDingbats, and so does not move on"},
    {"layers-membership-pikepdf.pdf", "the other reader ignores the policy of a membership in a single layer"},
};

TEST(Corpus, PagesLookAsBeforeWhenTheirContentIsRewritten) {
  std::vector<CorpusFile> files = CorpusFiles();
  files.erase(std::remove_if(files.begin(), files.end(), [](CorpusFile const& file) { return file.pages.empty(); }),
              files.end());
  // One place for each file, sized after the files without pages are gone, so the indexes agree.
  std::vector<std::string> results(files.size());
  ForEachFile(files, [&](size_t i, std::string const& target) { results[i] = Try(files[i], target); });
  for (size_t i = 0; i < files.size(); i++) {
    // Exceptions are printed as well, though they don't fail the test.
    if (!results[i].empty()) std::printf("%-45s %s\n", files[i].Name().c_str(), results[i].c_str());
    bool const isException = std::any_of(std::begin(kExceptions), std::end(kExceptions),
                                         [&](auto const& exception) { return files[i].Name() == exception[0]; });
    EXPECT_TRUE(results[i].empty() || isException) << files[i].Name();
  }
}

}  // namespace
