/*
 * Tests what programs can do with a whole document: open it with or without a password, hold and
 * close it, ask for its flags and errors, and prepare its security. Most tests build a small file
 * with MakePdf or open one of the corpus, call the engine through its handles and look at the
 * answers. What security does to a file shows only after a save, so those tests save, open the
 * result anew and often let qpdf judge it as well. Handles belong to the thread that made them,
 * and a new thread calls StartEngine and makes its own ThrowErrors before it tests for errors.
 */
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <sstream>
#include <thread>

#include "engine/api/brio_support.h"
#include "engine/api/kx_extras.h"
#include "engine/api/quillery.h"
#include "engine/objects/object.h"
#include "engine/optimizer/optimizer.h"
#include "tests/corpus.h"
#include "tests/engine/save_support.h"

namespace {

struct Documents : testing::Test {
  // Lasts as long as the test. Threads that a test starts are not covered by it and make their
  // own.
  ThrowErrors const errors;
};

// Other readers say how many pages each file has, and which password opens it.
TEST_F(Documents, FilesOpenWithTheirPages) {
  // The corpus may contain such forms. The setting outlives the test, so it is taken back at the
  // end; another test relies on their being refused.
  KXExtras::SetAcceptXFA(1);
  for (CorpusFile const& file : CorpusFiles()) {
    if (file.pages.empty()) continue;
    std::string const name = file.Name();
    // Stays -1 if the file does not open, so that the comparison of pages fails along with that of
    // the status.
    int32_t count = -1;
    // Catches the error of one file, so that the others are still tried.
    EngineError const status = StatusOf([&] {
      TestDocument const document(OpenOnDisk(file.path, file.password.c_str()));
      count = RARuziv::CountPages(document);
      for (int32_t i = 0; i < count; i++) {
        ThrowErrors const errors;
        CorePage const page = RARuziv::AcquirePage(document, i);
        EXPECT_EQ(i, RARuziv::GetPageIndex(page)) << name;
        FixedRect box;
        EXPECT_TRUE(RARuziv::GetPageBox(page, Name("MediaBox"), &box)) << name << " page " << i;
        // Pages are given back one by one, before the document closes at the end of this block.
        RARuziv::ReleasePage(page);
      }
    });
    EXPECT_EQ(EngineError::None, status) << name;
    EXPECT_EQ(std::stoi(file.pages), count) << name;
  }
  KXExtras::SetAcceptXFA(0);
}

// ---- Opening and closing --------------------------------------------------------------------------------------------

struct Asked {
  // The password and the operation go in with the callback's data pointer, and the answer and the
  // number of calls come back the same way.
  char const* password;
  PermOperation operation = PermOperation::Open;
  Bool16 answer = 0;
  int times = 0;
};

// Called by the engine while it opens a file that needs a password. The document is not open yet,
// but permission can already be asked for, and the answer decides whether opening goes on.
Bool16 Authorize(CoreDoc doc, void* data) {
  Asked& asked = *static_cast<Asked*>(data);
  asked.times++;
  asked.answer = RARuziv::RequestPermission(doc, 1, asked.operation, asked.password) == PermStatus::Granted;
  return asked.answer;
}

CoreDoc OpenWith(std::string const& path, Asked& asked) {
  CorePath const corePath = BrioSupport::MakePath(nullptr, Name("Cstring"), path.c_str(), nullptr);
  // The engine keeps callbacks under one general type and calls this one with a document and the
  // data pointer, so the signature of Authorize has to stay as it is.
  CoreCallback const callback{reinterpret_cast<CoreProc>(&Authorize)};
  CoreDoc const doc = RARuziv::OpenDocumentWithPassword(corePath, nullptr, callback, &asked, 1);
  // Given back here also when no document came of it.
  BrioSupport::ReleasePath(nullptr, corePath);
  return doc;
}

TEST_F(Documents, PasswordsDecideWhatASessionMayDo) {
  // The user's password is "baz", the owner's "foo".
  std::string const path = CORPUS "/encrypted-r4-aes-libreoffice.pdf";
  // Without a callback or a password there is nobody to ask, so opening fails with an error.
  EXPECT_FAILS(PasswordNeeded, OpenOnDisk(path));
  Asked wrong{"quux"};
  // A refusal by the callback gives a null document instead, and the engine does not ask a second
  // time.
  EXPECT_FALSE(OpenWith(path, wrong));
  EXPECT_EQ(1, wrong.times);

  auto const may = [](CoreDoc doc, PermOperation operation, char const* password = nullptr) {
    return RARuziv::RequestPermission(doc, 1, operation, password);
  };
  Asked user{"baz"};
  TestDocument const document(OpenWith(path, user));
  ASSERT_TRUE(document.doc);
  EXPECT_EQ(PermStatus::Granted, may(document, PermOperation::Open));
  EXPECT_EQ(PermStatus::Denied, may(document, PermOperation::ChangeSecurity));
  // A wrong password leaves the session with the rights it had.
  EXPECT_EQ(PermStatus::Denied, may(document, PermOperation::ChangeSecurity, "quux"));
  EXPECT_EQ(PermStatus::UnknownOperation, may(document, PermOperation(2)));
  EXPECT_EQ(PermStatus::UnknownObject, RARuziv::RequestPermission(document, 2, PermOperation::Open, nullptr));
  // The owner's password raises the rights of the session, not just of this call. The next two
  // calls succeed without it, and giving the user's password again does not lower them.
  EXPECT_EQ(PermStatus::Granted, may(document, PermOperation::ChangeSecurity, "foo"));
  EXPECT_EQ(PermStatus::Granted, may(document, PermOperation::ChangeSecurity));
  EXPECT_EQ(PermStatus::Granted, may(document, PermOperation::ChangeSecurity, "baz"));

  Asked plain{"anything"};
  TestDocument const open(OpenWith(CORPUS "/signed-twice-handwritten.pdf", plain));
  // This file is not encrypted, so the callback is not called whatever the password.
  EXPECT_EQ(0, plain.times);
}

TEST_F(Documents, FormsOfTheOtherKindAreRefusedUnlessAccepted) {
  std::string const file = MakePdf({"<</Type/Catalog/AcroForm<</XFA 2 0 R>>/Pages 3 0 R>>", "<<>>stream\n\nendstream",
                                    "<</Type/Pages/Kids[]/Count 0>>"});
  EXPECT_FAILS(XfaNotAccepted, TestDocument{file});
  KXExtras::SetAcceptXFA(1);
  // The temporary document lives until the end of the statement, long enough to be counted and no
  // longer.
  EXPECT_EQ(0, RARuziv::CountPages(TestDocument(file)));
  KXExtras::SetAcceptXFA(0);
}

TEST_F(Documents, LiveAsLongAsSomebodyHoldsThem) {
  CoreDoc const doc = RARuziv::CreateDocument();
  QorDoc const store = RARuziv::GetObjectStore(doc);
  EXPECT_EQ(doc, RARuziv::GetStoreDocument(store));
  // The retained document stays usable after CloseDocument, as the page count shows. Once it has
  // been released its handle is refused, and its object store no longer leads to a document.
  RARuziv::RetainDocument(doc);
  RARuziv::CloseDocument(doc);
  EXPECT_EQ(0, RARuziv::CountPages(doc));
  RARuziv::ReleaseDocument(doc);
  RARuziv::ReleaseDocument(doc);
  EXPECT_FAILS(BadArgument, RARuziv::CountPages(doc));
  EXPECT_FAILS(NoDocument, RARuziv::GetStoreDocument(store));
}

// The handles of a thread that has ended are stale on a new one, and nothing is left behind.
TEST_F(Documents, ThreadsCloseTheirDocuments) {
  std::string const path = testing::TempDir() + "closed-" + std::to_string(getpid()) + ".pdf";
  // The temporary stream is closed at the end of the statement, so the file is complete before the
  // thread opens it.
  std::ofstream(path) << MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R>>"});
  CoreDoc doc;
  CorePage page;
  // Joined in the same statement, so the thread may write to the variables around it by reference.
  // They are declared outside because the last check uses the handle on the main thread.
  std::thread([&] {
    ASSERT_EQ(0, StartEngine());
    doc = OpenOnDisk(path);
    // Makes closing visible from outside: the file goes when its document is closed. Nobody closes
    // it here, so its disappearance shows that EndThread did.
    RARuziv::SetDocumentFlags(doc, DocumentFlags::DeleteOnClose);
    page = RARuziv::AcquirePage(doc, 0);
    EXPECT_EQ(0, access(path.c_str(), F_OK));
    Quillery::EndThread();
    EXPECT_NE(0, access(path.c_str(), F_OK));
    // The engine starts a second time on the same thread, and the old handles must not be taken
    // for something new.
    ASSERT_EQ(0, StartEngine());
    ThrowErrors const errors;
    EXPECT_FAILS(BadArgument, RARuziv::CountPages(doc));
    EXPECT_FAILS(BadArgument, RARuziv::GetPageIndex(page));
    // Giving back stale handles has to pass quietly. An exception here would leave the thread's
    // function and end the whole program.
    RARuziv::ReleasePage(page);
    RARuziv::ReleaseDocument(doc);
  }).join();
  EXPECT_FAILS(BadArgument, RARuziv::CountPages(doc));
}

TEST_F(Documents, EachThreadHasItsOwn) {
  // Eight threads open, decrypt, copy and close at the same time, 20 rounds each, so that state
  // shared by mistake has many chances to show.
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([] {
      ASSERT_EQ(0, StartEngine());
      ThrowErrors const errors;
      for (int round = 0; round < 20; round++) {
        TestDocument const source(OpenOnDisk(CORPUS "/encrypted-r4-aes-libreoffice.pdf", "baz"));
        TestDocument const target(RARuziv::CreateDocument());
        // The page goes behind page -1, which is to say in front of everything, the only place in
        // an empty document. One page is taken, starting with page 0.
        RARuziv::InsertPages(target, -1, source, 0, 1, InsertFlags::None, nullptr, nullptr, nullptr, nullptr);
        ASSERT_EQ(1, RARuziv::CountPages(target));
      }
    });
  }
  // A thread that is still joinable when it is destroyed would end the program.
  for (std::thread& thread : threads) thread.join();
}

