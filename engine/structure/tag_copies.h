// Tags of pages that are copied, and of those that go: the elements of a document's structure that tell readers who
// cannot see it what the content is, and in which order to read it.
//
//   TagCopies tags(source, target, bring, known);
//   for (…) tags.AddPage(page, copy);
//   for (…) tags.AddObject(annotation, copy);
//   tags.Copy(TagCopies::Place::Last);
#pragma once

#include <functional>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/document/document.h"

// Their texts would stay in the file, or describe what takes the place of the pages.
void RemoveTags(Document& document, std::vector<QorObj> const& pages);

class TagCopies {
 public:
  using Bring = std::function<QorObj(QorObj)>;

  // `bring` answers what stands for an object in the target; `known` the same of an element that has come with earlier
  // pages, else null.
  TagCopies(Document& source, Document& target, Bring bring, Bring known);

  // What is copied already. Does nothing for what has no tags.
  void AddPage(QorObj from, QorObj to);
  void AddObject(QorObj from, QorObj to);

  enum class Place : bool { First, Last };  // in the order of reading
  void Copy(Place place);

  struct Element {
    QorObj from, to;
  };
  std::vector<Element> const& NewElements() const { return newElements_; }

 private:
  struct Owner {  // of marked content: a page or a form
    QorObj copy;
    std::vector<QorObj> elements;  // of the copy, by the numbers of the marks
  };

  void AddOwner(QorObj from, QorObj to, QorObj tags);
  void AddWithParents(QorObj element);
  QorObj CopyOf(QorObj element) const;
  void Describe(QorObj from, QorObj to);
  QorObj StandardType(QorObj type);
  void CopyClasses(QorObj classes);
  void CopyChildren(QorObj from, QorObj to);
  void PlaceElements(QorObj from, QorObj children, int32_t at);
  QorObj CopyMark(QorObj mark, QorObj from, QorObj to);
  int32_t NextKey();
  void Attach(Place place);

  Document& source_;
  Document& target_;
  QorDoc const store_;
  Bring const bring_, known_;
  QorObj const sourceRoot_, sourceTags_;
  QorObj root_;

  std::vector<QorObj> elements_;  // whose content comes along, parents after children
  std::unordered_map<uint64_t, QorObj> copies_;
  std::unordered_set<uint64_t> marked_;  // those that name marks or objects
  std::unordered_map<uint64_t, std::vector<QorObj>> children_;
  std::unordered_map<uint64_t, QorObj> unplaced_;  // new copies that no parent has yet
  std::vector<Element> newElements_;
  int childCount_ = 0;
  std::map<uint64_t, Owner> owners_;
  std::unordered_map<uint64_t, QorObj> objects_;       // annotations, by the original
  std::vector<std::pair<QorObj, QorObj>> objectTags_;  // copies with their elements
};
