#include "css/parser/variables.h"

#include <algorithm>
#include <vector>

#include "css/parser/token_stream.h"

namespace bo {
namespace {

// Variables that use others twice each double the text on every level, and a variable of comments
// alone doubles the work without any text. What people write stays far below these limits.
constexpr size_t max_output = 1 << 20;
constexpr size_t max_text_read = 1 << 22;
constexpr size_t max_expansions = 1 << 16;

// Whether two tokens, or the texts of two variables, could be read as one with nothing between
// them.
bool would_fuse(const Token& first, const Token& second) {
  auto is_word = [](const Token& token) {
    return (token.kind >= TokenKind::Ident && token.kind <= TokenKind::Delim) ||
           token.is(TokenKind::Function);
  };
  return is_word(first) && (is_word(second) || second.is(TokenKind::Parenthesis));
}

class Substitution {
 public:
  explicit Substitution(const CustomPropertyContext& context) : context_(context) {}

  // Appends the text with its references replaced.
  bool expand(std::string_view text, uint32_t depth) {
    text_read_ += text.size();
    exhausted_ |= ++expansions_ > max_expansions || text_read_ > max_text_read;
    if (exhausted_) return false;
    Tokenizer tokenizer(text);
    tokenizer.read_all();
    TokenStream in(tokenizer, state_, depth);
    return copy(in);
  }

  std::string& output() { return output_; }

 private:
  bool copy(TokenStream& in) {
    uint32_t copied = in.offset();
    const Token* previous = nullptr;
    while (!in.at_end()) {
      const Token& token = in.next();
      copy_space(in.source(copied, token.start), previous && would_fuse(*previous, token));
      if (!copy_token(in, token)) return false;
      exhausted_ |= output_.size() > max_output;
      if (exhausted_) return false;
      previous = &token;
      copied = in.offset();
    }
    copy_space(in.source(copied, in.end_offset()), false);
    return true;
  }

  // Whitespace stays as it is and comments go, but not so that the tokens around them become one.
  void copy_space(std::string_view space, bool keep_apart) {
    if (space.empty()) return;
    size_t start = output_.size();
    size_t comment;
    while ((comment = space.find("/*")) != space.npos) {
      output_ += space.substr(0, comment);
      size_t end = space.find("*/", comment + 2);
      space.remove_prefix(end == space.npos ? space.size() : end + 2);
    }
    output_ += space;
    if (keep_apart && output_.size() == start) output_ += ' ';
  }

  bool copy_token(TokenStream& in, const Token& token) {
    if (token.is(TokenKind::Function) && token.text() == "var") {
      return in.nested([&] { return substitute_reference(in); });
    }
    if (token.is(TokenKind::BadString) || token.is(TokenKind::BadUrl)) return false;
    output_ += in.source(token.start, token.end);
    if (token.unterminated) output_ += token.is(TokenKind::Url) ? ')' : in.source()[token.start];
    if (!token.opens_block()) return true;
    if (!in.nested([&] { return copy(in); })) return false;
    output_ += token.is(TokenKind::Curly) ? '}' : token.is(TokenKind::Square) ? ']' : ')';
    return true;
  }

  bool substitute_reference(TokenStream& in) {
    const Token& word = in.next();
    std::string name(word.text());
    if (!word.is(TokenKind::Ident) || !name.starts_with("--") || name.size() < 3) return false;

    if (const char* value = context_.get(context_.user_data, name.c_str())) {
      if (std::ranges::find(in_progress_, name) != in_progress_.end()) {
        cycle_ = name;
        return false;
      }
      size_t start = output_.size();
      in_progress_.push_back(name);
      bool expanded = expand(value, in.depth());
      in_progress_.pop_back();
      if (expanded) {
        in.skip_rest();
        return true;
      }
      output_.resize(start);
      if (exhausted_) return false;
      if (!cycle_.empty()) {
        // Everything on the way round the circle is undefined; where it began, the fallback counts.
        context_.set(context_.user_data, name.c_str(), nullptr);
        if (cycle_ != name) return false;
        cycle_.clear();
      }
    }
    return in.accept(TokenKind::Comma) && copy(in);
  }

  const CustomPropertyContext& context_;
  ParseState state_;
  std::string output_;
  std::vector<std::string> in_progress_;
  std::string cycle_;  // the variable that was met inside its own value
  bool exhausted_ = false;
  size_t expansions_ = 0;
  size_t text_read_ = 0;
};

}  // namespace

std::optional<std::string> parse_and_substitute_var(std::string_view text,
                                                    const CustomPropertyContext& context) {
  Substitution substitution(context);
  if (!substitution.expand(text, 0)) return std::nullopt;
  return std::string(trim(substitution.output()));
}

}  // namespace bo
