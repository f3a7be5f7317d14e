// Tags of pages that are copied: the elements of a document's structure that tell readers who cannot see it what the
// content is, and in which order to read it.
//
//   TagCopies tags(source, target, bring, earlier);
//   for (…) tags.AddPage(page, copy, entriesOfCopy);
//   for (…) tags.AddObject(annotation, copy);
//   tags.Copy(gap);
#pragma once

#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/document/document.h"
#include "engine/structure/copies.h"
#include "engine/structure/moved_tags.h"
#include "engine/structure/page_tags.h"
#include "engine/structure/tag_children.h"
#include "engine/structure/tag_order.h"

class TagCopies {
 public:
  using Bring = std::function<QorObj(QorObj)>;

  // `bring` answers what stands for an object in the target. `earlier` knows the tags that have come with earlier pages
  // and get on with these; null for none.
  TagCopies(Document& source, Document& target, Bring bring, Copies const* earlier);

  // What is copied already. Does nothing for what has no tags. `entries` are those that the copy of the page will get.
  void AddPage(QorObj from, QorObj to, QorObj entries);
  void AddObject(QorObj from, QorObj to);

  // They are read where the pages will be in the target.
  void Copy(MovedTags::Gap const& gap);
  void PutInOrder();                    // once the pages are there
  void Remember(Copies& copies) const;  // for the pages that come next

 private:
  struct Element {
    QorObj from, to;
  };
  struct Owner {  // of marked content: a page or a form; or what is tagged as a whole
    QorObj copy;
    std::vector<std::pair<int32_t, QorObj>> marks;  // numbers with elements of the copy
    QorObj whole;                                   // the element
    std::vector<PageTags::Tag> tags;                // of the original
  };

  bool IsWithinOneDocument() const { return &source_ == &target_; }
  QorObj FindEarlier(QorObj element) const;
  void AddOwnForms();
  void AddWithParents(QorObj element, int32_t mark);
  QorObj CopyOf(QorObj element) const;

  bool IsHere(QorObj page) const;
  bool HasBeginningOf(QorObj element) const;

  void Describe(QorObj from, QorObj to);
  void CopyReferences(QorObj from, QorObj to);
  void CopyActualText(QorObj from, QorObj to);
  void GiveIds();
  std::string NewId(std::string const& id);
  void ListIds();
  QorObj CopyAttributes(QorObj attributes);
  QorObj CopyNamespace(QorObj space);
  QorObj CopyType(QorObj type);
  void FreeType(Atom type);
  QorObj CopyClasses(QorObj classes);
  QorObj CopyClass(QorObj name);

  void CopyChildren(QorObj from, QorObj to);
  bool IsUnplacedIn(QorObj from, QorObj child) const;
  std::map<int32_t, QorObj> UnplacedChildren(QorObj from) const;
  void PlaceElements(QorObj from, TagChildren& children);
  QorObj CopyMark(QorObj mark, QorObj from, QorObj to);
  void Attach(TagPlace place);
  void ListForPages();
  QorObj ElementsByMark(QorObj from, Owner const& owner);

  Document& source_;
  Document& target_;
  QorDoc const store_;
  Bring const bring_;
  Copies const* const earlier_;
  QorObj const sourceRoot_;
  PageTags &sourceTags_, &targetTags_;
  QorObj root_;

  struct Page {
    QorObj from, to, entries;
  };
  std::vector<Page> pages_;
  std::vector<QorObj> outer_;  // elements with marks in forms on them, or with whole objects

  std::vector<QorObj> elements_;  // whose content comes along, parents after children
  std::unordered_map<uint64_t, QorObj> copies_;
  std::unordered_set<uint64_t> marked_;  // those that name marks or objects
  std::unordered_map<uint64_t, std::vector<QorObj>> children_;
  std::unordered_set<uint64_t> unplaced_;  // whose new copies no parent has yet
  std::vector<Element> newElements_;
  std::vector<QorObj> rests_;                              // of elements whose beginning stays behind
  std::vector<Element> empty_;                             // elements without content, with the copies of their pages
  std::vector<std::pair<QorObj, Copies::Owner>> missing_;  // elements that have not come, and who refers to them
  std::unordered_map<std::string, std::string> ids_;
  std::unordered_map<uint64_t, QorObj> namespaces_;
  std::unordered_map<Atom, Atom> classes_;
  int childCount_ = 0;
  std::map<uint64_t, Owner> owners_;        // by the original
  std::unordered_set<uint64_t> seenLists_;  // of the source's way back; hostile pages may share one
};
