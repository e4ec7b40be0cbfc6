/*
 * Turns the tokens of a selector list into a Selector whose fragments are the rightmost compounds
 * of its alternatives. read_list() splits the range at commas and gives each part to a
 * ComplexSelector, which takes simple selectors from left to right; at a combinator the compound
 * so far moves into the relation of the next one. The arguments of :not() and :nth-child() come
 * back into read_list(), so nested lists share one SelectorScratch, and a level may take or remove
 * only what lies above the sizes it found there. The depth is passed outwards with the fragments,
 * so that max_tree_depth bounds the nested tree as a whole.
 */
#include "css/parser/selectors.h"

#include <algorithm>
#include <charconv>

namespace bo {
namespace {

struct SelectorTree {
  Selector selector;
  uint32_t depth = 0;  // compounds and negations that hang on each other
};

// `in_function` is for the arguments of :not() and :nth-child().
std::optional<SelectorTree> read_list(TokenStream& in, SelectorScratch& scratch, bool in_function);

SelectorFragment negation_of(SelectorFragment fragment) {
  SelectorFragment result;
  result.pseudo_classes = PseudoClassesType(as<PseudoClassesType::NotExpr>,
                                            Array<SelectorFragment>::of(std::move(fragment)));
  return result;
}

// What a pseudo-class rules out: the list of :not(), or for any other p the list of :not(:not(p)).
Array<SelectorFragment> excluded_by(PseudoClassesType pseudo_class) {
  // Taking the list out of a :not() instead of wrapping it spares two levels: :not(.a, .b) gives
  // [.a, .b], while :empty gives [:not(:empty)].
  if (pseudo_class.is(PseudoClassesType::NotExpr)) {
    return std::move(pseudo_class.get<PseudoClassesType::NotExpr>());
  }
  SelectorFragment fragment;
  fragment.pseudo_classes = std::move(pseudo_class);
  return Array<SelectorFragment>::of(negation_of(std::move(fragment)));
}

// The argument of :nth-child() up to "of": odd, even, 3, -n+3, 2n + 1.
struct Nth {
  int32_t step;
  int32_t offset;
};
// Uses up the text from the front: step, n, sign, offset. Without an n the number is the offset
// and the step is 0, so "3" gives {0, 3}. A lone sign or nothing in front of the n counts as 1, so
// "-n+3" gives {-1, 3}. Anything left over at the end refuses the whole text.
std::optional<Nth> parse_nth(std::string_view text) {
  if (equals_ignoring_case(text, "odd")) return Nth{2, 1};
  if (equals_ignoring_case(text, "even")) return Nth{2, 0};
  auto skip_space = [&] {
    size_t length = text.find_first_not_of(" \t\r\n\f");
    text.remove_prefix(std::min(length, text.size()));
  };
  // An integer with an optional sign; beyond the range lies its limit.
  auto read_integer = [&](int32_t if_only_a_sign) -> std::optional<int32_t> {
    bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    size_t length = std::min(text.find_first_not_of("0123456789"), text.size());
    if (length == 0) return negative ? -if_only_a_sign : if_only_a_sign;
    // from_chars() leaves the value as it is when the digits overflow 64 bits, so a limit has to
    // be there beforehand.
    int64_t value = INT32_MAX;
    std::from_chars(text.data(), text.data() + length, value);
    text.remove_prefix(length);
    // The negative side reaches one further: 2147483648 stays with a minus and becomes INT32_MIN,
    // without one it is cut to INT32_MAX.
    value = std::min<int64_t>(value, int64_t{INT32_MAX} + negative);
    return static_cast<int32_t>(negative ? -value : value);
  };
  if (text.empty()) return std::nullopt;
  // Has to be looked up before read_integer() uses up the text: it tells "+3" from a lone "+", for
  // which read_integer(1) returns a number too.
  bool has_digits = text.find_first_of("0123456789") != text.npos;
  int32_t first = *read_integer(1);
  if (text.empty()) return has_digits ? std::optional(Nth{0, first}) : std::nullopt;
  if (text[0] != 'n' && text[0] != 'N') return std::nullopt;
  text.remove_prefix(1);
  skip_space();
  if (text.empty()) return Nth{first, 0};
  if (text[0] != '+' && text[0] != '-') return std::nullopt;
  bool negative = text[0] == '-';
  text.remove_prefix(1);
  skip_space();
  // A digit must come next, which refuses "2n + -1". It also means that the offset is not negative
  // here, so negating it below cannot overflow.
  if (text.empty() || text[0] < '0' || text[0] > '9') return std::nullopt;
  int32_t offset = *read_integer(0);
  if (!text.empty()) return std::nullopt;
  return Nth{first, negative ? -offset : offset};
}

// Reads one alternative of a list.
class ComplexSelector {
 public:
  ComplexSelector(TokenStream& in, SelectorScratch& scratch, bool in_function)
      : in_(in),
        scratch_(scratch),
        in_function_(in_function),
        first_class_(scratch.classes.size()),
        start_(in.next_offset()) {}

