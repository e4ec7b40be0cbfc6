/*
 * Checks the collapsing of white space on plain pieces, without nodes or widgets. Each case lists
 * the pieces of one paragraph and the words expected for each of them after a single call.
 */
#include "tarnwell/shadow/components/text_white_space.h"

#include <gtest/gtest.h>

#include <vector>

namespace tarnwell {
namespace {

// `text` stands directly in a text element, `span` anywhere else.
TextPiece Text(std::string_view raw) { return {.raw = raw, .keeps_line_feeds = true}; }
TextPiece Span(std::string_view raw) { return {.raw = raw}; }
TextPiece Box() { return {.is_box = true}; }

TEST(CollapseWhiteSpace, GoesOverTheWholeParagraph) {
  struct Case {
    std::vector<TextPiece> paragraph;
    std::vector<std::string> shown;
  };
  const Case cases[] = {
      {{Span("  a  b  ")}, {"a b"}},
      {{Text("a\n  b")}, {"a\n b"}},
      {{Text("\n a")}, {"\n a"}},
      {{Text("x"), Span("a\n  b")}, {"x", "a b"}},
      {{Text("x "), Span("a"), Span(" b")}, {"x ", "a", " b"}},
      {{Span("a "), Text(" b")}, {"a ", "b"}},
      {{Text("a "), Span(" b")}, {"a ", "b"}},
      {{Text(" "), Span(" "), Text(" b ")}, {"", "", "b"}},
      {{Text("a "), Span(" ")}, {"a", ""}},
      {{Text("a "), Box(), Text(" b")}, {"a ", "", " b"}},
      {{Text("a\u00a0 \u00a0b")}, {"a\u00a0 \u00a0b"}},
      {{Text("a\tb")}, {"a b"}},
  };
  // A copy, because CollapseWhiteSpace writes into the pieces and the table is const. In {"a ", "
  // "} the second piece adds nothing and the blank of the first is taken back, which gives "a" and
  // an empty text.
  for (Case test : cases) {
    CollapseWhiteSpace(test.paragraph);
    std::vector<std::string> shown;
    for (const TextPiece& piece : test.paragraph) shown.push_back(piece.shown);
    EXPECT_EQ(shown, test.shown);
  }
}

}  // namespace
}  // namespace tarnwell
