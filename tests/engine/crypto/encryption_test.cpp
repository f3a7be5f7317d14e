/*
 * Checks encryption in both directions: against files that other programs wrote, and by letting
 * qpdf and mutool open what is written here. In the first, Dictionary picks the entries out of a
 * file by plain text search, Encryption::Open turns them and a password into keys, and FirstStream
 * decrypts with these. In the second, Encryption::Create makes entries and keys from a wish, and
 * EncryptedFile spells them as a small document. Several tests then spoil such entries, files or
 * data, to see what still opens and which error comes otherwise. The last test is about the
 * digests of Hasher.
 */
#include "engine/crypto/encryption.h"

#include <fstream>
#include <sstream>

#include "engine/base/atom.h"
#include "engine/codecs/filters.h"
#include "engine/crypto/crypto.h"
#include "engine/objects/object.h"
#include "engine/objects/store.h"
#include "engine/writing/file_parts.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

// A file that cannot be opened gives an empty text, not an error.
std::string Contents(std::string const& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

// Just enough of a parser for the encryption dictionaries of the files below.
class Dictionary {
 public:
  // The file has to contain /Encrypt. What follows it is either a reference such as "6 0 R" or the
  // dictionary itself, for which atoi gives 0 and the search stays where it is.
  explicit Dictionary(std::string const& file) {
    size_t start = file.find("/Encrypt");
    if (int const number = atoi(file.c_str() + start + 8)) {
      std::string const object = std::to_string(number) + " 0 obj";
      // An object starts a line, which may end in either character. The one that is not found
      // gives npos, the largest number, and so loses against the other.
      start = std::min(file.find("\n" + object), file.find("\r" + object));
    }
    // The entries have to lie within these 1200 bytes, as nothing looks for the end of the
    // dictionary.
    text_ = file.substr(start, 1200);
    // Of the two strings in /ID the first is taken, the one that goes into the keys.
    identifier_ = StringAt(file, file.find("/ID"));
  }

  EncryptionEntries Entries() const {
    EncryptionEntries entries;
    entries.version = Number("/V");
    entries.revision = Number("/R");
    // The file counts bits and the engine bytes: 128 becomes 16, and a missing entry stays 0.
    entries.keyLength = Number("/Length") / 8;
    entries.permissions = Number("/P");
    entries.owner = String("/O"), entries.user = String("/U");
    entries.ownerKey = String("/OE"), entries.userKey = String("/UE");
    entries.fileIdentifier = identifier_;
    // Metadata count as encrypted unless the file says otherwise, so a missing entry means true.
    entries.encryptMetadata = text_.find("/EncryptMetadata false") == std::string::npos;
    // One method is taken for strings, streams and attachments alike. If neither name of AES
    // occurs, it is RC4.
    CryptMethod const method = text_.find("/AESV3") != std::string::npos   ? CryptMethod::Aes256
                               : text_.find("/AESV2") != std::string::npos ? CryptMethod::Aes128
                                                                           : CryptMethod::Rc4;
    entries.strings = entries.streams = entries.embeddedFiles = method;
    return entries;
  }

 private:
  // Passes over longer names that begin with the key: "/P" must not stop at "/Perms", nor "/O" at
  // "/OE". A key at the very end of the text is fine, since the character behind a string's last
  // one is a zero.
  size_t Find(std::string const& key) const {
    size_t at = text_.find(key);
    while (at != std::string::npos && isalpha(text_[at + key.size()])) at = text_.find(key, at + 1);
    return at;
  }

  int Number(std::string const& key) const {
    size_t const at = Find(key);
    // atoi skips the blanks after the key and stops at whatever follows the digits. Missing
    // entries count as 0.
    return at == std::string::npos ? 0 : atoi(text_.c_str() + at + key.size());
  }

  std::string String(std::string const& key) const {
    size_t const at = Find(key);
    return at == std::string::npos ? "" : StringAt(text_, at + key.size());
  }

  // Reads the first string at or after the place, in either spelling. The hexadecimal one is
  // handed over with all the text behind it, because the filter stops at ">" by itself.
  static std::string StringAt(std::string const& text, size_t at) {
    at = text.find_first_of("(<", at);
    if (text[at] == '<') return Decode("ASCIIHexDecode", {}, std::string_view(text).substr(at + 1));
    std::string result;
    for (++at; text[at] != ')'; ++at) {
      if (text[at] == '\\') {
        // Taking the escaped character here keeps the loop from seeing it, so "\)" does not end
        // the string. Characters without a meaning of their own stand for themselves.
        char const escape = text[++at];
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
  for (size_t at = 0; (at = file.find(" 0 obj", at)) != std::string::npos; ++at) {
    // Without a further stream the place becomes the end of the file, so that the dictionary below
    // is cut from a valid range. The data begin on the line after the keyword.
    size_t const stream = std::min(file.find("stream", at), file.size()), data = file.find('\n', stream) + 1;
    std::string const dictionary = file.substr(at, stream - at);
    // An endobj before the keyword means that this object has no stream and the one found belongs
    // to a later object.
    if (dictionary.find("/FlateDecode") == std::string::npos || dictionary.find("endobj") != std::string::npos)
      continue;
    // Walks back over the digits before " 0 obj" to where the object's number starts. Up to
    // revision 4 that number is part of the key, so a wrong one would give garbage.
    size_t const number = file.find_last_not_of("0123456789", at - 1) + 1;
    size_t end = file.find("endstream", data);
    while (file[end - 1] == '\n' || file[end - 1] == '\r') --end;
    return Inflate(encryption.Decrypt(encryption.Entries().streams, std::string_view(file).substr(data, end - data),
                                      unsigned(atoi(file.c_str() + number)), 0));
  }
  // Differs from what the callers expect, so a search without result shows in their comparison.
  return "no stream";
}

// A null owner means that this password is not tried. The content is only the beginning of the
// first compressed stream, enough to tell good keys from bad ones.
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
    std::string const file = Contents(std::string(CORPUS "/") + one.file + ".pdf");
    EncryptionEntries const entries = Dictionary(file).Entries();
    EXPECT_EQ(one.revision, entries.revision);
    // None of these files has an empty user password, so the empty one has to be refused just like
    // a wrong one. Open then returns nothing and raises no error.
    EXPECT_FALSE(Encryption::Open(entries, ""));
    EXPECT_FALSE(Encryption::Open(entries, "bay"));
    for (char const* const password : {one.user, one.owner}) {
      if (!password) continue;
      std::optional<Encryption> const encryption = Encryption::Open(entries, password);
      ASSERT_TRUE(encryption) << password;
      // This compares pointers, which suffices: the password is one of the two, and their texts
      // differ in each case.
      EXPECT_EQ(password == one.owner, encryption->OpenedByOwner());
      // Asks the opened encryption, not the entries read above, since Open may settle on another
      // length than the file gives.
      EXPECT_EQ(one.keyLength, encryption->Entries().keyLength);
      EXPECT_EQ(one.content, FirstStream(file, *encryption).substr(0, strlen(one.content)));
    }
  }
}

TEST(Encryption, RightsAreThoseThatNobodyCanChangeWithoutTheKey) {
  for (int const revision : {5, 6}) {
    Encryption::Wish wish;
    wish.revision = revision;
    wish.permissions = -3900;
    wish.userPassword = "user", wish.ownerPassword = "owner";
    EncryptionEntries entries = Encryption::Create(wish).Entries();
    // The number that stands unprotected in the dictionary now grants more, yet Open has to go by
    // the encrypted copy in permissionsCheck.
    entries.permissions = -4;  // all
    EXPECT_EQ(-3900, Encryption::Open(entries, "user")->Entries().permissions);
    // One changed bit is enough to spoil the copy. Then no rights are left, rather than those of
    // the open number.
    entries.permissionsCheck[0] ^= 1;
    EXPECT_EQ(0, Encryption::Open(entries, "user")->Entries().permissions);
    entries.permissionsCheck.clear();
    EXPECT_EQ(0, Encryption::Open(entries, "user")->Entries().permissions);
  }
}

// Only the opening bracket is added, as the encoded text ends with ">", the end mark of the
// filter.
std::string Hex(std::string_view bytes) { return "<" + Encode("ASCIIHexDecode", {}, bytes); }

// A document whose title is `text`, and so is the content of its page.
std::string EncryptedFile(Encryption const& encryption, std::string const& text) {
  EncryptionEntries const& entries = encryption.Entries();
  char const* const method = entries.revision == 4 ? "AESV2" : "AESV3";
  // The numbers have to be those of the object that the text is written into: 4 for the content
  // here, 5 for the title below. With AESV2 they are part of the key.
  std::string const content = encryption.Encrypt(entries.streams, text, 4, 0);
  std::ostringstream file;
  // The file gets no cross-reference table and no startxref, so a reader has to find the objects
  // by scanning. That spares counting offsets when tests cut or replace parts of it.
  file << "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj\n"
       << "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>> endobj\n"
       << "4 0 obj <</Length " << content.size() << ">> stream\n"
       << content << "\nendstream endobj\n5 0 obj <</Title" << Hex(encryption.EncryptString(text, 5, 0))
       << ">> endobj\n"
       << "6 0 obj <</Filter/Standard/V " << entries.version << "/R " << entries.revision << "/Length "
       << entries.keyLength * 8 << "/P " << entries.permissions << "/O" << Hex(entries.owner) << "/U"
       << Hex(entries.user) << "/CF<</StdCF<</CFM/" << method << "/AuthEvent/DocOpen/Length " << entries.keyLength
       << ">>>>/StmF/StdCF/StrF/StdCF/EncryptMetadata " << (entries.encryptMetadata ? "true" : "false");
  // These entries came with revision 5. They hold the file's key, locked once for each password,
  // and the protected copy of the permissions.
  if (entries.revision > 4) {
    file << "/OE" << Hex(entries.ownerKey) << "/UE" << Hex(entries.userKey) << "/Perms"
         << Hex(entries.permissionsCheck);
  }
  file << ">> endobj\ntrailer <</Root 1 0 R/Info 5 0 R/Encrypt 6 0 R/ID[" << Hex(entries.fileIdentifier)
       << Hex(entries.fileIdentifier) << "]>>\n";
  return file.str();
}

TEST(Encryption, MakesFilesThatOthersOpen) {
  // The first two need a revision that takes UTF-8, so they go with 5 and 6. The last one can be
  // written in PDFDocEncoding and serves for 4.
  std::string const japanese = "パスワード", cyrillic = "пароль", latin = "Straße";
  // The word has 15 bytes, so the loop stops at 210, well beyond the 127 that count in revision 6.
  // As 127 is no multiple of 3, the cut falls inside a letter.
  std::string longest;
  while (longest.size() < 200) longest += japanese;
  struct {
    int revision;
    std::string user, owner;
    bool encryptMetadata = true;
  } const cases[] = {
      {4, "", latin},          {4, "user", "", false}, {5, cyrillic, japanese},
      {6, cyrillic, japanese}, {6, "", longest},       {6, longest, "", false},
  };
  // The process number keeps test runs at the same time from writing to each other's file.
  std::string const path = testing::TempDir() + "encrypted" + std::to_string(getpid()) + ".pdf";
  for (auto const& one : cases) {
    SCOPED_TRACE(std::to_string(one.revision) + " " + one.user + " " + one.owner);
    Encryption const encryption =
        Encryption::Create({one.revision, -44, one.user, one.owner, one.encryptMetadata, "0123456789abcdef"});
    // The stream is a temporary that closes at the end of this statement, so the tools below find
    // the whole file.
    std::ofstream(path, std::ios::binary) << EncryptedFile(encryption, "0 0 m 9 9 l S");
    for (std::string const& password : {one.user, one.owner}) {
      // Where the user has a password, an empty one can only be the owner's and is not tried.
      if (password.empty() && &password != &one.user && !one.user.empty()) continue;
      std::optional<Encryption> const opened = Encryption::Open(encryption.Entries(), password);
      ASSERT_TRUE(opened);
      // One side encrypts and the other decrypts, which shows that Open found the very key that
      // Create had made.
      EXPECT_EQ("text", opened->DecryptString(encryption.EncryptString("text", 1, 0), 1, 0));
      // Quoted for the shell, which works as long as no password of the table contains a single
      // quote.
      std::string const option = " --password='" + password + "' ";
      EXPECT_EQ("0 0 m 9 9 l S", OutputOfTool("qpdf --show-object=4 --filtered-stream-data" + option + path));
      EXPECT_EQ("<< /Title (0 0 m 9 9 l S) >>\n", OutputOfTool("qpdf --show-object=5" + option + path));
      EXPECT_EQ("0 0 m 9 9 l S", OutputOfTool("mutool show -b -p '" + password + "' " + path + " 4"));
    }
  }
  unlink(path.c_str());
}

// Of 40 and 48 bits, from a program that many people sign forms with.
TEST(Encryption, ShortKeysAreFilledUpInVersion4) {
  struct {
    int keyLength;
    std::string check, text;
  } const cases[] = {
      {5, "0990b388aac1a9358bafe4d14c5ddafb", "248ad800"},
      {6, "26e236fdb43293b1d0d8bc7557c207f0", "d2b2c221"},
  };
  for (auto const& one : cases) {
    // The owner's entry only has to have its 32 bytes, here 0 to 31. It goes into the key, so the
    // checks of the table hold for just this value.
    std::string owner(32, '\0');
    for (size_t i = 0; i < owner.size(); i++) owner[i] = char(i);
    std::string const bits = std::to_string(one.keyLength * 8);
    // The length is given in bits for the whole and in bytes for the filter, 40 and 5 in the first
    // case. /V2 names RC4.
    std::string const lock = "<</Filter/Standard/V 4/R 4/P -4/Length " + bits + "/CF<</StdCF<</CFM/V2/Length " +
                             std::to_string(one.keyLength) + ">>>>/StmF/StdCF/StrF/StdCF/O" + Hex(owner) + "/U<" +
                             one.check + ">>>";
    auto const open = [&](std::string const& encryption) {
      // The null fills number 4, so that the title becomes object 5. Its key depends on that
      // number.
      auto store = OpenPdf(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", encryption,
                                    "null", "<</Title<" + one.text + ">>>"},
                                   "/Root 1 0 R/Info 5 0 R/Encrypt 3 0 R/ID[(0123456789abcdef)()]"));
      EXPECT_TRUE(store->Unlock(""));
      EXPECT_EQ("text", GetString(GetEntry(store->FindByNumber(5), MakeAtom("Title"))));
      return objects::SpellEncryption(3, store->FileEncryption()->Entries());
    };
    // What the engine itself writes for these entries has to open again. The dictionary is cut out
    // between the first "<<" and the last "endobj", since MakePdf puts its own frame around it.
    std::string const written = open(lock);
    open(written.substr(written.find("<<"), written.rfind("endobj") - written.find("<<")));
  }
}