// ---- State ----------------------------------------------------------------------------------------------------------

TEST_F(Documents, FlagsTellWhatTheFileIs) {
  // Only these flags are compared, so others that a small test file may have do not matter.
  constexpr DocumentFlags kVersion = DocumentFlags::MajorVersionIsNewerThanCurrentLibrary |
                                     DocumentFlags::MinorVersionIsNewerThanCurrentLibrary |
                                     DocumentFlags::VersionIsOlderThanCurrentLibrary;
  // The version in the catalog counts only if it is higher than that of the header: 1.4 with
  // /Version/1.7 is 1.7, and so is 1.7 with /Version/1.4. What cannot be read as a version is
  // passed over. The flags compare the result with 1.7.
  struct {
    char const *header, *catalog;
    int16_t major, minor;
    DocumentFlags flags;
  } const cases[] = {
      {"1.7", "", 1, 7, DocumentFlags::None},
      {"1.4", "", 1, 4, DocumentFlags::VersionIsOlderThanCurrentLibrary},
      {"1.4", "/Version/1.7", 1, 7, DocumentFlags::None},
      {"1.7", "/Version/1.4", 1, 7, DocumentFlags::None},
      {"1.7", "/Version/x.y", 1, 7, DocumentFlags::None},
      {"1.6", "/Version/1.9", 1, 9, DocumentFlags::MinorVersionIsNewerThanCurrentLibrary},
      {"2.0", "", 2, 0, DocumentFlags::MajorVersionIsNewerThanCurrentLibrary},
  };
  for (auto const& test : cases) {
    std::string file = MakePdf({std::string("<</Type/Catalog") + test.catalog + ">>"});
    // The version stands behind the five characters of "%PDF-". Each header of the table has three
    // characters like the one it replaces, so the offsets in the file stay right.
    TestDocument const document(file.replace(5, 3, test.header));
    int16_t major = 0, minor = 0;
    RARuziv::GetVersion(document, &major, &minor);
    EXPECT_EQ(std::pair(test.major, test.minor), std::pair(major, minor)) << test.header << test.catalog;
    EXPECT_EQ(test.flags, RARuziv::GetDocumentFlags(document) & kVersion) << test.header << test.catalog;
  }
}

