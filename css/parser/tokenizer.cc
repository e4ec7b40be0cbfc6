/*
 * Splits CSS source into a flat list of tokens whose block openers and closers refer to each other
 * by index, and turns source offsets into lines and columns. The loop in read passes whitespace
 * and comments and picks a reader by the class of the next byte; the reader appends a token
 * through add and returns the pointer behind it. Until a read ends, the place in the text lives in
 * those pointers and not in position_. Token texts point into the source unless escapes had to be
 * resolved, so the source must outlive the tokens. PositionFinder works separately, walking on
 * from remembered places.
 */
#include "css/parser/tokenizer.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <charconv>

namespace bo {
namespace {

// Each class is a bit of its own, so a byte can belong to several and one mask can ask for any of
// them: '7' is digit, hex_digit and name_part at once.
enum CharClass : uint8_t { space = 1, digit = 2, hex_digit = 4, name_start = 8, name_part = 16 };

constexpr std::array<uint8_t, 256> char_classes = [] {
  std::array<uint8_t, 256> classes{};
  for (char c : {' ', '\t', '\n', '\r', '\f'}) classes[c] = space;
  for (int c = '0'; c <= '9'; ++c) classes[c] = digit | hex_digit | name_part;
  for (int c = 'a'; c <= 'z'; ++c) {
    uint8_t letter = name_start | name_part | (c <= 'f' ? hex_digit : 0);
    classes[c] = letter;
    classes[c - 'a' + 'A'] = letter;
  }
  // These bytes make up the UTF-8 sequences of characters outside ASCII. Counting them as name
  // characters lets such characters stand in names without being decoded.
  for (int c = 0x80; c <= 0xff; ++c) classes[c] = name_start | name_part;
  classes['_'] = name_start | name_part;
  // A hyphen continues a name but does not start one by itself, so read hands it to read_other,
  // which tells numbers, "-->" and names apart.
  classes['-'] = name_part;
  return classes;
}();

// Without the cast, bytes from 0x80 up would be negative indexes wherever char is signed.
bool is(char c, uint8_t wanted) { return char_classes[static_cast<unsigned char>(c)] & wanted; }
bool is_line_break(char c) { return c == '\n' || c == '\r' || c == '\f'; }

char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

// Writes a code point as one to four bytes, the first holding the top bits and each further one
// six bits. 0xe9 takes the second branch: 0xc0 | 3 and 0x80 | 0x29 give c3 a9. Surrogates are not
// checked here; append_escape replaces them beforehand.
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

// Indexed by the count of decimals. A short number has at most seven and a percent sign adds two,
// so nine is the highest index that read_number uses.
constexpr std::array<float, 10> powers_of_ten = {1e0f, 1e1f, 1e2f, 1e3f, 1e4f,
                                                 1e5f, 1e6f, 1e7f, 1e8f, 1e9f};

// For numbers with many digits or an exponent.
double read_long_number(std::string_view text) {
  // std::from_chars takes a minus sign but no plus sign.
  if (text.front() == '+') text.remove_prefix(1);
  double value = 0;
  auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  // On this error from_chars leaves value unchanged, so the text must tell too small from too
  // large: "1e-999" becomes 0 and "-1e999" becomes -DBL_MAX.
  if (result.ec == std::errc::result_out_of_range) {
    size_t exponent = text.find_first_of("eE");
    bool tiny = exponent == text.npos ? text.find('.') != text.npos : text[exponent + 1] == '-';
    value = tiny ? 0 : text.front() == '-' ? -DBL_MAX : DBL_MAX;
  }
  return value;
}

float to_float(double value) {
  // Converting a double outside the range of float is undefined, hence the clamp first: 1e300
  // becomes FLT_MAX.
  return static_cast<float>(std::clamp(value, double{-FLT_MAX}, double{FLT_MAX}));
}

TokenKind closer_of(TokenKind opener) {
  switch (opener) {
    case TokenKind::Curly:
      return TokenKind::CloseCurly;
    case TokenKind::Square:
      return TokenKind::CloseSquare;
    // Function tokens come here as well as plain parentheses, because they include their "(".
    default:
      return TokenKind::CloseParenthesis;
  }
}

}  // namespace

// Members are initialised in the order of their declaration, so source_ must be declared before
// the two pointers taken from it. Text beyond max_source_size is left out.
Tokenizer::Tokenizer(std::string_view source)
    : source_(source.substr(0, max_source_size)),
      end_(source_.data() + source_.size()),
      position_(source_.data()) {}

// Reads up to and including the first "}" that closes an outermost block, or to the end of the
// source. Tokens of the previous call are discarded; false means that nothing but whitespace and
// comments was left.
bool Tokenizer::read_item() {
  read(true);
  return !tokens_.empty();
}

void Tokenizer::read_all() { read(false); }

// Every opener has its partner when this returns: a single item ends when no block is open, and
// the other exit closes what is left.
void Tokenizer::read(bool single_item) {
  tokens_.clear();
  unescaped_.clear();
  start_ = offset_of(position_);
  const char* p = position_;
  while (true) {
    const char* space_start = p;
    while (p != end_ && is(*p, space)) ++p;
    space_before_ = p != space_start;
    if (at(p) == '/' && at(p + 1) == '*') p = skip_comments(p);
    if (p == end_) break;
    char c = *p;
    if (is(c, name_start)) {
      p = read_name_like(p);
    } else if (is(c, digit)) {
      p = read_number(p);
    } else {
      p = read_other(p);
      // A "}" that closes nothing becomes a Delim, so the kind of the token is checked too and a
      // stray brace does not end the item.
      if (c == '}' && single_item && open_blocks_.empty() &&
          tokens_.back().is(TokenKind::CloseCurly)) {
        position_ = p;
        return;
      }
    }
  }
  position_ = p;
  close_all_blocks();
}

// Passes comments and the whitespace behind them.
const char* Tokenizer::skip_comments(const char* p) {
  while (at(p) == '/' && at(p + 1) == '*') {
    size_t end = source_.find("*/", offset_of(p) + 2);
    p = end == source_.npos ? end_ : source_.data() + end + 2;
    for (; p != end_ && is(*p, space); ++p) space_before_ = true;
  }
  return p;
}

// The start and end offsets cover the token as written, while text may be just a part of it or an
// unescaped copy. Returning end lets a reader finish with the position behind its token.
inline const char* Tokenizer::add(TokenKind kind, const char* start, const char* end,
                                  std::string_view text) {
  Token& token = tokens_.emplace_back();
  token.text_start = text.data();
  token.text_length = static_cast<uint32_t>(text.size());
  token.start = offset_of(start);
  token.end = offset_of(end);
  token.kind = kind;
  token.space_before = space_before_;
  return end;
}

// --- Blocks ---

void Tokenizer::open_block() { open_blocks_.push_back(static_cast<uint32_t>(tokens_.size() - 1)); }

// A closer ends the innermost block or nothing: "( ]" leaves the parenthesis open.
bool Tokenizer::close_block(const char* start) {
  if (open_blocks_.empty()) return false;
  uint32_t opener = open_blocks_.back();
  TokenKind closer = closer_of(tokens_[opener].kind);
  char expected = closer == TokenKind::CloseCurly    ? '}'
                  : closer == TokenKind::CloseSquare ? ']'
                                                     : ')';
  if (*start != expected) return false;
  open_blocks_.pop_back();
  // The closer is not added yet, so the current size is the index it will get. For "(a)" the
  // opener 0 gets partner 2, and the closer 2 gets partner 0.
  tokens_[opener].partner = static_cast<uint32_t>(tokens_.size());
  add(closer, start, start + 1, {start, 1});
  tokens_.back().partner = opener;
  return true;
}

// Adds empty closers at the end of the source, innermost block first. "a{(b" gives tokens 0 to 3,
// then a parenthesis closer 4 with partner 2 and a curly closer 5 with partner 1.
void Tokenizer::close_all_blocks() {
  while (!open_blocks_.empty()) {
    uint32_t opener = open_blocks_.back();
    open_blocks_.pop_back();
    tokens_[opener].partner = static_cast<uint32_t>(tokens_.size());
    add(closer_of(tokens_[opener].kind), end_, end_, {});
    tokens_.back().partner = opener;
  }
}

// --- Names ---

bool Tokenizer::starts_escape(const char* p) const {
  // A backslash that is the last character or stands before a line break is no escape; callers
  // rely on a character following it.
  return at(p) == '\\' && p + 1 < end_ && !is_line_break(p[1]);
}

// After a hyphen another hyphen, a name start or an escape is needed: "--x" and "-x" start names,
// "-1" does not.
bool Tokenizer::starts_name(const char* p) const {
  if (at(p) == '-') {
    return at(p + 1) == '-' || is(at(p + 1), name_start) || starts_escape(p + 1);
  }
  return is(at(p), name_start) || starts_escape(p);
}

// Expects starts_escape(p) to hold. Appends the character meant and returns the pointer behind the
// escape: "\41 b" appends "A" and returns a pointer to the b.
const char* Tokenizer::append_escape(const char* p, std::string& text) const {
  ++p;  // the backslash
  if (!is(at(p), hex_digit)) {
    // Copies one byte. The remaining bytes of a character outside ASCII follow as ordinary text in
    // the caller's loop.
    text += *p;
    return p + 1;
  }
  const char* digits = p;
  while (p - digits < 6 && is(at(p), hex_digit)) ++p;
  uint32_t code = 0;
  std::from_chars(digits, p, code, 16);
  // One whitespace character after the digits belongs to the escape, and a CRLF pair counts as
  // one: this steps over the "\r", the next line over the "\n".
  if (at(p) == '\r' && at(p + 1) == '\n') ++p;
  if (is(at(p), space)) ++p;
  // Zero, surrogates and values above the Unicode range turn into the replacement character, so
  // append_utf8 gets valid code points.
  bool valid = code != 0 && code <= 0x10ffff && !(code >= 0xd800 && code < 0xe000);
  append_utf8(text, valid ? code : 0xfffd);
  return p;
}

// Without an escape the name is a view of the source and nothing is copied. The first escape
// passes the work on to read_escaped_name.
inline const char* Tokenizer::read_name(const char* start, std::string_view& name) {
  const char* p = start;
  while (p != end_ && is(*p, name_part)) ++p;
  if (p != end_ && *p == '\\' && starts_escape(p)) return read_escaped_name(start, p, name);
  name = {start, static_cast<size_t>(p - start)};
  return p;
}

// Copies the plain part from start to p, then goes on from the escape at p, mixing plain
// characters and escapes: "a\62 c" becomes "abc".
const char* Tokenizer::read_escaped_name(const char* start, const char* p, std::string_view& name) {
  std::string text(start, p);
  while (p != end_) {
    if (is(*p, name_part)) {
      text += *p++;
    } else if (starts_escape(p)) {
      p = append_escape(p, text);
    } else {
      break;
    }
  }
  name = keep(std::move(text));
  return p;
}

// Makes an Ident, a Function with its "(" or, for url( without a quote behind it, one token for
// the whole address. The name is compared after unescaping and in any case, so "URL(" counts too.
const char* Tokenizer::read_name_like(const char* start) {
  std::string_view name;
  const char* p = read_name(start, name);
  if (p == end_ || *p != '(') return add(TokenKind::Ident, start, p, name);
  ++p;
  if (name.size() == 3 && lower(name[0]) == 'u' && lower(name[1]) == 'r' && lower(name[2]) == 'l') {
    // This is a look ahead. For a quoted address p stays behind the "(", and the next round of
    // read sees the whitespace and sets space_before_ for the string.
    const char* content = p;
    while (is(at(content), space)) ++content;
    if (at(content) != '"' && at(content) != '\'') return read_url(start, content);
  }
  add(TokenKind::Function, start, p, name);
  open_block();
  return p;
}

// What follows the "#" decides the kind: "#fff" could be a name and is an IdHash, "#1a" is a Hash.
// The text leaves out the "#".
const char* Tokenizer::read_hash(const char* start) {
  TokenKind kind = starts_name(start + 1) ? TokenKind::IdHash : TokenKind::Hash;
  std::string_view name;
  const char* end = read_name(start + 1, name);
  return add(kind, start, end, name);
}

const char* Tokenizer::read_at_keyword(const char* start) {
  std::string_view name;
  const char* end = read_name(start + 1, name);
  return add(TokenKind::AtKeyword, start, end, name);
}

// --- Addresses and strings ---

const char* Tokenizer::read_url(const char* start, const char* content) {
  const char* p = content;
  std::string unescaped;
  bool has_escape = false;
  while (p != end_ && *p != ')' && !is(*p, space)) {
    char c = *p;
    if (c == '\\' && starts_escape(p)) {
      // The first escape copies what came before it; from then on each plain character is appended
      // as well.
      if (!has_escape) unescaped.assign(content, p);
      has_escape = true;
      p = append_escape(p, unescaped);
      continue;
    }
    bool control = static_cast<unsigned char>(c) < 0x20 || c == 0x7f;
    // The backslash here is one that starts no escape. Whitespace control characters have already
    // ended the loop.
    if (c == '"' || c == '\'' || c == '(' || c == '\\' || control) return read_bad_url(start, p);
    if (has_escape) unescaped += c;
    ++p;
  }
  // The text must be fixed before p moves over the whitespace behind the address.
  std::string_view text = has_escape ? keep(std::move(unescaped))
                                     : std::string_view(content, static_cast<size_t>(p - content));
  while (is(at(p), space)) ++p;
  // Whitespace may stand at the end of an address but not within it: "url(a b)" is a BadUrl.
  if (p != end_ && *p != ')') return read_bad_url(start, p);
  bool unterminated = p == end_;
  if (!unterminated) ++p;
  add(TokenKind::Url, start, p, text);
  tokens_.back().unterminated = unterminated;
  return p;
}

// Skips to the closing parenthesis so that reading resumes behind the whole broken address. An
// escaped ")" does not end it, and a step of two stays within the source since an escape has a
// second character.
const char* Tokenizer::read_bad_url(const char* start, const char* p) {
  while (p != end_ && *p != ')') p += starts_escape(p) ? 2 : 1;
  if (p != end_) ++p;
  return add(TokenKind::BadUrl, start, p, {start, static_cast<size_t>(p - start)});
}

// The token text has no quotes. Without a backslash it is a view of the source; otherwise each
// turn of the loop resolves one backslash and appends the plain text behind it.
const char* Tokenizer::read_string(const char* start) {
  char quote = *start;
  const char* p = start + 1;
  auto skip_plain_text = [&] {
    while (p != end_ && *p != quote && *p != '\\' && !is_line_break(*p)) ++p;
  };
  skip_plain_text();
  std::string_view text(start + 1, static_cast<size_t>(p - start - 1));
  if (at(p) == '\\') {
    std::string unescaped(text);
    while (at(p) == '\\') {
      if (starts_escape(p)) {
        p = append_escape(p, unescaped);
      } else {  // a backslash at the end of a line continues the string on the next one
        ++p;
        if (at(p) == '\r' && at(p + 1) == '\n') ++p;
        if (p != end_) ++p;
      }
      const char* plain = p;
      skip_plain_text();
      unescaped.append(plain, p);
    }
    text = keep(std::move(unescaped));
  }
  // The end of the source still yields a String, marked unterminated. A line break yields a
  // BadString and is not consumed, so it counts as whitespace before the next token.
  bool unterminated = p == end_;
  bool closed = !unterminated && *p == quote;
  if (closed) ++p;
  add(closed || unterminated ? TokenKind::String : TokenKind::BadString, start, p, text);
  tokens_.back().unterminated = unterminated;
  return p;
}

// --- Numbers ---

bool Tokenizer::starts_number(const char* p) const {
  if (at(p) == '+' || at(p) == '-') ++p;
  if (at(p) == '.') ++p;
  return is(at(p), digit);
}

const char* Tokenizer::read_number(const char* start) {
  const char* p = start;
  if (*p == '+' || *p == '-') ++p;

  // With up to seven digits both floats of a division are exact, and so is its result.
  uint64_t digits = 0;
  // With a long run of digits the sum may wrap around, but is_long is then set and the value comes
  // from the text.
  const char* first_digit = p;
  auto read_digits = [&] {
    while (p != end_ && is(*p, digit)) digits = digits * 10 + static_cast<uint64_t>(*p++ - '0');
  };
  read_digits();
  size_t decimals = 0;
  // A point without a digit behind it is not part of the number: "1." is a 1 and a Delim.
  if (at(p) == '.' && is(at(p + 1), digit)) {
    const char* point = p++;
    read_digits();
    decimals = static_cast<size_t>(p - point - 1);
  }
  // The extra one allows for the point. "1234567" and ".1234567" are short; "0.1234567" is long,
  // as leading zeros count.
  bool is_long = p - first_digit > 7 + (decimals != 0);
  if (at(p) == 'e' || at(p) == 'E') {
    const char* exponent = p + 1;
    if (at(exponent) == '+' || at(exponent) == '-') ++exponent;
    // Without digits the "e" is left to the unit, so "1em" is a Dimension and "1e3" a Number.
    if (is(at(exponent), digit)) {
      while (is(at(exponent), digit)) ++exponent;
      p = exponent;
      is_long = true;
    }
  }
  std::string_view text(start, static_cast<size_t>(p - start));
  std::string_view unit;
  TokenKind kind = TokenKind::Number;
  if (at(p) == '%') {
    ++p;
    kind = TokenKind::Percentage;
    // Takes the division by 100 into the one division below, so the value is rounded once: 12.5%
    // is 125 / 1000.
    decimals += 2;
  } else if (is(at(p), name_start) || starts_name(p)) {
    kind = TokenKind::Dimension;
    p = read_name(p, unit);
  }

  // For "12px" the text is "px"; the digits survive in number and in the offsets.
  add(kind, start, p, kind == TokenKind::Dimension ? unit : text);
  Token& token = tokens_.back();
  if (is_long) {
    double value = read_long_number(text);
    token.number = to_float(kind == TokenKind::Percentage ? value / 100 : value);
  } else {
    float value = static_cast<float>(digits);
    if (decimals != 0) value /= powers_of_ten[decimals];
    token.number = *start == '-' ? -value : value;
  }
  return p;
}

// --- The rest ---

const char* Tokenizer::read_sign_or_dot(const char* start) {
  if (starts_number(start)) return read_number(start);
  if (*start == '-') {
    // Must come before the test for a name, since "--" starts one.
    if (at(start + 1) == '-' && at(start + 2) == '>') {
      return add(TokenKind::CommentClose, start, start + 3, {start, 3});
    }
    if (starts_name(start)) return read_name_like(start);
  }
  return add(TokenKind::Delim, start, start + 1, {start, 1});
}

// Gets each byte that starts neither a plain name nor a digit. Whatever matches no case fully,
// such as a closer without its opener or a lone "#", ends as a Delim of one byte.
const char* Tokenizer::read_other(const char* start) {
  std::string_view character(start, 1);
  auto add_one = [&](TokenKind kind) { return add(kind, start, start + 1, character); };
  auto add_opener = [&](TokenKind kind) {
    add_one(kind);
    open_block();
    return start + 1;
  };
  switch (*start) {
    case ':':
      return add_one(TokenKind::Colon);
    case ';':
      return add_one(TokenKind::Semicolon);
    case ',':
      return add_one(TokenKind::Comma);
    case '(':
      return add_opener(TokenKind::Parenthesis);
    case '[':
      return add_opener(TokenKind::Square);
    case '{':
      return add_opener(TokenKind::Curly);
    case ')':
    case ']':
    case '}':
      if (close_block(start)) return start + 1;
      break;
    case '"':
    case '\'':
      return read_string(start);
    case '#':
      if (is(at(start + 1), name_part) || starts_escape(start + 1)) return read_hash(start);
      break;
    case '@':
      if (starts_name(start + 1)) return read_at_keyword(start);
      break;
    case '+':
    case '.':
    case '-':
      return read_sign_or_dot(start);
    case '<':
      if (std::string_view(start, static_cast<size_t>(end_ - start)).starts_with("<!--")) {
        return add(TokenKind::CommentOpen, start, start + 4, {start, 4});
      }
      break;
    case '~':
    case '|':
    case '^':
    case '$':
    case '*':
      if (at(start + 1) == '=') return add(TokenKind::Match, start, start + 2, {start, 2});
      break;
    case '\\':
      if (starts_escape(start)) return read_name_like(start);
      break;
    default:
      break;
  }
  return add_one(TokenKind::Delim);
}

// Goes on from the last position if the offset lies ahead. For an earlier offset it restarts at
// the nearest note before it, where notes_[k - 1] holds the position at k * note_distance.
SourcePosition PositionFinder::find(uint32_t offset) {
  if (offset < reached_) {
    const uint32_t note = offset / note_distance;
    reached_ = note * note_distance;
    position_ = note == 0 ? start : notes_[note - 1];
  }
  while (reached_ != offset) {
    const uint32_t next_note = (reached_ / note_distance + 1) * note_distance;
    advance(std::min(offset, next_note));
    // Holds just when the next note has not been taken yet, so going over the same text again adds
    // no duplicates.
    if (reached_ == (notes_.size() + 1) * note_distance) notes_.push_back(position_);
  }
  return position_;
}

// Goes no further than from one note to the next: so the counts fit into a byte, and the loops,
// which have no branches, take sixteen characters at once. With a warning at its end, all of a text
// passes through here.
void PositionFinder::advance(uint32_t to) {
  std::string_view text = source_.substr(reached_, to - reached_);
  uint8_t line_feeds = 0, other_ends = 0;
  for (const char c : text) {
    line_feeds += c == '\n';
    other_ends += (c == '\r') | (c == '\f');
  }
  if (other_ends != 0) {
    size_t line_start = 0;
    for (size_t i = 0; i < text.size(); ++i) {
      // Looks into source_ and not text, so that a CRLF split between two calls still counts as
      // one line end.
      const bool half_of_crlf =
          text[i] == '\r' && source_.substr(reached_ + i + 1).starts_with('\n');
      if (text[i] != '\n' && text[i] != '\f' && (text[i] != '\r' || half_of_crlf)) continue;
      position_ = {position_.line + 1, 1};
      line_start = i + 1;
    }
    text.remove_prefix(line_start);
  } else if (line_feeds != 0) {
    position_ = {position_.line + line_feeds, 1};
    text.remove_prefix(text.rfind('\n') + 1);
  }
  uint8_t continued = 0, beyond_basic_plane = 0;  // the latter take two code units
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    continued += (byte & 0xc0) == 0x80;
    beyond_basic_plane += byte >= 0xf0;
  }
  // Columns count UTF-16 code units: a two-byte character gives 2 - 1 = 1, a four-byte one 4 - 3 +
  // 1 = 2.
  position_.column += static_cast<uint32_t>(text.size()) - continued + beyond_basic_plane;
  reached_ = to;
}

}  // namespace bo