// They are part of the keys.
TEST(Encryption, PermissionsMayBeWrittenAsAnyNumber) {
  std::string const file = EncryptedFile(Encryption::Create({4, -44, "", "owner", true, "id"}), "text");
  size_t const place = file.find("-44");
  // The third is 2^32 - 44, the same 32 bits as -44 read without a sign. If they were read as
  // anything else, the key would differ and the empty password would fail.
  for (char const* const number : {"-44", "-44.0", "4294967252", "4294967252.0"}) {
    std::unique_ptr<File> const source = FileOf(std::string(file).replace(place, 3, number));
    // EncryptedFile writes no cross-reference table, so the file opens only with repair.
    EXPECT_TRUE(ObjectStore::Open(*source, Damage::Repair)->Unlock("")) << number;
  }
}

// Else what is encrypted would pass for content, and be saved as such.
TEST(Encryption, ShowsInFilesWithoutTheirEnd) {
  // Cuts the file where the lost text begins. With a replacement, only that text is exchanged and
  // the rest stays.
  auto const open = [](int revision, char const* lost, char const* instead = "") {
    std::string const file = EncryptedFile(Encryption::Create({revision, -44, "", "owner", true, "id"}), "text");
    size_t const place = file.find(lost);
    std::string const end = *instead ? instead + file.substr(place + strlen(lost)) : "";
    auto store = OpenPdf(file.substr(0, place) + end);
    EXPECT_TRUE(store->Unlock(""));
    return std::string(GetString(GetEntry(store->FindByNumber(5), MakeAtom("Title"))));
  };
  EXPECT_EQ("text", open(6, "trailer"));
  // Here the trailer breaks off inside the reference, after "/Encrypt 6".
  EXPECT_EQ("text", open(6, " 0 R/ID"));
  // The reference leads to an object that does not exist, but the identifier behind it is kept.
  // That is why revision 4 can open here and not in the next case.
  EXPECT_EQ("text", open(4, "/Encrypt 6", "/Encrypt 9"));
  EXPECT_FAILS(Damaged, open(4, "trailer"));  // the identifier is part of its keys

  // Without the encryption dictionary, too, only the data tell.
  std::string const content(9999, 'x');
  Encryption const encryption = Encryption::Create({6, -44, "", "owner", true, "id"});
  for (bool const isEncrypted : {false, true}) {
    std::string file = "1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Kids[]/Count 0>> endobj\n";
    for (int number = 3; number < 7; number++) {
      std::string data = Deflate(content, 0);
      // With Aes256 the file's key serves for all objects alike, so the numbers given do not
      // matter.
      if (isEncrypted) data = encryption.Encrypt(CryptMethod::Aes256, data, 0, 0);
      file += std::to_string(number) + " 0 obj " + Stream(data, "/Filter/FlateDecode") + " endobj\n";
    }
    // Encrypted data do not inflate, and four such streams have to make the file count as damaged.
    // The same file with plain streams must open, so a missing table alone is no reason to refuse.
    EXPECT_EQ(isEncrypted ? EngineError::Damaged : EngineError::None, StatusOf([&] { OpenPdf("%PDF-1.7\n" + file); }));
  }
}

