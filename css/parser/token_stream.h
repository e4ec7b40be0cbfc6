// The place in a token buffer from which every grammar reads.
//
// A reader looks at peek(), takes tokens with next() or accept(), and answers with a std::optional
// or a bool. A reader that refuses says so with `return in.fail();`, and may leave the stream
// anywhere: whoever has an alternative takes a mark before the first one, or wraps it in attempt().
// The stream shows End where the block or the declaration that is being read ends, so no reader has
// to know what stands around it; "!important" is already taken off a declaration's value.
//
// next() passes a function, or any other block, together with its contents; nested(), called
// directly afterwards, reads those:
//
//   if (in.next().is(TokenKind::Function)) return in.nested([&] { return read_arguments(in); });
#pragma once

#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "css/parser/text.h"
#include "css/parser/tokenizer.h"
#include "css/sheet/records.h"

namespace bo {

// Values and selectors are trees; a longer chain of operators or combinators than this is refused,
// for whoever frees, stores or reads such a tree goes down to its end.
inline constexpr uint32_t max_tree_depth = 1000;

// What the readers of one text, and of the texts inside it, fill together.
struct ParseState {
  StrBufferPtr texts{new StrBuffer};  // of the sheet or the declarations that are being built
  std::vector<Warning> warnings = {};
  StrBufferPtr messages = {};  // of the warnings, which may outlive all else
};

class TokenStream {
 public:
  // Blocks deeper than this are refused: readers call each other as deep as the text is nested.
  static constexpr uint32_t max_depth = 128;

  // Begins at the first token in the tokenizer's buffer. `depth` is for text that takes the place
  // of something inside another text, such as the value of a variable.
  TokenStream(const Tokenizer& tokenizer, ParseState& state, uint32_t depth = 0)
      : tokenizer_(tokenizer), state_(state), positions_(tokenizer.source()), depth_(depth) {
    restart();
  }
  TokenStream(const TokenStream&) = delete;
  TokenStream& operator=(const TokenStream&) = delete;

  // Begins again after the tokenizer has filled its buffer anew.
  void restart() {
    first_offset_ = tokenizer_.start();
    tokens_ = tokenizer_.tokens().data();
    index_ = 0;
    end_ = static_cast<uint32_t>(tokenizer_.tokens().size());
  }

  bool at_end() const { return index_ == end_; }
  // References stay valid until the tokenizer reads on.
  const Token& peek() const { return index_ < end_ ? tokens_[index_] : end_token; }
  const Token& next() {
    if (index_ == end_) return end_token;
    const Token& token = tokens_[index_];
    index_ = after(index_);
    return token;
  }

  // Take the next token if it is the wanted one.
  bool accept(TokenKind kind) { return accept_if(peek().is(kind)); }
  bool accept(char delimiter) { return accept_if(peek().is(delimiter)); }
  // `lower_case_word` matches an identifier in any letter case.
  bool accept(std::string_view lower_case_word) {
    return accept_if(peek().is(TokenKind::Ident) &&
                     equals_ignoring_case(peek().text(), lower_case_word));
  }

  using Mark = uint32_t;
  Mark save() const { return index_; }
  void restore(Mark mark) { index_ = mark; }

  void skip_rest() { index_ = end_; }

  // Runs a reader and puts the stream back if it refuses.
  template <class Read>
  auto attempt(Read&& read) {
    Mark mark = save();
    auto result = read();
    if (!result) restore(mark);
    return result;
  }

  // Reads the contents of the block that next() has just passed. The reader must use them up; the
  // stream then stands behind the block, whatever the reader did.
  template <class Read>
  auto nested(Read&& read) {
    uint32_t closer = index_ - 1;
    decltype(read()) result{};
    if (depth_ == max_depth) {
      fail();
      return result;
    }
    ++depth_;
    result = read_range(tokens_[closer].partner + 1, closer, read);
    --depth_;
    index_ = closer + 1;
    return result;
  }