TEST_F(Documents, FlagsTellHowTheFileWasWritten) {
  constexpr DocumentFlags kOptimized = DocumentFlags::IsLinearized | DocumentFlags::IsOptimized;
  constexpr DocumentFlags kRepaired = DocumentFlags::WasRepaired | DocumentFlags::RequiresFullSave;
  std::pair<char const*, DocumentFlags> const cases[] = {
      {"/linearised-qpdf.pdf", kOptimized},
      {"/damaged-xref-missing.pdf", kRepaired},
      {"/text-word.pdf", DocumentFlags::None},
  };
  for (auto const& [name, flags] : cases) {
    TestDocument const document(OpenOnDisk(std::string(CORPUS) + name));
    // Both groups are compared at once, so the optimized file must not count as repaired either,
    // nor the repaired one as optimized.
    EXPECT_EQ(flags, RARuziv::GetDocumentFlags(document) & (kOptimized | kRepaired)) << name;
  }
}

// Else it would depend on what has been read whether changes can be appended.
TEST_F(Documents, DamageThatShowsItselfLaterAsksForNoFullSave) {
  std::string file = MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[]>>", "(text)"});
  // Writes ones over the digits of the third object's offset in the cross-reference table. An
  // offset of 120 would become 111: the table keeps its form and length, but the entry leads to
  // the wrong place.
  std::string const place = std::to_string(file.find("3 0 obj"));
  file.replace(file.find(place + " 00000 n"), place.size(), std::string(place.size(), '1'));
  TestDocument const document(file);
  constexpr DocumentFlags kRepaired = DocumentFlags::WasRepaired | DocumentFlags::RequiresFullSave;
  EXPECT_EQ(DocumentFlags::None, RARuziv::GetDocumentFlags(document) & kRepaired);
  // The first access to the object finds the wrong offset, and repair then finds the object
  // itself. From here on the file counts as repaired.
  EXPECT_EQ(ObjectType::String, Qor::TypeOf(document.Object(3)));
  EXPECT_EQ(DocumentFlags::WasRepaired, RARuziv::GetDocumentFlags(document) & kRepaired);
}

