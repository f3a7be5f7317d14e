// Documents and their pages, through the exports as a managed caller makes them.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>
#include <utility>

#include "caller.h"
#include "document/document.h"
#include "engine/api/codes_documents.h"
#include "engine/api/codes_security.h"
#include "framework/core_errors.h"
#include "tests/failing_memory.h"

namespace {

// Gives an empty string for a file that cannot be opened, so a comparison with nonempty content
// fails then.
std::string ReadFile(std::string const& path) {
  std::ostringstream bytes;
  bytes << std::ifstream(path, std::ios::binary).rdbuf();
  return bytes.str();
}

// What another program prints, and "status N" when it fails.
std::string OutputOf(std::string const& command) {
  std::string output;
  // Errors are captured along with the normal output. If the command itself sends its output to
  // /dev/null, they go there too, and what is left is the status.
  FILE* const pipe = popen((command + " 2>&1").c_str(), "r");
  // The result is kept as an int, since a char could not tell the byte 255 from the end of the
  // output.
  for (int c; (c = fgetc(pipe)) != EOF;) output += char(c);
  int const status = pclose(pipe);
  // The exit code is in the second byte of the status: 768 stands for exit code 3.
  return status ? output + "status " + std::to_string(status >> 8) : output;
}

class Document : public testing::Test {
 protected:
  // Each test gets a library and an empty folder of its own, so that files of one test cannot
  // affect another.
  Document() {
    CSharp_new_Library__SWIG_0();
    library_ = TakeMade().object;
    // This has to be a writable array, because mkdtemp replaces the X characters in place.
    char name[] = "/tmp/document_test.XXXXXX";
    folder_ = mkdtemp(name);
  }
  ~Document() override {
    CSharp_delete_Library(library_);
    // A failure that the test did not take, or one from deleting the library, makes the test fail
    // here.
    EXPECT_EQ(TakeFailure(), "");
    std::filesystem::remove_all(folder_);
  }

  std::string Path(std::string const& name) const { return folder_ + "/" + name; }
  static GivenText Text(std::string const& text) { return GivenText(StringToWString(text)); }

  static Object Open(std::string const& path) { return CSharp_new_Document__SWIG_1(Text(path)); }
  // Does not look at the outcome: a failure stays for the caller to collect with TakeFailure.
  void Save(void* document, SaveFlags flags, std::string const& path) {
    CSharp_Document_Save__SWIG_0(document, int(flags), Text(path));
  }

  // A file of pages, each as wide as its number, from 100 on.
  std::string MakeFile(std::string const& name, int pages) {
    Object const document = CSharp_new_Document__SWIG_0();
    for (int i = 0; i < pages; i++) {
      // The width serves as the identity of a page, so its way through moves and copies can be
      // followed. Three pages get the widths 100, 101 and 102.
      Object const box = CSharp_new_Rect__SWIG_1(0, 0, 100 + i, 200);
      Object const page = CSharp_Document_CreatePage(document, PagePosition::Last, box);
    }
    Save(document, SaveFlags::Full, Path(name));
    return Path(name);
  }

  // The widths of all pages.
  static std::string Widths(void* document) {
    std::string widths;
    for (int i = 0; i < CSharp_Document_NumPages_get(document); i++) {
      Object const page = CSharp_Document_GetPage(document, i);
      EXPECT_EQ(CSharp_Page_PageNumber_get(page), i);
      Object const box = CSharp_Page_MediaBox_get(page);
      widths += std::to_string(int(CSharp_Rect_Width_get(box))) + " ";
    }
    return widths;
  }