// A save that was not asked to change security goes on with the keys there are.
TEST(Encryption, GivesBackWhatItEncrypted) {
  std::string all(100000, '\0');
  for (size_t i = 0; i < all.size(); ++i) all[i] = char(i * i >> 7);
  std::pair<char const*, char const*> const files[] = {{"encrypted-r2-libreoffice", "baz"},
                                                       {"encrypted-r3-v1-qpdf", "623"},
                                                       {"encrypted-r4-aes-libreoffice", "baz"},
                                                       {"encrypted-r5-libreoffice", "baz"}};
  for (auto const& [name, password] : files) {
    SCOPED_TRACE(name);
    auto const encryption =
        Encryption::Open(Dictionary(Contents(std::string(CORPUS "/") + name + ".pdf")).Entries(), password);
    ASSERT_TRUE(encryption);
    CryptMethod const method = encryption->Entries().streams;
    // Sizes on both sides of the AES block of 16 bytes and of larger powers of two, where a buffer
    // may end. A size that is a multiple of 16 gets a whole block of padding.
    for (size_t const size : {0, 1, 15, 16, 17, 32, 16383, 16384, 32768 - 16, 32768, 32769, 65536, 100000}) {
      std::string_view const data = std::string_view(all).substr(0, size);
      // As 70000 is 0x11170, the third byte of the object's number counts as well, and 3 makes the
      // generation count.
      std::string const encrypted = encryption->Encrypt(method, data, 70000, 3);
      EXPECT_TRUE(data == encryption->Decrypt(method, encrypted, 70000, 3)) << size;
      EXPECT_TRUE(data == encryption->DecryptString(encryption->EncryptString(data, 5, 0), 5, 0)) << size;
      // Less than a block, many blocks but no multiple of 16, and more than the largest data at
      // once.
      for (size_t const step : {size_t{7}, size_t{5000}, size_t{200000}}) {
        std::string written;
        // The writer in steps is checked by decrypting at once, and the reader in steps by data
        // encrypted at once, so that an error common to both stepwise ways cannot hide.
        auto const writer = encryption->EncryptStream(method, 70000, 3, std::make_unique<Collector>(written));
        WriteBySteps(*writer, data, step);
        EXPECT_TRUE(data == encryption->Decrypt(method, written, 70000, 3)) << size << " by " << step;
        auto const reader = encryption->DecryptStream(method, 70000, 3, std::make_unique<SlowReader>(encrypted, step));
        EXPECT_TRUE(data == ReadBySteps(*reader, step)) << size << " by " << step;
      }
    }
  }
}