TEST_F(Documents, ChangesAskForASave) {
  TestDocument const document(MakePdf({"<</Type/Catalog>>"}));
  EXPECT_EQ(DocumentFlags::None, RARuziv::GetDocumentFlags(document));
  EXPECT_EQ(PageMode::UseNone, RARuziv::GetPageMode(document));
  EXPECT_FAILS(BadArgument, RARuziv::SetPageMode(document, PageMode(6)));
  // The refused value has left no trace, not even the mark of a change.
  EXPECT_EQ(DocumentFlags::None, RARuziv::GetDocumentFlags(document));

  RARuziv::SetPageMode(document, PageMode::FullScreen);
  EXPECT_EQ(PageMode::FullScreen, RARuziv::GetPageMode(document));
  EXPECT_EQ(DocumentFlags::NeedsSave | DocumentFlags::IsModified, RARuziv::GetDocumentFlags(document));
  // Both flags are given, but only NeedsSave can be taken back: a changed document stays modified.
  RARuziv::ClearDocumentFlags(document, DocumentFlags::NeedsSave | DocumentFlags::IsModified);
  EXPECT_EQ(DocumentFlags::IsModified, RARuziv::GetDocumentFlags(document));
  // After the flag was cleared, the next change has to set it again.
  RARuziv::SetPageMode(document, PageMode::UseOC);
  EXPECT_EQ(DocumentFlags::NeedsSave | DocumentFlags::IsModified, RARuziv::GetDocumentFlags(document));

  // Asks for all bits at once to see which of them a caller can set. Those that tell facts about
  // the file, such as WasRepaired, stay off, and IsModified was there before.
  RARuziv::SetDocumentFlags(document, ~DocumentFlags::None);
  RARuziv::ClearDocumentFlags(document, DocumentFlags::NeedsSave | DocumentFlags::DeleteOnClose);
  EXPECT_EQ(DocumentFlags::IsModified | DocumentFlags::RequiresFullSave | DocumentFlags::SuppressErrors |
                DocumentFlags::IsEmbedded | DocumentFlags::IsOptimized,
            RARuziv::GetDocumentFlags(document));

  constexpr DocumentFlags kNew = DocumentFlags::NeedsSave | DocumentFlags::RequiresFullSave;
  EXPECT_EQ(kNew, RARuziv::GetDocumentFlags(TestDocument(RARuziv::CreateDocument())) & kNew);
}

