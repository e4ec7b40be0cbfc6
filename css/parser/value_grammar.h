// What the grammars of all properties are built from: readers of single values, and the ways in
// which values stand together. Like every reader they may leave the stream anywhere when they
// refuse; the ways of combining put it back where they try something else.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "css/parser/token_stream.h"
#include "css/values/keyword_text.h"
#include "css/values/values.h"

namespace bo::grammar {

// Cut off towards zero; what doesn't fit becomes the nearest number that does.
int32_t to_i32(float value);

// --- Single values ---

// Lengths take "auto", a plain 0, percentages, the engine's units, calc() and env(). Whether the
// result of a calculation is negative isn't checked anywhere.
std::optional<Length> length(TokenStream& in);
std::optional<Length> length_without_percentage(TokenStream& in);
std::optional<Length> non_negative_length(TokenStream& in);
// Also "thin", "medium" and "thick".
std::optional<Length> line_width(TokenStream& in);

std::optional<Angle> angle(TokenStream& in);
std::optional<Number> number(TokenStream& in);
std::optional<Number> non_negative_number(TokenStream& in);
std::optional<Number> integer(TokenStream& in);
// Without calc().
std::optional<float> plain_number(TokenStream& in);
// A number or a percentage, as a fraction.
std::optional<float> factor(TokenStream& in);

// Milliseconds. A negative duration is 0.
std::optional<uint32_t> duration(TokenStream& in);
std::optional<int32_t> delay(TokenStream& in);

std::optional<Color> color(TokenStream& in);

// Texts stay valid until the tokenizer reads on.
std::optional<std::string_view> string_or_identifier(TokenStream& in);
std::optional<std::string_view> url(TokenStream& in);

// --- Keywords ---

// The position of the next word among `words`, in any letter case; the stream then stands behind
// it.
std::optional<size_t> one_of(TokenStream& in, std::span<const std::string_view> words);

template <class Enum>
std::optional<Enum> keyword(TokenStream& in) {
  const auto found = one_of(in, keyword_texts<Enum>);
  return found ? std::optional(static_cast<Enum>(*found)) : std::nullopt;
}

// For a type that starts with `count` keywords before the variants that hold something.
template <class Value, size_t count>
std::optional<Value> leading_keyword(TokenStream& in) {
  using Tag = decltype(Value().tag());
  const auto found = one_of(in, std::span(keyword_texts<Tag>).template first<count>());
  return found ? std::optional<Value>(static_cast<Tag>(*found)) : std::nullopt;
}

// --- Values that stand together ---

// Values with commas between them, in a type that is made from their array.
template <class List, class Item>
std::optional<List> list_of(TokenStream& in, std::optional<Item> (*read)(TokenStream&)) {
  auto first = read(in);
  if (!first) return std::nullopt;
  // Most lists have a single item, which needs no list under construction.
  if (!in.accept(TokenKind::Comma)) return List(Array<Item>::of(std::move(*first)));
  std::vector<Item> items;
  items.push_back(std::move(*first));
  const bool complete = in.comma_list([&] {
    auto item = read(in);
    if (item) items.push_back(std::move(*item));
    return item.has_value();
  });
  if (!complete) return std::nullopt;
  return List(Array<Item>::take(items));
}

// As many values as a box has sides, without a trip to the heap.
template <class Value>
class Few {
 public:
  static constexpr size_t capacity = 4;

  void push_back(Value value) { values_[size_++] = std::move(value); }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  Value& operator[](size_t index) { return values_[index]; }
  Value& back() { return values_[size_ - 1]; }
  Value* begin() { return values_.data(); }
  Value* end() { return begin() + size_; }

 private:
  std::array<Value, capacity> values_{};
  size_t size_ = 0;
};

// Up to `most` values one after the other, maybe none.
template <size_t most, class Value>
Few<Value> up_to(TokenStream& in, std::optional<Value> (*read)(TokenStream&)) {
  static_assert(most <= Few<Value>::capacity);
  Few<Value> values;
  while (values.size() < most && !in.at_end()) {
    auto value = in.attempt([&] { return read(in); });
    if (!value) break;
    values.push_back(std::move(*value));
  }
  return values;
}

// Reads components in any order, each at most once. Among those that are missing, the first in the
// order of the arguments that takes something has it. True if there was any component at all.
template <class... Components>
bool in_any_order(TokenStream& in, Components&&... components) {
  std::array<bool, sizeof...(components)> found{};
  const auto read_one = [&] {
    size_t i = 0;
    const auto read = [&](auto& component) {
      bool& done = found[i++];
      return !done && (done = in.attempt(component));
    };
    return (read(components) || ...);
  };
  while (!in.at_end() && read_one()) {
  }
  return std::ranges::count(found, true) > 0;
}

// A component for in_any_order() that keeps its value in `slot`.
template <class Value>
auto into(std::optional<Value>& slot, TokenStream& in, std::optional<Value> (*read)(TokenStream&)) {
  return [&slot, &in, read] { return (slot = read(in)).has_value(); };
}

// One or two values for the horizontal and the vertical axis. There has to be one.
template <class Value>
std::pair<Value, Value> split_hv(Few<Value> values) {
  Value vertical = values.size() > 1 ? std::move(values[1]) : values[0];
  return {std::move(values[0]), std::move(vertical)};
}

// One to four values for top, right, bottom and left, or for the corners from the top left on.
template <class Value>
std::array<Value, 4> split_edges(Few<Value> values) {
  const size_t count = values.size();
  Value right = count > 1 ? values[1] : values[0];
  Value bottom = count > 2 ? std::move(values[2]) : values[0];
  Value left = count > 3 ? std::move(values[3]) : right;
  return {std::move(values[0]), std::move(right), std::move(bottom), std::move(left)};
}

}  // namespace bo::grammar
