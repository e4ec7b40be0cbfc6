/*
 * Builds two tables at compile time: the routes, one for each name that can be declared, and a
 * perfect hash over those names. find_route hashes a name, reads a single slot and compares a
 * single name. The other two functions take a found route and append one property for each of its
 * longhands, in the order of the span, without calling the route's own reader.
 */
#include "css/parser/dispatch.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

#include "css/parser/longhands.h"
#include "css/parser/shorthands.h"

namespace bo {
namespace {

constexpr auto every_tag = [] {
  std::array<PropertyTag, kPropertyCount> tags{};
  for (size_t i = 0; i < tags.size(); ++i) tags[i] = static_cast<PropertyTag>(i);
  return tags;
}();

// The span points into every_tag, which has static storage, so a route can keep it.
constexpr std::span<const PropertyTag> only(PropertyTag tag) {
  return std::span(every_tag).subspan(static_cast<size_t>(tag), 1);
}

// Both positions are declared together with their axes, so their names belong to shorthands; custom
// properties have no name of their own.
constexpr bool has_own_route(PropertyTag tag) {
  return tag != PropertyTag::Unknown && tag != PropertyTag::CustomProperty &&
         tag != PropertyTag::BackgroundPosition && tag != PropertyTag::MaskPosition;
}

// Has to agree with the number of calls to `add` below, since the array of routes has a fixed
// size.
constexpr size_t route_count =
    std::ranges::count_if(every_tag, has_own_route) + std::size(grammar::shorthands);

constexpr auto routes = [] {
  std::array<Route, route_count> result{};
  size_t count = 0;
  auto add = [&](const Route& route) { result[count++] = route; };
#define PROPERTY(tag, css_name, ...)                                                   \
  if constexpr (has_own_route(PropertyTag::tag)) {                                     \
    add({css_name, only(PropertyTag::tag), grammar::read_longhand<PropertyTag::tag>}); \
  }
#include "css/values/properties.inc"
  for (const grammar::Shorthand& shorthand : grammar::shorthands) {
    add({shorthand.name, shorthand.longhands, shorthand.read});
  }
  return result;
}();
static_assert(routes.size() <= UINT8_MAX);  // a slot of the table below is one byte

// --- Finding a route: a perfect hash over the first and last letters of the names ---

template <size_t size>
constexpr uint64_t load(const char* text) {
  // Byte i lands in bits 8i to 8i + 7 whatever the byte order of the machine, so "top" becomes
  // 0x706f74.
  return [&]<size_t... i>(std::index_sequence<i...>) {
    return ((uint64_t{static_cast<unsigned char>(text[i])} << 8 * i) | ...);
  }
  (std::make_index_sequence<size>());
}

constexpr size_t shortest_name = 3;
constexpr int slot_bits = 12;

constexpr size_t slot_of(std::string_view name, uint64_t factor) {
  // Names of 8 to 16 letters go in whole, because the two loads meet or overlap; of longer ones
  // the middle is left out. "color" loads "colo" and "olor". The shift keeps the top 12 bits of
  // the product, a slot from 0 to 4095.
  const char* start = name.data();
  const char* end = start + name.size();
  uint64_t letters = name.size() >= 8   ? load<8>(start) + 31 * load<8>(end - 8)
                     : name.size() >= 4 ? load<4>(start) << 32 | load<4>(end - 4)
                                        : load<shortest_name>(start);
  return (letters + name.size()) * factor >> (64 - slot_bits);
}

struct RouteTable {
  uint64_t factor = 0x9e3779b97f4a7c15;
  std::array<uint8_t, 1 << slot_bits> slots{};  // index of the route plus one
};

constexpr RouteTable route_table = [] {
  RouteTable table;
  // Gives up at the first collision, and the loop below tries again with another factor. Two names
  // of one length with the same loaded letters would collide under each factor, so the build could
  // not get past that loop.
  auto fill = [&] {
    table.slots = {};
    for (size_t i = 0; i < routes.size(); ++i) {
      uint8_t& slot = table.slots[slot_of(routes[i].name, table.factor)];
      if (slot != 0) return false;
      slot = static_cast<uint8_t>(i + 1);
    }
    return true;
  };
  while (!fill()) table.factor = table.factor * 6364136223846793005 + 1442695040888963406;
  return table;
}();

}  // namespace

const Route* find_route(std::string_view name) {
  // Has to come first: load would read past the end of a shorter name.
  if (name.size() < shortest_name) return nullptr;
  uint8_t slot = route_table.slots[slot_of(name, route_table.factor)];
  const Route* route = slot == 0 ? nullptr : &routes[slot - 1];
  // An unknown name can hit a used slot too, so the whole name decides.
  return route && route->name == name ? route : nullptr;
}

bool declare_common_keyword(const Route& route, TokenStream& in, std::vector<Property>& out) {
  if (!in.peek().is(TokenKind::Ident)) return false;
  std::string_view word = in.peek().text();
  Common keyword = Common::Invalid;
  if (word == "initial") keyword = Common::Initial;
  if (word == "inherit") keyword = Common::Inherit;
  if (word == "unset") keyword = Common::Unset;
  if (keyword == Common::Invalid) return false;
  // Taken only after a match, so that any other value is still whole in the stream.
  in.next();
  for (PropertyTag tag : route.longhands) out.emplace_back(tag, keyword);
  return true;
}

void declare_variable_text(const Route& route, TokenStream& in, std::string_view text,
                           std::vector<Property>& out) {
  StrRef value = in.string(text);
  if (route.longhands.size() == 1) {
    out.push_back(Property::var(route.longhands[0], std::move(value)));
    return;
  }
  // Each longhand keeps the full text and the shorthand's name, as the text can't be divided among
  // them before the variables are known.
  StrRef name = in.string(route.name);
  for (PropertyTag tag : route.longhands) {
    out.push_back(Property::var_in_shorthand(tag, name, value));
  }
}

}  // namespace bo