TEST_F(Documents, SuppressedErrorsAreRecorded) {
  // The third object breaks off inside an array. It is read only when asked for, so opening the
  // document succeeds.
  TestDocument const document(MakePdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[]>>", "<</A[ 3 0 >>"}));
  EXPECT_FAILS(Damaged, Qor::TypeOf(document.Object(3)));
  int32_t const before = RARuziv::CountErrors(document);
  RARuziv::SetDocumentFlags(document, DocumentFlags::SuppressErrors);
  // The same object that failed before now gives what could be read of it, a dictionary.
  EXPECT_EQ(ObjectType::Dictionary, Qor::TypeOf(document.Object(3)));
  // The number of errors may stay as it was but must not fall. If it was 1, then 1 passes, as 1 <
  // 2, and 0 does not.
  ASSERT_LT(before, RARuziv::CountErrors(document) + 1);
  EngineError code;
  char text[200] = "";
  RARuziv::GetError(document, 0, &code, text, sizeof text);
  EXPECT_EQ(EngineError::Damaged, code);
  EXPECT_STRNE("", text);
  // Room for three letters and the closing zero, so a text that is too long is cut and still
  // ended. The code may be left out with a null pointer.
  char cut[4];
  RARuziv::GetError(document, 0, nullptr, cut, sizeof cut);
  EXPECT_EQ(std::string(text, 3), cut);
  // Valid indices end one below the count.
  EXPECT_FAILS(BadIndex, RARuziv::GetError(document, RARuziv::CountErrors(document), &code, text, sizeof text));
}

// ---- Security -------------------------------------------------------------------------------------------------------

// As the object model does it.
void Secure(CoreDoc doc, char const* owner, char const* user, int32_t keyLength, int32_t revision,
            Permissions permissions = Permissions::Print) {
  // The handler comes first, because CreateSecurityData fails without one. Until SetSecurityData
  // gets the record, nothing of it applies to the document.
  RARuziv::SetSecurityHandler(doc, Name("Standard"));
  CoreSecurityRecord* const record = RARuziv::CreateSecurityData(doc);
  record->keyLength = keyLength;
  // With 0 the revision stays the one that the engine put into the record.
  if (revision) record->revision = revision;
  if (owner) {
    // One flag says that there is a password and the other that its text in the record is new. The
    // text has to fit into the record's buffer, as strcpy does not look at its size.
    record->ownerPasswordIsNew = record->hasOwnerPassword = 1;
    std::strcpy(record->ownerPassword, owner);
  }
  if (user) {
    record->userPasswordIsNew = record->hasUserPassword = 1;
    std::strcpy(record->userPassword, user);
  }
  record->permissions = permissions;
  RARuziv::SetSecurityData(doc, record);
}

TEST_F(Documents, SecurityIsPreparedWholeOrNotAtAll) {
  TestDocument const document(MakePdf({"<</Type/Catalog>>"}));
  // A document without encryption has neither a handler nor data.
  EXPECT_EQ(Atom::None, RARuziv::GetSecurityHandler(document));
  EXPECT_EQ(nullptr, RARuziv::GetSecurityData(document));
  EXPECT_FAILS(BadArgument, RARuziv::CreateSecurityData(document));
  EXPECT_FAILS(UnknownSecurity, RARuziv::SetSecurityHandler(document, Name("Other")));

  // 128-bit keys cannot be made from letters that PDFDocEncoding lacks.
  EXPECT_FAILS(Unsupported, Secure(document, "пароль", nullptr, 16, 0));
  // The handler had been set before the password was refused, yet it does not count while the data
  // are missing. The flags show that no save is asked for, either.
  EXPECT_EQ(Atom::None, RARuziv::GetSecurityHandler(document));
  EXPECT_EQ(DocumentFlags::None, RARuziv::GetDocumentFlags(document));

  // Revision 6 takes UTF-8, so the password that just failed is accepted here.
  Secure(document, "пароль", "密码", 32, 6);
  EXPECT_EQ(Name("Standard"), RARuziv::GetSecurityHandler(document));
  CoreSecurityRecord const& record = *RARuziv::GetSecurityData(document);
  // Only Print was asked for. The other two are added by the engine.
  EXPECT_EQ(Permissions::Print | Permissions::Open | Permissions::Reserved, record.permissions);
  EXPECT_EQ(std::tuple(32, 6, 5), std::tuple(record.keyLength, record.revision, record.algorithm));
  EXPECT_TRUE(record.hasOwnerPassword && record.hasUserPassword);
  // The passwords are never handed out again; only the two flags above tell that they exist.
  EXPECT_STREQ("", record.ownerPassword);
  EXPECT_STREQ("", record.userPassword);
  EXPECT_TRUE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::RequiresFullSave));
  // This session may go on as it began.
  EXPECT_EQ(PermStatus::Granted, RARuziv::RequestPermission(document, 1, PermOperation::ChangeSecurity, nullptr));

  // Without a revision, a key of 32 bytes gets 6. The user's password of the call before must not
  // live on in the new settings.
  Secure(document, "owner", nullptr, 32, 0);
  EXPECT_EQ(6, RARuziv::GetSecurityData(document)->revision);
  EXPECT_FALSE(RARuziv::GetSecurityData(document)->hasUserPassword);
  // Taking the handler away drops the prepared settings, and with them the need for a full save.
  RARuziv::SetSecurityHandler(document, Atom::None);
  EXPECT_EQ(nullptr, RARuziv::GetSecurityData(document));
  EXPECT_FALSE(Has(RARuziv::GetDocumentFlags(document), DocumentFlags::RequiresFullSave));
}

