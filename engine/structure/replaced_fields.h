// The fields of pages that take the place of others, where both are of one form: a page of a new edition, for example.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/document/document.h"

// What is to be above the fields on `pages`, since it has the same name and was above those on `replaced`. That goes on
// in the target when other pages have fields of it. None where one of these has the name of a field that comes.
std::unordered_map<uint64_t, QorObj> FindFieldsOfReplaced(Document& source, std::vector<QorObj> const& pages,
                                                          Document& target, std::vector<QorObj> const& replaced);

// The same for pages that come in addition: other pages of one form, each saved as a file of its own. None where the
// outermost field has any of the same name below it already, as those of other forms often have: "form.Page1".
std::unordered_map<uint64_t, QorObj> FindFieldsOfSameForm(Document& source, std::vector<QorObj> const& pages,
                                                          Document& target);

// Pages that have left the document, while fields above theirs stay. When such a page comes again, these go on, too.
class LostFormPages : public DocumentPart {
 public:
  explicit LostFormPages(Document& document) : document_(document) {}

  void Add(std::vector<QorObj> const& pages);  // that are about to leave
  void Remove(Document& source, std::vector<QorObj> const& pages);
  // As above, for pages that come in addition: each of them once.
  std::unordered_map<uint64_t, QorObj> FindFieldsFor(Document& source, std::vector<QorObj> const& pages) const;

 private:
  using Names = std::vector<std::u16string>;  // of all fields on a page

  static Names NamesOn(Document& document, QorObj page);

  Document& document_;
  std::map<Names, std::vector<QorObj>> above_;  // fields
};
