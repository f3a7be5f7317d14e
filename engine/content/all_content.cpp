/*
 * Hands over pages first, then templates, then the streams that a walk through the resources of
 * all pages found. These streams are collected before the first of them is taken, so that no
 * content runs during the walk. RunAllContent uses one interpreter for all sources but starts each
 * from the initial state.
 */
#include "engine/content/all_content.h"

#include <utility>
#include <vector>

#include "engine/content/interpreter.h"
#include "engine/content/resource_walk.h"
#include "engine/document/pages.h"
#include "engine/objects/damage.h"

bool RunAllContent(Document& document, Sink& sink, std::function<void(int32_t page)> const& reach) {
  Interpreter interpreter(document, sink);
  auto const run = [&](ContentSource const& source) { interpreter.Run(source, Interpreter::InitialState()); };
  return ForEachContent(document, run, reach);
}

bool ForEachContent(Document& document, std::function<void(ContentSource const& source)> const& take,
                    std::function<void(int32_t page)> const& reach) {
  Pages& pages = document.Part<Pages>();
  bool isComplete = true;
  auto const takeWhole = [&](ContentSource const& source) {
    // Damaged or partial content is still taken. It only makes the answer false, which then stays
    // false.
    isComplete = isComplete && source.isWhole && source.isSound;
    take(source);
  };
  for (int32_t i = 0; i < pages.Count(); i++) {
    if (reach) reach(i);
    takeWhole(ContentSource::OfPage(document, pages.At(i)));
  }
  for (QorObj const hidden : TemplatesOf(document)) takeWhole(ContentSource::OfPage(document, hidden));
  std::vector<std::pair<QorObj, QorObj>> contents;  // streams besides those of pages, with their resources
  ResourceWalk search;
  search.content = [&](QorObj stream, QorObj resources) { contents.emplace_back(stream, resources); };
  search.Run(document, 0, pages.Count() - 1);
  for (auto const& [stream, resources] : contents) {
    ContentSource source;
    // The capture `stream = stream` is there because C++17 lambdas cannot capture a structured
    // binding directly.
    if (MeetsDamage([&, stream = stream] { source = ContentSource::OfStream(stream); })) {
      isComplete = false;
      continue;
    }
    // Resources of the stream itself win; those from where it was found only fill a gap.
    if (IsNull(source.resources)) source.resources = resources;
    takeWhole(source);
  }
  return isComplete;
}