  // False if the selector was refused; what it left in the scratch lists is the caller's to remove.
  bool read() {
    if (in_.at_end()) return refuse_unterminated();
    while (!in_.at_end()) {
      // After :host or a pseudo-element nothing more may come, so "view::before.a" ends here. The
      // comma of a list does not get this far, as read_list() stops each alternative in front of
      // it.
      if (before_ == Before::End) return refuse_unterminated();
      if (!read_simple_selector(in_.next())) return false;
    }
    finish_compound();
    return true;
  }

  SelectorFragment& fragment() { return compound_; }
  uint32_t depth() const { return depth_; }

 private:
  // What stands in front of the next simple selector.
  enum class Before {
    Start,
    Compound,
    // join_compound() recognizes a combinator by its range, so these four have to stay together,
    // with Space first and SubsequentSibling last.
    Space,
    Child,
    NextSibling,
    SubsequentSibling,
    Universal,
    Negation,
    End,  // nothing may follow
  };

  bool read_simple_selector(const Token& token) {
    bool in_compound = before_ == Before::Compound || before_ == Before::Negation;
    // A space is a combinator only until an explicit one shows up. In "a > b" the space before >
    // sets Space, read_combinator() replaces it with Child, and the space before b changes
    // nothing, as before_ is no longer in a compound.
    if (in_compound && token.space_before) before_ = Before::Space;
    switch (token.kind) {
      case TokenKind::CommentOpen:
      case TokenKind::CommentClose:
        return true;
      case TokenKind::Ident:
        if (!join_compound()) return false;
        compound_.tag_name = in_.string(token.text());
        return true;
      case TokenKind::IdHash:
        if (!join_compound()) return false;
        compound_.id = in_.string(token.text());
        return true;
      case TokenKind::Colon:
        return read_pseudo();
      case TokenKind::Hash:
        return refuse_token("Illegal ID selector", token);
      case TokenKind::Square:
        in_.warn("Invalid Selectors: Unsupported Attribute Selector.", token.start, token.end);
        return false;
      case TokenKind::Delim:
        switch (*token.text_start) {
          case '.':
            return read_class(token);
          case '*':
            return read_universal(token);
          case '>':
            return read_combinator(Before::Child, token);
          case '+':
            return read_combinator(Before::NextSibling, token);
          case '~':
            return read_combinator(Before::SubsequentSibling, token);
          default:
            break;
        }
        [[fallthrough]];
      default:
        return refuse_token("Unsupported selector", token);
    }
  }

  bool read_class(const Token& dot) {
    const Token& name = in_.next();
    if (!name.is(TokenKind::Ident)) {
      return refuse("Illegal classes name", dot.start, std::max(dot.end, name.end));
    }
    if (!join_compound()) return false;
    scratch_.classes.push_back(in_.string(name.text()));
    return true;
  }

  bool read_combinator(Before combinator, const Token& token) {
    if (before_ == Before::Start) {
      std::string problem = "Child combinator (";
      problem.append(token.text()).append(") needs to appear after selector");
      return refuse_token(problem, token);
    }
    before_ = combinator;
    return true;
  }

