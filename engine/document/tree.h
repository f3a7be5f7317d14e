// Name trees and number trees: values by key, sorted and spread over small nodes.
//
//   NameTree names(GetEntry(GetEntry(catalog, Names::Names), Names::Dests));
//   QorObj destination = names.Find("chapter.1");
//
// Reading takes any tree that a file may hold: unsorted, leading back to itself, or with wrong limits. The first change
// mends such a tree. Where a name stands for several things, all but the first get numbers: "a", "a (2)".
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "engine/document/document.h"

template <class Key>  // std::string_view or int32_t
class KeyTree {
 public:
  // The root must be a live dictionary, else this raises BadArgument.
  explicit KeyTree(QorObj root);

  QorObj Find(Key key);  // null when there is none
  void Put(QorObj key, QorObj value);
  void Remove(Key key);  // a missing one is no error
  void Spread();         // over small nodes, as changes do

  // Goes through the tree in the order of the keys. The procedure may change the tree; false stops, and is the answer
  // then. Raises Damaged for a tree that leads back to itself.
  bool Enumerate(std::function<bool(QorObj key, QorObj value)> const& procedure);

  // The same of any tree.
  struct Entry {
    QorObj key, value;
  };
  std::vector<Entry> Entries() const;

  // Another number when anything in the tree has changed, but for values that are objects of their own.
  uint64_t Version() const;

 private:
  Entry FindEntry(Key key);  // empty when there is none

  QorObj root_;
  Document& document_;
};

using NameTree = KeyTree<std::string_view>;
using NumberTree = KeyTree<int32_t>;

// Gives the keys of a number tree other numbers, in the same order, and drops all that are not listed.
struct MovedKey {
  int32_t then, now;
};
void MoveKeys(QorObj root, std::vector<MovedKey> keys);

// New and empty, attached nowhere.
QorObj NewNameTree(Document& document);
QorObj NewNumberTree(Document& document);
