// Streams of callers as files of the engine: what a caller sees who knows no more than the exports, and the file system
// beneath.
#include <gtest/gtest.h>

#include <thread>

#include "caller.h"
#include "engine/api/codes_documents.h"
#include "engine/api/codes_errors.h"
#include "engine/api/codes_objects.h"
#include "interop/streams.h"

extern "C" void VXKLRegisterStreamOpened(void (*)(void* stream, uint8_t opened));

namespace {

// A stream behind delegates, which do not learn whose they are.
struct {
  std::string content;
  uint32_t at = 0;
  void* answer = CSharp_new_ByteVector__SWIG_0();  // of the last read
  bool isBroken = false;                           // then there is none
  int calls = 0;
} file;

void* Read(int32_t count) {
  file.calls++;
  if (file.isBroken) return nullptr;
  std::string const part = file.content.substr(file.at, size_t(count));
  file.at += uint32_t(part.size());
  CSharp_ByteVector_resize(file.answer, uint32_t(part.size()));
  part.copy(static_cast<char*>(CSharp_ByteVector_getBase(file.answer)), part.size());
  return file.answer;
}

void Write(void* bytes) {
  uint32_t const count = CSharp_ByteVector_size(bytes);
  file.content.resize(std::max<size_t>(file.content.size(), file.at + count));
  std::copy_n(static_cast<char const*>(CSharp_ByteVector_getBase(bytes)), count, file.content.begin() + file.at);
  file.at += count;
}

void* NewStream() {
  void* const stream = CSharp_new_CDotNetStreamFile();
  CSharp_CDotNetStreamFile_director_connect(
      stream, Delegate(Read), Delegate(Write), Delegate([] { return uint32_t(file.content.size()); }),
      Delegate([](uint32_t offset) { file.at = offset; }), Delegate([] { return file.at; }), nullptr);
  return stream;
}

constexpr int32_t kDataSize = 300000;

struct Data : BaseInputNozzle {
  std::vector<uint8_t> read(int32_t) override { return std::vector<uint8_t>(std::exchange(left, 0), 'x'); }
  size_t left = kDataSize;
};

// Saves a document with that many pages to the stream, and the data under the catalog's "Data".
void MakeDocument(void* stream, int pages) {
  Object const document = CSharp_new_Document__SWIG_0();
  Object const box = CSharp_new_Rect__SWIG_1(0, 0, 100, 200);
  for (int i = 0; i < pages; i++) Object(CSharp_Document_CreatePage(document, PagePosition::Last, box));
  Data source;
  Object const data = CSharp_new_PDFStream__SWIG_0(&source, document, nullptr, nullptr);
  CSharp_PDFDict_Put__SWIG_1(Object(CSharp_Document_Root_get(document)), GivenText(u"Data"), data);
  file.content.clear();
  CSharp_Document_Save__SWIG_5(document, int(SaveFlags::Full | SaveFlags::Uncompressed), stream);
  EXPECT_EQ(TakeFailure(), "");
}

Object OpenData(void* document) {
  Object const root = CSharp_Document_Root_get(document);
  Object const data = CSharp_PDFDict_Get__SWIG_1(root, GivenText(u"Data"));
  return CSharp_PDFStream_GetOutputNozzle(data, int(StreamMode::Decoded));
}

TEST(Streams, MayFailOrVanishUnderADocument) {
  Object const library = CSharp_new_Library__SWIG_0();
  void* const stream = NewStream();
  MakeDocument(stream, 5000);
  Object const document = CSharp_new_Document__SWIG_4(stream);
  EXPECT_EQ(CSharp_Document_NumPages_get(document), 5000);
  Object const data = OpenData(document);
  EXPECT_EQ(TakeFailure(), "");

  file.isBroken = true;
  CSharp_Document_GetPage(document, 2000);
  EXPECT_EQ(TakeFailure(), "ArgumentNullException: Unexpected null return for type std::vector<unsigned char >");
  file.isBroken = false;
  EXPECT_NE(Object(CSharp_Document_GetPage(document, 2000)), nullptr);

  // A finaliser may get hold of the stream before the document.
  CSharp_delete_CDotNetStreamFile(stream);
  CSharp_Document_GetPage(document, 4000);
  EXPECT_EQ(TakeFailure(), "ApplicationException: The stream of an open document has been deleted");
  CSharp_Document_Close(document);
  EXPECT_EQ(TakeFailure(), "");
  CSharp_OutputNozzle_read(data, kDataSize);
  EXPECT_NE(TakeFailure(), "");
}

std::string told;

// The runtime has left a thread when its cleanup runs.
TEST(Streams, AreLeftAloneWhenTheirThreadExits) {
  VXKLRegisterStreamOpened([](void*, uint8_t opened) { told += opened ? "+" : "-"; });
  void* const stream = NewStream();
  std::vector<Object> left;  // to the finaliser
  std::thread([&] {
    left.push_back(CSharp_new_Library__SWIG_0());
    MakeDocument(stream, 1);
    left.push_back(CSharp_new_Document__SWIG_4(stream));
    left.push_back(OpenData(left.back()));
    EXPECT_EQ(TakeFailure(), "");
    told.clear();
    file.calls = 0;
  }).join();
  EXPECT_EQ(file.calls, 0);
  EXPECT_EQ(told, "");
  {
    Object const library = CSharp_new_Library__SWIG_0();
    Object const document = CSharp_new_Document__SWIG_4(stream);
    EXPECT_EQ(told, "-+");  // the first opportunity
  }
  EXPECT_EQ(told, "-+-");
  VXKLRegisterStreamOpened(nullptr);
  CSharp_delete_CDotNetStreamFile(stream);
}

// Answers more than it is asked for.
struct Generous : CDotNetStreamFile {
  std::vector<uint8_t> read(int32_t count) override {
    asked = count;
    return std::vector<uint8_t>(size_t(count) + 5, 'x');
  }
  void write(std::vector<uint8_t> bytes) override { written += bytes.size(); }
  void seek(uint32_t offset) override { at = offset; }
  uint32_t position() override { return 0xFFFFFFFF; }

