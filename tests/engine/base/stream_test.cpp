#include "engine/base/stream.h"

#include "engine/api/core.h"
#include "engine/base/file.h"
#include "tests/engine/support.h"

namespace {

// The other end of a stream.
struct Caller {
  std::string bytes;
  uint32_t atMost = 3;
  int released = 0;

  static Caller& Of(void* data) { return *static_cast<Caller*>(data); }
  static uint32_t Read(void* buffer, uint32_t count, void* data) {
    std::string& bytes = Of(data).bytes;
    count = bytes.copy(static_cast<char*>(buffer), std::min(count, Of(data).atMost));
    bytes.erase(0, count);
    return count;
  }
  static uint32_t Write(void const* bytes, uint32_t count, void* data) {
    count = std::min(count, Of(data).atMost);
    Of(data).bytes.append(static_cast<char const*>(bytes), count);
    return count;
  }
  static void Release(void* data) { Of(data).released++; }
};

TEST(Streams, ReadOnUntilTheCallerAnswersNothing) {
  Caller caller{"0123456789"};
  CoreReaderRecord procedures;
  procedures.read = Caller::Read;
  procedures.release = Caller::Release;
  CoreStream const stream = BrioSupport::OpenReaderStream(&procedures, &caller);
  procedures = {};
  char buffer[9] = {};
  EXPECT_EQ(8, BrioSupport::ReadStream(buffer, 1, 8, stream));
  EXPECT_STREQ("01234567", buffer);
  EXPECT_EQ(2, BrioSupport::ReadStream(buffer, 1, 8, stream));
  EXPECT_EQ(0, BrioSupport::ReadStream(buffer, 1, 8, stream));
  EXPECT_FAILS(BadArgument, WriterOf(stream));
  EXPECT_EQ(0, caller.released);
  BrioSupport::CloseStream(stream);
  EXPECT_EQ(1, caller.released);
}

TEST(Streams, WriteWhatIsLeftWhenClosed) {
  ThrowErrors const handler;
  Caller caller;
  std::string const large(100000, 'x');
  CoreStream stream = BrioSupport::OpenWriterStream(Caller::Write, Caller::Release, &caller);
  for (std::string const& bytes : {std::string("abcd"), large, std::string("e")}) WriterOf(stream).Write(bytes);
  BrioSupport::CloseStream(stream);
  EXPECT_EQ("abcd" + large + "e", caller.bytes);
  EXPECT_EQ(1, caller.released);

  stream = BrioSupport::OpenWriterStream(Caller::Write, Caller::Release, &caller);
  WriterOf(stream).Write("abcd");
  caller.atMost = 0;
  EXPECT_FAILS(WriteFailed, BrioSupport::CloseStream(stream));
  EXPECT_EQ(2, caller.released);
}

TEST(Streams, LeaveTheirFileOpen) {
  CoreFileBody file{MakeTemporaryFile()};
  BrioSupport::SetFilePosition(&file, 2);
  for (char const* const bytes : {"abc", "de"}) {
    CoreStream const stream = BrioSupport::OpenFileStream(&file, 0);
    WriterOf(stream).Write(bytes);
    BrioSupport::CloseStream(stream);
  }
  EXPECT_EQ(7, BrioSupport::GetFileSize(&file));
  char buffer[6] = {};
  BrioSupport::SetFilePosition(&file, 2);
  EXPECT_EQ(5, BrioSupport::ReadFile(&file, buffer, 6));
  EXPECT_STREQ("abcde", buffer);
}

TEST(Streams, AreReadWhole) {
  for (size_t const size : {0, 1, 16384, 100001}) {
    std::string const bytes(size, 'x');
    EXPECT_EQ(bytes, ReadAll(*ReadCopy(bytes)));
  }
}

}  // namespace
