#include "sheetc/tokenizer.h"

#include <algorithm>
#include <array>

#include "sheetc/rewrite.h"

namespace sheetc {
namespace {

// A finite automaton reads the text byte by byte. A state says where the byte stands.
enum State : uint8_t {
  kRules,  // in a list of rules or a selector
  kName,
  kId,
  kNumber,
  kDoubleQuoted,
  kSingleQuoted,
  kAt,
  kRulesSlash,
  kRulesComment,
  kRulesCommentStar,
  kPrelude,  // between "@media" and its "{"
  kPreludeEnd,
  kBlock,  // between the declarations of a rule
  kProperty,
  kBlockSlash,
  kBlockComment,
  kBlockCommentStar,
  kValue,
  kValueDoubleQuoted,
  kValueDoubleQuotedEscape,
  kValueSingleQuoted,
  kValueSingleQuotedEscape,
  kValueSlash,
  kValueComment,
  kValueCommentStar,
  kParentheses,  // in a value; they end at the first ")", so that any url fits in
  kParenthesesDoubleQuoted,
  kParenthesesDoubleQuotedEscape,
  kParenthesesSingleQuoted,
  kParenthesesSingleQuotedEscape,
  kStateCount,
};

// A transition: the next state, the kind of the token that ends here, and what else to do.
using Transition = uint32_t;
constexpr Transition kEndsBefore = 1 << 16;      // a token ends before this byte
constexpr Transition kEndsWith = 1 << 17;        // a token ends with this byte
constexpr Transition kReadAgain = 1 << 18;       // the next state reads this byte as well
constexpr Transition kSkip = 1 << 19;            // no token holds this byte
constexpr Transition kTrim = 1 << 20;            // the token loses the blanks around it
constexpr Transition kMayEndSlotWord = 1 << 21;  // the last letter of "url" or "rpx"
constexpr Transition kEndsLine = 1 << 22;
constexpr Transition kUnexpected = 1 << 23;

constexpr State NextState(Transition transition) { return State(transition & 0xff); }
constexpr Kind TokenKind(Transition transition) { return Kind(transition >> 8 & 0xff); }
constexpr bool OnlyMovesOn(Transition transition) { return transition <= 0xff; }

constexpr Transition Skip(State next) { return next | kSkip; }
constexpr Transition ReadAgain(State next) { return next | kReadAgain; }
constexpr Transition EndWith(Kind kind, State next) {
  return next | uint32_t(kind) << 8 | kEndsWith;
}
constexpr Transition EndBefore(Kind kind, State next) {
  return next | uint32_t(kind) << 8 | kEndsBefore | kReadAgain;
}

constexpr size_t kEndOfText = 256;  // the column that is read behind the last byte
using TransitionTable = std::array<std::array<Transition, 257>, kStateCount>;

constexpr std::string_view kBlanks = " \n\t\r";
constexpr std::string_view kDigits = "0123456789";
constexpr std::string_view kNameBytes = ".abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_-";

constexpr TransitionTable BuildTransitions() {
  TransitionTable table{};
  // Of the lines for a state, the last that fits a byte counts.
  const auto otherwise = [&](State state, Transition transition) { table[state].fill(transition); };
  const auto on = [&](State state, std::string_view bytes, Transition transition) {
    for (const char byte : bytes) table[state][uint8_t(byte)] = transition;
  };
  const auto punctuation = [&](State state, std::string_view bytes, State next) {
    for (const char& byte : bytes) on(state, {&byte, 1}, EndWith(KindNamed({&byte, 1}), next));
  };
  const auto comment = [&](State slash, State inside, State star, Transition end) {
    on(slash, "*", inside);
    otherwise(inside, inside);
    on(inside, "*", star);
    otherwise(star, inside);
    on(star, "*", ReadAgain(inside));
    on(star, "/", end);
  };
  const auto quoted_in_value = [&](State outside, std::string_view mark, State inside,
                                   State escape) {
    on(outside, mark, inside);
    otherwise(inside, inside);
    on(inside, mark, outside);
    on(inside, "\\", escape);
    otherwise(escape, inside);
  };

  otherwise(kRules, kUnexpected);
  table[kRules][kEndOfText] = kRules;
  on(kRules, kBlanks, Skip(kRules));
  on(kRules, kNameBytes, kName);
  on(kRules, kDigits, kNumber);
  on(kRules, "#", kId);
  on(kRules, "\"", kDoubleQuoted);
  on(kRules, "'", kSingleQuoted);
  on(kRules, "@", kAt);
  on(kRules, "/", Skip(kRulesSlash));
  on(kRules, "$", EndWith("$$"_kind, kRules));
  punctuation(kRules, "*,}[]:()~=|>+^;", kRules);
  punctuation(kRules, "{", kBlock);

  otherwise(kName, EndBefore("$NAME"_kind, kRules));
  on(kName, kNameBytes, kName);
  on(kName, kDigits, kName);

  otherwise(kId, EndBefore("$ID"_kind, kRules));
  on(kId, kNameBytes, kId);
  on(kId, kDigits, kId);

  otherwise(kNumber, EndBefore("$VALUE"_kind, kRules));
  on(kNumber, kNameBytes, kNumber);
  on(kNumber, kDigits, kNumber);
  on(kNumber, "%", EndWith("$NAME"_kind, kRules));

  // Sheets with a backslash before the closing mark exist, so it escapes nothing here.
  otherwise(kDoubleQuoted, kDoubleQuoted);
  on(kDoubleQuoted, "\"", EndWith("$VALUE"_kind, kRules));
  otherwise(kSingleQuoted, kSingleQuoted);
  on(kSingleQuoted, "'", EndWith("$VALUE"_kind, kRules));

  otherwise(kAt, EndBefore("@"_kind, kRules));
  on(kAt, kNameBytes, kName);

  // A "/" that starts no comment is dropped together with the byte behind it.
  otherwise(kRulesSlash, Skip(kRules));
  on(kRulesSlash, {"\0", 1}, kUnexpected);
  comment(kRulesSlash, kRulesComment, kRulesCommentStar, Skip(kRules));

  otherwise(kPrelude, kPrelude);
  on(kPrelude, {"\0", 1}, kUnexpected);
  table[kPrelude][kEndOfText] = kUnexpected;
  on(kPrelude, "{", EndBefore("$MULTI_EXPR"_kind, kPreludeEnd) | kTrim);
  punctuation(kPreludeEnd, "{", kRules);

  otherwise(kBlock, kUnexpected);
  on(kBlock, kBlanks, Skip(kBlock));
  on(kBlock, kNameBytes, kProperty);
  on(kBlock, "/", Skip(kBlockSlash));
  punctuation(kBlock, ":", kValue);
  punctuation(kBlock, ";", kBlock);
  punctuation(kBlock, "}", kRules);

  otherwise(kProperty, kUnexpected);
  on(kProperty, kNameBytes, kProperty);
  on(kProperty, kDigits, kProperty);
  on(kProperty, kBlanks, EndBefore("$NAME"_kind, kBlock));
  on(kProperty, ":;}", EndBefore("$NAME"_kind, kBlock));

  otherwise(kBlockSlash, Skip(kBlock));
  on(kBlockSlash, {"\0", 1}, kUnexpected);
  comment(kBlockSlash, kBlockComment, kBlockCommentStar, Skip(kBlock));

  otherwise(kValue, kValue);
  on(kValue, ";}", EndBefore("$VALUE"_kind, kBlock) | kTrim);
  on(kValue, "(", kParentheses);
  on(kValue, "lx", kValue | kMayEndSlotWord);
  on(kValue, "/", kValueSlash);
  quoted_in_value(kValue, "\"", kValueDoubleQuoted, kValueDoubleQuotedEscape);
  quoted_in_value(kValue, "'", kValueSingleQuoted, kValueSingleQuotedEscape);
  table[kValueSlash] = table[kValue];
  comment(kValueSlash, kValueComment, kValueCommentStar, kValue);

  otherwise(kParentheses, kParentheses);
  on(kParentheses, ")", kValue);
  on(kParentheses, "lx", kParentheses | kMayEndSlotWord);
  quoted_in_value(kParentheses, "\"", kParenthesesDoubleQuoted, kParenthesesDoubleQuotedEscape);
  quoted_in_value(kParentheses, "'", kParenthesesSingleQuoted, kParenthesesSingleQuotedEscape);

  for (auto& transitions : table) {
    if (!(transitions['\n'] & kReadAgain)) transitions['\n'] |= kEndsLine;
  }
  return table;
}

constexpr TransitionTable kTransitions = BuildTransitions();

// Names that the grammar knows by their text, whatever their case.
constexpr Kind kKeywords[] = {"@import"_kind,         "@charset"_kind,           "@media"_kind,
                              "@keyframes"_kind,      "@-webkit-keyframes"_kind, "@supports"_kind,
                              "nth-child"_kind,       "nth-last-child"_kind,     "nth-of-type"_kind,
                              "nth-last-of-type"_kind};

Kind KeywordOrName(std::string_view text) {
  if (text[0] != '@' && (text[0] | 0x20) != 'n') return "$NAME"_kind;
  for (const Kind keyword : kKeywords) {
    if (EqualsIgnoringCase(text, NameOf(keyword))) return keyword;
  }
  return "$NAME"_kind;
}

bool HasPrelude(Kind kind) {
  return kind == "@media"_kind || kind == "@keyframes"_kind || kind == "@-webkit-keyframes"_kind ||
         kind == "@supports"_kind;
}

bool IsTrimmed(char byte) { return byte == ' ' || byte == '\r' || byte == '\n'; }

// Takes the blanks from both ends of a token, but never its last byte.
void Trim(Token& token) {
  std::string_view& text = token.text;
  while (text.size() > 1 && IsTrimmed(text.front())) {
    ++token.position;
    ++token.column;
    if (text.front() == '\n') {
      ++token.line;
      token.column = 1;
    }
    text.remove_prefix(1);
  }
  while (text.size() > 1 && IsTrimmed(text.back())) text.remove_suffix(1);
}

class Tokenizer {
 public:
  Tokenizer(std::string_view text, std::string_view path, std::vector<Token>& tokens)
      : text_(text), path_(path), tokens_(tokens) {}

