/*
 * Turns media query text into arrays of MediaQuery values by recursive descent over one shared
 * TokenStream. Control goes from the comma-separated series to a query, to its conditions joined
 * by "and", and into parentheses for a feature and its value. Words and feature names that aren't
 * supported become Unknown and parsing goes on, whereas input of the wrong shape gives an empty
 * optional that travels up and drops the whole series. parse_media_expression_series leaves tokens
 * behind the series to its caller; parse_media_expression_only insists that the text ends there.
 */
#include "css/parser/media_queries.h"

#include <vector>

namespace bo {
namespace {

// An unsupported type such as "print" is not a failure: it yields Unknown, so the rest of the
// query and its neighbours are kept.
MediaExpression media_type(std::string_view word) {
  if (equals_ignoring_case(word, "all")) {
    return MediaExpression(as<MediaExpression::MediaType>, MediaType::All);
  }
  if (equals_ignoring_case(word, "screen")) {
    return MediaExpression(as<MediaExpression::MediaType>, MediaType::Screen);
  }
  return MediaExpression::Unknown;
}

// Accepts px lengths, and a number without a unit only when it is zero: "375px" gives 375 and "0"
// gives 0, but "375" and "20em" fail.
std::optional<float> parse_px_length(TokenStream& in) {
  const Token& token = in.next();
  bool is_length = token.is(TokenKind::Dimension)
                       ? token.text() == "px"
                       : token.is(TokenKind::Number) && token.number == 0;
  if (!is_length) return in.fail();
  return token.number;
}

// The tag is a template parameter because as<tag> selects the alternative at compile time.
template <MediaExpression::Tag tag>
std::optional<MediaExpression> size_feature(TokenStream& in) {
  std::optional<float> pixels = parse_px_length(in);
  if (!pixels) return std::nullopt;
  return MediaExpression(as<tag>, *pixels);
}

std::optional<MediaExpression> feature_value(TokenStream& in, std::string_view name) {
  if (name == "width") return size_feature<MediaExpression::Width>(in);
  if (name == "min-width") return size_feature<MediaExpression::MinWidth>(in);
  if (name == "max-width") return size_feature<MediaExpression::MaxWidth>(in);
  if (name == "height") return size_feature<MediaExpression::Height>(in);
  if (name == "min-height") return size_feature<MediaExpression::MinHeight>(in);
  if (name == "max-height") return size_feature<MediaExpression::MaxHeight>(in);
  // Returns before the value is read. For "hover: hover" the second word is still in the stream,
  // and parse_feature skips it with a warning.
  if (name != "orientation" && name != "prefers-color-scheme") return MediaExpression::Unknown;

  const Token& word = in.next();
  if (!word.is(TokenKind::Ident)) return in.fail();
  if (name == "orientation") {
    // Another word gives Orientation::None inside an Orientation expression, unlike an unmatched
    // colour scheme, which gives Unknown.
    Orientation orientation = word.text() == "portrait"    ? Orientation::Portrait
                              : word.text() == "landscape" ? Orientation::Landscape
                                                           : Orientation::None;
    return MediaExpression(as<MediaExpression::Orientation>, orientation);
  }
  if (word.text() == "light") return MediaExpression(as<MediaExpression::Theme>, Theme::Light);
  if (word.text() == "dark") return MediaExpression(as<MediaExpression::Theme>, Theme::Dark);
  return MediaExpression::Unknown;
}

// What stands in parentheses: "min-width: 375px".
std::optional<MediaExpression> parse_feature(TokenStream& in) {
  const Token& name = in.next();
  if (!name.is(TokenKind::Ident)) return in.fail();
  // A lone word in parentheses is treated as a media type, so "(screen)" equals "screen" and
  // "(color)" becomes Unknown.
  if (in.at_end()) return media_type(name.text());
  if (!in.next().is(TokenKind::Colon)) return in.fail();
  std::optional<MediaExpression> feature = feature_value(in, name.text());
  // Leftover tokens cost a warning, not the feature: "min-width: 375px foo" still gives 375. The
  // start offset must be taken before skip_rest so that the warning spans what was skipped.
  if (feature && !in.at_end()) {
    uint32_t start = in.offset();
    in.skip_rest();
    in.warn("Unsupported segment", start, in.offset());
  }
  return feature;
}

std::optional<MediaExpression> parse_media_expression(TokenStream& in) {
  const Token& token = in.next();
  if (token.is(TokenKind::Ident)) return media_type(token.text());
  if (token.is(TokenKind::Parenthesis)) return in.nested([&] { return parse_feature(in); });
  return in.fail();
}

std::optional<MediaQuery> parse_query(TokenStream& in) {
  MediaQuery query;
  if (in.accept("only"))
    query.decorator = MediaTypeDecorator::Only;
  else if (in.accept("not"))
    query.decorator = MediaTypeDecorator::Not;
  std::vector<MediaExpression> conditions;
  // At least one condition is required, also behind "only" or "not", and each "and" must be
  // followed by another. "or" is not consumed here and stays in the stream.
  do {
    std::optional<MediaExpression> condition = parse_media_expression(in);
    if (!condition) return std::nullopt;
    conditions.push_back(std::move(*condition));
  } while (in.accept("and"));
  query.cond = Array<MediaExpression>::take(conditions);
  return query;
}

}  // namespace

std::optional<Array<MediaQuery>> parse_media_expression_series(TokenStream& in) {
  std::vector<MediaQuery> queries;
  bool complete = in.comma_list([&] {
    // One query that can't be read makes the series fail, and those already collected are
    // discarded.
    std::optional<MediaQuery> query = parse_query(in);
    if (query) queries.push_back(std::move(*query));
    return query.has_value();
  });
  if (!complete) return std::nullopt;
  return Array<MediaQuery>::take(queries);
}

// refused may be null. It is written only on failure, with the stream's current offset as both
// start and end of the warning, and is left untouched on success.
std::optional<Media> parse_media_expression_only(std::string_view text, Warning* refused) {
  return read_text(text, [&](TokenStream& in, ParseState&) -> std::optional<Media> {
    auto queries = parse_media_expression_series(in);
    if (queries && in.at_end()) return Media{{}, std::move(*queries)};
    if (refused) {
      SourcePosition place = in.position(in.offset());
      *refused = {"Invalid media expression", place.line, place.column, place.line, place.column};
    }
    return std::nullopt;
  });
}

}  // namespace bo
