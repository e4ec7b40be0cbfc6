#include "tarnwell/css/codecs_keyword.h"

namespace tarnwell::css {

CSSValuePtr ParseKeyword(std::span<const KeywordRow> rows, size_t engine) {
  for (const KeywordRow& row : rows) {
    if (row.engine == engine && row.directions & KeywordRow::kParsed) return Identifier(row.value);
  }
  return nullptr;
}

std::optional<uint8_t> KeywordToComputed(std::span<const KeywordRow> rows, const CSSValue& value) {
  for (const KeywordRow& row : rows) {
    if (row.directions & KeywordRow::kApplied && value.Is(row.value)) return row.computed;
  }
  return std::nullopt;
}

CSSValuePtr KeywordToValue(std::span<const KeywordRow> rows, uint8_t computed) {
  for (const KeywordRow& row : rows) {
    if (row.computed == computed && row.directions & KeywordRow::kRead) {
      return Identifier(row.value);
    }
  }
  return nullptr;
}

CSSValuePtr TextDecorationLineCodec::Parse(const bo::TextDecorationLineType& value) {
  using bo::TextDecorationLine;
  if (value.is(TextDecorationLine::None)) return Identifier(CSSValueID::kNone);
  if (!value.is(TextDecorationLine::List)) return nullptr;
  const bo::Array<bo::TextDecorationLineItem>& lines = value.get<TextDecorationLine::List>();
  if (lines.size() != 1) {
    ReportUnsupported("[ZTSS] text-decoration-line only supports single value");
    return nullptr;
  }
  return ParseKeyword(kTextDecorationLine, static_cast<size_t>(lines[0]));
}

}  // namespace tarnwell::css