TEST_F(Documents, PermissionsAllowWhatTheirNamesSay) {
  using Operation = PermOperation;
  // Some rights bring others along: Modify includes annotating, filling in forms and assembling.
  // PrintHighQuality alone allows nothing, because it only adds to Print.
  struct {
    Permissions granted;
    std::vector<Operation> allowed;
  } const cases[] = {
      {Permissions::Print, {Operation::Print}},
      {Permissions::PrintHighQuality, {}},
      {Permissions::Print | Permissions::PrintHighQuality, {Operation::Print, Operation::PrintHighQuality}},
      {Permissions::Modify,
       {Operation::Modify, Operation::Annotate, Operation::FillForms, Operation::Assemble, Operation::UsePageContent}},
      {Permissions::Copy, {Operation::Copy, Operation::ExtractForAccessibility, Operation::UsePageContent}},
      {Permissions::Annotate, {Operation::Annotate, Operation::FillForms}},
      {Permissions::FillForms, {Operation::FillForms}},
      {Permissions::ExtractForAccessibility, {Operation::ExtractForAccessibility}},
      {Permissions::Assemble, {Operation::Assemble}},
  };
  Folder const folder;
  for (auto const& c : cases) {
    SCOPED_TRACE(&c - cases);
    TestDocument const document(SomePdf());
    // There is no user password, so the saved file opens without one, but with the rights of a
    // user. For the owner all operations would be granted.
    Secure(document, "owner", nullptr, 16, 0, c.granted);
    Save(document, {SaveFlags::Full | SaveFlags::Copy, folder / "file.pdf"});
    TestDocument const opened(OpenOnDisk(folder / "file.pdf"));
    std::vector<Operation> allowed;
    // Goes through the numbers upwards, so the table has to name its operations in the order of
    // their values. Numbers without an operation are not granted and so drop out.
    for (int operation = 2; operation < 30; operation++) {
      if (RARuziv::RequestPermission(opened, 1, Operation(operation), nullptr) != PermStatus::Granted) continue;
      allowed.push_back(Operation(operation));
    }
    EXPECT_EQ(c.allowed, allowed);
  }
}

TEST_F(Documents, SettingsOfEncryptedFilesAreRead) {
  // The lengths are in bytes, so 5 stands for 40 bits. Algorithm 4 occurs with RC4 as well as with
  // AES and does not tell the two apart.
  struct {
    char const *name, *password;
    int32_t keyLength, revision, algorithm;
    Bool16 encryptMetadata = 1;
  } const cases[] = {
      {"encrypted-r2-libreoffice.pdf", "baz", 5, 2, 1},
      {"encrypted-r3-v1-qpdf.pdf", "623", 5, 3, 1},
      {"encrypted-r4-aes-libreoffice.pdf", "baz", 16, 4, 4},
      {"encrypted-r4-rc4-clear-metadata.pdf", "apples", 16, 4, 4, 0},
      {"encrypted-r5-libreoffice.pdf", "baz", 32, 5, 5},
      {"encrypted-r6-xetex.pdf", "password", 32, 6, 5},
  };
  for (auto const& test : cases) {
    TestDocument const document(OpenOnDisk(std::string(CORPUS "/") + test.name, test.password));
    CoreSecurityRecord const& record = *RARuziv::GetSecurityData(document);
    EXPECT_EQ(std::tuple(test.keyLength, test.revision, test.algorithm, test.encryptMetadata),
              std::tuple(record.keyLength, record.revision, record.algorithm, record.encryptMetadata))
        << test.name;
    EXPECT_TRUE(record.hasUserPassword) << test.name;
    EXPECT_TRUE(Has(record.permissions, Permissions::Open)) << test.name;
  }
}

// Takes the stream out of the file specification, under /EF and then /F. The lambda can capture
// nothing, as the engine wants a plain function, so the result travels through the data pointer.
QorObj FirstAttachment(CoreDoc doc) {
  QorObj file;
  RARuziv::EnumNames(
      RARuziv::GetDocumentNameTree(doc, Name("EmbeddedFiles")),
      [](QorObj, QorObj value, void* data) {
        *static_cast<QorObj*>(data) = value;
        // Zero ends the enumeration after the first name.
        return Bool16(0);
      },
      &file);
  return Qor::GetByKey(Qor::GetByKey(file, "EF"), "F");
}

