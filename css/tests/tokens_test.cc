/*
 * Checks the way from CSS text to tokens, and from tokens to a reader of nested blocks. The
 * tokenizer is run over a whole text and compared in a compact printed form, or stepped item by
 * item with the offsets of its ends. Byte offsets are turned into lines and columns by a finder
 * that needs just the text. The stream tests share a fixture that holds tokenizer, parse state and
 * stream together, because a stream is built on the other two.
 */
#include <gtest/gtest.h>

#include "css/parser/token_stream.h"

namespace bo {
namespace {

// Writes a text's tokens as "kind:text", numbers with their value, "_" where whitespace stands.
std::string describe(std::string_view source) {
  // Indexed by the value of TokenKind, so the entries must keep the order of that enum. Delimiters
  // have the empty entry and show as a colon and their character, "@" as ":@".
  static constexpr const char* kinds[] = {
      "end", "ident",    "at",        "hash", "id",    "string", "bad-string", "url", "bad-url",
      "num", "%",        "dimension", "",     "match", ":",      ";",          ",",   "cdo",
      "cdc", "function", "(",         "[",    "{",     ")",      "]",          "}"};
  Tokenizer tokenizer(source);
  tokenizer.read_all();
  std::string result;
  for (const Token& token : tokenizer.tokens()) {
    if (!result.empty()) result += ' ';
    if (token.space_before) result += '_';
    result += kinds[static_cast<int>(token.kind)];
    // A range check, which needs the three numeric kinds to be neighbours in the enum.
    bool has_number = token.kind >= TokenKind::Number && token.kind <= TokenKind::Dimension;
    if (has_number) {
      char number[40];
      // Nine significant digits tell any two floats apart, so rounding to single precision shows:
      // 0.1 prints as 0.100000001.
      snprintf(number, sizeof number, "=%.9g", token.number);
      result += number;
    }
    bool has_text = token.kind <= TokenKind::BadUrl || token.is(TokenKind::Dimension) ||
                    token.is(TokenKind::Delim) || token.is(TokenKind::Match) ||
                    token.is(TokenKind::Function);
    if (has_text) result.append(":").append(token.text());
  }
  return result;
}

TEST(Tokenizer, SplitsText) {
  struct {
    std::string_view source, tokens;
  } cases[] = {
      {" .a{color:red}/* x */;", "_:. ident:a { ident:color : ident:red } ;"},
      {"a/**/b /**/c", "ident:a ident:b _ident:c"},
      {"--x -a -\\41 b --> <!-- -", "ident:--x _ident:-a _ident:-Ab _cdc _cdo _:-"},
      {"@media @1 #a1 #1a # \\#", "at:media _:@ num=1 _id:a1 _hash:1a _:# _ident:#"},
      {"a\\:b \\31 23 \\0 \\d800 \\1F600x",
       "ident:a:b _ident:123 _ident:\xEF\xBF\xBD\xEF\xBF\xBD\xF0\x9F\x98\x80x"},
      {"~= |= * ^ ~ =", "match:~= _match:|= _:* _:^ _:~ _:="},
      {"'a\"b' \"\\\"\\\nc\" 'open", "string:a\"b _string:\"c _string:open"},
      {"'broken\n;", "bad-string:broken _;"},
      {"url(a.png) URL( b\\)c ) url('d') url(e f) url(g(h) url(i",
       "url:a.png _url:b)c _function:url string:d ) _bad-url:url(e f) _bad-url:url(g(h) _url:i"},
      {"10px -.5em 1e3 1E-2x 1e 50% +2% 1.5.5",
       "dimension=10:px _dimension=-0.5:em _num=1000 "
       "_dimension=0.00999999978:x _dimension=1:e _%=0.5 "
       "_%=0.0199999996 _num=1.5 num=0.5"},
      {"0.1 16777217 3.14159265358979 1e99 -1e99 1e-99 33.3%",
       "num=0.100000001 _num=16777216 _num=3.14159274 _num=3.40282347e+38 _num=-3.40282347e+38 "
       "_num=0 _%=0.333000004"},
      // What isn't closed ends with the text, and a closer of another kind closes nothing.
      {"a( [ )", "function:a _[ _:) ] )"},
      {"} )", ":} _:)"},
  };
  for (const auto& [source, tokens] : cases) EXPECT_EQ(describe(source), tokens) << source;
}

// A semicolon or a stray "}" doesn't end an item, but the first block closed on the top level
// does. What is left at the end of the text is an item too.
TEST(Tokenizer, ReadsItemByItem) {
  Tokenizer tokenizer("@import 'a'; } b{c{}} @media{d{}}\n e");
  std::vector<std::string_view> items;
  uint32_t start = 0;
  while (tokenizer.read_item()) {
    items.push_back(tokenizer.source().substr(start, tokenizer.end() - start));
    start = tokenizer.end();
  }
  EXPECT_EQ(items,
            (std::vector<std::string_view>{"@import 'a'; } b{c{}}", " @media{d{}}", "\n e"}));
}

TEST(PositionFinder, CountsLinesAndUtf16Columns) {
  std::string source = "a\r\n\xE4\xBD\xA0\xF0\x9F\x98\x80x\fb\rc\n";
  source += std::string(1000, 'x');
  PositionFinder positions(source);
  auto at = [&](std::string_view text) {
    return positions.find(static_cast<uint32_t>(source.find(text)));
  };
  // The long line starts at offset 16, so offset 1011 is its column 996. Lines count from 0 and
  // columns from 1. Smaller offsets are asked for afterwards, so lookups can't rely on rising
  // order.
  EXPECT_EQ(positions.find(1011), (SourcePosition{4, 996}));
  EXPECT_EQ(at("a"), (SourcePosition{0, 1}));
  EXPECT_EQ(at("\r\n"), (SourcePosition{0, 2}));
  EXPECT_EQ(at("x"), (SourcePosition{1, 4}));
  EXPECT_EQ(at("b"), (SourcePosition{2, 1}));
  EXPECT_EQ(at("c"), (SourcePosition{3, 1}));
}

class TokenStreamTest : public testing::Test {
 protected:
  TokenStream& read(std::string_view source) {
    // The old stream has to go before the tokenizer it was built on is replaced.
    stream_.reset();
    tokenizer_.emplace(source);
    tokenizer_->read_all();
    return stream_.emplace(*tokenizer_, state_);
  }