TEST(Encryption, PreparesPasswords) {
  struct {
    int revision;
    char const *written, *typed;  // null: cannot be written
  } const cases[] = {
      {6, "I\u00ADX", "IX"},     // soft hyphens do not count
      {6, "\u2168", "IX"},       // nor do the forms of a letter
      {6, "a\u00A0b", "a b"},    //
      {6, "e\u0301", "\u00E9"},  //
      {6, "\u0627\u0644\u0633", "\u0627\u0644\u0633"},
      {6, "\u0627\u0031", nullptr},         // text from the right has to end so
      {6, "a\ab", nullptr},                 //
      {6, "\xE9", nullptr},                 // not UTF-8
      {6, "\u200D\u00AD", nullptr},         // nothing would be left of it
      {4, "\u20AC\u0152", "\u20AC\u0152"},  //
      {4, "пароль", nullptr},               //
      {4, "0123456789012345678901234567890123", "01234567890123456789012345678901"},
  };
  for (auto const& one : cases) {
    SCOPED_TRACE(one.written);
    Encryption::Wish const wish{one.revision, -4, one.written, "owner", true, "id"};
    // The typed password need not be the same bytes as the written one. Both have to come out
    // alike once they are prepared.
    if (one.typed) {
      EXPECT_TRUE(Encryption::Open(Encryption::Create(wish).Entries(), one.typed));
    } else {
      // Create itself has to fail, before anybody gets a document that no password opens.
      EXPECT_FAILS(Unsupported, Encryption::Create(wish));
    }
  }
  // Whoever may only read the document would have all rights.
  std::string const start = "0123456789abcdef0123456789abcdef";
  EXPECT_FAILS(BadArgument, Encryption::Create({4, -4, start + "-reader", start + "-owner", true, "id"}));
}

