// Each test runs in a folder of its own, which is removed when it has passed. Links there lead to what it reads.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace {

namespace fs = std::filesystem;

class FolderOfItsOwn : public testing::EmptyTestEventListener {
  void OnTestStart(testing::TestInfo const&) override {
    char name[] = "/tmp/vxkl-test.XXXXXX";
    if (!mkdtemp(name)) throw std::runtime_error("there is no place for files");
    folder_ = name;
    fs::current_path(folder_);
    for (auto const& [link, target] : kLinks) fs::create_directory_symlink(target, link);
    setenv("TEST_TMPDIR", name, 1);
  }

  void OnTestEnd(testing::TestInfo const& test) override {
    fs::current_path(BUILD_FOLDER);
    if (test.result()->Failed()) {
      std::printf("Its files are in %s\n", folder_.c_str());
    } else {
      fs::remove_all(folder_);
    }
  }

  static constexpr char const* kLinks[][2] = {{RESOURCES_DIR, BUILD_FOLDER "/" RESOURCES_DIR},
                                              {TEST_DATA, SOURCE_FOLDER "/tests/data"},
                                              {CORPUS, SOURCE_FOLDER "/tests/corpus"},
                                              {MORE_CORPUS, SOURCE_FOLDER "/../shared/corpus"}};
  fs::path folder_;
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
