/*
 * Turns CSS source into a flat list of tokens with matched blocks, and finds the line and column
 * of an offset. All readers share position_, an index into the source: each starts with it on the
 * first character of its token, moves it behind the last one and then calls add, which takes it as
 * the token's end. read drives them, choosing by the class of the next byte, and open_blocks_
 * holds the indexes of openers still waiting for a closer. Texts with escapes are stored in
 * unescaped_ and live until the next read; other texts point into the source, which must stay
 * alive.
 */
#include "css/parser/tokenizer.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <charconv>
#include <limits>

namespace bo {
namespace {

// The values are separate bits, so that is can test a byte for several classes with one table
// lookup.
enum CharClass : uint8_t { space = 1, digit = 2, hex_digit = 4, name_start = 8, name_part = 16 };

constexpr std::array<uint8_t, 256> char_classes = [] {
  std::array<uint8_t, 256> classes{};
  for (char c : {' ', '\t', '\n', '\r', '\f'}) classes[c] = space;
  for (int c = '0'; c <= '9'; ++c) classes[c] = digit | hex_digit | name_part;
  for (int c = 'a'; c <= 'z'; ++c) {
    // The letters a to f serve as hex digits too, which append_escape needs; the same entry is
    // stored for the capital letter.
    uint8_t letter = name_start | name_part | (c <= 'f' ? hex_digit : 0);
    classes[c] = letter;
    classes[c - 'a' + 'A'] = letter;
  }
  // Every byte of a UTF-8 sequence outside ASCII counts as a name character, so such text passes
  // through names undecoded.
  for (int c = 0x80; c <= 0xff; ++c) classes[c] = name_start | name_part;
  classes['_'] = name_start | name_part;
  classes['-'] = name_part;
  return classes;
}();

bool is(char c, uint8_t wanted) { return char_classes[static_cast<unsigned char>(c)] & wanted; }
bool is_line_break(char c) { return c == '\n' || c == '\r' || c == '\f'; }

char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

// The ranges are those of UTF-8 with one, two, three and four bytes. The replacement character
// 0xfffd takes the third branch and becomes ef bf bd.
void append_utf8(std::string& text, uint32_t code) {
  if (code < 0x80) {
    text += static_cast<char>(code);
  } else if (code < 0x800) {
    text += static_cast<char>(0xc0 | code >> 6);
    text += static_cast<char>(0x80 | (code & 0x3f));
  } else if (code < 0x10000) {
    text += static_cast<char>(0xe0 | code >> 12);
    text += static_cast<char>(0x80 | (code >> 6 & 0x3f));
    text += static_cast<char>(0x80 | (code & 0x3f));
  } else {
    text += static_cast<char>(0xf0 | code >> 18);
    text += static_cast<char>(0x80 | (code >> 12 & 0x3f));
    text += static_cast<char>(0x80 | (code >> 6 & 0x3f));
    text += static_cast<char>(0x80 | (code & 0x3f));
  }
}

// Powers up to 1e10 are exact as floats, because 5^10 = 9765625 is below 2^24. read_number checks
// the size of this table before it uses a count of decimals as index.
constexpr std::array<float, 11> powers_of_ten = {1e0f, 1e1f, 1e2f, 1e3f, 1e4f, 1e5f,
                                                 1e6f, 1e7f, 1e8f, 1e9f, 1e10f};

// For numbers with many digits or an exponent.
double read_long_number(std::string_view text) {
  // The sign has to go because std::from_chars does not accept a leading plus.
  if (text.front() == '+') text.remove_prefix(1);
  double value = 0;
  auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  // The value is left unchanged in this case, so the direction is read from the text: a negative
  // exponent as in "1e-999" gives 0, while "1e999" gives DBL_MAX.
  if (result.ec == std::errc::result_out_of_range) {
    size_t exponent = text.find_first_of("eE");
    bool tiny = exponent == text.npos ? text.find('.') != text.npos : text[exponent + 1] == '-';
    value = tiny ? 0 : text.front() == '-' ? -DBL_MAX : DBL_MAX;
  }
  return value;
}

// The nearest value that the type can hold.
template <class T>
T narrow(double value) {
  using Limits = std::numeric_limits<T>;
  // A cast of a value outside the range of the type would be undefined. For integers the cast also
  // cuts off the fraction.
  return static_cast<T>(std::clamp(value, double{Limits::lowest()}, double{Limits::max()}));
}

TokenKind closer_of(TokenKind opener) {
  switch (opener) {
    case TokenKind::Curly:
      return TokenKind::CloseCurly;
    case TokenKind::Square:
      return TokenKind::CloseSquare;
    // Covers Function as well as Parenthesis, as both are ended by ")".
    default:
      return TokenKind::CloseParenthesis;
  }
}

}  // namespace

// Cutting the source bounds all offsets by max_source_size; they are kept as uint32_t.
Tokenizer::Tokenizer(std::string_view source) : source_(source.substr(0, max_source_size)) {}

// One call yields the tokens up to the "}" of the next outermost curly block, or all the rest.
// Call it until it returns false, and use the tokens before the next call, which clears them.
bool Tokenizer::read_item() {
  read(true);
  return !tokens_.empty();
}

void Tokenizer::read_all() { read(false); }

// Clearing unescaped_ together with tokens_ matters, since tokens point to the strings in it.
void Tokenizer::read(bool single_item) {
  tokens_.clear();
  unescaped_.clear();
  start_ = position_;
  while (true) {
    bool space_before = skip_space_and_comments();
    if (position_ == source_.size()) break;
    // Each branch below adds exactly one token, so this is the index of the token that gets
    // space_before.
    size_t index = tokens_.size();
    char c = source_[position_];
    if (is(c, name_start)) {
      read_name_like();
    } else if (is(c, digit)) {
      read_number();
    } else {
      read_other();
    }
    tokens_[index].space_before = space_before;
    // An outermost "}" that matched its opener ends the item. A stray one is a Delim and reading
    // goes on.
    if (single_item && c == '}' && open_blocks_.empty() && tokens_[index].is(TokenKind::CloseCurly))
      return;
  }
  // Reached at the end of the source, so the closers added here are empty and lie at its end.
  close_all_blocks();
}

// Reports whether any whitespace stood before, between or behind the comments. Comments alone give
// false.
bool Tokenizer::skip_space_and_comments() {
  bool found_space = false;
  while (true) {
    while (position_ < source_.size() && is(source_[position_], space)) {
      ++position_;
      found_space = true;
    }
    if (at(position_) != '/' || at(position_ + 1) != '*') return found_space;
    size_t end = source_.find("*/", position_ + 2);
    position_ = static_cast<uint32_t>(end == source_.npos ? source_.size() : end + 2);
  }
}

// position_ must already stand behind the token. Readers of names and escaped texts replace the
// text through the returned reference, which they must do before another token is added, as the
// list may then move.
Token& Tokenizer::add(TokenKind kind, uint32_t start, uint32_t text_start, uint32_t text_end) {
  Token& token = tokens_.emplace_back();
  token.text_start = source_.data() + text_start;
  token.text_length = text_end - text_start;
  token.start = start;
  token.end = position_;
  token.kind = kind;
  return token;
}

// For tokens whose text is exactly what stands in the source; moves position_ by length before
// adding.
void Tokenizer::add_delimiter(TokenKind kind, uint32_t length) {
  uint32_t start = position_;
  position_ += length;
  add(kind, start, start, position_);
}

// The argument must be an element of tokens_, because its index is computed from its address. An
// index stays right when the list grows, a pointer might not.
void Tokenizer::open_block(Token& opener) {
  open_blocks_.push_back(static_cast<uint32_t>(&opener - tokens_.data()));
}

// A closer ends the innermost block or nothing: "( ]" leaves the parenthesis open.
bool Tokenizer::close_block(TokenKind closer) {
  if (open_blocks_.empty()) return false;
  uint32_t opener = open_blocks_.back();
  // On a mismatch nothing changes, and read_other makes the character a Delim.
  if (closer_of(tokens_[opener].kind) != closer) return false;
  open_blocks_.pop_back();
  // The size is taken before the closer is added, so it is the closer's index.
  tokens_[opener].partner = static_cast<uint32_t>(tokens_.size());
  add_delimiter(closer, 1);
  tokens_.back().partner = opener;
  return true;
}

// Works from the innermost block outwards, so the added closers nest properly: after "[(" comes a
// closer for the parenthesis, then one for the bracket.
void Tokenizer::close_all_blocks() {
  while (!open_blocks_.empty()) {
    uint32_t opener = open_blocks_.back();
    open_blocks_.pop_back();
    tokens_[opener].partner = static_cast<uint32_t>(tokens_.size());
    add(closer_of(tokens_[opener].kind), position_, position_, position_).partner = opener;
  }
}

bool Tokenizer::starts_escape(uint32_t start) const {
  // A line break after the backslash rules out an escape; read_string treats that pair as a
  // continued line instead.
  return at(start) == '\\' && start + 1 < source_.size() && !is_line_break(source_[start + 1]);
}

// Looks ahead without moving position_: "-a", "--" and "\61" start names, "-" and "-5" do not.
bool Tokenizer::starts_name(uint32_t start) const {
  if (at(start) == '-') {
    return at(start + 1) == '-' || is(at(start + 1), name_start) || starts_escape(start + 1);
  }
  return is(at(start), name_start) || starts_escape(start);
}

// A sign and a point may come first, but a digit must follow: "+.5" is a number, "+." is not.
bool Tokenizer::starts_number(uint32_t start) const {
  if (at(start) == '+' || at(start) == '-') ++start;
  if (at(start) == '.') ++start;
  return is(at(start), digit);
}

// Call it with position_ on a backslash for which starts_escape holds. Resolves the escape into
// text and leaves position_ behind it.
void Tokenizer::append_escape(std::string& text) {
  ++position_;  // the backslash
  if (!is(at(position_), hex_digit)) {
    // Takes a single byte; the others of a longer UTF-8 sequence are picked up by the caller as
    // plain text.
    text += source_[position_++];
    return;
  }
  uint32_t code = 0;
  const char* digits = source_.data() + position_;
  // Six digits at most belong to the escape, so "\0000411" is "A" followed by "1". The largest
  // value, 0xffffff, fits into code easily.
  uint32_t length = 0;
  while (length < 6 && is(at(position_ + length), hex_digit)) ++length;
  std::from_chars(digits, digits + length, code, 16);
  position_ += length;
  // Whitespace directly behind the digits is swallowed once, with CRLF as one unit.
  if (at(position_) == '\r' && at(position_ + 1) == '\n') ++position_;
  if (is(at(position_), space)) ++position_;
  bool valid = code != 0 && code <= 0x10ffff && !(code >= 0xd800 && code < 0xe000);
  append_utf8(text, valid ? code : 0xfffd);
}

// The result points into the stored string. Short strings may hold their characters inside the
// object, so unescaped_ must be a container that leaves its elements in place when it grows.
Tokenizer::Name Tokenizer::keep(std::string text) {
  const std::string& kept = unescaped_.emplace_back(std::move(text));
  return {kept.data(), static_cast<uint32_t>(kept.size())};
}

Tokenizer::Name Tokenizer::read_name() {
  uint32_t start = position_;
  while (position_ < source_.size() && is(source_[position_], name_part)) ++position_;
  // The common case needs no copy, since the name is just a stretch of the source.
  if (!starts_escape(position_)) return {source_.data() + start, position_ - start};

  std::string text(source_.substr(start, position_ - start));
  while (position_ < source_.size()) {
    if (is(source_[position_], name_part)) {
      text += source_[position_++];
    } else if (starts_escape(position_)) {
      append_escape(text);
    } else {
      break;
    }
  }
  return keep(std::move(text));
}

// Also entered for names that start with a hyphen or an escape. Function text is the name alone,
// though the token ends behind the "(".
void Tokenizer::read_name_like() {
  uint32_t start = position_;
  Name name = read_name();
  TokenKind kind = TokenKind::Ident;
  if (at(position_) == '(') {
    ++position_;
    kind = TokenKind::Function;
    if (name.length == 3 && lower(name.text[0]) == 'u' && lower(name.text[1]) == 'r' &&
        lower(name.text[2]) == 'l') {
      // content looks past the whitespace while position_ stays put. For url( "a") the result is a
      // Function, and the string is read as a token of its own.
      uint32_t content = position_;
      while (is(at(content), space)) ++content;
      if (at(content) != '"' && at(content) != '\'') return read_url(start);
    }
  }
  Token& token = add(kind, start, start, start);
  token.text_start = name.text;
  token.text_length = name.length;
  if (kind == TokenKind::Function) open_block(token);
}

// Starts behind the "(" and takes everything up to the ")" as one token, so no block is opened. At
// the end of the source it still gives a Url, marked unterminated.
void Tokenizer::read_url(uint32_t start) {
  while (is(at(position_), space)) ++position_;
  uint32_t text_start = position_;
  std::string unescaped;
  bool has_escape = false;
  while (position_ < source_.size() && source_[position_] != ')' &&
         !is(source_[position_], space)) {
    char c = source_[position_];
    if (c == '\\' && starts_escape(position_)) {
      // Until the first escape the offsets describe the text well enough; from here on a copy is
      // built.
      if (!has_escape) unescaped = source_.substr(text_start, position_ - text_start);
      has_escape = true;
      append_escape(unescaped);
      continue;
    }
    bool control = static_cast<unsigned char>(c) < 0x20 || c == 0x7f;
    // Quotes, an opening parenthesis, a backslash without an escape or a control character spoil
    // the whole address.
    if (c == '"' || c == '\'' || c == '(' || c == '\\' || control) return read_bad_url(start);
    if (has_escape) unescaped += c;
    ++position_;
  }
  // Remembered before trailing whitespace is passed, so "url( a )" has the text "a".
  uint32_t text_end = position_;
  while (is(at(position_), space)) ++position_;
  if (position_ < source_.size() && source_[position_] != ')') return read_bad_url(start);
  bool terminated = position_ < source_.size();
  if (terminated) ++position_;
  Token& token = add(TokenKind::Url, start, text_start, text_end);
  token.unterminated = !terminated;
  if (has_escape) {
    Name name = keep(std::move(unescaped));
    token.text_start = name.text;
    token.text_length = name.length;
  }
}

void Tokenizer::read_bad_url(uint32_t start) {
  while (position_ < source_.size() && source_[position_] != ')') {
    // An escape is passed as a pair, so "\)" does not end the address.
    position_ += starts_escape(position_) ? 2 : 1;
  }
  if (position_ < source_.size()) ++position_;
  add(TokenKind::BadUrl, start, start, position_);
}

// Ends at the matching quote, at a line break or at the end of the source. The other kind of quote
// is plain text.
void Tokenizer::read_string() {
  uint32_t start = position_;
  char quote = source_[position_++];
  auto skip_plain_text = [&] {
    while (position_ < source_.size()) {
      char c = source_[position_];
      if (c == quote || c == '\\' || is_line_break(c)) return;
      ++position_;
    }
  };
  skip_plain_text();
  std::string unescaped;
  bool has_escape = at(position_) == '\\';
  if (has_escape) {
    unescaped = source_.substr(start + 1, position_ - start - 1);
    // Each turn handles one backslash and the plain text up to the next stop; a continued line
    // adds nothing to the text.
    while (at(position_) == '\\') {
      if (starts_escape(position_)) {
        append_escape(unescaped);
      } else {  // a backslash at the end of a line continues the string on the next one
        ++position_;
        if (at(position_) == '\r' && at(position_ + 1) == '\n') ++position_;
        if (position_ < source_.size()) ++position_;
      }
      uint32_t plain = position_;
      skip_plain_text();
      unescaped += source_.substr(plain, position_ - plain);
    }
  }
  uint32_t text_end = position_;
  bool unterminated = position_ == source_.size();
  bool closed = at(position_) == quote;
  if (closed) ++position_;
  // Only a line break in the way makes a BadString. It stays unread, so the next token has space
  // before it.
  TokenKind kind = closed || unterminated ? TokenKind::String : TokenKind::BadString;
  Token& token = add(kind, start, start + 1, text_end);
  token.unterminated = unterminated;
  if (has_escape) {
    Name name = keep(std::move(unescaped));
    token.text_start = name.text;
    token.text_length = name.length;
  }
}

// Reads sign, digits, decimals, exponent and then a percent sign or unit. Short numbers are
// computed from digits directly; the others are read again from the text as double.
void Tokenizer::read_number() {
  uint32_t start = position_;
  char sign = source_[position_];
  if (sign == '+' || sign == '-') ++position_;

  // Up to 2^24 and with up to ten decimals a number is exact when two floats are divided.
  uint64_t digits = 0;
  bool is_long = false;
  auto read_digits = [&] {
    uint32_t first = position_;
    for (; is(at(position_), digit); ++position_) {
      digits = digits * 10 + static_cast<uint64_t>(source_[position_] - '0');
      is_long |= digits > 1u << 24;
      // Holding digits at a fixed value above the limit prevents overflow, however many digits
      // follow. Leading zeros do not count: "0.0000001" stays short, as 1 / 1e7.
      if (is_long) digits = 1u << 25;
    }
    return position_ - first;
  };
  read_digits();
  uint32_t decimals = 0;
  if (at(position_) == '.' && is(at(position_ + 1), digit)) {
    ++position_;
    decimals = read_digits();
  }
  // Must be decided before a percent sign adds to decimals. "1.0" is no integer, and the exponent
  // below rules out "1e3" too.
  bool is_integer = decimals == 0;
  if (at(position_) == 'e' || at(position_) == 'E') {
    uint32_t exponent = position_ + 1;
    if (at(exponent) == '+' || at(exponent) == '-') ++exponent;
    // An "e" without digits is the start of a unit, as in "2em".
    if (is(at(exponent), digit)) {
      while (is(at(exponent), digit)) ++exponent;
      position_ = exponent;
      is_integer = false;
      is_long = true;
    }
  }
  uint32_t number_end = position_;

  TokenKind kind = TokenKind::Number;
  Name unit{source_.data() + start, number_end - start};
  if (at(position_) == '%') {
    ++position_;
    kind = TokenKind::Percentage;
    // Dividing by 100 becomes two more decimals, so 50% is 50 / 100 in a single division and is
    // rounded once.
    decimals += 2;
  } else if (starts_name(position_)) {
    kind = TokenKind::Dimension;
    unit = read_name();
  }

  Token& token = add(kind, start, start, number_end);
  // The text of a Dimension is its unit; for the other kinds it is the number as written, without
  // the percent sign.
  token.text_start = unit.text;
  token.text_length = unit.length;
  token.is_integer = is_integer;
  // The second test keeps the index within the table: nine decimals and a percent sign make eleven
  // and take this path.
  if (is_long || decimals >= powers_of_ten.size()) {
    double value = read_long_number(source_.substr(start, number_end - start));
    token.number = narrow<float>(kind == TokenKind::Percentage ? value / 100 : value);
    // Taken from the double, since a float would lose digits: 16777217 stays exact here while
    // number becomes 16777216.
    token.integer = narrow<int32_t>(value);
  } else {
    float value = static_cast<float>(digits) / powers_of_ten[decimals];
    token.number = sign == '-' ? -value : value;
    token.integer = static_cast<int32_t>(token.number);
  }
}

// The "#" is passed first, so the kind depends on the character behind it: "#a1" is an IdHash,
// "#1a" a Hash. read_other has made sure that the name is not empty.
void Tokenizer::read_hash() {
  uint32_t start = position_++;
  TokenKind kind = starts_name(position_) ? TokenKind::IdHash : TokenKind::Hash;
  Name name = read_name();
  Token& token = add(kind, start, start, start);
  token.text_start = name.text;
  token.text_length = name.length;
}

void Tokenizer::read_at_keyword() {
  uint32_t start = position_++;
  Name name = read_name();
  Token& token = add(TokenKind::AtKeyword, start, start, start);
  token.text_start = name.text;
  token.text_length = name.length;
}

// Cases that finish a token themselves return; those that break leave kind for the single
// character added at the end, which is Delim unless a case changed it.
void Tokenizer::read_other() {
  char c = source_[position_];
  char next = at(position_ + 1);
  TokenKind kind = TokenKind::Delim;
  switch (c) {
    case ':':
      kind = TokenKind::Colon;
      break;
    case ';':
      kind = TokenKind::Semicolon;
      break;
    case ',':
      kind = TokenKind::Comma;
      break;
    case '(':
      kind = TokenKind::Parenthesis;
      break;
    case '[':
      kind = TokenKind::Square;
      break;
    case '{':
      kind = TokenKind::Curly;
      break;
    case ')':
      if (close_block(TokenKind::CloseParenthesis)) return;
      break;
    case ']':
      if (close_block(TokenKind::CloseSquare)) return;
      break;
    case '}':
      if (close_block(TokenKind::CloseCurly)) return;
      break;
    case '"':
    case '\'':
      return read_string();
    case '#':
      if (is(next, name_part) || starts_escape(position_ + 1)) return read_hash();
      break;
    case '@':
      if (starts_name(position_ + 1)) return read_at_keyword();
      break;
    case '+':
    case '.':
    case '-':
      if (starts_number(position_)) return read_number();
      if (c != '-') break;
      // Has to precede the test for a name, because "--" would pass as the start of one.
      if (next == '-' && at(position_ + 2) == '>') return add_delimiter(TokenKind::CommentClose, 3);
      if (starts_name(position_)) return read_name_like();
      break;
    case '<':
      // Near the end of the source substr gives fewer characters, and the comparison simply fails.
      if (source_.substr(position_, 4) == "<!--") {
        return add_delimiter(TokenKind::CommentOpen, 4);
      }
      break;
    case '~':
    case '|':
    case '^':
    case '$':
    case '*':
      if (next == '=') return add_delimiter(TokenKind::Match, 2);
      break;
    case '\\':
      if (starts_escape(position_)) return read_name_like();
      break;
    default:
      break;
  }
  add_delimiter(kind, 1);
  // The opener must be in the list before open_block can work out its index.
  if (tokens_.back().opens_block()) open_block(tokens_.back());
}

// Keeps the position at every multiple of note_distance in notes_, filled as far as requests have
// needed, so a lookup walks less than one such distance from the nearest note. offset must not
// exceed the size of the source, as the bytes are read unchecked.
SourcePosition PositionFinder::find(uint32_t offset) {
  auto advance = [&](SourcePosition position, uint32_t from, uint32_t to) {
    for (uint32_t i = from; i < to; ++i) {
      auto c = static_cast<unsigned char>(source_[i]);
      // The "\r" of a CRLF is left to its "\n". Looking into source_ beyond to keeps this right
      // when a note falls between the two.
      bool half_of_crlf = c == '\r' && i + 1 < source_.size() && source_[i + 1] == '\n';
      if (c == '\n' || c == '\f' || (c == '\r' && !half_of_crlf)) {
        ++position.line;
        position.column = 1;
      } else if (c < 0x80 || c >= 0xc0) {
        position.column += c >= 0xf0 ? 2 : 1;  // beyond the basic plane stand two code units
      }
    }
    return position;
  };
  if (notes_.empty()) notes_.push_back({0, 1});
  uint32_t note = offset / note_distance;
  while (notes_.size() <= note) {
    uint32_t reached = static_cast<uint32_t>(notes_.size() - 1) * note_distance;
    notes_.push_back(advance(notes_.back(), reached, reached + note_distance));
  }
  return advance(notes_[note], note * note_distance, offset);
}

}  // namespace bo