  bool read_universal(const Token& token) {
    switch (before_) {
      case Before::Compound:
        return refuse_token(
            "Universal selector (*) must be the first selector in the compound selector", token);
      case Before::Start:
      case Before::Universal:
      case Before::Negation:
        // The star adds no condition to the compound. Only before_ notes it, so that in "*.a" the
        // class joins the same compound.
        before_ = Before::Universal;
        return true;
      default:
        // After a combinator the star needs a compound of its own: "a > *" ends as an empty
        // compound whose direct parent is a.
        return join_compound();
    }
  }

  // After a combinator, everything so far becomes the left side of a new compound.
  bool join_compound() {
    // Tag, id and class call this before they write to compound_, or they would land in the
    // compound on the left of the combinator.
    Before combinator = std::exchange(before_, Before::Compound);
    if (combinator < Before::Space || combinator > Before::SubsequentSibling) return true;
    if (!deepen(depth_ + 1)) return false;
    finish_compound();
    Box<SelectorFragment> left(std::move(compound_));
    compound_ = SelectorFragment();
    SelectorRelationType& relation = compound_.relation;
    using Relation = SelectorRelationType;
    switch (combinator) {
      case Before::Space:
        relation = Relation(as<Relation::Ancestor>, std::move(left));
        break;
      case Before::Child:
        relation = Relation(as<Relation::DirectParent>, std::move(left));
        break;
      case Before::NextSibling:
        relation = Relation(as<Relation::NextSibling>, std::move(left));
        break;
      default:
        relation = Relation(as<Relation::SubsequentSibling>, std::move(left));
        break;
    }
    return true;
  }

  void finish_compound() {
    if (scratch_.classes.size() == first_class_) return;
    // Classes gather in the scratch list above first_class_. Taking them has to leave the list at
    // that mark, since the next compound starts from it again.
    compound_.classes = Array<StrRef>::take(scratch_.classes, first_class_);
  }

  bool deepen(uint32_t depth) {
    // The longest branch counts, not the sum: a further compound passes depth_ + 1, an argument
    // its own depth plus the levels around it.
    depth_ = std::max(depth_, depth);
    return depth_ <= max_tree_depth || refuse_item("Unsupported selector", in_.offset());
  }

  bool read_pseudo() {
    // Only the start, a compound or a :not() may stand in front, so a colon after a space, a
    // combinator or a star is refused. add() relies on this: it does not call join_compound(), and
    // a waiting combinator would be lost.
    if (before_ != Before::Start && before_ != Before::Compound && before_ != Before::Negation) {
      return refuse_item("Unsupported selector", in_.offset());
    }
    const Token& name = in_.next();
    if (!name.space_before) {
      if (name.is(TokenKind::Function)) return read_function(name);
      // Straight after :not() only a function gets through, and read_function() narrows that to
      // another :not(). A class in between lifts this, as join_compound() puts the state back to
      // Compound.
      if (before_ != Before::Negation) {
        if (name.is(TokenKind::Ident)) return read_pseudo_class(name);
        if (name.is(TokenKind::Colon)) return read_pseudo_element();
      }
    }
    return refuse_item("Unsupported selector", std::max(in_.offset(), name.end));
  }

  bool read_pseudo_class(const Token& token) {
    std::string_view name = token.text();
    auto is = [&](std::string_view word) { return equals_ignoring_case(name, word); };
    if (is("first-child")) return add(PseudoClassesType::FirstChild);
    if (is("last-child")) return add(PseudoClassesType::LastChild);
    if (is("only-child")) return add(PseudoClassesType::OnlyChild);
    if (is("empty")) return add(PseudoClassesType::Empty);
    if (is("host") && before_ == Before::Start) {
      add(PseudoClassesType::Host);
      // Has to come after add(), which sets the state to Compound. With End, :host must stand
      // alone.
      before_ = Before::End;
      return true;
    }
    if (set_pseudo_element(name)) {
      // The selector is good all the same.
      warn("Pseudo-elements should use double colons (::)", start_, in_.offset(), true);
      return true;
    }
    return refuse_item("Unsupported Pseudo Classes. Only support :first-child, :last-child",
                       in_.offset());
  }

