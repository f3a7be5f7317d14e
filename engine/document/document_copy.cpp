/*
 * Writes the objects of an open document into a temporary file and opens that file as a second
 * document. The public constructors lead to one private constructor, which first lets the parts of
 * the original write their pending changes and then collects in `edits` what the copy shall have
 * otherwise. WriteWhole applies these edits while it writes, so removed pages or a new version
 * appear in the copy and the original keeps its own. The object holds one reference to the copy
 * until GiveOut passes it on or the destructor gives it back.
 */
#include "engine/document/document_copy.h"

#include <unordered_map>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/switches.h"
#include "engine/document/containers.h"
#include "engine/document/pages.h"
#include "engine/document/usage_rights.h"
#include "engine/writing/writer.h"

namespace {

// Prunes the page tree from the leaves up: whatever is not a wanted page or one of its ancestors
// drops out of Kids. The pages keep the order of the tree, not that of `pages`.
void KeepPages(Document& document, std::vector<QorObj> const& pages, Edits& edits) {
  std::unordered_map<uint64_t, int32_t> counts;  // of the pages that a node has, and 1 for a page
  std::vector<QorObj> nodes;
  for (QorObj const page : pages) {
    counts[page.value] = 1;
    for (QorObj node = GetEntry(page, Names::Parent); !IsNull(node); node = GetEntry(node, Names::Parent)) {
      // The count was 0 when a node is met first, so it is listed once. With two wanted pages
      // below it, it ends at 2, its new Count.
      if (!counts[node.value]++) nodes.push_back(node);
    }
  }
  for (QorObj const node : nodes) {
    QorObj const kids = NewArray({});
    EnumerateEntries(GetEntry(node, Names::Kids), [&](QorObj, QorObj kid) {
      if (counts.count(kid.value)) Append(kids, kid);
      return true;
    });
    edits.Put(node, Names::Kids, kids);
    edits.Put(node, Names::Count, NewInteger({}, counts[node.value]));
    Destroy(kids);
  }
  for (Atom const key : {Names::Outlines, Names::Names, Names::Dests, Names::StructTreeRoot, Names::AcroForm,
                         Names::OpenAction, Names::Threads}) {
    edits.Put(document.Store().Catalog(), key, {});
  }
}

}  // namespace

DocumentCopy::DocumentCopy(Document& original) : DocumentCopy(original, original.Version()) {}
DocumentCopy::DocumentCopy(Document& original, std::vector<QorObj> const& pages)
    : DocumentCopy(original, &pages, original.Version()) {}
DocumentCopy::DocumentCopy(Document& original, PdfVersion version) : DocumentCopy(original, nullptr, version) {}

DocumentCopy::DocumentCopy(Document& original, std::vector<QorObj> const* pages, PdfVersion version) {
  ObjectStore& store = original.Store();
  if (store.Lock()) Fail(EngineError::PasswordNeeded);
  original.Part<Pages>();  // which puts a damaged tree in order
  original.Settle(Purpose::Saving, SaveFlags::Full | SaveFlags::Copy);
  Additions const additions(original);
  WriteSettings settings;
  settings.major = version.major;
  settings.minor = version.minor;
  settings.keepsCryptFilters = true;
  Edits edits(store);
  DropUsageRights(store, edits);
  if (pages) KeepPages(original, *pages, edits);
  if (HasEntry(store.Catalog(), Names::Version)) edits.Put(store.Catalog(), Names::Version, {});  // the header has it
  settings.edits = &edits;
  std::unique_ptr<File> file = MakeTemporaryFile();
  WriteWhole(store, *file, settings);
  // WriteWhole has read from the original's file. If somebody wrote over that meanwhile, the copy
  // is worth nothing, and this raises before it is opened.
  original.CheckFile();
  copy_ = &Document::Open(std::move(file), Damage::Repair);
  if (Has(original.Flags(), DocumentFlags::SuppressErrors)) copy_->SetFlags(DocumentFlags::SuppressErrors);
}

DocumentCopy::~DocumentCopy() {
  if (copy_) copy_->Release();
}

CoreDoc DocumentCopy::GiveOut() {
  copy_->SetFlags(DocumentFlags::RequiresFullSave);
  // With `copy_` null the destructor releases nothing; the reference is the caller's now.
  return std::exchange(copy_, nullptr)->Handle();
}
