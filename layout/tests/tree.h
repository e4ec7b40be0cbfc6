#pragma once
// Layout trees written as text, for tests and benchmarks. A node is its style, then its children in
// brackets:
//
//   d:flex w:200 pl:10% [leaf:30x10 ml:auto, pos:absolute l:5 [h:20]]
//
// Lengths are points, fractions of 100 ending in %, "auto", or "calc(N%)", which the host resolves.
// The other words:
//   leaf:WxH     measured by the host, which has content of this size
//   text:NxWxH   measured by the host: N words of this size that wrap
//   frame        measured by the host, which lays out the only child for that
//   base:Y       the host knows a baseline
//   avail:W, avail-h:H, view:W   (root only) what the layout is asked with, instead of 400, none,
//   1000

#include <array>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "layout/bonode.h"

namespace bo::layout {

using TestBox = std::array<float, 4>;  // left, top, width, height

// What stands behind a node as its external host.
struct TestHost {
  std::string style;            // all words that the node got
  float width = 0, height = 0;  // of the content, or of one word
  int words = 0;
  float baseline = 0;
  int measured = 0;  // how often the engine asked
};

class TestTree {
 public:
  explicit TestTree(std::string_view notation);
  ~TestTree();
  TestTree(const TestTree&) = delete;
  TestTree& operator=(const TestTree&) = delete;

  NodePtr root() const { return nodes_.front(); }
  const std::vector<NodePtr>& nodes() const { return nodes_; }  // as they were written

  // Applies words of the notation to a node.
  void style(NodePtr node, std::string_view words);
  void layout();
  std::vector<TestBox> boxes() const;  // in document order
  std::string notation() const;
  int measure_calls() const;

  float available_width = 400;
  float available_height;
  float viewport_width = 1000;

 private:
  void parse_node(std::string_view& rest, NodePtr parent);
  void apply(NodePtr node, std::string_view word);

  std::vector<NodePtr> nodes_;
  std::deque<TestHost> hosts_;  // never moved
};

TestHost& HostOf(NodePtr node);
std::string Describe(const std::vector<TestBox>& boxes);

}  // namespace bo::layout