  bool Run(std::string& error) {
    while (true) {
      const Transition transition = MoveOn();
      if (position_ + steps_back_ >= kMaxSteps) {
        error = "something must be wrong";
        return false;
      }
      if (transition & kUnexpected) {
        error = UnexpectedByte();
        return false;
      }
      state_ = NextState(transition);
      if (transition & kMayEndSlotWord) FindSlotWord();
      if (transition & (kEndsBefore | kEndsWith)) EndToken(transition);
      if (transition & kReadAgain) {
        ++steps_back_;
        continue;
      }
      if (transition & kEndsLine) {
        ++line_;
        line_start_ = position_ + 1;
      }
      if (transition & kSkip) StartTokenAt(position_ + 1);
      if (position_ >= text_.size()) return true;
      ++position_;
    }
  }

 private:
  // Goes to the next byte that does more than change the state, or to the end.
  Transition MoveOn() {
    State state = state_;
    size_t position = position_;
    Transition transition = 0;
    for (; position < text_.size(); ++position) {
      transition = kTransitions[state][uint8_t(text_[position])];
      if (!OnlyMovesOn(transition)) break;
      state = NextState(transition);
    }
    state_ = state;
    position_ = position;
    return position < text_.size() ? transition : kTransitions[state][kEndOfText];
  }

