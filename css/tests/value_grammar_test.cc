/*
 * Pins down which values each property takes and what they turn into. Declarations are parsed as
 * an inline style, and the debug text of the resulting properties is compared with an expected
 * string; a declaration that yields no property counts as refused. Shorthands are also compared
 * with their longhands parsed the same way, which keeps those cases free of the printed form. Two
 * tests go past this path: one reads the warnings with their columns, and one sends very deep
 * calculations through parsing, storing, loading and comparing.
 */
#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "css/parser/declarations.h"
#include "css/parser/stylesheet_parser.h"
#include "css/sheet/sheet_io.h"
#include "css/tests/debug_text.h"

namespace bo {
namespace {

// Drops the warnings, so a test that looks at them has to call parse_inline_style() itself.
InlineRule parse(std::string_view declarations) {
  std::vector<Warning> warnings;
  return parse_inline_style(declarations, warnings);
}

// All that is declared; nothing when everything was refused.
std::string declared(std::string_view declarations) {
  std::string text;
  // The loop binds to a data member of the returned rule, which keeps the whole temporary alive
  // until the loop ends.
  for (const Property& property : parse(declarations).properties) {
    // The separator follows the last property too, so expected strings end in "; ".
    text += debug_text(property) + "; ";
  }
  return text;
}

// `text` is what stands behind the colon of a declaration, `meaning` the debug text of the value
// without the property's name, or `refused`.
struct Value {
  std::string_view text, meaning;
};
// expect_values() puts the same word in place of a missing property, so the two spellings must
// agree.
constexpr std::string_view refused = "refused";

// Looks at the first resulting property only. Where a declaration sets several, as mask-position
// does with its x and y parts, the others go unchecked here and need declared().
void expect_values(std::string_view name, std::initializer_list<Value> values) {
  for (const auto& [text, meaning] : values) {
    const InlineRule rule = parse(std::string(name).append(": ").append(text));
    // Debug text has the form "name: value", so the name and two more characters are cut off:
    // "width: Px(1)" leaves "Px(1)". This holds as long as the first property is printed under the
    // name that was declared.
    const std::string found = rule.properties.empty()
                                  ? "refused"
                                  : debug_text(rule.properties[0]).substr(name.size() + 2);
    EXPECT_EQ(found, meaning) << name << ": " << text;
  }
}

// Takes whole declarations, so one list can mix properties. The empty result means that nothing
// came through, not even a part of a shorthand.
void expect_refused(std::initializer_list<std::string_view> declarations) {
  for (std::string_view declaration : declarations)
    EXPECT_EQ(declared(declaration), "") << declaration;
}

// A shorthand does the same as its longhands in the order of the text.
struct Shorthand {
  std::string_view declaration, longhands;
};
void expect_shorthands(std::initializer_list<Shorthand> shorthands) {
  for (const auto& [declaration, longhands] : shorthands) {
    EXPECT_EQ(declared(declaration), declared(longhands)) << declaration;
    // Two refused declarations would compare equal above, so a misspelt pair would pass without
    // this check.
    EXPECT_NE(declared(declaration), "") << declaration;
  }
}

TEST(Values, Lengths) {
  // Zero is the one number that needs no unit. Units and keywords must be in small letters here,
  // so "10PX" and "AUTO" are refused. Percentages are kept as fractions, 50% as 0.5. In env() a
  // default of the wrong type becomes Px(0) and the declaration stands, while a default of two
  // values refuses the declaration.
  expect_values("width", {
                             {"auto", "Auto"},
                             {"0", "Px(0)"},
                             {"-10.5px", "Px(-10.5)"},
                             {"1vw", "Vw(1)"},
                             {"1vh", "Vh(1)"},
                             {"1vmin", "Vmin(1)"},
                             {"1vmax", "Vmax(1)"},
                             {"1em", "Em(1)"},
                             {"1rem", "Rem(1)"},
                             {"1e2rpx", "Rpx(100)"},
                             {"50%", "Ratio(0.5)"},
                             {"env(top)", "Expr(Env(\"top\", Undefined))"},
                             {"env(top, 20%)", "Expr(Env(\"top\", Ratio(0.2)))"},
                             {"env(top, red)", "Expr(Env(\"top\", Px(0)))"},
                             {"env(top, 1px 2px)", refused},
                             {"env(top 1px)", refused},
                             {"env(1px)", refused},
                             {"env()", refused},
                             {"10", refused},
                             {"10PX", refused},
                             {"AUTO", refused},
                             {"none", refused},
                             {"1px 2px", refused},
                         });
  // The sign is checked on a length as written and not on the result of calc(): "-1px" is refused,
  // "calc(0px - 1px)" gives Px(-1). Minus zero isn't below zero and passes with its sign.
  expect_values(
      "font-size",
      {{"-0px", "Px(-0)"}, {"calc(0px - 1px)", "Px(-1)"}, {"-1px", refused}, {"-1%", refused}});
  // The keywords are replaced by fixed widths of 1, 3 and 5 pixels while parsing, so a later
  // reader can't tell "thin" from "1px".
  expect_values("border-top-width", {{"thin", "Px(1)"},
                                     {"medium", "Px(3)"},
                                     {"thick", "Px(5)"},
                                     {"10%", "Ratio(0.1)"},
                                     {"THIN", refused},
                                     {"-1px", refused}});
}

// The declaration itself is kept with a default of Px(0), so the warning is what tells an author
// that "red" was ignored.
TEST(Values, WarnAboutADefaultThatIsNoLength) {
  std::vector<Warning> warnings;
  parse_inline_style("width: env(top, red)", warnings);
  ASSERT_EQ(warnings.size(), 1u);
  EXPECT_EQ(warnings[0].message.text(), "env(): the second parameter must be length");
  // Columns count from 1 and the end is exclusive: "red" starts at offset 16, which is column 17,
  // and the bracket behind it is column 20.
  EXPECT_EQ(warnings[0].start_col, 17u);
  EXPECT_EQ(warnings[0].end_col, 20u);
}

TEST(Values, Calculations) {
  // Lengths of one unit are folded from left to right, so 1px - 2px - 3px is (1 - 2) - 3 = -4.
  // Different units can't be added while parsing and stay a tree. A plus sign needs space around
  // it: in "1px+2px" the sign belongs to the second number, which leaves two lengths without an
  // operator. A product needs a plain number on one side, and a quotient a number other than zero
  // on the right.
  expect_values("width",
                {
                    {"calc(10px + 5px)", "Px(15)"},
                    {"calc(2*(3px))", "Px(6)"},
                    {"calc(10px / 4)", "Px(2.5)"},
                    {"calc(auto)", "Auto"},
                    {"calc(calc(10px + 5px) + 1px)", "Px(16)"},
                    {"calc(3px * calc(1 + 2))", "Px(9)"},
                    {"calc(1px - 2px - 3px)", "Px(-4)"},
                    {"calc(100% - 10px)", "Expr(Calc(Sub(Length(Ratio(1)), Length(Px(10)))))"},
                    // The sum isn't folded before it is multiplied; the number goes to the right.
                    {"calc(2 * (1px + 2px))",
                     "Expr(Calc(Mul(Plus(Length(Px(1)), Length(Px(2))), Number(F32(2)))))"},
                    {"calc(calc(50% - 1px) / 2)",
                     "Expr(Calc(Div(Sub(Length(Ratio(0.5)), Length(Px(1))), Number(F32(2)))))"},
                    {"calc(env(a) + 1px)",
                     "Expr(Calc(Plus(Length(Expr(Env(\"a\", Undefined))), Length(Px(1)))))"},
                    {"calc(1px+2px)", refused},
                    {"calc(1px + 2px 3px)", refused},
                    {"calc(1px * 2px)", refused},
                    {"calc(1px / 0)", refused},
                    {"calc(1px / 2px)", refused},
                    {"calc(1px + 1deg)", refused},
                    {"calc()", refused},
                    {"CALC(1px)", refused},
                });
  // Multiplication binds tighter, so 1 + 2 * 3 is 7. A divisor is judged by its computed value:
  // "(1 - 1)" is refused just as a written 0 would be.
  expect_values(
      "opacity",
      {{"calc(1 + 2 * 3)", "F32(7)"}, {"calc(2 / (1 - 1))", refused}, {"calc(1px)", refused}});
  // Angles have a common measure, so unlike lengths they fold across units, with a result in
  // radians: 90deg + 0.25turn is half a turn, 3.1415927. One unit alone is converted too, and 2 *
  // 10deg becomes 0.34906587.
  expect_values("font-style", {{"oblique calc(90deg + 0.25turn)", "Oblique(Rad(3.1415927))"},
                               {"oblique calc(2 * 10deg)", "Oblique(Rad(0.34906587))"},
                               {"oblique calc(10deg + 2)",
                                "Oblique(Calc(Plus(Angle(Deg(10)), Number(F32(2)))))"}});
}

std::string repeated(std::string_view text, int count) {
  std::string result;
  for (int i = 0; i < count; ++i) result += text;
  return result;
}

TEST(Values, CalculationsHaveAGreatestDepth) {
  // Pixels and percentages can't be folded, so each operator adds a level to the tree. With one
  // unit the sum would shrink to a single length and test no depth.
  const auto sum = [](int operators) { return "calc(1px" + repeated(" + 1%", operators) + ")"; };
  // One operator more than the longest sum accepted below.
  expect_refused({"width:" + sum(1001)});
  // The deepest values: a long sum, and the same inside as many defaults as there may be.
  for (const std::string& value :
       {sum(1000), repeated("env(a, ", 126) + sum(800) + repeated(")", 126)}) {
    // A whole sheet is used because storing, loading and comparing must cope with the same depth
    // as the parser. In the second value, 126 env() blocks, the calc() and the braces of the rule
    // make 128 nested blocks, as many as the token stream accepts in its own test.
    const ParsedSheet parsed = parse_style_sheet_with_hooks("p", ".a{width:" + value + "}");
    // A refused value would be missing from both sheets, and the comparison at the end would still
    // succeed.
    ASSERT_EQ(parsed.warnings.size(), 0u);
    const OwnedBytes stored = store(parsed.sheet);
    StyleSheet loaded;
    // The result of load() counts as true on failure, so false means that the sheet was read.
    ASSERT_FALSE(load({stored.view()}, loaded));
    EXPECT_TRUE(
        equal(loaded.get<StyleSheet::V1>().rules, parsed.sheet.get<StyleSheet::V1>().rules));
  }
  // Read once and not three times at every level.
  expect_values("width", {});
  // Three readings at every level would come to 3 to the power of 60 for the innermost length, so
  // reaching the comparison at all is the real check.
  EXPECT_EQ(declared("width:" + repeated("calc(", 60) + "1px" + repeated(")", 60)),
            "width: Px(1); ");
}

// Short hex colours double every digit: "#1238" is 11, 22, 33 and 88 in hex, or 17, 34, 51 and
// 136. Channels are rounded and clamped, so 2.5 becomes 3 and 300 becomes 255. A percentage is a
// part of 255: 20% is 51, and 50% is 127.5, rounded to 128. Hues wrap around the circle, so 600
// degrees is 240, blue, and -0.5turn is 180 degrees.
TEST(Values, Colors) {
  // The form with commas and the form with spaces have rules of their own. With spaces, numbers,
  // percentages and "none" may be mixed and alpha follows a slash. With commas, the channels must
  // be of one kind, "none" and the slash are refused, and hsl() wants percentages behind the hue.
  // Names and function names are matched in any case.
  expect_values("color", {
                             {"Red", "Specified(255, 0, 0, 255)"},
                             {"linen", "Specified(250, 240, 230, 255)"},
                             {"rebeccapurple", "Specified(102, 51, 153, 255)"},
                             {"TRANSPARENT", "Specified(0, 0, 0, 0)"},
                             {"currentColor", "CurrentColor"},
                             {"#f0A", "Specified(255, 0, 170, 255)"},
                             {"#1238", "Specified(17, 34, 51, 136)"},
                             {"#ff000080", "Specified(255, 0, 0, 128)"},
                             {"rgb(1, 2.5, 300)", "Specified(1, 3, 255, 255)"},
                             {"RGBA(0%, 50%, 100%, .5)", "Specified(0, 128, 255, 128)"},
                             {"rgb(1 2 3 / 50%)", "Specified(1, 2, 3, 128)"},
                             {"rgb(none 20% 3)", "Specified(0, 51, 3, 255)"},
                             {"hsl(120, 100%, 50%)", "Specified(0, 255, 0, 255)"},
                             {"hsl(-0.5turn 100% 25% / 0)", "Specified(0, 128, 128, 0)"},
                             {"hsla(600 100 50)", "Specified(0, 0, 255, 255)"},
                             {"#12345", refused},
                             {"#ggg", refused},
                             {"reddish", refused},
                             {"rgb(1, 2%, 3)", refused},
                             {"rgb(1, none, 3)", refused},
                             {"rgb(1, 2 3)", refused},
                             {"rgb(1, 2, 3 / 1)", refused},
                             {"rgb(1 2 3 4)", refused},
                             {"rgb(1, 2)", refused},
                             {"hsl(120, 100, 50)", refused},
                             {"hsl(10%, 100%, 50%)", refused},
                             {"hwb(1 2% 3%)", refused},
                             {"red blue", refused},
                         });
}

TEST(Values, Keywords) {
  // These keywords are matched in any case, unlike those for lengths above. Several may share one
  // value: "normal" and "break-word" both give BreakWord, so the word that was written can't be
  // recovered.
  struct {
    std::string_view declaration, meaning;
  } cases[] = {
      {"display: Inline-Block", "InlineBlock"},
      {"flex-wrap: nowrap", "NoWrap"},
      {"white-space: -zt-pre-edit", "ZtPreEdit"},
      {"word-break: normal", "BreakWord"},
      {"word-break: break-word", "BreakWord"},
      {"pointer-events: none", "None"},
      {"-zt-pointer-event-root: root", "ZtRoot"},
      {"-zt-pointer-event-root: auto", "Auto"},
      {"direction: RTL", "RTL"},
      {"-zt-scrollbar-y: AUTO-HIDE", "AutoHide"},
      {"writing-mode: vertical-rl", "VerticalRl"},
      {"text-align: justify-all", "JustifyAll"},
      {"border-left-style: SOLID", "Solid"},
      {"list-style-type: decimal-leading-zero", "DecimalLeadingZero"},
      {"list-style-type: georgian", "Georgian"},
  };
  for (const auto& [declaration, meaning] : cases) {
    // Comparing the end saves repeating the name of the property. The ": " in front is needed, or
    // an expected "Block" would also match "InlineBlock".
    EXPECT_TRUE(declared(declaration).ends_with(": " + std::string(meaning) + "; ")) << declaration;
  }
  // A keyword counts for its own property only: "root" belongs to -zt-pointer-event-root and
  // "none" to pointer-events, and swapping them is refused. A quoted keyword, a second keyword and
  // an empty value are refused as well.
  expect_refused({"display: contents", "display: block flex", "display: 'flex'", "display:",
                  "direction: auto", "pointer-events: root", "-zt-pointer-event-root: none",
                  "-zt-scrollbar-x: auto", "vertical-align: 10px", "justify-items: baseline",
                  "resize: auto", "list-style-type: custom-ident", "list-style-type: 'x'"});
}

TEST(Values, Numbers) {
  // Fractions are cut off towards zero, so -2.7 becomes -2, not -3. Numbers beyond 32 bits stop at
  // the nearest limit instead of wrapping: 1e10 gives 2147483647.
  expect_values("order", {{"-2.7", "I32(-2)"},
                          {"1e10", "I32(2147483647)"},
                          {"-1e10", "I32(-2147483648)"},
                          {"calc(1 + 2)", "I32(3)"},
                          {"1px", refused}});
  expect_values("z-index", {{"AUTO", "Auto"}, {"3.9", "Num(I32(3))"}, {"1px", refused}});
  expect_values("-zt-line-clamp", {{"2", "F32(2)"}, {"-1", "F32(-1)"}, {"50%", refused}});
  // A single number is a width for a height of 1, so "2" is stored as 2 to 1.
  expect_values("aspect-ratio", {{"auto", "Auto"},
                                 {"16 / 9", "Ratio(F32(16), F32(9))"},
                                 {"2", "Ratio(F32(2), F32(1))"},
                                 {"16 / x", refused},
                                 {"1px", refused}});
  // A plain number and a percentage remain different kinds: "150%" is a length, while a bare
  // number is a Num. That is why "0" gives Num here, where width reads it as Px(0). Negative
  // values are refused in both kinds.
  expect_values("line-height", {{"0", "Num(F32(0))"},
                                {"150%", "Length(Ratio(1.5))"},
                                {"calc(1px + 2px)", "Length(Px(3))"},
                                {"NORMAL", "Normal"},
                                {"-1", refused},
                                {"-2px", refused}});
  // Num is a kind of value and not a keyword, so the word "num" is refused. The same goes for
  // "multiple" and "list" in the tests below.
  expect_values("font-weight", {{"BOLD", "Bold"}, {"5000", "Num(F32(5000))"}, {"num", refused}});
}

TEST(Values, Boxes) {
  // The result has a fixed order whatever the order of the text: "paint size" gives [Size, Paint].
  // A keyword may stand once, and "strict" must stand alone.
  expect_values("contain", {{"STRICT", "Strict"},
                            {"paint size", "Multiple([Size, Paint])"},
                            {"size", "Multiple([Size])"},
                            {"size size", refused},
                            {"strict size", refused},
                            {"multiple", refused}});
  // A bare identifier is taken as a string, so "abc" and "'abc'" can't be told apart later. A url
  // gives the same value with quotes or without.
  expect_values("content", {{"None", "None"},
                            {"''", "Str(\"\")"},
                            {"abc", "Str(\"abc\")"},
                            {"URL('a b')", "Url(\"a b\")"},
                            {"url(a)", "Url(\"a\")"},
                            {"counter(a)", refused},
                            {"'a' 'b'", refused}});
  // A single radius serves both axes.
  expect_values("border-top-left-radius", {{"1px", "Pos(Px(1), Px(1))"},
                                           {"1px 2%", "Pos(Px(1), Ratio(0.02))"},
                                           {"1px 2px 3px", refused}});
  // Words that aren't keywords of this property are kept as names. A comma with nothing behind it
  // refuses the whole list.
  expect_values("will-change", {{"auto", "Auto"},
                                {"Contents, opacity", "List([Contents, CustomIdent(\"opacity\")])"},
                                {"opacity,", refused}});
  // Blur and spread that aren't given become 0, and a missing colour becomes CurrentColor, so an
  // entry without "inset" has five parts. The lengths must stand together, which is why "1px red
  // 2px" is refused. Blur can't be negative, but spread can.
  expect_values(
      "box-shadow",
      {
          {"NONE", "None"},
          {"1px -2px",
           "List([List([OffsetX(Px(1)), OffsetY(Px(-2)), BlurRadius(Px(0)), SpreadRadius(Px(0)), "
           "Color(CurrentColor)])])"},
          {"inset #000 1px 2px 3px -4px",
           "List([List([Inset, OffsetX(Px(1)), OffsetY(Px(2)), BlurRadius(Px(3)), "
           "SpreadRadius(Px(-4)), Color(Specified(0, 0, 0, 255))])])"},
          {"1px 2px -3px", refused},
          {"1px 2px red inset", refused},
          {"1px red 2px", refused},
          {"1px 2px 3px 4px 5px", refused},
          {"1px 2px,", refused},
          {"inset", refused},
      });
}

TEST(Values, Fonts) {
  // Unquoted words are joined by one space, however many stood between them. A generic family is
  // recognised only as a single unquoted word: "'serif'" and "serif sans" are both titles of
  // fonts.
  expect_values("font-family",
                {{"Helvetica  Neue, sans-serif", "Names([Title(\"Helvetica Neue\"), SansSerif])"},
                 {"'serif', system-ui", "Names([Title(\"serif\"), SystemUi])"},
                 {"title, serif sans", "Names([Title(\"title\"), Title(\"serif sans\")])"},
                 {"Arial,", refused},
                 {"Arial 'b'", refused}});
  // Without an angle, "oblique" means 14 degrees. An angle outside calc() keeps its unit, so
  // 0.1turn isn't turned into radians.
  expect_values("font-style", {{"oblique", "Oblique(Deg(14))"},
                               {"OBLIQUE 0.1turn", "Oblique(Turn(0.1))"},
                               {"oblique 10px", refused}});
  // Tags and values alternate in one flat list, so its length is even. A tag without a value
  // counts as on and gets 1, while "off" gives 0. Tags keep their case, and "KERN" isn't made
  // small.
  expect_values("font-feature-settings",
                {{"normal", "Normal"},
                 {"'liga', KERN off, swsh 1.5",
                  "FeatureTags([\"liga\", F32(1), \"KERN\", F32(0), \"swsh\", F32(1.5)])"},
                 {"liga -1", refused},
                 {"liga kern", refused},
                 {"1", refused}});
  expect_values("letter-spacing", {{"Normal", "Normal"}, {"-1px", "Length(Px(-1))"}});
  // Parts that aren't given stay Undefined, where box-shadow fills them in. The colour may stand
  // before the offsets.
  expect_values("text-shadow",
                {{"None", "None"},
                 {"1px 2px, red 3px 4px -5px",
                  "List([TextShadowValue(Px(1), Px(2), Undefined, Undefined), "
                  "TextShadowValue(Px(3), Px(4), Px(-5), Specified(255, 0, 0, 255))])"},
                 {"1px 2px 3px 4px", refused},
                 {"1px 2px, 3px", refused}});
  // As with contain, the result has a fixed order and not that of the text.
  expect_values("text-decoration-line", {{"grammar-error", "GrammarError"},
                                         {"blink line-through OVERLINE underline",
                                          "List([Underline, Overline, LineThrough, Blink])"},
                                         {"none underline", refused},
                                         {"list", refused}});
  // "auto" is read as a length here and printed as Length(Auto), while "from-font" is a value of
  // its own.
  expect_values("text-decoration-thickness",
                {{"From-Font", "FromFont"}, {"auto", "Length(Auto)"}, {"thick", refused}});
}

TEST(Values, FiltersAndTransforms) {
  // A function with empty brackets has a default: blur() is 0 pixels, opacity() is 1 and
  // hue-rotate() is 0 degrees. Percentages and numbers end up as the same Ratio, 50% as 0.5 and 2
  // as 2. An empty value is an empty list and not an error, but "none" can't be combined with
  // functions.
  expect_values("filter",
                {{"none", "None"},
                 {"url(a.svg) blur(2px)", "List([Url(\"a.svg\"), Blur(Px(2))])"},
                 {"blur() OPACITY() invert() hue-rotate() sepia(50%) contrast(2)",
                  "List([Blur(Px(0)), Opacity(Ratio(1)), Invert(Ratio(0)), HueRotate(Deg(0)), "
                  "Sepia(Ratio(0.5)), Contrast(Ratio(2))])"},
                 {"drop-shadow(0 0 2px red)", refused},
                 {"blur(50%)", refused},
                 {"none blur(1px)", refused},
                 {"", "List([])"},
                 {"foo", refused}});
  // "none" empties the list, including what stood before it. A bare unknown word is skipped, while
  // an unknown function refuses the declaration. Functions for one axis are stored in the general
  // form with the other axes left neutral: translateX(1px) gets 0 for y, scalex(2) gets 1, and
  // rotatex(1deg) turns about (1, 0, 0). Zero is the one angle that needs no unit, so rotate(45)
  // is refused.
  expect_values(
      "transform",
      {
          {"none", "Series([])"},
          {"translate(1px) none", "Series([])"},
          {"", "Series([])"},
          {"foo rotate(10deg)", "Series([Rotate2D(Deg(10))])"},
          {"matrix(1, 0, 0, 1, 10, 20)", "Series([Matrix([1, 0, 0, 1, 10, 20])])"},
          {"translate(1px, 2%) translateX(1px) translateY(1px) translateZ(1px)",
           "Series([Translate2D(Px(1), Ratio(0.02)), Translate2D(Px(1), Px(0)), "
           "Translate2D(Px(0), Px(1)), Translate3D(Px(0), Px(0), Px(1))])"},
          {"translate3d(1px, 2px, 3px) translate(1px)",
           "Series([Translate3D(Px(1), Px(2), Px(3)), Translate2D(Px(1), Px(0))])"},
          {"scale(50%) scale(2, 3) scalex(2) scaley(2) scalez(2) scale3d(1, 2, 3)",
           "Series([Scale2D([0.5, 0.5]), Scale2D([2, 3]), Scale2D([2, 1]), Scale2D([1, 2]), "
           "Scale3D([1, 1, 2]), Scale3D([1, 2, 3])])"},
          {"rotate(0) rotatex(1deg) rotatey(1deg) rotatez(1deg) rotate3d(1, 1, 0, 0.5turn)",
           "Series([Rotate2D(Deg(0)), Rotate3D(1, 0, 0, Deg(1)), Rotate3D(0, 1, 0, Deg(1)), "
           "Rotate3D(0, 0, 1, Deg(1)), Rotate3D(1, 1, 0, Turn(0.5))])"},
          {"skew(1deg) skew(1deg, 2deg) skewx(1deg) skewy(1deg) perspective(-9px)",
           "Series([Skew(Deg(1), Deg(0)), Skew(Deg(1), Deg(2)), Skew(Deg(1), Deg(0)), "
           "Skew(Deg(0), Deg(1)), Perspective(Px(-9))])"},
          {"matrix(1 0 0 1 10 20)", refused},
          {"matrix(1, 0, 0, 1, 10)", refused},
          {"translate(1px, 2px, 3px)", refused},
          {"scale(2px)", refused},
          {"rotate(45)", refused},
          {"rotate3d(1, 1, 0)", refused},
          {"rotate(1deg) foo(1)", refused},
      });
  // "left" and "top" name their axis, so "top left" may stand in either order. "center" takes the
  // axis that is left over: in "center right" it is the vertical one. A missing axis is centred
  // and a missing depth is 0. A length in first place is horizontal, which leaves no room for
  // "left" in "10px left", while in "top 5px" the length fills the free horizontal place.
  expect_values("transform-origin",
                {{"left", "LengthTuple(Ratio(0), Ratio(0.5), Px(0))"},
                 {"center", "LengthTuple(Ratio(0.5), Ratio(0.5), Px(0))"},
                 {"bottom", "LengthTuple(Ratio(0.5), Ratio(1), Px(0))"},
                 {"10px", "LengthTuple(Px(10), Ratio(0.5), Px(0))"},
                 {"top left", "LengthTuple(Ratio(0), Ratio(0), Px(0))"},
                 {"center right 2px", "LengthTuple(Ratio(1), Ratio(0.5), Px(2))"},
                 {"5px 6px 7px", "LengthTuple(Px(5), Px(6), Px(7))"},
                 {"top 5px", "LengthTuple(Px(5), Ratio(0), Px(0))"},
                 {"10px left", refused},
                 {"left left", refused},
                 {"1px 2px 3px 4px", refused}});
}

TEST(Values, TransitionsAndAnimations) {
  // Names are matched in any case and stored as known properties, so the shorthand "font" has no
  // entry here.
  expect_values("transition-property",
                {{"ALL, z-index", "List([All, ZIndex])"}, {"font", refused}, {"all all", refused}});
  // Durations are whole milliseconds without a sign: 1.9ms is cut to 1, -5s is raised to 0, and
  // 5e10s stops at 4294967295, the greatest unsigned 32-bit number. Zero needs a unit too, and "S"
  // isn't accepted for "s".
  expect_values("transition-duration", {{"1.9ms, 0.3s", "List([1, 300])"},
                                        {"-5s, 5e10s", "List([0, 4294967295])"},
                                        {"1S", refused},
                                        {"0", refused}});
  // Delays are signed, so -5s stays -5000 and the upper limit is 2147483647. Unlike the durations
  // above, a unit in capitals passes.
  expect_values("animation-delay",
                {{"-5s, 1MS, 5e10s", "ListI32([-5000, 1, 2147483647])"}, {"1", refused}});
  // The number of steps is cut to a whole one and may be negative. Without a position, End is
  // used, so steps(2.7) is Steps(2, End). The position needs a comma before it.
  expect_values("animation-timing-function",
                {{"step-END, steps(2.7), STEPS(-2, jump-both)",
                  "List([StepEnd, Steps(2, End), Steps(-2, JumpBoth)])"},
                 {"cubic-bezier(0, 2, 1, -1)", "List([CubicBezier(0, 2, 1, -1)])"},
                 {"cubic-bezier(0.1, 0.7, 1)", refused},
                 {"steps(4,)", refused},
                 {"steps(4 end)", refused},
                 {"steps(50%)", refused}});
  // Quoted and unquoted names give the same kind of value, but the bare word "none" is the keyword
  // in any case.
  expect_values("animation-name",
                {{"NONE, a, 'b c'", "List([None, CustomIdent(\"a\"), CustomIdent(\"b c\")])"}});
  expect_values("animation-iteration-count",
                {{"infinite, -1.5", "List([Infinite, Number(-1.5)])"}});
}

TEST(Values, Layers) {
  // In image(), a missing direction is LTR, a missing picture None and a missing colour Undefined.
  // A picture and a colour need a comma between them, a direction and a colour don't. element()
  // wants an id: "#1" is a mere hash to the tokenizer, as an identifier can't start with a digit.
  expect_values(
      "background-image",
      {{"none, url(a.png), URL('b')", "List([None, Url(\"a.png\"), Url(\"b\")])"},
       {"element(#main)", "List([Element(\"main\")])"},
       {"image(rtl)", "List([Image(RTL, None, Undefined)])"},
       {"image(\"a.png\", red)", "List([Image(LTR, Url(\"a.png\"), Specified(255, 0, 0, 255))])"},
       {"image(rtl red)", "List([Image(RTL, None, Specified(255, 0, 0, 255))])"},
       {"image(url(a) red)", refused},
       {"element(#1)", refused},
       {"ELEMENT(#a)", refused},
       {"url(a), ", refused},
       {"url(a) none", refused}});
  // A single length is the width and leaves the height at Auto.
  expect_values("mask-size", {{"cover, 1px, auto 2px",
                               "List([Cover, Length(Px(1), Auto), Length(Auto, Px(2))])"},
                              {"1px 2px 3px", refused}});
  // One keyword counts for both axes, but "repeat-x" already stands for the pair of Repeat and
  // NoRepeat, so nothing may follow it within its layer.
  expect_values("background-repeat",
                {{"repeat-x, space ROUND, no-repeat",
                  "List([Pos(Repeat, NoRepeat), Pos(Space, Round), Pos(NoRepeat, NoRepeat)])"},
                 {"repeat-x repeat", refused}});
  // The priority isn't part of the value and leaves no trace in it.
  expect_values("background-clip", {{"text !important", "List([Text])"}});
  // "text" is a box for background-clip but not for background-origin.
  expect_refused({"background-origin: text", "mask-mode: auto"});
  expect_values("mask-mode", {{"alpha, MATCH-SOURCE", "List([Alpha, MatchSource])"}});
  // An offset is kept with the edge it is measured from, so "right 5px" stays Right(Px(5)). A
  // plain length is measured from the left, and "center" is half the way from there and takes no
  // offset.
  expect_values("background-position-x", {{"left, 10px, right 5px, center",
                                           "List([Value(Left(Ratio(0))), Value(Left(Px(10))), "
                                           "Value(Right(Px(5))), Value(Left(Ratio(0.5)))])"},
                                          {"top", refused},
                                          {"center 1px", refused}});
  // A bare "bottom" becomes Top(Ratio(1)), so Bottom appears only together with an offset.
  expect_values("mask-position-y",
                {{"bottom, bottom 1px", "List([Value(Top(Ratio(1))), Value(Bottom(Px(1)))])"},
                 {"left", refused}});
}

TEST(Values, Positions) {
  // With two parts, a length next to a keyword is a coordinate: "right 10px" is x at 100% and y at
  // 10px. With three or four, a length belongs to the edge before it, so "right 10px bottom" is
  // 10px from the right. "center" has no edge to measure from and takes no length. A length also
  // fixes the order, with x first, so "10px left" and "top 10px" are refused, although
  // transform-origin accepts "top 5px".
  expect_values("background-position",
                {{"left", "List([Pos(Left(Ratio(0)), Top(Ratio(0.5)))])"},
                 {"top", "List([Pos(Left(Ratio(0.5)), Top(Ratio(0)))])"},
                 {"10px", "List([Pos(Left(Px(10)), Top(Ratio(0.5)))])"},
                 {"10px 20px", "List([Pos(Left(Px(10)), Top(Px(20)))])"},
                 {"10px BOTTOM", "List([Pos(Left(Px(10)), Top(Ratio(1)))])"},
                 {"right 10px", "List([Pos(Left(Ratio(1)), Top(Px(10)))])"},
                 {"top left", "List([Pos(Left(Ratio(0)), Top(Ratio(0)))])"},
                 {"center left", "List([Pos(Left(Ratio(0)), Top(Ratio(0.5)))])"},
                 {"right 10px bottom", "List([Pos(Right(Px(10)), Top(Ratio(1)))])"},
                 {"center top 5px", "List([Pos(Left(Ratio(0.5)), Top(Px(5)))])"},
                 {"bottom 10px right 20px", "List([Pos(Right(Px(20)), Bottom(Px(10)))])"},
                 {"left right", refused},
                 {"top top", refused},
                 {"10px left", refused},
                 {"top 10px", refused},
                 {"center 5px top", refused},
                 {"left 1px left 2px", refused},
                 {"1px 2px 3px", refused},
                 {"1px top 3px", refused},
                 {"left top 1px 2px", refused},
                 {"left, foo", refused}});
}

TEST(Values, Gradients) {
  constexpr std::string_view red = "Specified(255, 0, 0, 255)";
  constexpr std::string_view blue = "Specified(0, 0, 255, 255)";
  // `RED` and `BLUE` stand for the colours; every stop is a ColorHint.
  const auto expanded = [&](std::string text) {
    for (const auto& [name, value] : {std::pair{"RED", red}, std::pair{"BLUE", blue}}) {
      // The loop ends because the inserted text holds neither "RED" nor "BLUE" in capitals.
      for (size_t at; (at = text.find(name)) != text.npos;) {
        text.replace(at, std::string_view(name).size(), value);
      }
    }
    return text;
  };
  // Without a direction the angle is 180 degrees; "to top left" is 315. A colour with two
  // positions becomes two stops. In the case with five stops, the first starts at 0, the next two
  // divide the way to 75% into steps of 25%, and the last is raised from 50% to 75%. Mixing is
  // weighted by alpha: halfway from red to transparent is full red at half opacity, 128, and not a
  // darker red.
  struct {
    // `meaning` leaves out the list and the Gradient around it, which the loop below adds.
    std::string_view gradient, meaning;
  } cases[] = {
      {"linear-gradient(red, blue)",
       "LinearGradient(Deg(180), [ColorHint(RED, Ratio(0)), ColorHint(BLUE, Ratio(1))])"},
      {"linear-gradient(to TOP left, red 10px, blue 20px 30%)",
       "LinearGradient(Deg(315), [ColorHint(RED, Px(10)), ColorHint(BLUE, Px(20)), "
       "ColorHint(BLUE, Ratio(0.3))])"},
      // Positions never go back, and gaps are filled evenly.
      {"linear-gradient(0.25turn, red, blue, red, blue 75%, red 50%)",
       "LinearGradient(Turn(0.25), [ColorHint(RED, Ratio(0)), ColorHint(BLUE, Ratio(0.25)), "
       "ColorHint(RED, Ratio(0.5)), ColorHint(BLUE, Ratio(0.75)), ColorHint(RED, Ratio(0.75))])"},
      {"linear-gradient(red 10px, blue, red 30px, blue, red)",
       "LinearGradient(Deg(180), [ColorHint(RED, Px(10)), ColorHint(BLUE, Px(20)), "
       "ColorHint(RED, Px(30)), ColorHint(BLUE, Ratio(0.5)), ColorHint(RED, Ratio(1))])"},
      // A position alone is where both colours are mixed equally.
      {"linear-gradient(red, 30%, blue)",
       "LinearGradient(Deg(180), [ColorHint(RED, Ratio(0)), "
       "ColorHint(Specified(128, 0, 128, 255), Ratio(0.3)), ColorHint(BLUE, Ratio(1))])"},
      {"linear-gradient(red, 50%, transparent)",
       "LinearGradient(Deg(180), [ColorHint(RED, Ratio(0)), "
       "ColorHint(Specified(255, 0, 0, 128), Ratio(0.5)), "
       "ColorHint(Specified(0, 0, 0, 0), Ratio(1))])"},
      {"radial-gradient(red, blue)",
       "RadialGradient(Ellipse, FarthestCorner, Pos(Ratio(0.5), Ratio(0.5)), "
       "[ColorHint(RED, Ratio(0)), ColorHint(BLUE, Ratio(1))])"},
      {"radial-gradient(closest-side CIRCLE at right 10px top, red, blue)",
       "RadialGradient(Circle, ClosestSide, "
       "Pos(Expr(Calc(Sub(Length(Ratio(1)), Length(Px(10))))), Ratio(0)), "
       "[ColorHint(RED, Ratio(0)), ColorHint(BLUE, Ratio(1))])"},
      {"radial-gradient(20px at left, red, blue)",
       "RadialGradient(Circle, Len(Px(20), Px(20)), Pos(Ratio(0), Ratio(0.5)), "
       "[ColorHint(RED, Ratio(0)), ColorHint(BLUE, Ratio(1))])"},
      {"radial-gradient(ellipse 20px 30%, red, blue)",
       "RadialGradient(Ellipse, Len(Px(20), Ratio(0.3)), Pos(Ratio(0.5), Ratio(0.5)), "
       "[ColorHint(RED, Ratio(0)), ColorHint(BLUE, Ratio(1))])"},
      {"conic-gradient(from 90deg at 10px 20%, red, blue 90deg, red 50%, blue)",
       "ConicGradient(Deg(90), Pos(Px(10), Ratio(0.2)), "
       "[AngleOrPercentageColorHint(RED, Percentage(0)), "
       "AngleOrPercentageColorHint(BLUE, Percentage(0.25)), "
       "AngleOrPercentageColorHint(RED, Percentage(0.5)), "
       "AngleOrPercentageColorHint(BLUE, Percentage(1))])"},
  };
  // Among the cases, a radial gradient with one size is a circle with that radius twice. Its
  // centre has no edges to refer to, so "right 10px" becomes 100% - 10px. Conic stops are stored
  // as parts of a turn, 90deg as 0.25.
  for (const auto& [gradient, meaning] : cases) {
    const std::string expected = "List([Gradient(" + expanded(std::string(meaning)) + ")])";
    expect_values("background-image", {{gradient, expected}});
  }
  // A gradient needs two colours. A position alone must stand between two of them, so it can't
  // come first, last or next to another one. A length in first place isn't a direction.
  for (std::string_view arguments :
       {"", "red", "to left, red", ", red, blue", "to center, red, blue",
        "to top bottom, red, blue", "10px, red, blue", "red, 10%, 20%, blue", "red, blue, 10%",
        "30%, red, blue", "red blue", "red 1px 2px 3px, blue"}) {
    // The built string lives until the end of the call, so the view of it in Value stays valid.
    expect_values("mask-image",
                  {{std::string("linear-gradient(").append(arguments).append(")"), refused}});
  }
  // Stops of a conic gradient lie on a circle, so they take angles and percentages but no lengths.
  expect_refused({"mask-image: repeating-linear-gradient(red, blue)",
                  "mask-image: radial-gradient(circle ellipse, red, blue)",
                  "mask-image: radial-gradient(auto, red, blue)",
                  "mask-image: conic-gradient(from 10px, red, blue)",
                  "mask-image: conic-gradient(red 10px, blue)"});
}

// Longhands are listed in the order in which the shorthand sets them, as the printed properties
// are compared in sequence. A side that isn't given copies the opposite one: in "margin: 1px 2px
// 3px" the left side gets 2px. "border" sets the parts that aren't given as well, whereas
// "border-left" leaves them alone. "font" resets style, weight and line height to normal, so an
// earlier font-weight doesn't survive it.
TEST(Shorthands, AreTheirLonghands) {
  // In the second transition "1S" becomes the delay and 2s the duration, in line with
  // transition-duration refusing the capital unit above. In the second animation, -1s is the only
  // time and so the duration, which is raised to 0. In "list-style: none none" one word goes to
  // the type and the other to the image. A single number for "flex" is the growth, with a basis of
  // 0%, while a single length is the basis, with no growth.
  expect_shorthands({
      {"margin: 1px", "margin-top:1px; margin-right:1px; margin-bottom:1px; margin-left:1px"},
      {"padding: auto -1px",
       "padding-top:auto; padding-right:-1px; padding-bottom:auto; padding-left:-1px"},
      {"margin: 1px 2px 3px",
       "margin-top:1px; margin-right:2px; margin-bottom:3px; margin-left:2px"},
      {"border-width: thin 2px 3px 4px",
       "border-top-width:1px; border-right-width:2px; border-bottom-width:3px; "
       "border-left-width:4px"},
      {"border-style: solid dashed",
       "border-top-style:solid; border-right-style:dashed; border-bottom-style:solid; "
       "border-left-style:dashed"},
      {"border-color: red",
       "border-top-color:red; border-right-color:red; border-bottom-color:red; "
       "border-left-color:red"},
      {"border-left: red 2px", "border-left-color:red; border-left-width:2px"},
      {"border-top: none", "border-top-style:none"},
      {"border: red 1px 2px solid", "border-width:1px; border-style:solid; border-color:red"},
      {"border: solid", "border-width:initial; border-style:solid; border-color:initial"},
      {"border: 1px", "border-width:1px; border-style:none; border-color:initial"},
      {"border-radius: 1px 2px 3px / 5px",
       "border-top-left-radius:1px 5px; border-top-right-radius:2px 5px; "
       "border-bottom-right-radius:3px 5px; border-bottom-left-radius:2px 5px"},
      {"border-radius: 1px 2px",
       "border-top-left-radius:1px; border-top-right-radius:2px; border-bottom-right-radius:1px; "
       "border-bottom-left-radius:2px"},
      {"overflow: auto SCROLL", "overflow-x:auto; overflow-y:scroll"},
      {"overflow: hidden", "overflow-x:hidden; overflow-y:hidden"},
      {"-zt-scrollbar-color: currentcolor blue",
       "-zt-scrollbar-x-color:currentcolor; -zt-scrollbar-y-color:blue"},
      {"flex-flow: wrap column", "flex-wrap:wrap; flex-direction:column"},
      {"flex-flow: row", "flex-direction:row"},
      {"flex: auto", "flex-grow:1; flex-shrink:1; flex-basis:auto"},
      {"flex: NONE", "flex-grow:0; flex-shrink:0; flex-basis:auto"},
      {"flex: 0", "flex-grow:0; flex-shrink:1; flex-basis:0%"},
      {"flex: 10px 2 3", "flex-grow:2; flex-shrink:3; flex-basis:10px"},
      {"flex: calc(10px)", "flex-grow:0; flex-shrink:1; flex-basis:10px"},
      {"font: 12px Arial",
       "font-size:12px; font-family:Arial; font-style:normal; font-weight:normal; "
       "line-height:normal"},
      {"font: bold italic 12px / 1.5 'A', serif",
       "font-size:12px; font-family:'A', serif; font-style:italic; font-weight:bold; "
       "line-height:1.5"},
      {"list-style: inside square url(a.png)",
       "list-style-position:inside; list-style-type:square; list-style-image:url(a.png)"},
      {"list-style: none none", "list-style-type:none; list-style-image:none"},
      {"text-decoration: underline overline dotted red 2px",
       "text-decoration-line:underline overline; text-decoration-style:dotted; "
       "text-decoration-color:red; text-decoration-thickness:2px"},
      {"transition: opacity 1s, 1S linear 2s transform",
       "transition-property:opacity, transform; transition-duration:1s, 2s; "
       "transition-timing-function:ease, linear; transition-delay:0s, 1s"},
      {"animation: spin 1s linear infinite, none none 2 -1s",
       "animation-duration:1s, 0s; animation-timing-function:linear, ease; "
       "animation-delay:0s, 0s; animation-iteration-count:infinite, 2; "
       "animation-direction:normal, normal; animation-fill-mode:none, none; "
       "animation-play-state:running, running; animation-name:spin, none"},
  });
  // One part that doesn't fit refuses the whole shorthand. Parts that belong together can't be
  // split: the numbers of "flex" around the basis, or the lines of "text-decoration" around a
  // colour. "font" can't do without a family.
  expect_refused({"margin: solid", "padding: 1px 2px 3px 4px 5px", "border-width: -1px",
                  "border-left: 1px 2px", "border: bold", "border-radius: 1px /",
                  "border-radius: / 1px", "overflow: auto scroll auto", "flex: 1 10px 2",
                  "flex: auto 1", "flex-flow: row row", "font: 0 serif", "font: 12px",
                  "font: 12px / serif", "list-style: square circle",
                  "text-decoration: underline red overline", "transition: opacity 1s,",
                  "animation:", "-zt-scrollbar-color: red red red"});
}

TEST(Shorthands, HaveOnePartForEveryLayer) {
  struct {
    // Here `longhands` is the expected debug text itself and not a declaration to parse, so it
    // also fixes the order and the filled-in values.
    std::string_view declaration, longhands;
  } cases[] = {
      {"mask-position: right 1px top, 50%",
       "mask-position: List([Pos(Right(Px(1)), Top(Ratio(0))), Pos(Left(Ratio(0.5)), "
       "Top(Ratio(0.5)))]); "
       "mask-position-x: List([Value(Right(Px(1))), Value(Left(Ratio(0.5)))]); "
       "mask-position-y: List([Value(Top(Ratio(0))), Value(Top(Ratio(0.5)))]); "},
      {"background: #fff",
       "background-color: Specified(255, 255, 255, 255); background-image: List([None]); "
       "background-repeat: List([Pos(Repeat, Repeat)]); "
       "background-position: List([Pos(Left(Ratio(0)), Top(Ratio(0)))]); "
       "background-position-x: List([Value(Left(Ratio(0)))]); "
       "background-position-y: List([Value(Top(Ratio(0)))]); background-size: List([Auto]); "
       "background-attachment: List([Scroll]); background-origin: List([PaddingBox]); "
       "background-clip: List([BorderBox]); "},
      {"background: url(a) text, fixed content-box 1px / cover padding-box no-repeat",
       "background-color: Specified(0, 0, 0, 0); background-image: List([Url(\"a\"), None]); "
       "background-repeat: List([Pos(Repeat, Repeat), Pos(NoRepeat, NoRepeat)]); "
       "background-position: List([Pos(Left(Ratio(0)), Top(Ratio(0))), Pos(Left(Px(1)), "
       "Top(Ratio(0.5)))]); "
       "background-position-x: List([Value(Left(Ratio(0))), Value(Left(Px(1)))]); "
       "background-position-y: List([Value(Top(Ratio(0))), Value(Top(Ratio(0.5)))]); "
       "background-size: List([Auto, Cover]); background-attachment: List([Scroll, Fixed]); "
       "background-origin: List([PaddingBox, ContentBox]); "
       "background-clip: List([Text, PaddingBox]); "},
      {"mask: repeat-y center / 2px url(a) border-box",
       "mask-image: List([Url(\"a\")]); mask-repeat: List([Pos(NoRepeat, Repeat)]); "
       "mask-position: List([Pos(Left(Ratio(0.5)), Top(Ratio(0.5)))]); "
       "mask-position-x: List([Value(Left(Ratio(0.5)))]); "
       "mask-position-y: List([Value(Top(Ratio(0.5)))]); "
       "mask-size: List([Length(Px(2), Auto)]); mask-origin: List([BorderBox]); "
       "mask-clip: List([BorderBox]); "},
  };
  // Lists that come from one shorthand have one entry per layer, with the initial value where a
  // layer says nothing. Of two boxes in a background layer, the first is the origin and the second
  // the clip, whatever stands between them; "text" sets the clip and leaves the origin at
  // PaddingBox. Without a colour, background-color becomes fully transparent, which overrides an
  // earlier one. A position is stored as a pair and again by axis.
  for (const auto& [declaration, longhands] : cases) {
    EXPECT_EQ(declared(declaration), longhands) << declaration;
  }
  // A colour belongs to the last background layer, so "red, url(a)" is refused, and a mask has
  // none. A size needs a position before its slash, and a layer holds one image and one
  // attachment.
  expect_refused({"background: red, url(a)", "background: url(a) / cover", "background: left /",
                  "background: url(a) url(b)", "background: fixed scroll", "background: foo",
                  "mask: url(a) alpha", "mask: url(a),", "mask: red"});
}

}  // namespace
}  // namespace bo
