/*
 * Turns selectors and media conditions from their records back into text. SelectorWriter appends
 * to one string and calls itself for the lists nested in :not() and behind "of". The reader it is
 * made for decides on the form: CSS readers get names written as identifiers, a "*" for an empty
 * compound and a proper minus sign, while others get the plain contents. For media,
 * media_query_string_list() climbs from a block to its outermost parent and has media_text() write
 * each block on the way.
 */
#include "css/sheet/rule_text.h"

#include <algorithm>

#include "css/values/keyword_text.h"

namespace bo {

namespace {

class SelectorWriter {
 public:
  SelectorWriter(std::string& out, TextFor reader) : out_(out), reader_(reader) {}

  void write(const Array<SelectorFragment>& fragments, std::string_view separator) {
    std::string_view before;
    for (const SelectorFragment& fragment : fragments) {
      out_ += before;
      before = separator;
      write(fragment);
    }
  }

 private:
  // A fragment is the rightmost compound, the text begins with the leftmost.
  void write(const SelectorFragment& fragment) {
    std::vector<const SelectorFragment*> chain;
    for (const SelectorFragment* compound = &fragment; compound; compound = related(*compound)) {
      chain.push_back(compound);
    }
    // Counts down to 0 without letting the unsigned index wrap around in the body.
    for (size_t i = chain.size(); i-- > 0;) {
      write_compound(*chain[i]);
      constexpr std::string_view kCombinators[] = {"", " ", " > ", " + ", " ~ "};
      // The relation is kept in the right one of two compounds, and its tag picks the combinator.
      // For "a > b" the chain is b, a: a is written first, then b's relation with tag 2 gives " >
      // ", then b. The last compound has nothing behind it.
      if (i > 0) out_ += kCombinators[chain[i - 1]->relation.tag()];
    }
  }

  void write_compound(const SelectorFragment& compound) {
    const size_t start = out_.size();
    // CSS wants the tag name at the front and the pseudo-element at the end, so the order of these
    // parts matters.
    write_name(compound.tag_name);
    if (!compound.id.empty()) {
      out_ += '#';
      write_name(compound.id);
    }
    for (const StrRef& name : compound.classes) {
      out_ += '.';
      write_name(name);
    }
    if (!compound.pseudo_classes.is(PseudoClassesType::None)) write(compound.pseudo_classes);
    if (compound.pseudo_elements != PseudoElementsType::None) {
      out_.append("::").append(keyword_texts<PseudoElementsType>[size_t(compound.pseudo_elements)]);
    }
    // Comparing sizes shows whether any part was written. CSS has no empty compound: without the
    // star, a bare child of a would come out as "a > ".
    if (reader_ == TextFor::CssReaders && out_.size() == start) out_ += '*';
  }

  void write(const PseudoClassesType& pseudo_class) {
    out_ += ':';
    // Handled before the keyword table is used, since its argument is a selector list and its name
    // is written out here.
    if (const auto* const list = pseudo_class.get_if<PseudoClassesType::NotExpr>()) {
      out_ += "not(";
      write(*list, ", ");
      out_ += ')';
      return;
    }
    out_ += keyword_texts<PseudoClassesType::Tag>[pseudo_class.tag()];
    if (const auto* const nth = pseudo_class.get_if<PseudoClassesType::NthChild>()) {
      out_ += '(';
      write_nth(nth->step, nth->offset);
      if (nth->of) {
        out_ += " of ";
        write(**nth->of, ",");
      }
      out_ += ')';
    } else if (const auto* const nth = pseudo_class.get_if<PseudoClassesType::NthOfType>()) {
      out_ += '(';
      write_nth(nth->step, nth->offset);
      out_ += ')';
    }
  }

  void write_nth(int64_t step, int64_t offset) {
    // "2n + -1" is our own way of writing; CSS knows only "2n - 1".
    const bool subtract = reader_ == TextFor::CssReaders && offset < 0;
    // The step is written even if it is 0, so the third child comes out as "0n + 3".
    out_ += std::to_string(step);
    out_ += subtract ? "n - " : "n + ";
    out_ += std::to_string(subtract ? -offset : offset);
  }

  void write_name(const StrRef& name) {
    if (reader_ == TextFor::CssReaders) {
      append_identifier(out_, name.text());
    } else {
      out_ += name.text();
    }
  }

  std::string& out_;
  const TextFor reader_;
};

std::string feature_text(std::string_view name, std::string_view value) {
  std::string text = "(";
  return text.append(name).append(": ").append(value).append(")");
}

std::string expression_text(const MediaExpression& expression) {
  switch (expression.tag()) {
    case MediaExpression::Unknown:
      return "(unknown)";  // never true
    case MediaExpression::MediaType:
      return std::string(
          keyword_texts<MediaType>[size_t(expression.get<MediaExpression::MediaType>())]);
    case MediaExpression::Orientation:
      return feature_text(
          "orientation",
          keyword_texts<Orientation>[size_t(expression.get<MediaExpression::Orientation>())]);
    case MediaExpression::Theme:
      return feature_text("prefers-color-scheme",
                          keyword_texts<Theme>[size_t(expression.get<MediaExpression::Theme>())]);
    default:
      // The remaining features are told apart by their payload type at compile time: a float is a
      // length in pixels, and any other type yields an empty text.
      return expression.visit([&](auto index) -> std::string {
        const auto& payload = expression.payload(index);
        if constexpr (std::is_same_v<decltype(payload), const float&>) {
          return feature_text(keyword_texts<MediaExpression::Tag>[index],
                              css_text(Length(as<Length::Px>, payload)));
        } else {
          return {};
        }
      });
  }
}

}  // namespace

std::string selector_text(const Array<SelectorFragment>& fragments, TextFor reader) {
  std::string text;
  SelectorWriter(text, reader).write(fragments, ", ");
  return text;
}

std::string media_text(const Media& media) {
  // Indexed by the decorator's value, so the order must match the enum.
  constexpr std::string_view kDecorators[] = {"", "not ", "only "};
  std::string text;
  for (const MediaQuery& query : media.media_queries) {
    // Queries are alternatives and joined by commas; the conditions within one must all hold and
    // are joined by "and".
    if (!text.empty()) text += ", ";
    text += kDecorators[size_t(query.decorator)];
    std::string_view before;
    for (const MediaExpression& expression : query.cond) {
      text.append(before).append(expression_text(expression));
      before = " and ";
    }
  }
  return text;
}

std::vector<std::string> media_query_string_list(const Array<Media>& table,
                                                 const Nullable<uint64_t>& index) {
  std::vector<std::string> texts;
  // A parent stands before its children, so this comes to an end.
  uint64_t end = table.size();
  // Each index must be smaller than the one before it, and the first smaller than the table. With
  // 4 blocks, index 3 and its parent 1, the bound goes 4, 3, 1 and the blocks are collected as 3,
  // 1. An index outside the table gives an empty list.
  for (const Nullable<uint64_t>* next = &index; *next && **next < end;
       next = &table[end].parent_index) {
    end = **next;
    texts.push_back(media_text(table[end]));
  }
  // Collected from the inside out, but promised outermost first.
  std::reverse(texts.begin(), texts.end());
  return texts;
}

}  // namespace bo