TEST(Encryption, RefusesBadDictionaries) {
  // The user's password is empty in both, so that the entries open with "" until they are spoiled.
  EncryptionEntries const good4 = Encryption::Create({4, -4, "", "owner", true, "id"}).Entries();
  EncryptionEntries const good6 = Encryption::Create({6, -4, "", "owner", true, "id"}).Entries();
  struct {
    EncryptionEntries entries;
    // A plain function pointer suffices, as the lambdas capture nothing. Each one changes a single
    // entry of a copy, so the cases do not affect each other.
    void (*spoil)(EncryptionEntries&);
    EngineError error;
  } const cases[] = {
      {good4, [](auto& e) { e.revision = 7; }, EngineError::UnknownSecurity},
      {good4, [](auto& e) { e.revision = -1; }, EngineError::UnknownSecurity},
      {good4, [](auto& e) { e.strings = CryptMethod::Aes256; }, EngineError::UnknownSecurity},
      {good6, [](auto& e) { e.streams = CryptMethod::Rc4; }, EngineError::UnknownSecurity},
      {good4, [](auto& e) { e.owner.resize(31); }, EngineError::Damaged},
      {good4, [](auto& e) { e.user.clear(); }, EngineError::Damaged},
      {good6, [](auto& e) { e.user.resize(47); }, EngineError::Damaged},
      {good6, [](auto& e) { e.ownerKey.resize(31); }, EngineError::Damaged},
      {good6, [](auto& e) { e.userKey.clear(); }, EngineError::Damaged},
      {good4, [](auto& e) { e.revision = 3; }, EngineError::None},
      {good4, [](auto& e) { e.keyLength = -1; }, EngineError::None},  // the check tells the right one
      {good4, [](auto& e) { e.keyLength = 1 << 30; }, EngineError::None},
      {good6, [](auto& e) { e.user.resize(127); }, EngineError::None},  // as some writers leave it
  };
  for (auto const& one : cases) {
    EncryptionEntries entries = one.entries;
    one.spoil(entries);
    // Where an error is expected, Open raises it before the inner check is reached. Where none is,
    // the check makes sure that the password has been accepted, too.
    EXPECT_EQ(one.error, StatusOf([&] { EXPECT_TRUE(Encryption::Open(entries, "")); })) << &one - cases;
  }
}

