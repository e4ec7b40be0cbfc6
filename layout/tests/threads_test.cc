// Nodes are made and styled on one thread while others lay out their trees.

#include <gtest/gtest.h>

#include <thread>

#include "layout/tests/tree.h"

namespace bo::layout {
namespace {

TEST(LayoutThreads, SeparateTreesDoNotMeet) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 50; ++round) {
        TestTree tree("d:flex pl:10% [text:9x20x10, [leaf:30x20 mt:5], frame [h:10]]");
        tree.layout();
        tree.style(tree.root(), "w:100");
        tree.layout();
        EXPECT_EQ(tree.boxes()[0][2], 140);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace bo::layout
