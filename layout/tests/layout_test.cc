/*
 * Checks layouts against boxes kept in text files. ReadCases pairs each tree line with the line of
 * expected boxes after it, and ExpectBoxes lays out each tree and compares its boxes in document
 * order. The two tests differ only in their file and tolerance.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

#include "layout/bonode.h"
#include "layout/tests/tree.h"

namespace bo::layout {
namespace {

struct Case {
  int line = 0;
  std::string tree;
  std::vector<TestBox> boxes;
};

std::vector<Case> ReadCases(const char* file) {
  std::ifstream input(file);
  EXPECT_TRUE(input) << file;
  std::vector<Case> cases;
  std::string text, tree;
  for (int line = 1; std::getline(input, text); ++line) {
    if (text.empty() || text[0] == '#') continue;
    if (text[0] != '=') {
      tree = text;
      continue;
    }
    Case& one = cases.emplace_back(Case{line - 1, tree, {}});
    // Starts at the '=' itself and then goes from comma to comma, so next + 1 always skips one
    // separator. "= 0 0 400 20, 0 0 30 20" gives two boxes.
    for (const char* next = text.c_str(); next; next = std::strchr(next + 1, ',')) {
      TestBox& box = one.boxes.emplace_back();
      EXPECT_EQ(std::sscanf(next + 1, "%f %f %f %f", &box[0], &box[1], &box[2], &box[3]), 4)
          << file << ":" << line;
    }
  }
  return cases;
}

void ExpectBoxes(const char* file, float tolerance) {
  const std::vector<Case> cases = ReadCases(file);
  EXPECT_FALSE(cases.empty());
  for (const Case& one : cases) {
    TestTree tree(one.tree);
    tree.layout();
    const std::vector<TestBox> boxes = tree.boxes();
    ASSERT_EQ(boxes.size(), one.boxes.size()) << file << ":" << one.line;
    // Collected in one flag so that a case reports once, with both lists whole. A NaN fails the
    // comparison too.
    bool same = true;
    for (size_t i = 0; i < boxes.size(); ++i)
      for (size_t j = 0; j < 4; ++j) same &= std::abs(boxes[i][j] - one.boxes[i][j]) <= tolerance;
    EXPECT_TRUE(same) << file << ":" << one.line << ": " << one.tree << "\n  expected "
                      << Describe(one.boxes) << "\n  found    " << Describe(boxes);
  }
}

TEST(Layout, ExactBoxes) { ExpectBoxes("tests/exact_cases.txt", 0.001f); }

// Browsers work in 1/64 of a point.
TEST(Layout, SameBoxesAsBrowser) { ExpectBoxes("tests/browser_cases.txt", 0.15f); }

}  // namespace
}  // namespace bo::layout