 private:
  ParseState state_;
  std::optional<Tokenizer> tokenizer_;
  std::optional<TokenStream> stream_;
};

TEST_F(TokenStreamTest, ReadsBlocks) {
  TokenStream& in = read("a(b c) [d] e");
  std::string_view names[2];
  ASSERT_TRUE(in.next().is(TokenKind::Function));
  EXPECT_TRUE(in.nested([&] {
    names[0] = in.next().text();
    names[1] = in.next().text();
    return in.peek().is(TokenKind::End);
  }));
  EXPECT_EQ(names[1], "c");

  // Contents that aren't used up are refused, and the stream stands behind the block all the same.
  ASSERT_TRUE(in.accept(TokenKind::Square));
  EXPECT_FALSE(in.nested([&] { return true; }));
  // Offset 8 is the unread "d".
  EXPECT_EQ(in.error().offset, 8u);
  EXPECT_TRUE(in.accept("e"));
  EXPECT_TRUE(in.at_end());
}

TEST_F(TokenStreamTest, ReadsUpToADelimiterOnTheSameLevel) {
  TokenStream& in = read("a (;) b; c");
  // The semicolon in the parentheses doesn't count. The parser leaves "(;)" unread, so the result
  // is false, yet the stream moves on to the outer semicolon.
  EXPECT_FALSE(in.until(TokenKind::Semicolon, [&] { return in.accept("a"); }));
  EXPECT_TRUE(in.accept(TokenKind::Semicolon));
  // Without another semicolon, the end of the text is the limit.
  EXPECT_TRUE(in.until(TokenKind::Semicolon, [&] { return in.accept("c"); }));
  EXPECT_TRUE(in.at_end());
}

TEST_F(TokenStreamTest, RefusesBlocksBeyondTheLimit) {
  auto depth_of = [&](size_t count) {
    TokenStream& in = read(std::string(count, '('));
    uint32_t deepest = 0;
    auto enter = [&](auto& self) -> bool {
      deepest = std::max(deepest, in.depth());
      return in.at_end() ||
             (in.accept(TokenKind::Parenthesis) && in.nested([&] { return self(self); }));
    };
    return std::pair(enter(enter), deepest);
  };
  EXPECT_EQ(depth_of(128), std::pair(true, 128u));
  // The depth stays at 128 because the parser isn't run for a deeper block, which also bounds the
  // recursion here.
  EXPECT_EQ(depth_of(100'000), std::pair(false, 128u));
}

}  // namespace
}  // namespace bo