// Where only attachments are encrypted, their streams say so themselves: many programs look at nothing else.
TEST_F(Documents, AttachmentsAloneMayBeEncrypted) {
  Folder const folder;
  constexpr char kFile[] = CORPUS "/encrypted-attachments-only-qpdf.pdf", kPassword[] = "attachment";
  std::string const text = "This is the first attachment.\n", target = folder / "new.pdf";
  auto const optimize = [&](CoreDoc doc) {
    WriteFile(target, BytesOf(*Optimize(Document::Of(doc), {}, [](double) {})));
  };
  // Each way writes the same target: a full copy, a linearized file, a save after the attachment
  // was replaced, and the optimizer's result. All have to pass the same checks below.
  std::function<void(CoreDoc)> const ways[] = {
      [&](CoreDoc doc) {
        Save(doc, {SaveFlags::Full | SaveFlags::Copy, target});
      },
      [&](CoreDoc doc) {
        Save(doc, {SaveFlags::Full | SaveFlags::Linearized, target});
      },
      [&](CoreDoc doc) {  // which has no encryption in its file yet
        ReplaceWithFlate(FirstAttachment(doc), text);
        Save(doc, {SaveFlags::None, target});
      },
      optimize,
  };
  for (auto const& write : ways) {
    SCOPED_TRACE(&write - ways);
    // Opened anew for each way, since saving or replacing changes the document.
    TestDocument const document(OpenOnDisk(kFile, kPassword));
    EXPECT_EQ(text, ReadAll(*OpenStream(FirstAttachment(document), StreamMode::Decoded)));
    write(document);
    std::string const qpdf = "qpdf --password=" + std::string(kPassword) + " " + target;
    // The order matters to the shell: errors go to the pipe first, and only then is normal output
    // thrown away. An empty result means that qpdf had nothing to complain about.
    EXPECT_EQ("", OutputOfTool("(" + qpdf + " --check 2>&1 >/dev/null)"));
    EXPECT_EQ(text, OutputOfTool(qpdf + " --show-attachment=attachment1.txt"));
    // The attachment must not stand readable in the file, which would also happen if a way forgot
    // to encrypt it.
    EXPECT_EQ(std::string::npos, ReadFile(target).find(text));

    // Without the password, only what needs the key asks for it.
    TestDocument const open(OpenOnDisk(target));
    EXPECT_EQ(ContentOf(document, 0), ContentOf(open, 0));
    EXPECT_FAILS(PasswordNeeded, ReadAll(*OpenStream(FirstAttachment(open), StreamMode::Decoded)));
    // A full save and the optimizer have to read the attachment to write it again, so both need
    // the key. Failing is better than saving a document that has lost it.
    EXPECT_FAILS(PasswordNeeded, Save(open, {SaveFlags::Full | SaveFlags::Copy, folder / "other.pdf"}));
    EXPECT_FAILS(PasswordNeeded, optimize(open));
    EXPECT_EQ(PermStatus::Granted, RARuziv::RequestPermission(open, 1, PermOperation::Print, nullptr));
    EXPECT_NE(Atom::None, RARuziv::GetSecurityHandler(open));  // nobody may change it
    EXPECT_EQ(PermStatus::Denied, RARuziv::RequestPermission(open, 1, PermOperation::ChangeSecurity, nullptr));
    EXPECT_EQ(PermStatus::Denied, RARuziv::RequestPermission(open, 1, PermOperation::Open, "wrong"));
    // Unlocks the document that is already open, so the attachment that failed above can be read
    // from it now.
    EXPECT_EQ(PermStatus::Granted, RARuziv::RequestPermission(open, 1, PermOperation::Open, kPassword));
    EXPECT_EQ(text, ReadAll(*OpenStream(FirstAttachment(open), StreamMode::Decoded)));
  }
}

