// The addresses to which links lead: web pages, mail and telephones. A link may have one where nothing shows it any
// more, since it lies on a label, a picture or another page.
//
//   AddressReader redacted(AddressReader::Ways::Short);
//   redacted.Want(AddressOf(link));  // for all links
//   redacted.Read(text);             // of the marked areas
//   if (!redacted.Found(AddressOf(link)).empty()) Note(link);
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/document/document.h"

// Where a link leads on the web; nothing for others.
std::string_view AddressOf(QorObj link);

// Looks whether texts have addresses, or names that these contain: "John Smith" for "https://example.com/john-smith".
class AddressReader {
 public:
  // Long ways lead to pages about something, and count where few words were redacted: these are names.
  enum class Ways : bool { Short, All };
  explicit AddressReader(Ways ways) : ways_(ways) {}

  void Want(std::string_view address);
  void Read(std::u16string_view text);

  // What they have of an address, without its signs.
  std::vector<std::u16string> Found(std::string_view address) const;

 private:
  void ReadNames(std::u16string_view text);

  using Wanted = std::unordered_map<std::u16string, bool>;  // and whether it was found
  Ways const ways_;
  Wanted addresses_, phones_, names_;
};
