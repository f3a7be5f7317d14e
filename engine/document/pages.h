// The pages of a document, in their order.
//
//   Pages& pages = document.Part<Pages>();
//   for (int32_t i = 0; i < pages.Count(); i++) Look(pages.At(i));
//
// A page is known by its dictionary. Finding one reads only what leads to it, until the tree contradicts itself: then
// the whole tree is read, once, and taken as it makes sense. The first change puts such a tree in order.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/base/geometry.h"
#include "engine/base/names.h"
#include "engine/document/document.h"
#include "engine/document/moved_numbers.h"
#include "engine/objects/watch.h"

std::optional<Box> ReadBox(QorObj array);  // nothing for anything but four numbers
QorObj NewBox(QorDoc store, Box const& box);

// A page that callers hold. It follows its page when pages move, and is gone with the last ReleasePage or its page.
struct Page {
  Document& document;
  QorObj object;
  int32_t acquisitions = 0;
  int32_t index = 0;                                // when it was last asked for
  std::shared_ptr<void const> drawingProfile = {};  // what its drawers keep for it; null: nothing

  static Page& Of(CorePage handle);    // raises BadArgument for a null or stale one
  static Page* Find(CorePage handle);  // null for such
};

class Pages : public DocumentPart {
 public:
  explicit Pages(Document& document);

  int32_t Count();
  bool Has(int32_t index);   // a damaged tree may promise more pages than it has, until somebody looks for them
  QorObj At(int32_t index);  // raises BadPage
  std::vector<QorObj> All();
  int32_t IndexOf(QorObj page, int32_t guess = 0);  // -1 for anything but a page of the document

  // One of these, the page's own or inherited.
  static inline Atom const kInheritable[] = {Names::Resources, Names::MediaBox, Names::CropBox, Names::Rotate};
  QorObj Attribute(QorObj page, Atom key);
  int Rotation(QorObj page);  // 0, 90, 180 or 270, clockwise

  CorePage Acquire(int32_t index);  // once more
  void Release(CorePage handle);

  // ---- Changing -----------------------------------------------------------------------------------------------------

  // Gives every page one place in the tree and an object of its own, if the tree is not so already. A damaged one may
  // have misled callers: these numbers of theirs become those that the same pages have from then on.
  void PutInOrder(std::initializer_list<int32_t*> indexes = {});
  // Fails where the tree is lost, unless errors are suppressed: the pages were searched for, so that nobody knows their
  // order, nor what they inherited.
  void MissLostTree();

  // Dictionaries that are no pages yet become pages from `index` on. What they do not say about themselves, they do not
  // inherit either. A single one may have a name among the labels.
  void Insert(int32_t index, std::vector<QorObj> const& pages, QorObj name = {});
  void StopInheriting(QorObj page);  // the same for one that has got the entries of another

  // Pages that leave the document, with their handles. References to them read as null from then on.
  void Delete(int32_t first, int32_t count);

  // `index` is the page's place afterwards.
  void Move(int32_t page, int32_t index);

  // Many programs show nothing of a file whose tree is damaged, so that a new file gets one that is in order.
  void Settle(Purpose, SaveFlags flags) override;

 private:
  friend Page;

  // A node of the tree as far as it was looked at.
  struct Node {
    QorObj kids;
    int32_t count = 0;
    std::vector<int32_t> ends;  // the pages up to each kid and in it; empty: each kid is taken for one page
    struct Positions {          // as they were, and what has happened to them since
      std::unordered_map<uint64_t, int32_t> old;
      MovedNumbers moved;
    };
    std::unique_ptr<Positions> positions;  // of the kids, once one was searched

    std::optional<int32_t> Find(QorObj kid);
  };
  struct Step {
    QorObj node;
    int32_t kid;
  };
  using Way = std::vector<Step>;  // from the root to a page

  void Refresh();
  bool HasLostPage();
  void Forget();
  void ForgetAll();  // what ReadAll has read
  Node* Look(QorObj object);
  std::optional<Node> Read(QorObj object, bool trustsCount);
  std::optional<Way> WayTo(int32_t index);
  QorObj OnWayTo(int32_t index);  // null when the tree contradicts itself there
  std::optional<int32_t> Climb(QorObj page);
  QorObj Inherited(QorObj page, Atom key) const;
  QorObj ParentOf(QorObj object) const;

  void ReadAll();
  bool LooksInOrder() const;
  void Complete(QorObj page, std::unordered_map<uint64_t, QorObj>& shared);
  void TakeOut(int32_t index);
  void AddToCounts(Way const& way, int32_t pages);

  Document& document_;
  ObjectStore& store_;
  QorObj root_;
  ObjectWatch watch_;
  std::unordered_map<uint64_t, Node> nodes_;
  bool isInOrder_ = false;  // the whole tree was read, and found so

  // The whole tree, when it was read.
  bool isRead_ = false;
  std::vector<QorObj> pages_;
  std::unordered_map<uint64_t, int32_t> indexes_;
  std::unordered_map<uint64_t, QorObj> parents_;  // of pages and nodes

  std::unordered_map<uint64_t, Page> acquired_;
  ObjectWatch acquiredWatch_;  // whoever holds a page can destroy its dictionary
};

// The index that a caller means by a page number, and the one that a page gets which goes after the given one. Both
// take the special numbers of PagePosition and raise BadPage.
int32_t IndexOfNumber(Pages& pages, int32_t number);
int32_t IndexAfter(Pages& pages, int32_t after);
// The latter, for a page that is moved or copied there: the tree is put in order, and `page` is the one's number then.
int32_t IndexAfter(Pages& pages, int32_t after, int32_t& page);

// The last page of a range, -1 without pages. Last, ToEnd and All mean the document's last one, all else means itself.
int32_t EndOfRange(Pages& pages, int32_t last);
