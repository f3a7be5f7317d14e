// Fields whose value was set while their look stayed what it was, be it by callers or by programs that leave looks to
// viewers.
#pragma once

#include <functional>
#include <unordered_set>
#include <vector>

#include "engine/document/document.h"

struct FieldFonts;

class FilledFields : public DocumentPart {
 public:
  explicit FilledFields(Document& document) : document_(document) {}

  // Whether the annotation is a field with text that the form it has for its normal look does not show.
  bool HasOldLook(QorObj annotation) const;

  // Whether callers have drawn what a field with text or a push button shows, since the document was opened or saved.
  bool HasOwnLook(QorObj annotation) const;

  // With the value, or with what a script has made of it, as long as it is the same.
  QorObj MakeLook(QorObj widget, FieldFonts* fonts = nullptr) const;

  // Whether a check box or radio button has got other colors, or another sign, than its looks have.
  bool HasOldSign(QorObj button) const;

  // Replaces looks in the file that have another text than what is seen, so that nobody can tell from them what was
  // there before.
  void RenewLooks();

  // What callers have filled in gets a look that all viewers show, in files and in copies. Other fields stay what they
  // are.
  void Add(Additions& additions) override;

 private:
  using Put = std::function<void(QorObj owner, Atom key, QorObj value)>;
  bool IsCallersOwn(QorObj look) const;
  bool IsRight(QorObj widget) const;    // whatever the form asks of viewers
  bool NeedsLook(QorObj widget) const;  // since callers have changed its field
  bool GiveLooks(std::vector<QorObj> const& widgets, Put const& put);
  struct Signs {
    QorObj button;
    std::vector<Atom> states;  // that get a look
  };
  bool GiveSigns(Additions& additions, std::vector<Signs> const& wanted);
  std::vector<QorObj> ChangedFieldsOf(std::vector<QorObj> const& widgets) const;
  void AddChosenValues(Additions& additions, std::vector<QorObj> const& changed);
  void DropOldValues(Additions& additions, std::vector<QorObj> const& changed);
  void DropXfa(Additions& additions);

  Document& document_;
  std::unordered_set<uint64_t> made_;  // looks
};
