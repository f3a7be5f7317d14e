// What stands in one document for pages, fields and bookmarks of another.
//
// Callers insert the pages of a document one by one, in any order. That must give what inserting them at once gives:
// each link leads to the copy of its page, even if that comes later, and fields and bookmarks join what they belong to.
// So it goes on until a page comes a second time: then another set of copies begins.
//
// The same goes when callers open a file anew for each of its pages. Only fields begin anew if they are filled in
// otherwise then. Once one of several openings begins another set, each goes on with its own: letters may come page by
// page in turn. Where the target itself was opened from that file, its own pages and bookmarks are the first set.
//
// Within one document, this holds for the links among copies that lie side by side: a deck that is copied slide by
// slide. All others lead where those of the originals do.
#pragma once

#include <array>
#include <cstdint>
#include <iterator>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/base/names.h"
#include "engine/document/document.h"
#include "engine/structure/field_references.h"
#include "engine/structure/known_file.h"

class Copies {
 public:
  struct Owner {  // of links
    QorObj original, copy;
  };

  explicit Copies(Document& target) : target_(target) {}

  // Lives as long as both documents are open.
  static Copies& Between(Document& source, Document& target);
  static bool HaveComeTo(Document& target);  // pages, from any other document

  // Whether the target has pages of an older or newer edition of the source's file, as far as their places or IDs tell.
  static bool HaveOtherEdition(Document& source, Document& target);

  // Null when nothing stands for the object, or no longer. For a page this is its newest copy, also of an earlier set.
  QorObj FindPage(QorObj page) const;
  QorObj FindFormerPage(QorObj page) const;   // the same, though it may have gone
  QorObj FindInSet(QorObj pageOrItem) const;  // of the outline
  QorObj FindField(QorObj field) const;       // in this set
  // A page of the target to which links lead that mean one of another edition, as long as that has not come.
  void AddNeighbour(QorObj page, QorObj neighbour) { neighbours_[page.value] = neighbour; }
  QorObj FindNeighbour(QorObj page) const { return Find(neighbours_, page); }
  bool HavePages() const { return pageCount_ || isReopened_; }
  int32_t CountPages() const { return pageCount_; }  // in this set

  // Another set begins with pages that the last one has.
  bool BeginsSet(std::vector<QorObj> const& pages) const;
  void BeginSet();
  void LeaveSet();  // to other openings of the file, before this one begins another
  bool IsBeside(QorObj before, QorObj after) const { return (before && before == last_) || (after && after == first_); }
  // Pages that are about to come. What fails before they are there leaves nothing that stands for them.
  void AddPages(std::vector<QorObj> const& pages, std::vector<QorObj> const& copies);
  void PageIsThere(QorObj page) noexcept;  // one of these
  void AddField(QorObj field, QorObj copy);
  // Whether the source's field has got a value since its copy came, and another one than that.
  bool IsFilledInOtherwise(QorObj field) const;
  void BeginFields();  // those of this set stay apart from what comes
  void AddBookmark(QorObj item, QorObj copy) {
    set_[item.value] = copy;
    if (int32_t const number = GetNumber(item)) bookmarks_[number] = copy;
  }

  FieldReferences& References() { return references_; }  // in this set

  // The places of bookmarks with copies in a list of all that the source has. They are found anew for another list.
  template <class Procedure>
  std::set<size_t>& PlacesIn(uint32_t list, Procedure find) {
    if (list != list_) places_ = find();
    list_ = list;
    return places_;
  }

  // Tags of pages join those of their neighbours if both follow each other as in the source: `first` to `last` are the
  // numbers that the pages have there. Else they begin anew.
  bool DoTagsGoOn(QorObj before, int32_t first, int32_t last, QorObj after) const;
  void BeginTags();
  QorObj FindTag(QorObj element) const { return Find(tags_, element); }  // or a page that has some
  void AddTag(QorObj element, QorObj copy) { tags_[element.value] = copy; }
  void AddTaggedPage(QorObj page, QorObj copy, int32_t number) {
    AddTag(page, copy);
    numbers_[copy.value] = number;
  }

