/*
 * Starts and ends the engine for tests, on the main thread through a global test environment and
 * on further threads with small stacks. StartEngine runs on each of these threads before any other
 * work, with one key for thread data that all calls share, and EndThread closes the pair. The rest
 * feeds writers and readers in small steps, collects what tools print, and turns engine errors
 * into exceptions while a ThrowErrors lives.
 */
#include "tests/engine/support.h"

#include <cstdio>

#include "engine/api/core.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"

void const* CoreTable(Table table) { return TableOf(table); }

int32_t StartEngine(std::string const& resources) {
  std::u16string const folders[] = {Utf8ToUtf16(resources + "/Font"), Utf8ToUtf16(resources + "/CMap"),
                                    Utf8ToUtf16(resources + "/Unicode"), Utf8ToUtf16(resources + "/Color/Profiles")};
  // The record holds bare pointers into `folders`, which therefore has to outlive VXKLInit.
  char16_t const* const fonts = folders[0].c_str();
  char16_t const* const profiles = folders[3].c_str();
  CoreStartRecord record;
  record.fontDirectories = &fonts;
  record.fontDirectoryCount = 1;
  record.cmapDirectory = folders[1].c_str();
  record.unicodeDirectory = folders[2].c_str();
  record.profileDirectories = &profiles;
  record.profileDirectoryCount = 1;
  static uint32_t key = 0;
  int32_t const status = VXKLInit(&record);
  // The two calls answer in opposite ways: 0 is success for VXKLInit but failure for the thread's
  // data, which becomes 1 here.
  if (!status && !VXKLInitThreadLocalData(&key, sizeof(CoreThreadBlock))) return 1;
  return status;
}

SmallThread::SmallThread(std::function<void()> action) : action_(std::move(action)) {
  size_t size = 256 << 10;
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  size *= 16;
#endif
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, size);
  pthread_attr_setguardsize(&attributes, 1 << 16);  // so that large frames do not leap over it
  auto const run = [](void* data) -> void* {
    StartEngine();
    static_cast<SmallThread*>(data)->action_();
    EndThread();
    return nullptr;
  };
  if (pthread_create(&thread_, &attributes, run, this)) abort();
  pthread_attr_destroy(&attributes);
}

// The thread runs action_ of this object, so it has to end before the object goes.
SmallThread::~SmallThread() { pthread_join(thread_, nullptr); }

std::string OutputOfTool(std::string const& command) {
  std::string output;
  std::FILE* const pipe = popen((command + " 2>/dev/null").c_str(), "r");
  char buffer[1 << 14];
  while (size_t const read = std::fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, read);
  pclose(pipe);
  return output;
}

void WriteBySteps(Writer& writer, std::string_view data, size_t step) {
  // substr shortens the last step. Empty data writes nothing, but the writer is still finished.
  for (size_t at = 0; at < data.size(); at += step) writer.Write(data.substr(at, step));
  writer.Finish();
}

std::string ReadBySteps(Reader& reader, size_t step) {
  std::string data, buffer(step, '\0');
  while (size_t const got = reader.Read(buffer.data(), step)) data.append(buffer, 0, got);
  EXPECT_EQ(0u, reader.Read(buffer.data(), step));  // the end is for good
  return data;
}

ThrowErrors::ThrowErrors() {
  Core::PushErrorHandler(nullptr, [] { throw CoreError(Core::GetError()); });
}

ThrowErrors::~ThrowErrors() { Core::PopErrorHandler(); }

namespace {

class EngineOnMainThread : public testing::Environment {
  void SetUp() override { ASSERT_EQ(0, StartEngine()); }
  void TearDown() override { EndThread(); }
};

testing::Environment* const environment = testing::AddGlobalTestEnvironment(new EngineOnMainThread);

}  // namespace
