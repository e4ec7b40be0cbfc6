/*
 * Turns a readable list of productions into lookup arrays at compile time, so that a parser picks
 * a production with array reads instead of comparing names. The strings are split into words, each
 * word becomes a symbol, and each pair of nonterminal and token gets the row it selects. Ids of
 * nonterminals are positions in the list, so moving rows changes them, and the start symbol in the
 * header has to stay in step.
 */
#include "sheetc/grammar.h"

#include <array>

namespace sheetc {
namespace {

// A production for one nonterminal and all kinds of tokens that select it. On the right stand kinds
// of tokens, nonterminals, "NODE/n" (build a node of the last n) and "append".
struct Row {
  std::string_view nonterminal;
  std::string_view next;
  std::string_view production;
};

// These are macros because adjacent literals join into one string. The blank at the edge of a
// neighbouring literal is needed, or two words would merge into one.
#define SELECTOR_START "$NAME $ID + > [ :"
#define RULE_START SELECTOR_START " @import @charset @media @keyframes @-webkit-keyframes @supports"

// A count must match the nodes that are there by then: "selectors { block" ends in RULE/4 with
// declarations (selectors, brace, ATTRS, brace) and in RULE/3 without. Lists build their node from
// the first item, and "append" adds each later one, which avoids left recursion.
constexpr Row kRows[] = {
    {"sheet", RULE_START, "rules"},
    {"sheet", "$", ""},
    {"rules", RULE_START, "rule RULES/1 more-rules"},
    {"more-rules", RULE_START, "rule append more-rules"},
    {"more-rules", "} $", ""},
    {"rule", SELECTOR_START, "selectors { block"},
    {"rule", "@import", "@import $VALUE directive-end"},
    {"rule", "@charset", "@charset $VALUE directive-end"},
    {"rule", "@media", "@media $MULTI_EXPR { rules } MULTIRULE/5"},
    {"rule", "@keyframes", "@keyframes $MULTI_EXPR { rules } MULTIRULE/5"},
    {"rule", "@-webkit-keyframes", "@-webkit-keyframes $MULTI_EXPR { rules } MULTIRULE/5"},
    {"rule", "@supports", "@supports $MULTI_EXPR { rules } MULTIRULE/5"},
    {"directive-end", ";", "; DIRECTIVE/3"},
    {"directive-end", RULE_START " } $", "DIRECTIVE/2"},

    // A comma belongs to the part before it. A blank between two parts leaves no node.
    {"selectors", SELECTOR_START, "part comma SELECTORS/1 more-parts"},
    {"more-parts", SELECTOR_START, "part comma append more-parts"},
    {"more-parts", "{ $", ""},
    {"comma", ",", ", append"},
    {"comma", SELECTOR_START " { $", ""},
    {"part", "$NAME", "$NAME sibling"},
    {"part", "$ID", "$ID SELECTOR/1"},
    {"part", "+", "+ $NAME SELECTOR/2"},
    {"part", ">", "> $NAME SELECTOR/2"},
    {"part", "[", "[ $NAME attribute"},
    {"part", ":", ": pseudo"},
    {"sibling", "~", "~ $NAME SELECTOR/3"},
    {"sibling", SELECTOR_START " , ) { $", "SELECTOR/1"},
    {"attribute", "]", "] U_SELECTOR/3"},
    {"attribute", "=", "= value-after-one"},
    {"attribute", "~", "~ after-tilde"},
    {"attribute", "|", "| = value-after-two"},
    {"attribute", "^", "^ = value-after-two"},
    {"attribute", "*", "* = value-after-two"},
    {"attribute", "$$", "$$ = value-after-two"},
    {"after-tilde", "=", "= value-after-two"},
    {"after-tilde", "$NAME $VALUE", "value-after-one"},
    {"value-after-one", "$NAME", "$NAME ] U_SELECTOR/5"},
    {"value-after-one", "$VALUE", "$VALUE ] U_SELECTOR/5"},
    {"value-after-two", "$NAME", "$NAME ] U_SELECTOR/6"},
    {"value-after-two", "$VALUE", "$VALUE ] U_SELECTOR/6"},
    {"pseudo", "$NAME", "$NAME argument"},
    {"pseudo", ":", ": $NAME F_SELECTOR/3"},
    {"pseudo", "nth-child", "nth-child ( expression ) F_SELECTOR/5"},
    {"pseudo", "nth-last-child", "nth-last-child ( expression ) F_SELECTOR/5"},
    {"pseudo", "nth-of-type", "nth-of-type ( expression ) F_SELECTOR/5"},
    {"pseudo", "nth-last-of-type", "nth-last-of-type ( expression ) F_SELECTOR/5"},
    {"argument", "(", "( part ) F_SELECTOR/5"},
    {"argument", SELECTOR_START " , ) { $", "F_SELECTOR/2"},
    {"expression", "$NAME", "$NAME EXPRESS/1 more-terms"},
    {"expression", "$VALUE", "$VALUE EXPRESS/1 more-terms"},
    {"more-terms", "+", "+ $VALUE EXPRESS/3 more-terms"},
    {"more-terms", ") $", ""},

    {"block", "$NAME", "$NAME declaration ATTRS/1 more-declarations } RULE/4"},
    {"block", "}", "} RULE/3"},
    {"more-declarations", "$NAME", "$NAME declaration append more-declarations"},
    {"more-declarations", "} $", ""},
    {"declaration", ":", ": value"},
    {"declaration", ";", "; ATTR/2"},
    {"declaration", "$NAME } $", "ATTR/1"},
    {"value", "$VALUE", "$VALUE value-end"},
    {"value", "$ESV", "$ESV value-end"},
    {"value", ";", "; ATTR/3"},
    {"value-end", ";", "; ATTR/4"},
    {"value-end", "$NAME } $", "ATTR/3"},
};

constexpr size_t kRowCount = std::size(kRows);

// Takes the first word off a text of words with one blank between them.
constexpr std::string_view NextWord(std::string_view& text) {
  const std::string_view word = text.substr(0, text.find(' '));
  // The last word has no blank behind it, so only its own length may be removed.
  text.remove_prefix(word.size() < text.size() ? word.size() + 1 : word.size());
  return word;
}

// A nonterminal is known by the number of its first row.
constexpr size_t NonterminalNamed(std::string_view name) {
  size_t row = 0;
  while (row < kRowCount && kRows[row].nonterminal != name) ++row;
  // Gives kRowCount for a name without rows, which is how ParseSymbol tells tokens from
  // nonterminals. "more-rules" has rows 3 and 4 and gives 3.
  return row;
}

constexpr Symbol ParseSymbol(std::string_view word) {
  if (word == "append") return {Symbol::kAppend, 0, 2};
  // The count is a single digit, so a production can gather at most 9 nodes: "DIRECTIVE/3" gives
  // the kind DIRECTIVE and 3.
  if (const size_t slash = word.find('/'); slash != word.npos) {
    return {Symbol::kBuild, uint8_t(KindNamed(word.substr(0, slash))),
            uint8_t(word[slash + 1] - '0')};
  }
  // Nonterminals are tried first, so one that shares its name with a token would hide that token.
  if (const size_t row = NonterminalNamed(word); row < kRowCount) {
    return {Symbol::kNonterminal, uint8_t(row), 0};
  }
  return {Symbol::kToken, uint8_t(KindNamed(word)), 0};
}

struct Table {
  static constexpr uint8_t kNone = 0xff;
  // Row numbers are stored in one byte, and none of them may equal the mark for "no production".
  static_assert(kRowCount < kNone);

