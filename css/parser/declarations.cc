/*
 * Turns the text of declarations into typed properties, with a bit for each that is important.
 * DeclarationReader takes one declaration at a time from a token stream, bounds it by its
 * semicolon and removes what a refused one has added. Each value is then read as a custom
 * property, a common keyword, a text with variables or by the property's own reader. The functions
 * at the end run this over a style attribute, a text for debugging tools or a single value.
 */
#include "css/parser/declarations.h"

#include <algorithm>
#include <optional>

#include "css/parser/dispatch.h"

namespace bo {
namespace {

constexpr std::string_view important_mark = "!important";

// The text is a view into the source and doesn't own it.
struct RawValue {
  std::string_view text;
  bool important = false;
};

// A value that is kept as text, without the line feeds at its end. In front of "!important" the
// whitespace stays. Nothing if there are two marks with a space between them.
std::optional<RawValue> raw_value(std::string_view text) {
  while (text.ends_with('\n')) text.remove_suffix(1);
  std::string_view rest = trim_end(text);
  if (!rest.ends_with(important_mark)) return RawValue{text, false};
  while (rest.ends_with(important_mark)) rest.remove_suffix(important_mark.size());
  // "1px !important" gives "1px " and true. "a!important!important" counts as one mark and gives
  // "a", while "a!important !important" is refused.
  if (trim_end(rest).ends_with(important_mark)) return std::nullopt;
  return RawValue{rest, true};
}

}  // namespace

void DeclarationList::mark_important(size_t first) {
  // Without this the bits would be allocated although nothing is marked, and take_important()
  // would no longer give an empty set.
  if (first == properties.size()) return;
  important_.resize((properties.size() + 7) / 8);
  // The highest bit of a byte belongs to its first property: index 10 is 0x20 in byte 1.
  // is_important() reads the same order, so change both together.
  for (size_t i = first; i < properties.size(); ++i) important_[i / 8] |= 0x80 >> i % 8;
}

ImportantBitSet DeclarationList::take_important() {
  if (important_.empty()) return ImportantBitSet();
  return ImportantBitSet(as<ImportantBitSet::Array>, Array<uint8_t>::take(important_));
}

void DeclarationReader::read_block(DeclarationList& list) {
  while (true) {
    // Empty declarations, as in ";;", pass without a warning.
    while (in_.accept(TokenKind::Semicolon)) {
    }
    if (in_.at_end()) return;
    read_declaration(list, nullptr);
  }
}

void DeclarationReader::read_groups(std::vector<DebugGroup>& groups) {
  DeclarationList list;
  while (true) {
    // The source between the last token and the next, which is where comments between declarations
    // stand. A comment inside a declaration isn't looked at.
    std::string_view gap = in_.source(in_.offset(), in_.next_offset());
    // Every comment is parsed by a reader one level deeper, so this limit ends the recursion for
    // comments within comments.
    const bool may_descend = in_.depth() < TokenStream::max_depth;
    for (size_t start; may_descend && (start = gap.find("/*")) != gap.npos;) {
      gap.remove_prefix(start + 2);
      // If the end mark is missing, the comment reaches to the end of the gap.
      std::string_view comment = gap.substr(0, gap.find("*/"));
      for (DebugGroup& group : parse_debug_style(comment, in_.depth() + 1)) {
        group.disabled = true;
        groups.push_back(std::move(group));
      }
      gap.remove_prefix(comment.size());
    }
    if (in_.at_end()) return;
    // Back to the top, because another comment may follow the semicolon.
    if (in_.accept(TokenKind::Semicolon)) continue;
    DebugGroup group;
    if (read_declaration(list, &group)) groups.push_back(std::move(group));
  }
}

bool DeclarationReader::read_declaration(DeclarationList& list, DebugGroup* group) {
  size_t first = list.properties.size();
  uint32_t start = in_.next_offset();
  bool accepted =
      in_.until(in_.find(TokenKind::Semicolon), [&] { return read_name_and_value(list, group); });
  // Only the warning needs this end; it quotes the semicolon too.
  uint32_t end = in_.accept(TokenKind::Semicolon) ? in_.offset() : in_.end_offset();
  if (accepted) return true;

  // A reader may have appended properties before it failed. They go, and those of earlier
  // declarations stay.
  list.properties.erase(list.properties.begin() + first, list.properties.end());
  std::string_view reason = in_.error().reason;
  std::string message(reason.empty() ? "Unsupported Property" : reason);
  in_.warn(message.append(". Style Text: ").append(trim(in_.source(start, end))), start, end);
  return false;
}

bool DeclarationReader::read_name_and_value(DeclarationList& list, DebugGroup* group) {
  uint32_t start = in_.next_offset();
  std::optional<std::string_view> name = read_name();
  if (!name) return false;
  uint32_t value_start = in_.offset();
  size_t first = list.properties.size();
  if (!parse_property_value(*name, list)) return false;
  // Hooks come before the group takes the properties out of the list, or they would find none.
  if (hooks_) call_hooks(start, first, list);
  if (group) {
    // The offset lies behind the colon. For "width: 1px" it is 6, so the name is bytes 0 to 4 and
    // the value begins with the space.
    group->name = in_.source(start, value_start - 1);
    group->value = in_.source(value_start, in_.offset());
    group->important = list.is_important(first);
    group->properties = Array<Property>::take(list.properties, first);
    // The result is dropped on purpose: the bits have to go, since the next group counts its
    // properties from the same index again.
    list.take_important();
  }
  return true;
}

std::optional<std::string_view> DeclarationReader::read_name() {
  uint32_t start = in_.next_offset();
  auto refuse = [&](std::string message, const Token& token) {
    // If the range ends too early, the quote reaches to the end of the range.
    uint32_t end = token.is(TokenKind::End) ? in_.end_offset() : token.end;
    in_.warn(message.append(trim(in_.source(start, end))), start, end);
    return in_.fail();
  };
  const Token& name = in_.next();
  if (!name.is(TokenKind::Ident)) return refuse("Invalid property. Style Text: ", name);
  const Token& colon = in_.next();
  if (!colon.is(TokenKind::Colon)) {
    return refuse("Expect colon after property. Style Text: ", colon);
  }
  return name.text();
}

bool DeclarationReader::parse_property_value(std::string_view name, DeclarationList& list) {
  in_.fail();  // forgets the reason that an earlier declaration gave
  if (name.starts_with("--")) return read_custom_property(name, list);
  const Route* route = find_route(name);
  if (!route) return false;

  size_t first = list.properties.size();
  uint32_t start = in_.offset();
  uint32_t end = in_.end_offset();
  // The readers below are kept in front of this mark, so none of them has to know about
  // "!important".
  TokenStream::Mark mark = in_.find_important();
  bool has_keyword =
      in_.within(mark, [&] { return declare_common_keyword(*route, in_, list.properties); });
  // A common keyword is tried first, because the search for "var(" goes by the bare text and would
  // also find one in a comment behind the keyword.
  if (!has_keyword && refers_to_variable(start, end)) {
    std::optional<RawValue> value = raw_value(in_.source(start, end));
    in_.skip_rest();
    if (!value) return false;
    // " var(--a) !important" is kept as "var(--a) ", but " var(--a)" without the mark keeps its
    // leading space.
    std::string_view text = value->important ? trim_start(value->text) : value->text;
    declare_variable_text(*route, in_, text, list.properties);
    if (value->important) list.mark_important(first);
    return true;
  }
  if (!has_keyword && !in_.within(mark, [&] { return route->read(in_, list.properties); })) {
    return false;
  }
  // The reader stopped right at the mark and something follows, which is the "!important". If it
  // stopped earlier, the rest stays unread for the caller to refuse, and nothing is marked.
  if (in_.save() == mark && !in_.at_end()) {
    in_.skip_rest();
    list.mark_important(first);
  }
  return true;
}

bool DeclarationReader::read_custom_property(std::string_view name, DeclarationList& list) {
  std::optional<RawValue> value = raw_value(in_.source(in_.offset(), in_.end_offset()));
  // Comes before the checks, so a refused value is used up as well.
  in_.skip_rest();
  if (name == "--" || !value) return false;
  list.properties.emplace_back(
      as<Property::CustomProperty>,
      CustomProperty(as<CustomProperty::Expr>, in_.string(name), in_.string(value->text)));
  if (value->important) list.mark_important(list.properties.size() - 1);
  return true;
}

// Anywhere in the text, also inside a string or a comment.
bool DeclarationReader::refers_to_variable(uint32_t from, uint32_t to) {
  constexpr std::string_view reference = "var(";
  // One search serves all declarations up to the place it found. If there is none, the size of the
  // source is kept and no later question searches again. This needs `from` never to go back within
  // one reader, or an earlier "var(" would be missed.
  if (next_variable_ < from) {
    size_t found = in_.source().find(reference, from);
    next_variable_ = static_cast<int64_t>(std::min(found, in_.source().size()));
  }
  // The whole "var(" must lie within the range: found at 10, it needs `to` to be at least 14.
  return next_variable_ + static_cast<int64_t>(reference.size()) <= to;
}

// The positions given to the hook span the declaration from its name to the end of its value. The
// property is passed as a pointer into the vector, which holds only until the list grows or is
// taken.
void DeclarationReader::call_hooks(uint32_t start, size_t first, DeclarationList& list) {
  SourcePosition from = in_.position(start);
  SourcePosition to = in_.position(in_.offset());
  ParserHooksContext context{&in_.state().warnings, from.line, from.column, to.line, to.column};
  for (size_t i = first; i < list.properties.size(); ++i) {
    if (!list.properties[i].is(Property::CustomProperty)) {
      hooks_->parsed_property(&context, &list.properties[i]);
    }
  }
}

namespace {

// With the semicolon that the last declaration of a style attribute may lack, as warnings quote it.
std::string complete_style(std::string_view text) {
  // An empty text becomes ";", which the readers skip without a warning.
  std::string complete(trim(text));
  if (!complete.ends_with(';')) complete += ';';
  return complete;
}

InlineRule take_rule(DeclarationList& list) {
  return {list.take_properties(), list.take_important()};
}

}  // namespace

InlineRule parse_inline_style(std::string_view text, std::vector<Warning>& warnings) {
  return read_text(complete_style(text), [&](TokenStream& in, ParseState& state) {
    DeclarationList list;
    DeclarationReader(in).read_block(list);
    // Replaces what the caller's list held before.
    warnings = std::move(state.warnings);
    return take_rule(list);
  });
}

std::vector<DebugGroup> parse_debug_style(std::string_view text, uint32_t depth) {
  // Warnings are dropped here, those from comments included.
  const auto read = [](TokenStream& in, ParseState&) {
    std::vector<DebugGroup> groups;
    DeclarationReader(in).read_groups(groups);
    return groups;
  };
  return read_text(complete_style(text), read, depth);
}

InlineRule resolve_variable_expr(std::string_view name, std::string_view value) {
  return read_text(value, [&](TokenStream& in, ParseState&) {
    DeclarationList list;
    // A semicolon in a variable's text must not smuggle in declarations of other properties.
    bool accepted = in.until(in.find(TokenKind::Semicolon), [&] {
      return DeclarationReader(in).parse_property_value(name, list);
    });
    // A refused value may have left properties in the list, so an empty rule is returned instead.
    return accepted ? take_rule(list) : InlineRule();
  });
}

}  // namespace bo