  void FindSlotWord() {
    const std::string_view word = text_.substr(0, position_ + 1);
    has_slot_word_ |= word.ends_with("url") || word.ends_with("rpx");
  }

  void StartTokenAt(size_t position) {
    token_.position = uint32_t(position);
    token_.line = line_;
    token_.column = uint32_t(position - line_start_ + 1);
  }

  void EndToken(Transition transition) {
    const size_t end = transition & kEndsWith ? position_ + 1 : position_;
    if (end > token_.position) {
      token_.text = text_.substr(token_.position, end - token_.position);
      token_.kind = has_slot_word_ ? "$ESV"_kind : TokenKind(transition);
      if (transition & kTrim) Trim(token_);
      if (token_.kind == "$NAME"_kind) {
        token_.kind = KeywordOrName(token_.text);
        if (token_.kind != "$NAME"_kind) token_.text = NameOf(token_.kind);
        if (HasPrelude(token_.kind)) state_ = kPrelude;
      }
      tokens_.push_back(token_);
    }
    has_slot_word_ = false;
    StartTokenAt(end);
  }

  std::string UnexpectedByte() const {
    const char byte = position_ < text_.size() ? text_[position_] : '\0';
    std::string message(path_);
    message += '(' + std::to_string(line_) + ':' + std::to_string(position_ - line_start_ + 1);
    message += "): unexpected `";
    message += byte;
    message += "` at pos " + std::to_string(position_ + 1);
    if (position_ == 0 && (byte == '\xfe' || byte == '\xff')) {
      message += " (shoud you check if there's any BOM at the begin of file)";
    }
    return message;
  }

  const std::string_view text_;
  const std::string_view path_;
  std::vector<Token>& tokens_;
  State state_ = kRules;
  size_t position_ = 0;
  size_t steps_back_ = 0;
  uint32_t line_ = 1;
  size_t line_start_ = 0;
  Token token_{{}, {}, 0, 1, 1};  // the one being read; its text and kind are set at its end
  bool has_slot_word_ = false;
};

}  // namespace

bool GetTokens(std::string_view text, std::string_view path, std::vector<Token>& tokens,
               std::string& error) {
  // Dense text has a token for every four bytes.
  tokens.reserve(std::min(text.size(), kMaxSteps) / 4 + 1);
  return Tokenizer(text, path, tokens).Run(error);
}

}  // namespace sheetc
