// What the pages of a file show, for measuring:
//   content characters FILE   counts them, besides blanks, with all that is painted
//   content elements FILE     takes the pages apart, and tells what an element takes in memory
#include <malloc.h>

#include <cstdio>
#include <string>

#include "engine/base/error.h"
#include "engine/base/switches.h"
#include "engine/document/pages.h"
#include "engine/editing/live_content.h"
#include "programs/start.h"

namespace {

// Either counts the characters that aren't blank on all pages, or builds the element lists of all
// pages and divides the growth of the heap by the number of elements. For the first, an
// Interpreter runs each page into one Counter, whose sums go on from page to page. main picks the
// job by its first argument and runs it inside StatusOf, whose result decides the exit code.
struct Counter : Sink {
  unsigned Wishes() const override { return kPainted; }
  void TakePath(PaintedPath const& path) override { segments += path.path.operators.size(); }
  void TakeText(ShownText const& text) override {
    text.ForEachCharacter([this](FontCode code, Matrix const&, Point) { characters += !Font::IsBlank(code); });
  }
  size_t segments = 0, characters = 0;
};

void CountCharacters(Document& document) {
  Counter counter;
  Interpreter interpreter(document, counter);
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) interpreter.RunPage(pages.At(i));
  std::printf("%zu\n", counter.characters);
}

// Counts runs of text besides the elements that hold them, and goes down into containers. A text
// of three runs beside a container of two paths makes 2 + 3 + 2 = 7.
size_t CountElements(ElementList const& list) {
  size_t count = list.elements.size();
  for (Ref<Element> const& element : list.elements) {
    if (auto const* const text = dynamic_cast<TextElement const*>(element.Get())) count += text->runs.size();
    auto const* const container = dynamic_cast<ContainerElement const*>(element.Get());
    if (container) count += CountElements(*container->content);
  }
  return count;
}

void MeasureElements(Document& document) {
  Pages& pages = document.Part<Pages>();
  // Large blocks are mapped on their own and appear only in hblkhd, so both numbers are needed.
  size_t const before = mallinfo2().uordblks + mallinfo2().hblkhd;
  // Holds every list until the second reading, so that none is freed before it is measured.
  std::vector<Ref<ElementList>> contents;
  size_t count = 0;
  for (int32_t i = 0; i < pages.Count(); i++) {
    contents.push_back(document.Part<LiveContent>().OfPage(pages.At(i)));
    count += CountElements(*contents.back());
  }
  size_t const after = mallinfo2().uordblks + mallinfo2().hblkhd;
  // The maximum avoids a division by zero where no page has elements.
  std::printf("%zu elements, %zu bytes for each\n", count, (after - before) / std::max<size_t>(count, 1));
}

}  // namespace

int main(int count, char** arguments) {
  std::string const what = count == 3 ? arguments[1] : "";
  if (what != "characters" && what != "elements") {
    std::fprintf(stderr, "content characters|elements FILE\n");
    return 2;
  }
  StartWithResources();
  EngineError const status = StatusOf([&] {
    // The document reads through `file` and `source`, so both are declared before it and outlive
    // its Release.
    CoreFileBody file{File::OpenOnDisk(arguments[2], FileOpenMode::Read)};
    DocumentFile source;
    source.callers = &file;
    Document& document = Document::Open(source, Damage::Repair);
    what == "elements" ? MeasureElements(document) : CountCharacters(document);
    document.Release();
  });
  if (status != EngineError::None) std::fprintf(stderr, "error %u\n", static_cast<unsigned>(status));
  return status != EngineError::None;
}