// Streams may name how they are encrypted. Those that are not stay readable by everybody, and no other filter goes.
TEST_F(Documents, StreamsKeepTheirOwnEncryption) {
  Folder const folder;
  // The hexadecimal digits spell "plain" and "own". The first stream names no crypt filter and so
  // stays unencrypted; the second names StdCF. The digits make it easy to see in the saved bytes
  // whether a stream was encrypted.
  std::string const file =
      MakePdf({"<</Type/Catalog/Pages 2 0 R/Plain 3 0 R/Own 4 0 R>>", "<</Type/Pages/Kids[]/Count 0>>",
               Stream("706C61696E>", "/Filter[/Crypt/ASCIIHexDecode]/DecodeParms[null null]"),
               Stream("6F776E>", "/Filter[/Crypt/ASCIIHexDecode]/DecodeParms[<</Name/StdCF>>null]")});
  auto const textIn = [](CoreDoc doc, char const* key) {
    QorObj const stream = Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(doc)), key);
    return ReadAll(*OpenStream(stream, StreamMode::Decoded));
  };
  std::string const secured = folder / "secured.pdf", again = folder / "again.pdf", open = folder / "open.pdf";
  TestDocument const document(file);
  Secure(document, "owner", "user", 32, 6);
  Save(document, {SaveFlags::Full | SaveFlags::Copy, secured});
  {
    // The owner's password is needed, because the security of the document is changed next.
    TestDocument const opened(OpenOnDisk(secured, "owner"));
    Secure(opened, "owner", "user", 16, 0);  // with keys of other objects
    Save(opened, {SaveFlags::Full | SaveFlags::Copy, again});
    // The same open document is saved once more without encryption, so its streams have to be
    // decrypted with the keys of its file, not with those prepared in between.
    RARuziv::SetSecurityHandler(opened, Atom::None);
    Save(opened, {SaveFlags::Full | SaveFlags::Copy, open});
  }
  for (std::string const& path : {secured, again, open}) {
    SCOPED_TRACE(path);
    TestDocument const opened(OpenOnDisk(path, "owner"));
    EXPECT_EQ("plain", textIn(opened, "Plain"));
    EXPECT_EQ("own", textIn(opened, "Own"));
    std::string const bytes = ReadFile(path);
    EXPECT_NE(std::string::npos, bytes.find("706C61696E>"));
    // Only the file without encryption shows the second stream in plain digits, and only there has
    // /Crypt been taken out of the filters. The first stream stays readable in all three.
    EXPECT_EQ(path == open, bytes.find("6F776E>") != std::string::npos);
    EXPECT_EQ(path == open, bytes.find("/Crypt") == std::string::npos);
    EXPECT_EQ("", OutputOfTool("(qpdf --check --password=owner " + path + " 2>&1 >/dev/null)"));
  }

  // Changed entries say how they will be encrypted, not how they are.
  TestDocument const changed(OpenOnDisk(secured, "owner"));
  for (char const* const key : {"Plain", "Own"}) {
    QorObj const stream = Qor::GetByKey(Qor::GetCatalog(RARuziv::GetObjectStore(changed)), key);
    // Takes /Crypt out of both dictionaries, though the bytes in the opened file are as before:
    // one stream encrypted, the other not. Whoever went by the new entries would decrypt the plain
    // stream and spoil it.
    Qor::PutByKey(stream, "Filter", NewFromText("/ASCIIHexDecode"));
    Qor::RemoveByKey(stream, "DecodeParms");
  }
  Save(changed, {SaveFlags::Full | SaveFlags::Copy, again});
  TestDocument const reopened(OpenOnDisk(again, "owner"));
  // The changed document still reads from its old file after the save, and the new one from what
  // was written. Both have to give the same texts.
  for (CoreDoc const doc : {CoreDoc(changed), CoreDoc(reopened)}) {
    EXPECT_EQ("plain", textIn(doc, "Plain"));
    EXPECT_EQ("own", textIn(doc, "Own"));
  }
}

TEST_F(Documents, OnlySignedFieldsAreSignatures) {
  // A signature field counts only with a value, and a value of the same kind in a choice field
  // does not. Object 3 is its own child and parent, so the search has to end in a loop, too.
  struct {
    char const* fields;
    bool has;
  } const cases[] = {
      {"[<</FT/Sig/T(a)>>]", false},
      {"[<</FT/Sig/T(a)/V<</Type/Sig>>>>]", true},
      {"[<</FT/Sig/T(a)/V 2 0 R/Kids[3 0 R]>>]", true},
      {"[<</FT/Ch/T(a)/V<</Type/Sig>>>>]", false},
      {"[3 0 R]", false},
      {"[]>>/Perms<</UR3 2 0 R", true},
  };
  for (auto const& test : cases) {
    // Each entry is put inside /Fields. The last one closes the form early and opens /Perms
    // instead, so the brackets added here fit both: usage rights count as a signature without any
    // field.
    TestDocument const document(MakePdf({std::string("<</Type/Catalog/AcroForm<</Fields") + test.fields + ">>>>",
                                         "<</Type/Sig>>", "<</Kids[3 0 R 3 0 R]/Parent 3 0 R>>"}));
    EXPECT_EQ(test.has, KXExtras::HasSignature(document)) << test.fields;
  }
}

}  // namespace
