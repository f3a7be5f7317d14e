// Marked content that tags know by its number, and that callers have put elsewhere, too: onto another page, or into a
// form. There it has no number as long as the tags may go on telling of the original. When that goes, they follow.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/document/document.h"
#include "engine/objects/object.h"

std::set<int32_t> MarksIn(std::string_view text);  // their numbers, also of those that no tag knows

class CarriedMarks : public DocumentPart {
 public:
  explicit CarriedMarks(Document& document) : document_(document) {}

  using Original = std::pair<uint64_t, int32_t>;  // a page or form, and the number there
  struct Mark {
    size_t place;  // in the text, where a number may come ("/MCID 1")
    Original original;
  };

  // A page or form has got this text. The marks are in its order.
  void Note(QorObj owner, std::string_view text, std::vector<Mark> marks);
  void NoteCopy(QorObj form, QorObj copy);  // with those in it
  void NoteForms(QorObj page);              // and pictures, that it shows now

  bool Has(QorObj owner) const { return texts_.count(owner.value) != 0; }
  std::vector<Mark> In(QorObj owner) const {
    auto const found = texts_.find(owner.value);
    return found == texts_.end() ? std::vector<Mark>() : found->second.marks;
  }
  bool IsEmpty() const { return texts_.empty(); }
  // The first one in a part of the text.
  std::optional<Original> Find(QorObj owner, std::string_view text, size_t begin, size_t end) const;

  bool HaveTagsLeft(Original const& mark) const { return left_.count(mark) != 0; }

  // A page or form goes, or only the marks there with these numbers.
  void Follow(QorObj owner, std::set<int32_t> const* numbers = nullptr);

  // The same for an annotation whose look has become content of its page: one of those that callers were given.
  void NoteLook(QorObj annotation, QorObj form);
  std::vector<uint64_t> const* LooksOf(QorObj annotation) const;  // null for none
  void FollowLook(QorObj annotation, QorObj page, QorObj form);

 private:
  struct Text {
    size_t size, hash;
    std::vector<Mark> marks;
    QorObj page;  // that shows it
  };
  // That name marks which are lost, by the originals of these.
  using Elements = std::map<Original, std::vector<std::pair<QorObj, Original>>>;

  void ForgetGone();
  Original FirstOf(Original const& mark) const;  // which may itself have got its number here
  void Put(QorObj owner, Text text);
  bool IsShown(QorObj owner, QorObj page) const;
  bool IsMark(QorObj child, QorObj element, Original const& mark) const;
  bool FollowWhole(QorObj stream, QorObj oldPage);
  void MoveMark(QorObj element, Original const& from, Original const& to, QorObj page);
  void GiveNumbers(QorObj owner, Text& text, Elements& elements);

  Document& document_;
  std::unordered_map<uint64_t, Text> texts_;               // by their owners
  std::unordered_map<uint64_t, std::set<uint64_t>> from_;  // these owners, by those of the originals
  std::unordered_map<uint64_t, QorObj> shown_;  // forms and pictures, with the last page that was written with them
  std::unordered_map<uint64_t, std::vector<uint64_t>> looks_;  // by their annotations
  size_t many_ = 64;                                           // of these, a reason to look for those that have gone
  std::map<Original, Original> originals_;                     // of marks that have got numbers
  std::set<Original> left_;                                    // the same: a number there means nothing any more
};