  std::string folder_;
  void* library_;
};

TEST_F(Document, SavesWholeOrAppendsToItsOwnFile) {
  std::string const own = Path("own.pdf"), copy = Path("copy.pdf");
  // The new document is picked up by the Object declared without arguments below.
  CSharp_new_Document__SWIG_0();
  {
    Object const document;
    EXPECT_EQ(TakeText(CSharp_Document_FileName_get(document)), "null");
    CSharp_Document_Save__SWIG_2(document, int(SaveFlags::Full));
    EXPECT_EQ(TakeFailure(), "ApplicationException: Document does not have a saved filename");
    // Without Full a document can only be appended to its own file, and this one has none yet.
    Save(document, SaveFlags::None, own);
    EXPECT_NE(TakeFailure(), "");
    Save(document, SaveFlags::Full, "");
    EXPECT_EQ(TakeFailure(), "ApplicationException: empty file name");
    // If the name were cut at the null character, own.pdf would be written without a word.
    Save(document, SaveFlags::Full, own + '\0' + ".bak");
    EXPECT_EQ(TakeFailure(), "ApplicationException: A file name cannot have a null character");
    Object const box = CSharp_new_Rect__SWIG_1(0, 0, 100, 100);
    Object const page = CSharp_Document_CreatePage(document, PagePosition::Last, box);
    Save(document, SaveFlags::Full, own);
    EXPECT_EQ(TakeFailure(), "");
    // The first full save gives the document its file name, and nothing is left to save.
    EXPECT_EQ(TakeText(CSharp_Document_FileName_get(document)), own);
    EXPECT_EQ(CSharp_Document_NeedsSave_get(document), 0u);

    std::string const before = ReadFile(own);
    // A negative rotation is brought into the range of a full turn: -270 is read back as 90 below.
    CSharp_Page_Rotation_set(page, -270);
    CSharp_Document_MinorVersion_set(document, 8);
    EXPECT_EQ(CSharp_Document_NeedsSave_get(document), 1u);
    Save(document, SaveFlags::None, copy);
    EXPECT_EQ(TakeFailure(),
              "ApplicationException: Without the flag Full, a document can only be saved to its own file");
    Save(document, SaveFlags::Linearized, own);
    EXPECT_EQ(TakeFailure(), "ApplicationException: Without the flag Full, a document cannot be linearized");
    // With Copy the document keeps its own name and its own file is not touched.
    Save(document, SaveFlags::Full | SaveFlags::Copy, copy);
    EXPECT_EQ(TakeText(CSharp_Document_FileName_get(document)), own);
    EXPECT_EQ(ReadFile(own), before);
    // The changed minor version shows in the copy, which says 1.8 below, but not in the open
    // document, nor in its own file after the appending save.
    EXPECT_EQ(TakeText(CSharp_Document_VersionString_get(document)), "1.7");

    // The same file spelled differently: substr(5) cuts off "/tmp/", and the path leaves the
    // folder and enters it again. It must still be recognised as the document's own.
    Save(document, SaveFlags::CloseAfterSave, folder_ + "/../" + folder_.substr(5) + "/own.pdf");
    EXPECT_EQ(TakeFailure(), "");
    // An appending save keeps the old bytes as they were and puts the changes after them.
    EXPECT_EQ(ReadFile(own).substr(0, before.size()), before);
    EXPECT_GT(ReadFile(own).size(), before.size());
    // CloseAfterSave has disposed of the document, so its handle refuses, and so does that of its
    // page.
    CSharp_Document_NeedsSave_get(document);
    EXPECT_EQ(TakeFailure(),
              "ApplicationException: Object is no longer valid (perhaps a parent object was already destroyed)");
    CSharp_Page_Rotation_get(page);
    EXPECT_NE(TakeFailure(), "");
  }
  for (auto const& [path, version] : {std::pair(own, "1.7"), std::pair(copy, "1.8")}) {
    Object const document = Open(path);
    EXPECT_EQ(TakeText(CSharp_Document_VersionString_get(document)), version);
    Object const page = CSharp_Document_GetPage(document, 0);
    EXPECT_EQ(CSharp_Page_Rotation_get(page), 90);
    EXPECT_EQ(OutputOf("qpdf --check " + path + " >/dev/null"), "") << path;
  }
}

TEST_F(Document, PagesMoveBetweenDocuments) {
  Object source = Open(MakeFile("source.pdf", 4));
  Object const target = Open(MakeFile("target.pdf", 2));

  // The rows build on each other, starting from the widths 100 and 101 in the target and 100 to
  // 103 in the source. Insertion and moving place pages after the given index: moving page 0 after
  // page 2 turns 101 102 103 101 100 into 102 103 101 101 100. When the refused calls begin, three
  // pages are left, so index 3 is just outside.
  struct {
    std::function<void()> call;
    char const* widths;  // afterwards; null when it is refused
  } const rows[] = {
      {[&] { CSharp_Document_InsertPages(target, PagePosition::BeforeFirst, source, 2, PagePosition::All, 0); },
       "102 103 100 101 "},
      {[&] { CSharp_Document_InsertPages(target, 1, target, 3, 1, 0); }, "102 103 101 100 101 "},
      {[&] { CSharp_Document_ReplacePages(target, 3, source, 0, 2, 2); }, "102 103 101 100 101 "},
      {[&] { CSharp_Document_MovePage(target, PagePosition::BeforeFirst, 4); }, "101 102 103 101 100 "},
      {[&] { CSharp_Document_MovePage(target, 2, 0); }, "102 103 101 101 100 "},
      {[&] { CSharp_Document_DeletePages(target, 3, PagePosition::Last); }, "102 103 101 "},
      {[&] { CSharp_Document_DeletePages(target, 1, 3); }, nullptr},
      {[&] { CSharp_Document_DeletePages(target, 2, 1); }, nullptr},
      {[&] { CSharp_Document_InsertPages(target, 3, source, 0, 1, 0); }, nullptr},
      {[&] { CSharp_Document_InsertPages(target, 0, source, 3, 2, 0); }, nullptr},
      {[&] { CSharp_Document_ReplacePages(target, 2, source, 0, 2, 0); }, nullptr},
      {[&] { CSharp_Document_MovePage(target, 3, 0); }, nullptr},
      {[&] { CSharp_Document_GetPage(target, 3); }, nullptr},
      {[&] { CSharp_Document_GetPage(target, -1); }, nullptr},
  };
  std::string before;
  for (auto const& row : rows) {
    row.call();
    // The failure is taken first, because reading the widths makes further calls of its own.
    std::string const failure = TakeFailure(), widths = Widths(target);
    // The 28 characters cover the type, the number and the colon, and leave out the text behind
    // them.
    EXPECT_EQ(failure.substr(0, 28), row.widths ? "" : "LibraryException 1073807368:") << &row - rows;
    // A refused call must leave the pages as the row before left them, with no part of the range
    // already changed.
    EXPECT_EQ(widths, row.widths ? row.widths : before) << &row - rows;
    before = widths;
  }

  // Pages taken from the source must not depend on it any more when the target is saved.
  source.Delete();
  Save(target, SaveFlags::Full, Path("result.pdf"));
  EXPECT_EQ(TakeFailure(), "");
  EXPECT_EQ(OutputOf("qpdf --show-npages " + Path("result.pdf")), "3\n");
  // A missing source is refused as a null argument and not with the library's number, unlike the
  // wrong ranges above.
  CSharp_Document_InsertPages(target, 0, nullptr, 0, 1, 0);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: CDocument const & type is null");
}

TEST_F(Document, HandlesFollowTheirPage) {
  Object const document = Open(MakeFile("pages.pdf", 3));
  // The handle is for the page and not for the index: after the move to the end it reports 2
  // instead of 1.
  Object const page = CSharp_new_Page__SWIG_0(document, 1);
  CSharp_Document_MovePage(document, PagePosition::Last, 1);
  EXPECT_EQ(CSharp_Page_PageNumber_get(page), 2);

  CSharp_Page_CropBox_get(page);
  EXPECT_EQ(TakeMade().object, nullptr) << "no box stands in for another";
  // The right edge is far too large for a page. It is accepted, and read back as 32767.
  CSharp_new_Rect__SWIG_1(10, 20, 1e9, 30);
  {
    Object const box;
    CSharp_Page_CropBox_set(page, box);
    Object const read = CSharp_Page_CropBox_get(page);
    EXPECT_EQ(TakeText(CSharp_Rect_ToString(read)), "[ LLx=10, LLy=20, URx=32767, URy=30 ]");
  }
  // A null box would mean removing the entry, which is refused.
  CSharp_Page_TrimBox_set(page, nullptr);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Not currently possible to remove a box from a page");
  // Neither 45 nor 65625 is a multiple of 90. Both are refused, and the rotation stays 0.
  for (int const rotation : {45, 65536 + 89}) {
    CSharp_Page_Rotation_set(page, rotation);
    EXPECT_NE(TakeFailure(), "") << rotation;
  }
  EXPECT_EQ(CSharp_Page_Rotation_get(page), 0);

  Object const dictionary = CSharp_Page_PDFDict_get(page);
  // Despite its name this disposes of the page itself too, so the next call on it fails. The
  // dictionary fetched before stays usable.
  CSharp_Page_DisposeChildren(page);
  CSharp_Page_PageNumber_get(page);
  EXPECT_NE(TakeFailure(), "");
  EXPECT_EQ(CSharp_PDFDict_Contains__SWIG_1(dictionary, Text("MediaBox")), 1u) << "it belongs to the document";

  // This handle is fetched before its page is deleted. It must turn invalid instead of moving on
  // to the page that takes over index 0.
  Object const deleted = CSharp_Document_GetPage(document, 0);
  CSharp_Document_DeletePages(document, 0, 0);
  CSharp_Page_Rotation_get(deleted);
  EXPECT_EQ(TakeFailure(),
            "ApplicationException: Object is no longer valid (perhaps a parent object was already destroyed)");
}

TEST_F(Document, PagesTellTheirBoxesApart) {
  // Each key is paired with its getter and setter, so that a mix-up between two of them shows.
  struct {
    char const* key;
    void* (*get)(void*);
    void (*set)(void*, void*);
  } const boxes[] = {
      {"MediaBox", CSharp_Page_MediaBox_get, CSharp_Page_MediaBox_set},
      {"CropBox", CSharp_Page_CropBox_get, CSharp_Page_CropBox_set},
      {"BleedBox", CSharp_Page_BleedBox_get, CSharp_Page_BleedBox_set},
      {"TrimBox", CSharp_Page_TrimBox_get, CSharp_Page_TrimBox_set},
      {"ArtBox", CSharp_Page_ArtBox_get, CSharp_Page_ArtBox_set},
  };
  std::string entries;
  for (auto const& box : boxes) {
    // The widths run from 100 for MediaBox down to 96 for ArtBox, so each getter has one right
    // answer.
    entries += std::string("/") + box.key + "[0 0 " + std::to_string(100 - (&box - boxes)) + " 50]";
  }
  // The file is written by hand, without a cross-reference table, so opening it needs the objects
  // to be found by a search. The temporary stream closes at the end of the statement, before the
  // file is opened.
  std::ofstream(Path("boxes.pdf"))
      << "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
         "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n3 0 obj<</Type/Page/Parent 2 0 R"
      << entries << ">>endobj\ntrailer<</Root 1 0 R>>";
  Object const document = Open(Path("boxes.pdf"));
  Object const page = CSharp_Document_GetPage(document, 0);
  auto const width = [&](auto const& box) {
    Object const rect = box.get(page);
    return int(CSharp_Rect_Width_get(rect));
  };
  for (auto const& box : boxes) EXPECT_EQ(width(box), 100 - (&box - boxes)) << box.key;
  // All boxes are set before any is read again. A setter that wrote to the entry of another box
  // would be caught by the widths 40 to 44.
  for (auto const& box : boxes) {
    Object const rect = CSharp_new_Rect__SWIG_1(0, 0, 40 + (&box - boxes), 50);
    box.set(page, rect);
  }
  for (auto const& box : boxes) EXPECT_EQ(width(box), 40 + (&box - boxes)) << box.key;
}

TEST_F(Document, PasswordsProtect) {
  std::string const plain = MakeFile("plain.pdf", 1), path = Path("protected.pdf"), quoted = "'" + path + "'";
  // The last one is 256 characters long, and is refused even by an encryption type that takes
  // Japanese passwords.
  std::string const cyrillic = "пароль", japanese = "秘密の言葉", tooLong(256, 'x');
  constexpr auto kPrint = Permissions::Print;
  // A null entry means that no password is given. The same Cyrillic and Japanese passwords are
  // refused with Current and accepted with the two Aes256 types, and a type outside the known ones
  // is refused.
  struct {
    EncryptionType type;
    char const* owner;
    char const* user;
    bool isAccepted;
  } const rows[] = {
      {EncryptionType::Current, "owner", "user", true},
      {EncryptionType::Current, "Größe", nullptr, true},
      {EncryptionType::Current, nullptr, "user", true},
      {EncryptionType::Current, cyrillic.c_str(), "user", false},
      {EncryptionType::Current, "owner", japanese.c_str(), false},
      {EncryptionType::Aes256R5, cyrillic.c_str(), japanese.c_str(), true},
      {EncryptionType::Aes256R6, japanese.c_str(), cyrillic.c_str(), true},
      {EncryptionType::Aes256R6, japanese.c_str(), nullptr, true},
      {EncryptionType::Aes256R6, tooLong.c_str(), "user", false},
      {EncryptionType(3), "owner", "user", false},
  };
  for (auto const& row : rows) {
    SCOPED_TRACE(std::to_string(&row - rows));
    Object const document = Open(plain);
    // The optional keeps a password that is not given apart from an empty one: the call gets a
    // null pointer for it.
    std::optional<GivenText> owner, user;
    if (row.owner) owner.emplace(StringToWString(row.owner));
    if (row.user) user.emplace(StringToWString(row.user));
    CSharp_Document_Secure__SWIG_1(document, int(kPrint), owner ? Bstr(*owner) : nullptr, user ? Bstr(*user) : nullptr,
                                   int(row.type));
    EXPECT_EQ(TakeFailure().empty(), row.isAccepted);
    // A refused call must leave no trace: no permission flags, and nothing to save.
    EXPECT_EQ(CSharp_Document_PermissionFlags_get(document), row.isAccepted ? 0x8005u : 0u);
    EXPECT_EQ(CSharp_Document_NeedsSave_get(document), row.isAccepted);
    if (!row.isAccepted) continue;
    // With Copy the document stays tied to the plain file, which the following rows open again.
    Save(document, SaveFlags::Full | SaveFlags::Copy, path);
    ASSERT_EQ(TakeFailure(), "");

    // Without a password.
    if (Object const opened = Open(path); row.user) {
      // With a user password set, opening without one has to fail.
      EXPECT_EQ(TakeFailure().substr(0, 28), "LibraryException 1073807374:");
    } else {
      // With an owner password alone, anybody can open the file, but just with the permissions
      // given, here to print.
      EXPECT_EQ(CSharp_Document_PermRequest__SWIG_1(opened, int(PermOperation::Print)), 1u);
      EXPECT_EQ(CSharp_Document_PermRequest__SWIG_1(opened, int(PermOperation::Modify)), 0u);
      CSharp_Page_Content_get(Object(CSharp_Document_GetPage(opened, 0)));  // neither to copy nor to change
      EXPECT_EQ(TakeFailure().substr(0, 28), "LibraryException 1073938472:");
      CSharp_Document_Unsecure(opened);
      // Removing the protection needs the rights of the owner, which opening without a password
      // does not give.
      EXPECT_EQ(TakeFailure(), "ApplicationException: Cannot change security settings");
      EXPECT_EQ(CSharp_Document_PermRequest__SWIG_0(opened, Text("wrong"), int(PermOperation::Modify)), 0u);
      // The owner's password raises the rights of the document already open, after the wrong one
      // left them as they were.
      EXPECT_EQ(CSharp_Document_PermRequest__SWIG_0(opened, *owner, int(PermOperation::Modify)), 1u);
      CSharp_Document_Unsecure(opened);
      Save(opened, SaveFlags::Full | SaveFlags::Copy, Path("free.pdf"));
      EXPECT_EQ(TakeFailure(), "");
      EXPECT_EQ(OutputOf("qpdf --show-encryption " + Path("free.pdf")), "File is not encrypted\n");
    }

    // With each, here and elsewhere. A single user password is also the owner's.
    for (char const* const password : {row.owner, row.user}) {
      if (!password) continue;
      // The pointers are compared, not the texts, to tell which column the password came from. In
      // the row without an owner the user password counts as the owner's, so this is true there.
      bool const isOwner = password == row.owner || !row.owner;
      Object const opened = CSharp_new_Document__SWIG_2(Text(path), Text(password), int(PermOperation::Open), 1);
      EXPECT_EQ(TakeFailure(), "");
      // Changing the security is what sets the owner apart from the user.
      EXPECT_EQ(CSharp_Document_PermRequest__SWIG_1(opened, int(PermOperation::ChangeSecurity)), isOwner);
      // Tells qpdf how to encode the password on its command line, which differs between Current
      // and the Aes256 types.
      std::string const given =
          row.type == EncryptionType::Current ? "--password-mode=auto " : "--password-mode=unicode ";
      // A second program has to agree on whose password it is, so the file is not judged by the
      // library that wrote it alone.
      EXPECT_EQ(OutputOf("qpdf --show-encryption " + given + "--password='" + password + "' " + quoted)
                        .find(isOwner ? "Supplied password is owner password" : "Supplied password is user password") !=
                    std::string::npos,
                true);
    }
    // The wrong password is refused with a message that names the file.
    CSharp_new_Document__SWIG_2(Text(path), Text("wrong"), int(PermOperation::Open), 1);
    EXPECT_EQ(TakeFailure(), row.user || row.owner
                                 ? "ApplicationException: " + path + ": Invalid password. Document open request denied!"
                                 : "");
    TakeMade();
  }
}

TEST_F(Document, SignaturesSurviveAppendedChanges) {
  std::string const path = Path("signed.pdf");
  // The test works on a copy, because the save below writes into the document's own file.
  std::filesystem::copy_file(CORPUS "/signed-twice-handwritten.pdf", path);
  std::string const before = ReadFile(path);
  Object const document = Open(path);
  EXPECT_EQ(CSharp_Document_HasSignature_get(document), 1u);
  // The bit above the mode must be ignored: the mode read back at the end is plain UseThumbs.
  CSharp_Document_PageMode_set(document, 0x10000 | int(PageMode::UseThumbs));
  CSharp_Document_Save__SWIG_2(document, 0);
  EXPECT_EQ(TakeFailure(), "");
  // A signature covers the bytes of the file as they were signed, so these have to stay in place,
  // unchanged, with the new ones after them.
  EXPECT_EQ(ReadFile(path).substr(0, before.size()), before);
  EXPECT_GT(ReadFile(path).size(), before.size());
  // Both signatures must still be valid: grep counts the matching lines and prints 2.
  EXPECT_EQ(OutputOf("pdfsig -nocert " + path + " | grep -c 'Signature is Valid'"), "2\n");
  EXPECT_EQ(CSharp_Document_PageMode_get(document), int(PageMode::UseThumbs));
}

// The limit stands for a full disk.
TEST_F(Document, AFailedSaveChangesNothing) {
  std::string const path = MakeFile("pages.pdf", 300), before = ReadFile(path);
  Object const document = Open(path);
  CSharp_Document_DeletePages(document, 0, 0);

  // By default this signal ends the process at the size limit. When it is ignored, the write fails
  // with an error that the library can report.
  signal(SIGXFSZ, SIG_IGN);
  rlimit old;
  getrlimit(RLIMIT_FSIZE, &old);
  for (SaveFlags const flags : {SaveFlags::Full, SaveFlags::None}) {
    // A full save is stopped at half the old size. An appending one gets 100 bytes beyond the old
    // size, so it can begin but not finish.
    rlimit const limit{flags == SaveFlags::Full ? before.size() / 2 : before.size() + 100, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
    CSharp_Document_Save__SWIG_2(document, int(flags));
    // The old limit returns before the checks, so that no later write of the test runs into it.
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_EQ(TakeFailure().substr(0, 28), "LibraryException 1073807363:");
    // Compared as a condition, so that a failure does not print two whole files.
    EXPECT_TRUE(ReadFile(path) == before);
    EXPECT_EQ(CSharp_Document_NeedsSave_get(document), 1u);
    auto const files = std::filesystem::directory_iterator(folder_);
    // Just the original may be in the folder: an unfinished temporary file would be counted too.
    EXPECT_EQ(std::distance(begin(files), end(files)), 1);
  }
  // After both failures the same document can still be saved, and without the deleted page it has
  // 299.
  CSharp_Document_Save__SWIG_2(document, 0);
  EXPECT_EQ(TakeFailure(), "");
  EXPECT_EQ(OutputOf("qpdf --show-npages " + path), "299\n");
}

TEST_F(Document, ASaveThatLacksMemoryHasDoneNothing) {
  std::string const path = MakeFile("pages.pdf", 3), target = Path("saved under a name that takes memory.pdf");
  for (FailingMemory memory(1000); memory.Next();) {
    SCOPED_TRACE(memory.Name());
    // The document and the name are made outside During, so that memory runs short in the save
    // alone. Each pass starts with a fresh document.
    CDocument document(StringToWString(path));
    WString const name = StringToWString(target);
    CoreErrorHandlerScope const errors;
    std::string const outcome = OutcomeOf([&] { memory.During([&] { document.Save(SaveFlags::Full, name); }); });
    // Removing tells whether the file was there, so it must exist exactly when the save reports
    // success. It also clears the way for the next pass.
    EXPECT_EQ(outcome, std::filesystem::remove(target) ? "done" : "no memory");
    // The document takes the new name after a successful save, and keeps the old one otherwise.
    EXPECT_EQ(WStringToString(*document.GetFileName()), outcome == "done" ? target : path);
  }
}

TEST_F(Document, LivesUntilItsSaveHasEnded) {
  // Static, so that the callback below can reach it without a capture.
  static Object document;
  document = Open(MakeFile("pages.pdf", 3));
  Object const cancel = CSharp_new_CancelProc();
  CSharp_CancelProc_director_connect(cancel, Delegate([] {
                                       // The handle is deleted in the middle of the save, which
                                       // must keep the document alive until it is done. Returning
                                       // 0 lets the save go on.
                                       document.Delete();
                                       return 0;
                                     }));
  CSharp_Document_Save__SWIG_1(document, int(SaveFlags::Full), Text(Path("copy.pdf")), nullptr, cancel);
  EXPECT_EQ(TakeFailure(), "");
  // Shows that the callback did run. The copy must nevertheless be complete.
  EXPECT_FALSE(document);
  EXPECT_EQ(OutputOf("qpdf --show-npages " + Path("copy.pdf")), "3\n");
}

TEST_F(Document, ThreadsWorkSideBySide) {
  std::string const path = MakeFile("pages.pdf", 20);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([&, i] {
      {
        // Each thread has its own library and document. The library is declared first and so
        // destroyed last.
        Object const library = CSharp_new_Library__SWIG_0();
        Object const document = Open(path);
        for (int round = 0; round < 10; round++) {
          // Five pages are copied from index 5 on and put after the first, then the first five are
          // deleted. Each round therefore ends with 20 pages again.
          CSharp_Document_InsertPages(document, 0, document, 5, 5, 0);
          CSharp_Document_DeletePages(document, 0, 4);
          // The number of the thread is the file name, so no two threads write to the same file,
          // although they opened the same one.
          Save(document, SaveFlags::Full, Path(std::to_string(i)));
        }
        EXPECT_EQ(CSharp_Document_NumPages_get(document), 20);
      }
      // Checked after the inner block, so that failures while the document and the library are
      // destroyed count as well.
      EXPECT_EQ(TakeFailure(), "");
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