  // IDs of tags, which may be others in the target; null when nothing has asked for it in this set.
  std::string const* FindId(std::string const& id) const {
    auto const found = ids_.find(id);
    return found == ids_.end() ? nullptr : &found->second;
  }
  void AddId(std::string const& id, std::string const& copy) { ids_[id] = copy; }

  // Tags that refer to others ("Ref"), which have not come yet.
  void WaitForTag(QorObj element, Owner owner) { referring_[element.value].push_back(owner); }
  std::vector<Owner> ReferringTo(QorObj element) const {
    auto const found = referring_.find(element.value);
    return found == referring_.end() ? std::vector<Owner>() : found->second;
  }

  // ---- Links to pages that have not come yet ------------------------------------------------------------------------

  // The entries of an annotation, a field, a page or a bookmark that lead to pages.
  static inline Atom const kLinks[] = {Names::A, Names::PA, Names::AA, Names::Dest};

  // Some programs write annotations within the list of their page, so that they have no numbers of their own.
  void AddInList(QorObj annotation, QorObj page, int32_t index) {
    inLists_[annotation.value] = {GetNumber(page), index};
  }
  // The copy's entries lack these pages, or lead to their copies in an earlier set.
  void Wait(Owner owner, std::vector<QorObj> const& pages);
  // Copies within the target wait for the same pages as what they were made of.
  static void WaitAlike(Document& target, std::vector<Owner> const& copies);
  // Owners whose links can be made anew when these pages come. Not those that somebody has changed meanwhile.
  std::vector<Owner> WaitingFor(std::vector<QorObj> const& pages) const;

 private:
  using Map = std::unordered_map<uint64_t, QorObj>;
  using Links = std::array<QorObj, std::size(kLinks)>;

  // In the file: the number of an object, or that of a page and which of its annotations it is.
  struct Place {
    int32_t number = 0, index = -1;
  };
  struct Waiting {
    Owner owner;
    Links links;  // of the copy
    int set;
    bool hasOther;  // copy of the page, in an earlier set, or the page itself
    Place place;    // of the original
  };

  static QorObj Alive(QorObj object) { return IsDictionary(object) ? object : QorObj(); }
  static QorObj Find(Map const& map, QorObj object);
  QorObj FindOwn(QorObj object) const;
  static Links LinksOf(QorObj owner);
  static QorObj FindAt(Place place, Document& source);

  struct Field {
    QorObj copy;
    int32_t number;  // of the original in the file
    uint32_t value;  // its hash, when the copy came
  };

  void KeepForReopening();                   // what the numbers of the file's objects tell
  void GoOn(Copies& old, Document& source);  // the same file, opened again
  void TakeTurn(Document& source);

  Document& target_;
  QorDoc store_;    // of the source
  KnownFile file_;  // the same
  bool isReopened_ = false;
  // The opening of the file that was copied from last: it knows all that came.
  std::shared_ptr<QorDoc> turn_ = std::make_shared<QorDoc>();
  bool hasOpenOthers_ = false;                         // other openings of the file, which go on with the same set
  bool isApart_ = false;                               // from them: it has a set of its own
  std::unordered_map<uint64_t, int32_t> pageNumbers_;  // of the objects there

  bool isWithinOne_ = false;  // document
  QorObj first_, last_;       // of the copies that came last
  Map set_;
  std::unordered_map<uint64_t, Field> fields_;     // in this set
  std::unordered_map<int32_t, QorObj> bookmarks_;  // the same, by the numbers of the originals in the file
  int32_t pageCount_ = 0;
  std::unordered_map<uint64_t, bool> counted_;  // pages, which may go and come again
  FieldReferences references_;
  uint32_t list_ = 0;
  std::set<size_t> places_;
  Map tags_;
  std::unordered_map<uint64_t, int32_t> numbers_;  // of the pages that have these, in the source
  std::unordered_map<std::string, std::string> ids_;
  std::unordered_map<uint64_t, std::vector<Owner>> referring_;  // by the element that is missing
  Map newest_, neighbours_;
  int number_ = 0;                                              // of the set
  std::unordered_map<uint64_t, std::vector<Waiting>> waiting_;  // by the page
  std::unordered_map<int32_t, std::vector<Waiting>> earlier_;   // those of closed documents, by its number in the file
  std::unordered_map<uint64_t, Place> inLists_;                 // annotations
};
