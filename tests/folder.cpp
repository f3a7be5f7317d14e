// Each test runs in a folder of its own, which is removed when it has passed. Links there lead to what it reads, which
// are copies of this process: a test that writes there spoils nothing for others.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace {

namespace fs = std::filesystem;

fs::path NewFolder() {
  char name[] = "/tmp/vxkl-test.XXXXXX";
  if (!mkdtemp(name)) throw std::runtime_error("there is no place for files");
  return name;
}

class FolderOfItsOwn : public testing::EmptyTestEventListener {
  void OnTestProgramStart(testing::UnitTest const&) override {
    files_ = NewFolder();
    for (char const* const part : {TEST_DATA, CORPUS}) {
      fs::copy(fs::path(SOURCE_FOLDER "/tests") / part, files_ / part, fs::copy_options::recursive);
    }
  }

  void OnTestProgramEnd(testing::UnitTest const&) override { fs::remove_all(files_); }

  void OnTestStart(testing::TestInfo const&) override {
    folder_ = NewFolder();
    fs::current_path(folder_);
    for (char const* const part : {TEST_DATA, CORPUS}) fs::create_directory_symlink(files_ / part, part);
    fs::create_directory_symlink(BUILD_FOLDER "/" RESOURCES_DIR, RESOURCES_DIR);
    fs::create_directory_symlink(SOURCE_FOLDER "/../shared/corpus", MORE_CORPUS);
    setenv("TEST_TMPDIR", folder_.c_str(), 1);
  }

  void OnTestEnd(testing::TestInfo const& test) override {
    fs::current_path(BUILD_FOLDER);
    if (test.result()->Failed()) {
      std::printf("Its files are in %s\n", folder_.c_str());
    } else {
      fs::remove_all(folder_);
    }
  }

  fs::path folder_, files_;
};

[[maybe_unused]] bool const isReady = [] {
  if (chdir(BUILD_FOLDER) != 0) {  // where the engine starts, before all tests
    perror(BUILD_FOLDER);
    exit(1);
  }
  testing::UnitTest::GetInstance()->listeners().Append(new FolderOfItsOwn);
  return true;
}();

}  // namespace
