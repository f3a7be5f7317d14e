// Pages that come into a document or leave it, with their fields, links and bookmarks.
#include "engine/api/kx_extras.h"
#include "engine/api/raruziv_documents.h"
#include "engine/base/tables.h"
#include "engine/document/pages.h"
#include "engine/document/progress.h"
#include "engine/structure/insertion.h"
#include "engine/structure/moved_tags.h"
#include "engine/structure/page_removal.h"
#include "engine/structure/signatures.h"

namespace {

void DeletePages(Document& document, int32_t first, int32_t last, CoreProgressRecord const* monitor,
                 void* monitorData) {
  Pages& pages = document.Part<Pages>();
  first = IndexOfNumber(pages, first);
  last = IndexOfNumber(pages, EndOfRange(pages, last));
  pages.PutInOrder({&first, &last});
  if (first > last) Fail(EngineError::BadPage);
  int32_t const count = last - first + 1;
  Progress progress(monitor, monitorData, nullptr, nullptr, count);
  std::vector<QorObj> gone;
  for (int32_t i = 0; i < count; i++) {
    gone.push_back(pages.At(first + i));
    progress.Reach(i + 1);
  }
  Undo undo(document.Store());
  undo.IncludeChanges();
  RemoveTracesOf(gone, document, AnnotationTags::Go);
  pages.Delete(first, count);
  undo.IsDone();
}

void MovePage(Document& document, int32_t after, int32_t page) {
  Pages& pages = document.Part<Pages>();
  page = IndexOfNumber(pages, page);
  int32_t const index = IndexAfter(pages, after, page);
  document.Part<MovedTags>().BeforeMove();
  Undo undo(document.Store());
  undo.IncludeChanges();
  pages.Move(page, index > page ? index - 1 : index);
  undo.IsDone();
}

// The source pages that a caller means.
SourcePages FindSource(Document& source, int32_t first, int32_t count) {
  Pages& pages = source.Part<Pages>();
  if (EndOfRange(pages, count) != count) {
    for (count = 0; pages.Has(first + count);) count++;  // as many as there are, whatever the tree says
  }
  if (count < 0 || count > pages.Count() - first) Fail(EngineError::BadPage);
  return {source, first, count};
}

}  // namespace

void FillInsertionSlots() {
  Fill(RARuziv::DeletePages,
       [](CoreDoc doc, int32_t first, int32_t last, CoreProgressRecord const* monitor, void* monitorData) {
         DeletePages(Document::Of(doc), first, last, monitor, monitorData);
       });
  Fill(RARuziv::MovePage, [](CoreDoc doc, int32_t after, int32_t page) { MovePage(Document::Of(doc), after, page); });
  Fill(RARuziv::InsertPages,
       [](CoreDoc doc, int32_t after, CoreDoc source, int32_t first, int32_t count, InsertFlags flags,
          CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel, void* cancelData) {
         Document &target = Document::Of(doc), &from = Document::Of(source);
         bool const hasBookmarks = Has(flags, InsertFlags::WithBookmarks);
         if (hasBookmarks && &target == &from) Refuse("Copying bookmarks along with pages of the same document");
         first = IndexOfNumber(from.Part<Pages>(), first);
         int32_t const index = &target == &from ? IndexAfter(target.Part<Pages>(), after, first)
                                                : IndexAfter(target.Part<Pages>(), after);
         SourcePages const pages = FindSource(from, first, count);
         Progress progress(monitor, monitorData, cancel, cancelData, pages.count);
         bool const isBare = Has(flags, InsertFlags::WithoutAnnotations);
         InsertPages(target, index, pages, isBare ? WithAnnotations::No : WithAnnotations::Yes,
                     hasBookmarks ? WithBookmarks::Yes : WithBookmarks::No, progress);
       });
  Fill(RARuziv::ReplacePages,
       [](CoreDoc doc, int32_t start, CoreDoc source, int32_t first, int32_t count, Bool16 flag,
          CoreProgressRecord const* monitor, void* monitorData, CoreCancelProc cancel, void* cancelData) {
         Document &target = Document::Of(doc), &from = Document::Of(source);
         int32_t index = IndexOfNumber(target.Part<Pages>(), start);
         first = IndexOfNumber(from.Part<Pages>(), first);
         target.Part<Pages>().PutInOrder({&index, &target == &from ? &first : &index});
         SourcePages const pages = FindSource(from, first, count);
         if (pages.count > target.Part<Pages>().Count() - index) Fail(EngineError::BadPage);
         Progress progress(monitor, monitorData, cancel, cancelData, pages.count);
         ReplacePages(target, index, pages, flag ? WithAnnotations::Yes : WithAnnotations::No, progress);
       });
  Fill(KXExtras::HasSignature, [](CoreDoc doc) { return Bool16(HasSignature(Document::Of(doc))); });
}
