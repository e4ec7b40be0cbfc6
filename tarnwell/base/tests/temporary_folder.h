#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <string>

namespace tarnwell::base {

// A folder of the test's own, for others run the same test at the same time. It goes with this
// object.
class TemporaryFolder {
 public:
  TemporaryFolder() { EXPECT_TRUE(mkdtemp(path_.data())) << path_; }
  ~TemporaryFolder() { std::filesystem::remove_all(path_); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::string& path() const { return path_; }

 private:
  std::string path_ = testing::TempDir() + "test-XXXXXX";
};

}  // namespace tarnwell::base