  bool read_pseudo_element() {
    const Token& name = in_.next();
    if (name.is(TokenKind::Ident) && set_pseudo_element(name.text())) return true;
    return refuse_item("Unsupported Pseudo Elements. Only support ::before, ::after",
                       std::max(in_.offset(), name.end));
  }

  bool set_pseudo_element(std::string_view name) {
    bool after = equals_ignoring_case(name, "after");
    if (!after && !equals_ignoring_case(name, "before")) return false;
    compound_.pseudo_elements = after ? PseudoElementsType::After : PseudoElementsType::Before;
    before_ = Before::End;
    return true;
  }

  bool read_function(const Token& function) {
    std::string_view name = function.text();
    if (name == "not") {
      // The inner list works on the same scratch lists. The classes gathered so far for this
      // compound lie below its marks and stay untouched.
      auto list = in_.nested([&] { return read_list(in_, scratch_, true); });
      if (!list) return refuse_function();
      if (!add(PseudoClassesType(as<PseudoClassesType::NotExpr>,
                                 std::move(list->selector.fragments)),
               list->depth)) {
        return false;
      }
      before_ = Before::Negation;
      return true;
    }
    bool of_type = name == "nth-of-type";
    if (before_ == Before::Negation || (!of_type && name != "nth-child")) {
      return refuse_item("Unsupported selector", function.end);
    }
    return in_.nested([&] { return read_nth(of_type); }) || refuse_function();
  }

  bool read_nth(bool of_type) {
    auto at_of = [&] {
      return in_.peek().is(TokenKind::Ident) && equals_ignoring_case(in_.peek().text(), "of");
    };
    std::string formula;  // with a space for every comment
    for (uint32_t end = in_.next_offset(); !in_.at_end() && !at_of();) {
      const Token& token = in_.next();
      // A gap of any length between two tokens becomes one space. Without it "1 2" would turn into
      // 12; as it is, parse_nth() refuses it.
      if (token.start != end) formula += ' ';
      formula += in_.source(token.start, token.end);
      end = token.end;
    }
    std::optional<Nth> nth = parse_nth(formula);
    if (!nth) return false;
    if (of_type) {
      return add(PseudoClassesType(as<PseudoClassesType::NthOfType>, nth->step, nth->offset));
    }
    Nullable<Box<Array<SelectorFragment>>> of;
    uint32_t depth = 0;
    if (in_.accept("of")) {
      auto list = read_list(in_, scratch_, true);
      if (!list) return false;
      depth = list->depth;
      of = Box(std::move(list->selector.fragments));
    }
    return add(
        PseudoClassesType(as<PseudoClassesType::NthChild>, nth->step, nth->offset, std::move(of)),
        depth);
  }

  // A compound has room for one pseudo-class, but :not() holds a list: "p and q" is kept as
  // "neither not-p nor not-q".
  bool add(PseudoClassesType pseudo_class, uint32_t depth = 0) {
    before_ = Before::Compound;
    // Up to two negations come around the argument when there is more than one.
    if (!deepen(depth + 3)) return false;
    PseudoClassesType& current = compound_.pseudo_classes;
    if (current.is(PseudoClassesType::None)) {
      current = std::move(pseudo_class);
      return true;
    }
    // Both lists go into one :not(). ":first-child:empty" becomes :not(:not(:first-child),
    // :not(:empty)), while ":not(.a):not(.b)" becomes just :not(.a, .b).
    Array<SelectorFragment> excluded = excluded_by(std::move(current));
    Array<SelectorFragment> more = excluded_by(std::move(pseudo_class));
    size_t count = excluded.size();
    excluded.resize(count + more.size());
    std::ranges::move(more, excluded.begin() + count);
    current = PseudoClassesType(as<PseudoClassesType::NotExpr>, std::move(excluded));
    return true;
  }

  // --- Warnings ---

  void warn(std::string message, uint32_t from, uint32_t to, bool quote) {
    std::string_view text = trim(in_.source(from, to));
    message += ". Style Text: ";
    message += quote ? quoted(text) : std::string(text);
    in_.warn(message, from, to);
  }