  // The longest productions, such as that of "@media", have 6 symbols. A longer one would write
  // past the array, which stops the compilation.
  std::array<std::array<Symbol, 6>, kRowCount> symbols{};  // of each row, the first one last
  std::array<uint8_t, kRowCount> symbol_counts{};
  // Only the first row of each nonterminal is filled in; the others stay at kNone.
  std::array<std::array<uint8_t, kTokenKindCount>, kRowCount> rows{};  // by nonterminal and token
};

constexpr Table BuildTable() {
  Table table;
  // Zero would not do as the empty mark, since it is the number of a real row.
  for (auto& row : table.rows) row.fill(Table::kNone);
  for (size_t row = 0; row < kRowCount; ++row) {
    const size_t nonterminal = NonterminalNamed(kRows[row].nonterminal);
    for (std::string_view next = kRows[row].next; !next.empty();) {
      // A token may stand only once among the rows of a nonterminal; otherwise the later row would
      // silently replace the earlier one.
      table.rows[nonterminal][size_t(KindNamed(NextWord(next)))] = uint8_t(row);
    }
    uint8_t& count = table.symbol_counts[row];
    for (std::string_view production = kRows[row].production; !production.empty(); ++count) {
      const Symbol symbol = ParseSymbol(NextWord(production));
      // Shifting makes room at the front, so the symbols end up reversed and a parser can push
      // them in order with the first on top. "; DIRECTIVE/3" is stored as DIRECTIVE/3, then ";".
      for (size_t i = count; i > 0; --i) table.symbols[row][i] = table.symbols[row][i - 1];
      table.symbols[row][0] = symbol;
    }
  }
  return table;
}

constexpr Table kTable = BuildTable();
static_assert(kSheet.id == NonterminalNamed("sheet"));

}  // namespace

// An empty span is a valid answer, unlike none: "more-rules" before "}" yields no symbols, but
// before "{" there is no production. The span points into the static table and stays valid. The
// symbol must be a nonterminal, as its id is used as a row number.
std::optional<std::span<const Symbol>> FindProduction(Symbol nonterminal, Kind next) {
  const uint8_t row = kTable.rows[nonterminal.id][size_t(next)];
  if (row == Table::kNone) return std::nullopt;
  return std::span(kTable.symbols[row]).first(kTable.symbol_counts[row]);
}

}  // namespace sheetc
