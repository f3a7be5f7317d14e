// Fields whose value was set while their look stayed what it was, be it by callers or by programs that leave looks to
// viewers.
#pragma once

#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/document/document.h"
#include "engine/objects/held_object.h"

class FilledFields : public DocumentPart {
 public:
  explicit FilledFields(Document& document) : document_(document) {}

  // Whether the annotation is a field with text that the form it has for its normal look does not show.
  bool HasOldLook(QorObj annotation) const;

  // Where the look in the file has another text than what is seen, it gives way to that, so that nobody can tell what
  // was there before.
  void RenewLooks();

  // What callers have filled in gets a look that all viewers show, in files and in copies. Other fields stay what they
  // are.
  void Add() override;
  void TakeBack() override;
  void Keep() override;

 private:
  struct NewLook {
    QorObj widget;
    HeldObject form;  // null: it shows nothing
    bool isMade;      // else that is left to viewers, for want of a font or of a library
  };
  struct Replaced {
    QorObj owner;
    Atom key;
    HeldObject old;
  };
  bool IsCallersOwn(QorObj look) const;
  std::vector<NewLook> MakeLooks(std::vector<QorObj> const& widgets);
  std::vector<NewLook> MissingLooks();
  void Give(std::vector<NewLook> const& looks);
  void Replace(QorObj owner, Atom key, QorObj value);

  Document& document_;
  std::unordered_set<uint64_t> made_;  // looks
  std::vector<Replaced> replaced_;     // until they are taken back, or kept
  std::vector<NewLook> missing_;       // after so many changes
  std::vector<QorObj> richOnes_;       // fields that have their old value once more, with fonts and colors
  uint64_t known_ = 0;
};
