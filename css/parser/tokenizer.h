// Splits stylesheet text into CSS tokens.
//
// The tokenizer reads one top-level item at a time (everything up to the end of the next {} block)
// into a buffer that the following item uses again, so the tokens of ordinary rules stay in the
// fastest cache and cost no allocation. Whitespace and comments are no tokens; each token knows
// whether whitespace stands in front of it. Blocks are always balanced: the end of the text closes
// what is still open, and opener and closer know each other's place.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

namespace bo {

enum class TokenKind : uint8_t {
  End,  // what a stream shows when it is used up; never in the buffer
  Ident,
  AtKeyword,  // text: the name without "@"
  Hash,       // "#" and something that is no identifier, such as #1a2b3c; text: without "#"
  IdHash,     // "#" and an identifier
  String,     // text: what stands between the quotes
  BadString,  // ended by a line break
  Url,        // url(...) without quotes; text: the address. With quotes it is a Function
  BadUrl,
  Number,
  Percentage,  // number: the fraction, 0.5 for 50%
  Dimension,   // text: the unit
  Delim,       // any other single character
  Match,       // ~= |= ^= $= *=
  Colon,
  Semicolon,
  Comma,
  CommentOpen,   // <!--
  CommentClose,  // -->
  // These four open a block.
  Function,  // text: the name without "("
  Parenthesis,
  Square,
  Curly,
  CloseParenthesis,
  CloseSquare,
  CloseCurly,
};

struct Token {
  const char* text_start = "";
  uint32_t text_length = 0;
  uint32_t start = 0;  // place in the source, in bytes
  uint32_t end = 0;
  union {
    float number = 0;  // Number, Percentage, Dimension
    uint32_t partner;  // openers and closers: index of the other one in the buffer
  };
  TokenKind kind = TokenKind::End;
  bool space_before = false;
  bool unterminated = false;  // a String or Url that the end of the text ended

  std::string_view text() const { return {text_start, text_length}; }
  bool is(TokenKind wanted) const { return kind == wanted; }
  bool is(char delimiter) const { return kind == TokenKind::Delim && *text_start == delimiter; }
  bool opens_block() const { return kind >= TokenKind::Function && kind <= TokenKind::Curly; }
};
static_assert(sizeof(Token) == 32);

class Tokenizer {
 public:
  // Longer text can't be addressed by the tokens. Callers refuse it before they get here.
  static constexpr size_t max_source_size = 0x7fff'ffff;

  // The source has to outlive the tokenizer; it is UTF-8.
  explicit Tokenizer(std::string_view source);
  Tokenizer(const Tokenizer&) = delete;
  Tokenizer& operator=(const Tokenizer&) = delete;

  // Replaces the tokens by those of the next item, up to and including the next top-level {} block.
  // False when only whitespace and comments were left.
  bool read_item();
  // Replaces the tokens by all that are left.
  void read_all();

  std::string_view source() const { return source_; }
  const std::vector<Token>& tokens() const { return tokens_; }
  // Where the text of the current tokens starts, and where it ends: behind the last one, or at the
  // end of the source.
  uint32_t start() const { return start_; }
  uint32_t end() const { return offset_of(position_); }

 private:
  // Each reader takes the place where its token starts and returns the place behind it.
  const char* read_name_like(const char* start);
  const char* read_url(const char* start, const char* content);
  const char* read_bad_url(const char* start, const char* content);
  const char* read_number(const char* start);
  const char* read_string(const char* start);
  const char* read_hash(const char* start);
  const char* read_at_keyword(const char* start);
  const char* read_sign_or_dot(const char* start);
  const char* read_other(const char* start);

  void read(bool single_item);
  const char* skip_comments(const char* p);
  // Adds a token and returns its end.
  const char* add(TokenKind kind, const char* start, const char* end, std::string_view text);
  void open_block();
  bool close_block(const char* start);
  void close_all_blocks();

  // Reads a name, unescaped.
  const char* read_name(const char* p, std::string_view& name);
  const char* read_escaped_name(const char* start, const char* p, std::string_view& name);
  const char* append_escape(const char* p, std::string& text) const;
  std::string_view keep(std::string text) { return unescaped_.emplace_back(std::move(text)); }

  bool starts_number(const char* p) const;
  bool starts_name(const char* p) const;
  bool starts_escape(const char* p) const;
  char at(const char* p) const { return p < end_ ? *p : '\0'; }
  uint32_t offset_of(const char* p) const { return static_cast<uint32_t>(p - source_.data()); }

  std::string_view source_;
  const char* end_;
  const char* position_;
  uint32_t start_ = 0;
  bool space_before_ = false;
  std::vector<Token> tokens_;
  std::vector<uint32_t> open_blocks_;
  std::deque<std::string> unescaped_;  // names and strings that were written with a backslash
};

struct SourcePosition {
  uint32_t line;    // from 0
  uint32_t column;  // from 1, in UTF-16 code units

  bool operator==(const SourcePosition&) const = default;
};

// Turns byte offsets into lines and columns. Only warnings need them, so nothing is counted before
// the first one. Most questions are about a place behind the last one and go on from there; notes
// taken on the way keep the others cheap, also in a text of one long line.
class PositionFinder {
 public:
  explicit PositionFinder(std::string_view source) : source_(source) {}
  SourcePosition find(uint32_t offset);

 private:
  static constexpr SourcePosition start{0, 1};
  static constexpr uint32_t note_distance = 128;

  void advance(uint32_t to);

  std::string_view source_;
  uint32_t reached_ = 0;
  SourcePosition position_{0, 1};      // of reached_
  std::vector<SourcePosition> notes_;  // the position at every multiple of note_distance but 0
};

}  // namespace bo