  int32_t asked = 0;
  size_t written = 0;
  uint32_t at = 0;
};

TEST(Streams, KeepWithinTheirSizes) {
  CoreFileSystem const& files = *GetStreamFileSys();
  Generous stream;
  void* file = nullptr;
  ASSERT_EQ(files.openFile(&stream, FileOpenMode::None, &file), EngineError::None);

  char buffer[16] = "---------------";
  EXPECT_EQ(files.read(buffer, 2, 5, file), 10u);
  EXPECT_STREQ(buffer, "xxxxxxxxxx-----");
  EXPECT_EQ(files.write(buffer, 3, 4, file), 12u);
  EXPECT_EQ(stream.written, 12u);
  uint64_t position = 0;
  EXPECT_EQ(files.getPosition(file, &position), EngineError::None);
  EXPECT_EQ(position, 0xFFFFFFFFu);

  EXPECT_EQ(files.setPosition(file, uint64_t{1} << 32), EngineError::WriteFailed);
  EXPECT_EQ(stream.at, 0u);
  EXPECT_EQ(files.setPosition(file, 0xFFFFFFFC), EngineError::None);
  EXPECT_EQ(stream.at, 0xFFFFFFFCu);
  EXPECT_EQ(files.write(buffer, 1, 10, file), 3u);  // a failure: the rest would lie beyond 4 GB
  EXPECT_EQ(files.closeFile(file), EngineError::None);

  ASSERT_EQ(files.openFile(nullptr, FileOpenMode::None, &file), EngineError::None);
  EXPECT_EQ(files.read(buffer, 1, 10, file), 0u);
  EXPECT_EQ(files.closeFile(file), EngineError::None);
}

}  // namespace