  // Reads what stands in front of the next `delimiter` on this level, or everything up to the end.
  // The reader must use it up; the stream then stands at the delimiter.
  template <class Read>
  auto until(TokenKind delimiter, Read&& read) {
    return until(find(delimiter), read);
  }
  template <class Read>
  auto until(Mark place, Read&& read) {
    auto result = read_range(index_, place, read);
    index_ = place;
    return result;
  }

  // Reads with the end of the range drawn in to `place`. What is left over there is the caller's.
  template <class Read>
  auto within(Mark place, Read&& read) {
    uint32_t outer_end = std::exchange(end_, place);
    auto result = read();
    end_ = outer_end;
    return result;
  }

  // Reads one item or more with commas between them. What follows the last one is left to the
  // caller.
  template <class Read>
  bool comma_list(Read&& read_item) {
    do {
      if (!read_item()) return false;
    } while (accept(TokenKind::Comma));
    return true;
  }

  // Where the next token of one of these kinds stands on this level; the end if there is none.
  template <class... Kinds>
  Mark find(Kinds... kinds) const {
    uint32_t index = index_;
    while (index < end_ && (!tokens_[index].is(kinds) && ...)) index = after(index);
    return index;
  }

  // Where "!important" stands at the end of the range; the end if it doesn't.
  Mark find_important() const {
    bool found = end_ - index_ >= 2 && tokens_[end_ - 2].is('!') &&
                 tokens_[end_ - 1].is(TokenKind::Ident) &&
                 equals_ignoring_case(tokens_[end_ - 1].text(), "important");
    return found ? end_ - 2 : end_;
  }

  // Why the last reader refused: a text if the user has to know it, and the place in the source.
  struct Error {
    std::string_view reason;
    uint32_t offset = 0;
  };
  std::nullopt_t fail(std::string_view constant_reason = {}) {
    error_ = {constant_reason, offset()};
    return std::nullopt;
  }
  // For readers that answer with a bool.
  bool refuse() {
    fail();
    return false;
  }
  const Error& error() const { return error_; }

  // Keeps a text with the sheet.
  StrRef string(std::string_view text) { return StrRef::append_to(state_.texts, text); }

  // Tells the user about a part of the source.
  void warn(std::string_view message, uint32_t from, uint32_t to);

  // Places in the source, in bytes: the end of the last token taken, the start of the next one, and
  // the end of the range that is being read, behind the whitespace there.
  uint32_t offset() const { return index_ == 0 ? first_offset_ : tokens_[index_ - 1].end; }
  uint32_t next_offset() const { return at_end() ? end_offset() : tokens_[index_].start; }
  uint32_t end_offset() const {
    return end_ < tokenizer_.tokens().size() ? tokens_[end_].start : tokenizer_.end();
  }
  std::string_view source() const { return tokenizer_.source(); }
  std::string_view source(uint32_t from, uint32_t to) const {
    return source().substr(from, to - from);
  }
  SourcePosition position(uint32_t offset) { return positions_.find(offset); }
  ParseState& state() { return state_; }
  uint32_t depth() const { return depth_; }

 private:
  static const Token end_token;

  uint32_t after(uint32_t index) const {
    return tokens_[index].opens_block() ? tokens_[index].partner + 1 : index + 1;
  }
  bool accept_if(bool wanted) {
    if (wanted) index_ = after(index_);
    return wanted;
  }

  template <class Read>
  auto read_range(uint32_t first, uint32_t last, Read& read) {
    index_ = first;
    auto result = within(last, read);
    if (result && index_ != last) {
      fail();
      result = {};
    }
    return result;
  }

  const Tokenizer& tokenizer_;
  ParseState& state_;
  PositionFinder positions_;
  const Token* tokens_;
  uint32_t first_offset_;
  uint32_t index_;
  uint32_t end_;
  uint32_t depth_;
  Error error_;
};

// Calls read(stream, state) on a text of its own.
template <class Read>
auto read_text(std::string_view text, Read&& read, uint32_t depth = 0) {
  Tokenizer tokenizer(text);
  tokenizer.read_all();
  ParseState state;
  TokenStream in(tokenizer, state, depth);
  return read(in, state);
}

}  // namespace bo
