#pragma once

// The grammar of stylesheets as the table of an LL(1) parser: the symbol that is expected and the
// kind of the next token decide which production follows.

#include <cstdint>
#include <optional>
#include <span>

#include "sheetc/tokenizer.h"

namespace sheetc {

struct Symbol {
  enum Type : uint8_t {
    kToken,        // a token of the kind `id`
    kNonterminal,  // the nonterminal `id`
    kBuild,        // makes the last `count` nodes the children of a new node of the kind `id`
    kAppend,       // makes the last node a child of the one before it
  };
  Type type;
  uint8_t id;
  uint8_t count;
};

inline constexpr Symbol kSheet{Symbol::kNonterminal, 0, 0};

// The symbols that take the place of a nonterminal, the first one last. None when `next` can't
// stand there.
std::optional<std::span<const Symbol>> FindProduction(Symbol nonterminal, Kind next);

}  // namespace sheetc