// Decrypting must not lose what was damaged or never encrypted.
TEST(Encryption, ReadsDamagedData) {
  Encryption const encryption = Encryption::Create({4, -4, "", "", true, "id"});
  std::string const text = "forty bytes of text, and then two more..", encrypted = encryption.EncryptString(text, 1, 0);
  // A vector of 16 bytes, then 40 bytes of text filled up to 48.
  ASSERT_EQ(64u, encrypted.size());
  // Only whole blocks behind the vector can be decrypted. Of 60 bytes, 44 lie behind it, which
  // makes two blocks or 32 bytes of text; of 20 there are 4, which make none.
  std::pair<std::string, std::string> const streams[] = {
      {encrypted + "\r\n", text},  // bytes behind the last block
      {encrypted.substr(0, 60), text.substr(0, 32)},
      {encrypted.substr(0, 20), ""},
      {"", ""},
  };
  for (auto const& [data, expected] : streams) {
    EXPECT_EQ(expected, encryption.Decrypt(CryptMethod::Aes128, data, 1, 0));
    EXPECT_EQ(expected, ReadAll(*encryption.DecryptStream(CryptMethod::Aes128, 1, 0, ReadCopy(data))));
  }
  // Ten bytes are too short even for a vector, so the string was never encrypted and comes back as
  // it is.
  EXPECT_EQ("D:20240101", encryption.DecryptString("D:20240101", 1, 0));
  // Exactly 16 bytes, as long as a vector. Readable text is kept, while the bytes of the next
  // check, which are no text, count as a vector with nothing behind it.
  EXPECT_EQ("Caf\xE9 de la gare!", encryption.DecryptString("Caf\xE9 de la gare!", 1, 0));
  EXPECT_EQ(
      "", encryption.DecryptString("\x8F\x02k\xE1\x9D\x07u\xC4\x13\xF8\x5B\xAA\x80n\x1C\xD3", 1, 0));  // a vector alone
}

