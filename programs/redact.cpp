// Applies the redactions of a file, for judging and measuring:
//   redact FILE RESULT.pdf          all that it has
//   redact --words FILE RESULT.pdf  first marks the first word of every page, and tells which
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>

#include "engine/annotations/annotations.h"
#include "engine/annotations/redaction_mark.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/base/text.h"
#include "engine/document/pages.h"
#include "engine/document/save.h"
#include "engine/redaction/redaction.h"
#include "engine/words/words.h"
#include "programs/start.h"

namespace {

void MarkFirstWords(Document& document) {
  Pages& pages = document.Part<Pages>();
  for (int32_t i = 0; i < pages.Count(); i++) {
    QorObj const page = pages.At(i);
    PageWords const found = FindWords(document, page, {});
    if (found.words.empty()) continue;
    RedactionMark mark;
    for (Quad const& quad : found.QuadsOf(found.words[0])) {
      mark.quads.push_back({quad.topLeft, quad.topRight, quad.bottomLeft, quad.bottomRight});
    }
    mark.interior = {0, 0, 0};
    QorObj const annotation = NewAnnotation(page, Names::Redact, {});
    WriteRedactionMark(annotation, mark);
    ListAnnotation(page, AnnotationPosition::Last, annotation);
    Box const box = Bounds(mark.quads);
    std::printf("%d\t%.2f %.2f %.2f %.2f\t%s\n", i, box.left, box.bottom, box.right, box.top,
                Utf16ToUtf8(found.TextOf(found.words[0])).c_str());
  }
}

}  // namespace

int main(int count, char** arguments) {
  bool const marksWords = count == 4 && std::strcmp(arguments[1], "--words") == 0;
  if (count != 3 && !marksWords) {
    std::fprintf(stderr, "redact [--words] FILE RESULT.pdf\n");
    return 2;
  }
  StartWithResources();
  StandardCheck::beforeSaving = [](Document&) { return false; };  // the library looks into standards
  std::string detail;
  EngineError const status = StatusOf([&] {
    CoreFileBody file{File::OpenOnDisk(arguments[count - 2], FileOpenMode::Read)};
    DocumentFile source;
    source.callers = &file;
    Document& document = Document::Open(source, Damage::Repair);
    try {
      if (marksWords) MarkFirstWords(document);
      auto const start = std::chrono::steady_clock::now();
      ApplyRedactions(document, nullptr);
      std::chrono::duration<double, std::milli> const time = std::chrono::steady_clock::now() - start;
      std::fprintf(stderr, "%.1f ms\n", time.count());
    } catch (CoreError const& error) {
      detail = std::string(error.what()) + ": " + error.Detail();
      throw;
    }
    CorePathBody target{arguments[count - 1]};
    CoreSaveRecord record;
    record.SetFlags(SaveFlags::Full | SaveFlags::Copy);
    record.target = &target;
    SaveDocument(document, record);
    document.Release();
  });
  if (status != EngineError::None) std::fprintf(stderr, "error %x %s\n", static_cast<unsigned>(status), detail.c_str());
  return status != EngineError::None;
}
