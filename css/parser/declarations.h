// Reads declaration blocks: the bodies of rules and keyframes, and style attributes.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "css/parser/token_stream.h"
#include "css/sheet/records.h"

namespace bo {

// A list under construction, used again for the next block.
class DeclarationList {
 public:
  std::vector<Property> properties;

  bool is_important(size_t index) const {
    return index / 8 < important_.size() && important_[index / 8] & (0x80 >> index % 8);
  }
  // All properties from `first` to the end.
  void mark_important(size_t first);

  Array<Property> take_properties() { return Array<Property>::take(properties); }
  ImportantBitSet take_important();

 private:
  std::vector<uint8_t> important_;
};

// A declaration as the user wrote it, for tools that show and switch declarations.
struct DebugGroup {
  std::string name;
  std::string value;  // with "!important"
  Array<Property> properties;
  bool important = false;
  bool disabled = false;  // stands in a comment
};

class DeclarationReader {
 public:
  explicit DeclarationReader(TokenStream& in, const CParserHooks* hooks = nullptr)
      : in_(in), hooks_(hooks) {}

  // Appends what the rest of the range declares. A faulty declaration adds a warning and nothing
  // else.
  void read_block(DeclarationList& list);
  // The same, but every declaration becomes a group of its own, those in comments too.
  void read_groups(std::vector<DebugGroup>& groups);
  // Reads a name and its colon, or says what stands there instead.
  std::optional<std::string_view> read_name();
  // Reads the value of a property, with its "!important". Leftovers are the caller's to refuse.
  bool parse_property_value(std::string_view name, DeclarationList& list);

 private:
  bool read_declaration(DeclarationList& list, DebugGroup* group);
  bool read_name_and_value(DeclarationList& list, DebugGroup* group);
  bool read_custom_property(std::string_view name, DeclarationList& list);
  bool refers_to_variable(uint32_t from, uint32_t to);
  void call_hooks(uint32_t start, size_t first, DeclarationList& list);

  TokenStream& in_;
  const CParserHooks* hooks_;
  int64_t next_variable_ = -1;  // the first "var(" at or behind the place that was last asked about
};

InlineRule parse_inline_style(std::string_view text, std::vector<Warning>& warnings);
// `depth` counts the comments around the text.
std::vector<DebugGroup> parse_debug_style(std::string_view text, uint32_t depth = 0);

// What a property has with this value, whose variables are already replaced. Empty if it is
// refused.
InlineRule resolve_variable_expr(std::string_view name, std::string_view value);

}  // namespace bo