// Where the last block has room for the length, and where it has not.
TEST(Hasher, MakesDigestsOfAnyLength) {
  // MD5 works on blocks of 64 bytes and adds one byte and then 8 for the length. So 55 bytes just
  // fit into one block, as 55 + 1 + 8 is 64, and 56 need a second.
  struct {
    size_t length;
    char const* digest;
  } const kCases[] = {
      {0, "d41d8cd98f00b204e9800998ecf8427e"},    {55, "ef1772b6dff9a122358552954ad0df65"},
      {56, "3b0c8ac703f828b04c6c197006d17218"},   {64, "014842d480b571495a4a0363793f7367"},
      {1000, "cabe45dcc9ae5b66ba86600cca6b8ba8"},
  };
  for (auto const& row : kCases) {
    // Pieces of 1 and 63 leave the block partly filled between calls, and 1000 brings many blocks
    // in one. A text of length 0 is never added to at all.
    for (size_t const piece : {1, 63, 1000}) {
      Hasher hasher;
      hasher.Start(Digest::Md5);
      for (size_t done = 0; done < row.length; done += piece)
        hasher.Add(std::string(std::min(piece, row.length - done), 'a'));
      Secret const digest = hasher.Finish();
      std::string digits;
      for (char const byte : std::string_view(digest)) {
        // The mask drops the copies of the sign where char is signed: 0xD4 is then -44, shifted it
        // is -3, and -3 & 15 is 13, the digit "d".
        for (int const half : {byte >> 4 & 15, byte & 15}) digits += "0123456789abcdef"[half];
      }
      EXPECT_EQ(digits, row.digest) << row.length << " by " << piece;
    }
  }
}

}  // namespace
