/*
 * Turns the text notation into engine nodes, lays them out and reads the boxes back. The
 * constructor parses recursively: parse_node makes a node, style splits its words, and apply hands
 * each word to a setter or to the node's TestHost. The measure functions answer the engine from
 * that host during layout. Since style also records the words in the host, notation can write a
 * tree that parses to the same styles.
 */
#include "layout/tests/tree.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <stdexcept>

#include "css/values/keywords.h"
#include "layout/keyword_name.h"

namespace bo::layout {
namespace {

struct LengthSetters {
  void (*points)(NodePtr, float);
  void (*percentage)(NodePtr, float);
  void (*automatic)(NodePtr);
  void (*none)(NodePtr);
  void (*calc)(NodePtr, int32_t);
};

// A new row needs all five setters under the pasted names, or it doesn't compile. apply looks here
// before it tries keywords.
const std::map<std::string_view, LengthSetters> kLengths = {
#define ROW(word, Name)                                                                 \
  {word,                                                                                \
   {BONodeStyleSet##Name, BONodeStyleSet##Name##Percentage, BONodeStyleSet##Name##Auto, \
    BONodeStyleSet##Name##None, BONodeStyleSet##Name##CalcHandle}},
    ROW("w", Width) ROW("h", Height) ROW("min-w", MinWidth) ROW("min-h", MinHeight)
        ROW("max-w", MaxWidth) ROW("max-h", MaxHeight) ROW("l", Left) ROW("r", Right) ROW("t", Top)
            ROW("b", Bottom) ROW("ml", MarginLeft) ROW("mr", MarginRight) ROW("mt", MarginTop)
                ROW("mb", MarginBottom) ROW("pl", PaddingLeft) ROW("pr", PaddingRight)
                    ROW("pt", PaddingTop) ROW("pb", PaddingBottom) ROW("bl", BorderLeft)
                        ROW("br", BorderRight) ROW("bt", BorderTop) ROW("bb", BorderBottom)
                            ROW("basis", FlexBasis)
#undef ROW
};

// "FlexStart" is "flex-start" in the notation.
std::string WordOf(std::string_view name) {
  std::string word;
  for (const char c : name) {
    // The first capital gets no dash, because the word is still empty then.
    if (c >= 'A' && c <= 'Z' && !word.empty()) word += '-';
    word += static_cast<char>(std::tolower(c));
  }
  return word;
}

// Tries the values of the enum from 0 up until one has the wanted name. An empty name means the
// end, so the values must follow each other without a gap.
template <class Keyword>
BOKeywordValue Tagged(std::string_view word) {
  for (uint32_t k = 0;; ++k) {
    const std::string_view name = KeywordName(static_cast<Keyword>(k));
    if (name.empty()) throw std::invalid_argument("no such keyword: " + std::string(word));
    if (WordOf(name) == word) return {kBOFirstKeywordTag + k, {}};
  }
}

// False means that the name isn't a keyword property, and apply goes on looking. A known name with
// an unknown value throws from Tagged instead.
bool SetKeyword(NodePtr node, std::string_view name, std::string_view value) {
  if (name == "d")
    BONodeStyleSetDisplay(node, Tagged<Display>(value));
  else if (name == "pos")
    BONodeStyleSetPosition(node, Tagged<Position>(value));
  else if (name == "bs")
    BONodeStyleSetBoxSizing(node, Tagged<BoxSizing>(value));
  else if (name == "wm")
    BONodeStyleSetWritingMode(node, Tagged<WritingMode>(value));
  else if (name == "ta")
    BONodeStyleSetTextAlign(node, Tagged<TextAlign>(value));
  else if (name == "fd")
    BONodeStyleSetFlexDirection(node, Tagged<FlexDirection>(value));
  else if (name == "fw")
    BONodeStyleSetFlexWrap(node, Tagged<FlexWrap>(value));
  else if (name == "jc")
    BONodeStyleSetJustifyContent(node, Tagged<JustifyContent>(value));
  else if (name == "ac")
    BONodeStyleSetAlignContent(node, Tagged<AlignContent>(value));
  else if (name == "ai")
    BONodeStyleSetAlignItems(node, Tagged<AlignItems>(value));
  else if (name == "as")
    BONodeStyleSetAlignSelf(node, Tagged<AlignSelf>(value));
  else
    return false;
  return true;
}

// Stands in for a host with fixed content or with words that wrap. For "text:6x20x10" and a room
// of 70, the width is min(120, 70) = 70, three words fit in a line, and two lines make a height of
// 20. An exact width or height from the engine replaces the measured one.
BOLayoutSize Measure(NodePtr node, float width, MeasureMode width_mode, float height,
                     MeasureMode height_mode, float, float, float room, float) {
  TestHost& host = HostOf(node);
  ++host.measured;
  BOLayoutSize size{host.width, host.height};
  if (host.words > 0) {
    size.width = std::min(host.width * float(host.words), room);
    if (width_mode == MeasureMode::Exactly) size.width = width;
    // At least one word stands in a line, however narrow, which also keeps the division below from
    // dividing by zero.
    const float words_in_line = std::max(1.0f, std::floor(size.width / host.width));
    size.height = std::ceil(float(host.words) / words_in_line) * host.height;
  }
  if (width_mode == MeasureMode::Exactly) size.width = width;
  if (height_mode == MeasureMode::Exactly) size.height = height;
  return size;
}

// Measures by laying out the first child, which the engine leaves to the host.
BOLayoutSize MeasureFrame(NodePtr node, float width, MeasureMode mode, float, MeasureMode, float,
                          float, float room, float) {
  ++HostOf(node).measured;
  if (BONodeGetChildCount(node) == 0) return {0, 0};
  const NodePtr content = BONodeGetChild(node, 0);
  // Done for every measurement, so that the content is laid out anew for the width asked now. This
  // runs inside the layout of the outer tree.
  BONodeMarkDirtyAndPropagateToDescendants(content);
  return BONodeCalculateDryLayout(content, mode == MeasureMode::Exactly ? width : room, NAN, 1000,
                                  800);
}

// Strips spaces and newlines only; text made of nothing else becomes empty.
std::string_view Trimmed(std::string_view text) {
  const size_t start = text.find_first_not_of(" \n");
  if (start == text.npos) return {};
  return text.substr(start, text.find_last_not_of(" \n") - start + 1);
}

// Styles come from the hosts but children from the engine, so a moved node is written where it is
// now.
std::string NotationOf(NodePtr node) {
  std::string text = HostOf(node).style;
  const size_t count = BONodeGetChildCount(node);
  for (size_t i = 0; i < count; ++i)
    text += (i == 0 ? "[" : ", ") + NotationOf(BONodeGetChild(node, i));
  return count > 0 ? text + "]" : text;
}

}  // namespace

// Works only for nodes that have their host set, as parse_node does before anything else uses it.
TestHost& HostOf(NodePtr node) { return *static_cast<TestHost*>(BONodeGetExternalHost(node)); }

// parse_node moves the view forward past what it has read. Anything left, such as a second root
// after a comma or a "]" too many, is an error.
TestTree::TestTree(std::string_view notation) : available_height(NAN) {
  parse_node(notation, nullptr);
  if (!Trimmed(notation).empty())
    throw std::invalid_argument("not understood: " + std::string(notation));
}

TestTree::~TestTree() {
  // The hosts are members and go after this body, so they outlive the nodes that point to them.
  for (const NodePtr node : nodes_) BONodeFree(node);
}

// Reads one node with its children from the front of rest and leaves rest at the next ',' or ']'
// or at its end. A node enters nodes_ before its children, which gives document order.
void TestTree::parse_node(std::string_view& rest, NodePtr parent) {
  const NodePtr node = BONodeNew();
  nodes_.push_back(node);
  BONodeSetExternalHost(node, &hosts_.emplace_back());
  // The handle is the percentage itself: "calc(20%)" is handle 20, and a base of 200 gives 40.
  BONodeSetResolveCalc(node, [](int32_t handle, float base) { return base * float(handle) / 100; });
  BONodeSetFreeCalcHandle(node, [](int32_t) {});
  if (parent) BONodeAppendChild(parent, node);

  const size_t end = std::min(rest.find_first_of("[],"), rest.size());
  style(node, rest.substr(0, end));
  rest.remove_prefix(end);
  if (!rest.starts_with('[')) return;
  // Each round drops one separator, first the '[' and then the commas. So "[]" still makes one
  // child, without styles.
  do {
    rest.remove_prefix(1);
    parse_node(rest, node);
  } while (rest.starts_with(','));
  if (!rest.starts_with(']')) throw std::invalid_argument("missing ]");
  rest.remove_prefix(1);
  // Spaces after the bracket would otherwise hide the ',' or ']' that the caller looks for.
  rest = Trimmed(rest);
}

// A word is recorded only after apply took it, so one that throws never reaches the notation.
// Words are added, not replaced: after "w:10 w:20" both are kept, and parsing them again ends with
// 20.
void TestTree::style(NodePtr node, std::string_view words) {
  for (words = Trimmed(words); !words.empty(); words = Trimmed(words)) {
    const size_t end = std::min(words.find_first_of(" \n"), words.size());
    apply(node, words.substr(0, end));
    HostOf(node).style.append(words.substr(0, end)) += ' ';
    words.remove_prefix(end);
  }
}

void TestTree::apply(NodePtr node, std::string_view word) {
  // Without a colon the whole word is the name, the value is empty and the number 0, as for
  // "frame".
  const size_t colon = std::min(word.find(':'), word.size());
  const std::string_view name = word.substr(0, colon);
  const std::string value(word.substr(std::min(colon + 1, word.size())));
  const float number = std::strtof(value.c_str(), nullptr);

  if (const auto length = kLengths.find(name); length != kLengths.end()) {
    // The order matters: "calc(20%)" must not reach the points branch, where it would read as 0.
    // stoi stops at the '%', and a plain "50%" is passed on as 0.5.
    const LengthSetters& set = length->second;
    if (value == "auto")
      set.automatic(node);
    else if (value == "none")
      set.none(node);
    else if (value.starts_with("calc("))
      set.calc(node, std::stoi(value.substr(5)));
    else if (value.ends_with('%'))
      set.percentage(node, number / 100);
    else
      set.points(node, number);
    return;
  }
  if (SetKeyword(node, name, value)) return;
  // The sizes of "leaf" and "text" are read within their conditions, so a malformed one falls
  // through to the error at the end.
  TestHost& host = HostOf(node);
  if (name == "grow")
    BONodeStyleSetFlexGrow(node, number);
  else if (name == "shrink")
    BONodeStyleSetFlexShrink(node, number);
  else if (name == "order")
    BONodeStyleSetOrder(node, std::stoi(value));
  else if (name == "ratio")
    BONodeStyleSetAspectRatio(node, number);
  else if (name == "avail")
    available_width = number;
  else if (name == "avail-h")
    available_height = number;
  else if (name == "view")
    viewport_width = number;
  else if (name == "frame")
    BONodeSetMeasureFunc(node, MeasureFrame);
  else if (name == "leaf" && std::sscanf(value.c_str(), "%fx%f", &host.width, &host.height) == 2)
    BONodeSetMeasureFunc(node, Measure);
  else if (name == "text" &&
           std::sscanf(value.c_str(), "%dx%fx%f", &host.words, &host.width, &host.height) == 3) {
    BONodeSetAsText(node);
    BONodeSetMeasureFunc(node, Measure);
  } else if (name == "base") {
    host.baseline = number;
    BONodeSetBaselineFunc(node, [](NodePtr it, float, float) { return HostOf(it).baseline; });
  } else {
    throw std::invalid_argument("no such word: " + std::string(word));
  }
}

// The viewport height of 800 is repeated in the cache test and in MeasureFrame; the three have to
// agree.
void TestTree::layout() {
  BONodeCalculateLayout(root(), available_width, available_height, viewport_width, 800);
}

// Walks with its own stack and pushes children last to first, so that they come off in document
// order.
std::vector<TestBox> TestTree::boxes() const {
  std::vector<TestBox> boxes;
  std::vector<NodePtr> open{root()};
  while (!open.empty()) {
    const NodePtr node = open.back();
    open.pop_back();
    boxes.push_back({BONodeLayoutGetLeft(node), BONodeLayoutGetTop(node),
                     BONodeLayoutGetWidth(node), BONodeLayoutGetHeight(node)});
    for (size_t i = BONodeGetChildCount(node); i-- > 0;) open.push_back(BONodeGetChild(node, i));
  }
  return boxes;
}

std::string TestTree::notation() const { return NotationOf(root()); }

int TestTree::measure_calls() const {
  int calls = 0;
  for (const TestHost& host : hosts_) calls += host.measured;
  return calls;
}

// Four numbers of at most six digits each, in %g form, stay well below the 128 characters.
std::string Describe(const std::vector<TestBox>& boxes) {
  std::string text;
  for (const TestBox& box : boxes) {
    char line[128];
    std::snprintf(line, sizeof line, "%s%g %g %g %g", text.empty() ? "" : ", ", box[0], box[1],
                  box[2], box[3]);
    text += line;
  }
  return text;
}

}  // namespace bo::layout
