/*
 * Opens sample PDF files with their user and owner passwords and checks that a stream comes out
 * readable. A file is read whole, its encryption dictionary is picked out by text search and
 * turned into EncryptionEntries, and Encryption::Open takes these with a password. The resulting
 * Encryption then decrypts the first suitable compressed stream, whose beginning is compared with
 * known content.
 */
#include "engine/objects/encryption.h"

#include <fstream>
#include <regex>
#include <sstream>

#include "engine/objects/filters.h"
#include "tests/engine/support.h"

namespace {

// Binary mode matters, since encrypted strings and streams must arrive byte for byte. A file that
// cannot be opened gives an empty string, which then fails the expectation in Dictionary.
std::string Contents(std::string const& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

// Just enough of a parser for the encryption dictionaries of the files below.
class Dictionary {
 public:
  explicit Dictionary(std::string const& file) {
    std::smatch match;
    EXPECT_TRUE(std::regex_search(file, match, std::regex("/Encrypt\\s*(?:(\\d+) 0 R|<<)")));
    // The dictionary is either written in place or referred to. For "/Encrypt 12 0 R" the search
    // is for "12 0 obj" after a line break, so that 112 0 obj does not match.
    size_t const start = match[1].matched ? file.find("\n" + match.str(1) + " 0 obj") : size_t(match.position());
    // The second attempt is for files whose lines end in a carriage return. Entries are looked for
    // only in the 1200 bytes from here.
    text_ = file.substr(start == std::string::npos ? file.find("\r" + match.str(1) + " 0 obj") : start, 1200);
    // The identifier stands outside the encryption dictionary, so it comes from the whole file;
    // the first string of its array is taken.
    identifier_ = StringAt(file, file.find("/ID"));
  }

  EncryptionEntries Entries() const {
    EncryptionEntries entries;
    entries.version = Number("/V");
    entries.revision = Number("/R");
    // The file gives bits, the engine wants bytes: 128 becomes 16.
    entries.keyLength = Number("/Length") / 8;
    entries.permissions = Number("/P");
    entries.owner = String("/O"), entries.user = String("/U");
    entries.ownerKey = String("/OE"), entries.userKey = String("/UE");
    entries.fileIdentifier = identifier_;
    // Metadata counts as encrypted unless the file says otherwise.
    entries.encryptMetadata = text_.find("/EncryptMetadata false") == std::string::npos;
    CryptMethod const method = text_.find("/AESV3") != std::string::npos   ? CryptMethod::Aes256
                               : text_.find("/AESV2") != std::string::npos ? CryptMethod::Aes128
                                                                           : CryptMethod::Rc4;
    entries.strings = entries.streams = entries.embeddedFiles = method;
    return entries;
  }

 private:
  // Skips longer names that begin with the key, so that /O does not find /OE, nor /U find /UE.
  size_t Find(std::string const& key) const {
    size_t at = text_.find(key);
    while (at != std::string::npos && isalpha(text_[at + key.size()])) at = text_.find(key, at + 1);
    return at;
  }

  int Number(std::string const& key) const {
    size_t const at = Find(key);
    return at == std::string::npos ? 0 : atoi(text_.c_str() + at + key.size());
  }

  std::string String(std::string const& key) const {
    size_t const at = Find(key);
    return at == std::string::npos ? "" : StringAt(text_, at + key.size());
  }

  static std::string StringAt(std::string const& text, size_t at) {
    at = text.find_first_of("(<", at);
    // The rest of the text is handed over, as the > that closes a hex string is also the end mark
    // of this filter.
    if (text[at] == '<') return Decode("ASCIIHexDecode", {}, std::string_view(text).substr(at + 1));
    std::string result;
    for (++at; text[at] != ')'; ++at) {
      if (text[at] == '\\') {
        char const escape = text[++at];
        // Other escaped characters stand for themselves, so an escaped parenthesis or backslash in
        // the encrypted bytes does not end the string.
        result += escape == 'n' ? '\n' : escape == 'r' ? '\r' : escape == 't' ? '\t' : escape == 'b' ? '\b' : escape;
      } else {
        result += text[at];
      }
    }
    return result;
  }

  std::string text_, identifier_;
};

// Decrypts the first compressed stream of the file and inflates it.
std::string FirstStream(std::string const& file, Encryption const& encryption) {
  std::smatch match;
  std::regex const stream("(\\d+) 0 obj\\s*<<([^>]*/FlateDecode[^>]*)>>\\s*stream\r?\n");
  for (auto from = file.begin(); std::regex_search(from, file.end(), match, stream); from = match[0].second) {
    std::string const dictionary = match[2];
    // Cross-reference streams are never encrypted, so decrypting one would yield garbage.
    if (dictionary.find("/XRef") != std::string::npos) continue;
    size_t const start = size_t(match[0].second - file.begin());
    std::string data = file.substr(start, file.find("endstream", start) - start);
    while (!data.empty() && (data.back() == '\n' || data.back() == '\r')) data.pop_back();
    // The object number is part of the key for RC4 and 128-bit AES. The generation can be 0
    // because the expression above matches no other.
    return Inflate(encryption.Decrypt(encryption.Entries().streams, data, unsigned(stoi(match[1])), 0));
  }
  // Matches none of the expected beginnings, so a file without a usable stream fails the test.
  return "no stream";
}

TEST(Encryption, OpensFilesOfOtherPrograms) {
  struct {
    char const* file;
    char const *user, *owner;
    int revision, keyLength;
    char const* content;
  } const cases[] = {
      {"encrypted-r2-libreoffice", "baz", "foo", 2, 5, "/CIDInit"},
      {"encrypted-r3-v1-qpdf", "623", nullptr, 3, 5, "BT"},
      {"encrypted-r4-rc4-clear-metadata", "apples", "password", 4, 16, "1 0 4"},
      {"encrypted-r4-aes-libreoffice", "baz", "foo", 4, 16, "/CIDInit"},
      {"encrypted-r5-libreoffice", "baz", "foo", 5, 32, "/CIDInit"},
      {"encrypted-r6-xetex", "password", nullptr, 6, 32, "3 0 "},
  };
  for (auto const& one : cases) {
    SCOPED_TRACE(one.file);
    std::string const file = Contents(std::string(TEST_DATA "/") + one.file + ".pdf");
    EncryptionEntries const entries = Dictionary(file).Entries();
    EXPECT_EQ(one.revision, entries.revision);
    EXPECT_FALSE(Encryption::Open(entries, ""));
    EXPECT_FALSE(Encryption::Open(entries, "bay"));
    for (char const* const password : {one.user, one.owner}) {
      if (!password) continue;
      std::optional<Encryption> const encryption = Encryption::Open(entries, password);
      ASSERT_TRUE(encryption) << password;
      // Compares pointers, not text, which works because password is copied from one of these two
      // fields.
      EXPECT_EQ(password == one.owner, encryption->OpenedByOwner());
      EXPECT_EQ(one.keyLength, encryption->Entries().keyLength);
      EXPECT_EQ(one.content, FirstStream(file, *encryption).substr(0, strlen(one.content)));
    }
  }
}

}  // namespace