  // These are always false, for the caller to return.
  bool refuse(std::string_view problem, uint32_t from, uint32_t to, bool quote = false) {
    warn(std::string("Invalid Selectors: ").append(problem), from, to, quote);
    return false;
  }
  bool refuse_token(std::string_view problem, const Token& token) {
    return refuse(problem, token.start, token.end);
  }
  bool refuse_item(std::string_view problem, uint32_t to) {
    return refuse(problem, start_, to, true);
  }
  // What is wrong in the arguments is reported there; around it one warning is enough, or a deeply
  // nested selector would be quoted as many times as it is deep.
  bool refuse_function() {
    return !in_function_ && refuse_item("Unsupported selector", in_.offset());
  }
  bool refuse_unterminated() {
    // start_ is the offset of the next token and may lie beyond what has been read. The maximum
    // keeps the range from running backwards.
    return refuse("Selector is not terminated", start_, std::max(start_, in_.offset()));
  }

  TokenStream& in_;
  SelectorScratch& scratch_;
  bool in_function_;
  size_t first_class_;
  uint32_t start_;
  Before before_ = Before::Start;
  SelectorFragment compound_;
  // Starts at 1 for the compound itself; "a b c" ends at 3.
  uint32_t depth_ = 1;
};

std::optional<SelectorTree> read_list(TokenStream& in, SelectorScratch& scratch, bool in_function) {
  // The marks of this level. On failure only the entries above them go, since an outer list may
  // still have finished alternatives and open classes below.
  size_t first_fragment = scratch.fragments.size();
  size_t first_class = scratch.classes.size();
  SelectorTree tree;
  bool complete = in.comma_list([&] {
    return in.until(TokenKind::Comma, [&] {
      ComplexSelector item(in, scratch, in_function);
      if (!item.read()) return false;
      tree.depth = std::max(tree.depth, item.depth());
      // Has to come before the fragment is moved away in the next line. The list gets the weight
      // of its heaviest alternative.
      tree.selector.max_weight = std::max(tree.selector.max_weight, weight_of(item.fragment()));
      scratch.fragments.push_back(std::move(item.fragment()));
      return true;
    });
  });
  if (!complete) {
    scratch.fragments.erase(scratch.fragments.begin() + first_fragment, scratch.fragments.end());
    scratch.classes.erase(scratch.classes.begin() + first_class, scratch.classes.end());
    return std::nullopt;
  }
  tree.selector.fragments = Array<SelectorFragment>::take(scratch.fragments, first_fragment);
  return tree;
}

}  // namespace

std::optional<Selector> parse_selector(TokenStream& in, SelectorScratch& scratch) {
  auto tree = read_list(in, scratch, false);
  if (!tree) return std::nullopt;
  return std::move(tree->selector);
}

std::optional<Selector> parse_selector_only(std::string_view text, Warning* refused) {
  return read_text(text, [&](TokenStream& in, ParseState&) {
    SelectorScratch scratch;
    std::optional<Selector> selector = parse_selector(in, scratch);
    if (!selector && refused) {
      SourcePosition place = in.position(in.offset());
      *refused = {"Invalid selector", place.line, place.column, place.line, place.column};
    }
    return selector;
  });
}

// Walks from the rightmost compound to the left along related(). "view > .title" has 32 for the
// class and 1 for the tag, 33 in all; "#main" has 0x2000, which is 8192. Pseudo-classes, with
// their arguments, and pseudo-elements add nothing.
uint16_t weight_of(const SelectorFragment& fragment) {
  uint64_t weight = 0;
  for (const SelectorFragment* compound = &fragment; compound; compound = related(*compound)) {
    weight += compound->tag_name.empty() ? 0 : 1;
    weight += compound->id.empty() ? 0 : 0x2000;
    // With at most 255 of them counted, the classes of one compound come to 8160 and stay below
    // one id.
    weight += std::min<size_t>(compound->classes.size(), 255) << 5;
  }
  // The sum is kept in 64 bits and cut only here: eight ids make 65536, which would wrap round to
  // 0 in 16 bits.
  return static_cast<uint16_t>(std::min<uint64_t>(weight, UINT16_MAX));
}

}  // namespace bo
