/*
 * Writes a node, or the whole tree below it, as indented text. DumpNode walks the tree and
 * AppendTag writes the tag of each node, with its box and its unshared style groups if the options
 * ask for them. The style code is generated: the list of groups expands into one AppendGroup per
 * group, and the type of a field selects the AppendValue that formats it.
 */
#include "layout/dump.h"

#include <charconv>
#include <cstdio>
#include <type_traits>
#include <vector>

#include "layout/keyword_name.h"

namespace bo::layout {
namespace {

void Append(std::string& text, float number) {
  // Without a precision, to_chars gives the shortest digits that read back as the same float. The
  // largest float has 39 digits and the smallest 45 decimals, so 64 characters are enough.
  char digits[64];
  const auto end = std::to_chars(digits, std::end(digits), number, std::chars_format::fixed).ptr;
  text.append(digits, end);
}

// --- Style values, as a debugger shows them ---

void AppendValue(std::string& text, float number) {
  const size_t start = text.size();
  Append(text, number);
  // Whole numbers get a decimal place: 3 becomes 3.0, while 2.5, inf and nan stay as they are. The
  // search begins at start because the text before it may hold anything.
  if (text.find_first_not_of("-0123456789", start) == text.npos) text += ".0";
}
void AppendValue(std::string& text, int32_t number) { text += std::to_string(number); }

void AppendValue(std::string& text, const DefLength& length) {
  text += KeywordName(length.kind());
  // Relies on the order of the kinds: those before Points are written by name alone.
  if (length.kind() < DefLength::Kind::Points) return;
  text += '(';
  if (length.kind() == DefLength::Kind::Custom)
    AppendValue(text, length.calc_handle());
  else
    AppendValue(text, length.number());
  text += ')';
}

void AppendValue(std::string& text, const std::optional<float>& number) {
  if (!number) {
    text += "None";
    return;
  }
  text += "Some(";
  AppendValue(text, *number);
  text += ')';
}

template <class Keyword>
requires std::is_enum_v<Keyword>
void AppendValue(std::string& text, Keyword keyword) { text += KeywordName(keyword); }

// Each use replaces the separator, so the group's name and brace come before the first field and a
// comma before the later ones.
#define BO_APPEND_FIELD(Name, field, ...) \
  text += separator;                      \
  text += #field ": ";                    \
  AppendValue(text, group.field);         \
  separator = ", ";
#define BO_DEFINE_APPEND_GROUP(type, member, ROWS)                           \
  void AppendGroup(std::string& text, const type& group) {                   \
    const char* separator = #type " { ";                                     \
    ROWS(BO_APPEND_FIELD, BO_APPEND_FIELD, BO_APPEND_FIELD, BO_APPEND_FIELD) \
    text += " }";                                                            \
  }
BO_STYLE_GROUPS(BO_DEFINE_APPEND_GROUP)
#undef BO_APPEND_FIELD
#undef BO_DEFINE_APPEND_GROUP

void AppendChangedGroups(std::string& text, const Style& style) {
#define BO_APPEND_CHANGED(type, member, ROWS) \
  if (style.member.is_private()) AppendGroup(text, *style.member);
  BO_STYLE_GROUPS(BO_APPEND_CHANGED)
#undef BO_APPEND_CHANGED
}

// --- Nodes ---

void AppendBox(std::string& text, const Rect& box) {
  text += "left: ";
  Append(text, box.origin.x);
  text += ", top: ";
  Append(text, box.origin.y);
  text += ", width: ";
  Append(text, box.size.width);
  text += ", height: ";
  Append(text, box.size.height);
}

void AppendTag(std::string& text, const Node& node, const DumpOptions& options) {
  char address[32];
  std::snprintf(address, sizeof address, "#%p", static_cast<const void*>(&node));
  text += '<';
  if (node.measure) text += "Measurable";
  text += KeywordName(node.style().box->display);
  text += address;
  text += " layout=\"";
  if (options.layout) AppendBox(text, node.unit.result);
  text += '"';
  if (options.style) {
    text += ", style=\"";
    AppendChangedGroups(text, node.style());
    text += '"';
  }
}

}  // namespace

std::string DumpNode(const Node& top, const DumpOptions& options) {
  std::string text;
  struct Level {
    const Node* node;
    size_t next_child;
  };
  // An explicit stack, so that a deep tree can't use up the call stack. Its height is also the
  // indentation.
  std::vector<Level> levels;
  const auto open = [&](const Node& node) {
    AppendTag(text, node, options);
    const bool has_content = options.recursive && !node.children().empty();
    text += has_content ? ">\n" : "/>\n";
    if (has_content) levels.push_back({&node, 0});
  };
  open(top);
  while (!levels.empty()) {
    Level& level = levels.back();
    if (level.next_child == level.node->children().size()) {
      levels.pop_back();
      text += '\n';
      continue;
    }
    text.append(levels.size(), ' ');
    // The index advances before open is entered, because open may add a level and move the vector,
    // which would leave the reference dangling.
    open(*level.node->children()[level.next_child++]);
  }
  return text;
}

}  // namespace bo::layout
