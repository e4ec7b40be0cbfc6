// The stored form, byte by byte: programs of other versions read and write it too.

#include <gtest/gtest.h>

#include <string>

#include "css/base/stored.h"
#include "css/sheet/sheet_io.h"

namespace bo {
namespace {

// The casts matter where char is signed: a byte such as 0xff would be negative, and so would the
// index into the digits.
std::string hex(std::string_view bytes) {
  std::string text;
  for (const char byte : bytes) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    if (!text.empty()) text += ' ';
    text += kDigits[uint8_t(byte) >> 4];
    text += kDigits[uint8_t(byte) & 15];
  }
  return text;
}

// Expects pairs of digits with exactly one character between them, as hex() writes them; std::stoi
// throws on a pair that doesn't start with a digit.
std::string from_hex(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i < text.size(); i += 3) {
    bytes += char(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

template <class T>
std::string stored(const T& value) {
  // Writes the bare value, without the outer wrapping that store() puts around a whole sheet.
  StoredWriter writer;
  write_stored(writer, value);
  return hex(writer.bytes());
}

Length px(float value) { return Length(as<Length::Px>, value); }
Length ratio(float value) { return Length(as<Length::Ratio>, value); }

TEST(StoredForm, OfValues) {
  EXPECT_EQ(stored(DirectionType(Direction::RTL)), "42 00");
  EXPECT_EQ(stored(DirectionType(Common::Invalid)), "00 00");
  // A variant is written as tag, length of the payload, payload. The length here is 4, and 12.0f
  // is 0x41400000 with its lowest byte first.
  EXPECT_EQ(stored(px(12)), "02 04 00 00 40 41");
  // Signed numbers are folded so that small ones stay short: n becomes 2n, and a negative n
  // becomes -2n - 1. So -3 is stored as 5, and 3 as 6.
  EXPECT_EQ(stored(Number(-3)), "01 01 05");
  // 300 is folded to 600, or 0x258, which no longer fits one byte: a marker byte comes first, then
  // 58 02.
  EXPECT_EQ(stored(NumberType(Number(300))), "41 03 fb 58 02");
  EXPECT_EQ(stored(ImportantBitSet()), "00 00");
  EXPECT_EQ(serialized_size(px(12)), 6u);
  EXPECT_EQ(stored(LengthType::var_in_shorthand("margin", "x")), "05 04 00 06 06 01");
  // Five characters are the first two bytes, the tag and the length: 0x40 is 64, the size of 16
  // floats.
  EXPECT_EQ(stored(TransformItem(as<TransformItem::Matrix3D>)).substr(0, 5), "02 40");
  EXPECT_EQ(stored(Color(as<Color::Specified>, Rgba{1, 2, 3, 255})), "02 04 01 02 03 ff");
  EXPECT_EQ(stored(PseudoClassesType(as<PseudoClassesType::NthOfType>, 2, -1)), "09 02 04 01");
  // Structs inside a variant: these have a segment of their own.
  EXPECT_EQ(stored(Nullable<Media>(Media())), "01 05 04 00 00 01 00");
  EXPECT_EQ(stored(BackgroundImageGradientItem(as<BackgroundImageGradientItem::ConicGradient>)),
            "02 0f 0e 00 04 00 00 00 00 00 04 00 00 00 00 01 00");
}

TEST(StoredForm, OfProperties) {
  // 100% - 10px
  const Length difference(
      as<Length::Expr>,
      LengthExpr(as<LengthExpr::Calc>,
                 CalcExpr(as<CalcExpr::Sub>, CalcExpr(as<CalcExpr::Length>, ratio(1)),
                          CalcExpr(as<CalcExpr::Length>, px(10)))));
  // Each level repeats tag and length around the next one. The lengths shrink by 2 per level,
  // 0x16, 0x14, 0x12, 0x10, until 16 bytes remain: two operands of 8 bytes, ending in 1.0f and
  // 10.0f.
  EXPECT_EQ(stored(Property(as<Property::Width>, difference)),
            "40 16 49 14 02 12 04 10 00 06 08 04 00 00 80 3f 00 06 02 04 00 00 20 41");
  EXPECT_EQ(stored(Property(as<Property::ZIndex>, ZIndex(as<ZIndex::Num>, Number(3)))),
            "0e 05 41 03 01 01 06");
  EXPECT_EQ(stored(Property(Property::MaskClip, Common::Unset)), "3d 02 03 00");
  EXPECT_EQ(stored(Property()), "00 00");
}

// Builds by hand what the parser makes of ".a{margin:inherit!important;order:3}";
// stylesheet_test.cc expects the same bytes from that source. The version isn't set here, yet the
// stored form carries 2.1.4.
StyleSheet one_rule_sheet() {
  StyleSheet sheet(StyleSheet::V1);
  StyleSheetV1& body = sheet.get<StyleSheet::V1>();
  SelectorFragment fragment;
  fragment.classes = Array<StrRef>::of("a");
  Rule rule;
  rule.selector = {Array<SelectorFragment>::of(fragment), 32};
  rule.properties = Array<Property>::of(Property(Property::MarginTop, Common::Inherit),
                                        Property(Property::MarginRight, Common::Inherit),
                                        Property(Property::MarginBottom, Common::Inherit),
                                        Property(Property::MarginLeft, Common::Inherit),
                                        Property(as<Property::Order>, Number(3)));
  // Bits go by position in the property array, so the four margins are important and the order at
  // index 4 is not.
  for (size_t i = 0; i < 4; ++i) rule.important.insert(i);
  body.rules = Array<Rule>::of(rule);
  return sheet;
}

// Serves both as the expected output of store() and as the input for the loading tests, so a
// change of the format shows in both directions.
constexpr std::string_view kOneRuleSheet =
    "01 47 06 61 32 2e 31 2e 34 01 00 01 00 33 01 31 12 10 01 0e 00 00 00 00 03 01 00 01 01 00 01 "
    "00 01 00 20 16 05 56 02 02 00 55 02 02 00 57 02 02 00 54 02 02 00 2a 03 41 01 06 00 00 01 03 "
    "02 01 f0 01 00 01 05 01 00 01 00";

TEST(StoredForm, OfSheets) {
  EXPECT_EQ(hex(store(StyleSheet(StyleSheet::V1)).view()),
            "01 14 05 32 2e 31 2e 34 01 00 01 00 01 00 01 00 00 05 01 00 01 00");
  EXPECT_EQ(hex(store(one_rule_sheet()).view()), kOneRuleSheet);
  EXPECT_EQ(hex(store(Array<ImportIndexEntry>()).view()), "01 03 00 01 00");
}

// --- Loading ---

struct Lender {
  // Lent out by address together with this object, so a Lender must neither move nor die while
  // something loaded from it is alive.
  std::string bytes;
  int releases = 0;

  LentBytes lend() {
    // The lambda captures nothing and finds its Lender through the user pointer, which is why
    // "this" is passed along.
    return {bytes, [](void* user) { ++static_cast<Lender*>(user)->releases; }, this};
  }
};

TEST(Loading, GivesBackWhatWasStored) {
  Lender lender{from_hex(kOneRuleSheet)};
  {
    // The inner scope ends the sheet and the text taken from it before the releases are counted
    // for the last time.
    StyleSheet sheet;
    // load() returns an error or nothing, so false means success here.
    ASSERT_FALSE(load(lender.lend(), sheet));
    const StyleSheetV1& body = sheet.get<StyleSheet::V1>();
    EXPECT_TRUE(equal(body.rules, one_rule_sheet().get<StyleSheet::V1>().rules));
    EXPECT_EQ(body.version->text(), "2.1.4");
    EXPECT_EQ(hex(store(sheet).view()), kOneRuleSheet);
    const StrRef text = body.rules[0].selector.fragments[0].classes[0];
    // The copied StrRef alone has to keep the lent bytes alive: the text is still readable and
    // nothing has been released, until the scope ends and the count becomes 1.
    sheet = {};
    EXPECT_EQ(text.text(), "a");
    EXPECT_EQ(lender.releases, 0);
  }
  EXPECT_EQ(lender.releases, 1);
}

TEST(Loading, OfDamagedBytesFailsOrGivesASheet) {
  const std::string good = from_hex(kOneRuleSheet);
  const auto check = [](std::string bytes) {
    // Declared outside the inner scope so that it outlives the sheet, which may point into its
    // bytes.
    Lender lender{std::move(bytes)};
    bool failed;
    {
      StyleSheet sheet;
      failed = load(lender.lend(), sheet).has_value();
      // Storing walks through what was loaded, so a bad reference that load() let through would be
      // touched here. The result itself doesn't matter.
      if (!failed) store(sheet);
    }
    // After a failure the bytes still belong to the caller, so the release must not have run.
    // After a success it may run once at most.
    EXPECT_LE(lender.releases, failed ? 0 : 1);
  };
  // Cuts the sheet at each length short of the full one, and puts all 256 values in each place.
  // With 73 bytes that is 18,688 changed sheets, among them 73 equal to the original.
  for (size_t i = 0; i < good.size(); ++i) {
    check(good.substr(0, i));
    for (int byte = 0; byte < 256; ++byte) {
      std::string changed = good;
      changed[i] = char(byte);
      check(changed);
    }
  }
}

// A sheet of one rule without selectors, whose property array has these bytes.
std::string sheet_with_properties(std::string_view properties) {
  // The length is a single byte, so this works for short contents only; longer ones need the form
  // with a marker byte.
  const auto segment = [](const std::string& content) { return char(content.size()) + content; };
  // Put together from the inside out, because each enclosing length depends on the size of what it
  // holds. A test case therefore spells out just the property array.
  const std::string rule =
      from_hex("03 01 00 00") + segment(from_hex(properties)) + from_hex("00 00 00 00");
  return '\1' +
         segment(from_hex("00 01 00 01 00") + segment('\1' + segment(rule)) + from_hex("01 00"));
}

TEST(Loading, NamesWhatIsMissing) {
  const struct {
    std::string bytes;
    std::string_view message;
  } kCases[] = {
      {"", "the segment does not contain enough data"},
      {from_hex("01 00"), "invalid length 0, expected struct StyleSheetV1 with 8 elements"},
      {from_hex("01 03 00 01 00"),
       "invalid length 2, expected struct StyleSheetV1 with 8 elements"},
      {from_hex("01 10 09 61"), "io error: "},
      {sheet_with_properties("01 40 0e 49 0c 02 0a 03 08 00 06 02 04 00 00 00 00"),
       "invalid length 1, expected tuple variant CalcExpr::Plus with 2 elements"},
      {sheet_with_properties("01 40 04 05 02 00 00"),
       "invalid length 1, expected tuple variant LengthType::VarInShorthand with 2 elements"},
  };
  for (const auto& [bytes, message] : kCases) {
    StyleSheet sheet;
    // No release function is given here: the bytes belong to the table, which outlives the sheet.
    const std::optional<Error> error = load({bytes}, sheet);
    ASSERT_TRUE(error) << message;
    EXPECT_EQ(error->message(), message);
  }
}

TEST(Loading, CopesWithOtherVersions) {
  const auto load_properties = [](std::string_view properties) {
    // The text behind the sheet lies outside its outermost length and must not make loading fail.
    const std::string bytes = sheet_with_properties(properties) + "what follows is ignored";
    StyleSheet sheet;
    const std::optional<Error> error = load({bytes}, sheet);
    // The message is evaluated only if the check fails, so the error is dereferenced only when
    // there is one.
    EXPECT_FALSE(error) << error->message();
    return error ? Array<Property>() : sheet.get<StyleSheet::V1>().rules[0].properties;
  };
  // Ends each run of bytes below. Finding it intact shows that the reader skipped exactly the
  // length of what it didn't know.
  const Property last(Property::Display, Common::Inherit);
  // A property that this version doesn't know, with whatever it holds.
  EXPECT_TRUE(equal(load_properties("02 13 03 01 02 03 01 02 02 00"),
                    Array<Property>::of(Property(), last)));
  // A value that it doesn't know (display: 100), and one in the gap.
  EXPECT_TRUE(equal(load_properties("03 01 03 64 01 00 01 02 06 00 01 02 02 00"),
                    Array<Property>::of(Property(Property::Display, Common::Invalid),
                                        Property(Property::Display, Common::Invalid), last)));
  // Fewer properties than announced.
  EXPECT_TRUE(equal(load_properties("05 01 02 02 00"), Array<Property>::of(last)));
}

// A parent has to stand before its child, and a rule's index has to lie inside the table; other
// references are dropped without failing the load. Since a kept parent index is always smaller
// than the child's, walking up the parents comes to an end.
TEST(Loading, DropsMediaReferencesThatLeadNowhere) {
  StyleSheet sheet(StyleSheet::V1);
  StyleSheetV1& body = sheet.get<StyleSheet::V1>();
  body.media = Array<Media>(3);
  body.media[0].parent_index = uint64_t(2);  // forward
  body.media[1].parent_index = uint64_t(1);  // itself
  body.media[2].parent_index = uint64_t(0);
  body.rules = Array<Rule>(2);
  body.rules[0].media_index = uint64_t(2);
  // One past the end, as the three entries have the indices 0 to 2.
  body.rules[1].media_index = uint64_t(3);
  const OwnedBytes bytes = store(sheet);
  StyleSheet loaded;
  ASSERT_FALSE(load({bytes.view()}, loaded));
  const StyleSheetV1& result = loaded.get<StyleSheet::V1>();
  EXPECT_FALSE(result.media[0].parent_index);
  EXPECT_FALSE(result.media[1].parent_index);
  EXPECT_EQ(*result.media[2].parent_index, 0u);
  EXPECT_EQ(*result.rules[0].media_index, 2u);
  EXPECT_FALSE(result.rules[1].media_index);
}

// The deepest values that the parser makes have to survive.
TEST(Loading, ReadsTheDeepestValues) {
  CalcExpr sum(as<CalcExpr::Length>, px(1));
  SelectorFragment selector;
  for (int i = 0; i < 1000; ++i) {
    // The old sum becomes the left operand of the new one, so the tree grows by one level per
    // round and ends with 1001 lengths under 1000 additions. Moving avoids copying the tree built
    // so far.
    sum = CalcExpr(as<CalcExpr::Plus>, std::move(sum), CalcExpr(as<CalcExpr::Length>, px(1)));
    SelectorFragment outer;
    outer.pseudo_classes = PseudoClassesType(as<PseudoClassesType::NotExpr>,
                                             Array<SelectorFragment>::of(std::move(selector)));
    // The selector so far is already inside "outer", which now takes its place, one :not() deeper.
    selector = std::move(outer);
  }
  StyleSheet sheet(StyleSheet::V1);
  Rule rule;
  rule.selector.fragments = Array<SelectorFragment>::of(std::move(selector));
  rule.properties = Array<Property>::of(
      Property(as<Property::Width>,
               Length(as<Length::Expr>, LengthExpr(as<LengthExpr::Calc>, std::move(sum)))));
  sheet.get<StyleSheet::V1>().rules = Array<Rule>::of(std::move(rule));
  const OwnedBytes bytes = store(sheet);
  StyleSheet loaded;
  ASSERT_FALSE(load({bytes.view()}, loaded));
  EXPECT_EQ(store(loaded).view(), bytes.view());
}

}  // namespace
}  // namespace bo
