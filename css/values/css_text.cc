/*
 * Turns typed style values into CSS text, appended to a string that the caller owns.
 * append_css_text makes one Writer per value, and overload resolution on write() walks down
 * through the value: a tagged value is visited, and write_payload passes its payload on as a list,
 * a record, an identifier or a further value. The reader picked at the start settles, for the
 * whole walk, whether the engine's short forms or full CSS come out. Output goes straight to the
 * string in the order of the calls, so what is written first stands first.
 */
#include "css/values/css_text.h"

#include <charconv>
#include <string_view>

#include "css/values/color.h"
#include "css/values/keyword_text.h"

namespace bo {

namespace {

// What stands between the items of a value's list, or between the fields of its payload.
template <class T>
constexpr std::string_view list_separator = ", ";
// The key is the type that holds the list, because write_payload looks the separator up by its T
// and not by the type of the items.
template <>
constexpr std::string_view list_separator<Contain> = " ";
template <>
constexpr std::string_view list_separator<BoxShadowItem> = " ";
template <>
constexpr std::string_view list_separator<DropShadow> = " ";
template <>
constexpr std::string_view list_separator<Filter> = " ";
template <>
constexpr std::string_view list_separator<BackdropFilter> = " ";
template <>
constexpr std::string_view list_separator<Transform> = " ";
template <>
constexpr std::string_view list_separator<TextDecorationLine> = " ";
// From here on the comma has no space after it: items written as a and b give "a,b", where the
// general case gives "a, b".
template <>
constexpr std::string_view list_separator<AnimationIterationCount> = ",";
template <>
constexpr std::string_view list_separator<AnimationDirection> = ",";
template <>
constexpr std::string_view list_separator<AnimationFillMode> = ",";
template <>
constexpr std::string_view list_separator<AnimationPlayState> = ",";
template <>
constexpr std::string_view list_separator<AnimationName> = ",";
template <>
constexpr std::string_view list_separator<WillChange> = ",";
template <>
constexpr std::string_view list_separator<FontFeatureSettings> = ",";

// Looked up by write_payload alone. Functions such as steps() hand their own ", " to write_fields
// and don't come through here.
template <class T>
constexpr std::string_view field_separator = " ";
// Fields written as 16 and 9 give "16 / 9".
template <>
constexpr std::string_view field_separator<AspectRatio> = " / ";
template <>
constexpr std::string_view field_separator<CustomProperty> = ":";

// Serves one value for one reader. It keeps a reference to the output string, so that string must
// outlive it, and its one changing member tells whether a "calc(" is open.
class Writer {
 public:
  Writer(std::string& out, TextFor reader) : out_(out), for_css_(reader == TextFor::CssReaders) {}

  // --- What holds for most values: a keyword for a tag alone, otherwise the payload ---

  template <class T>
  void write(const T& value) {
    // The enumerator's number is the index into its table of texts, so the table must keep the
    // order of the enumerators.
    if constexpr (std::is_enum_v<T>) {
      out_ += keyword_texts<T>[size_t(value)];
    } else {
      // visit() hands over the index as a compile-time constant, so each payload arrives with its
      // own static type and write_payload can choose its branch by that type.
      value.visit([&](auto index) { write_payload<T>(value.tag(), value.payload(index)); });
    }
  }

  template <class T, class Tag, class Payload>
  void write_payload(Tag tag, const Payload& payload) {
    // The first test that fits wins. A payload with begin() is a list even if it is an aggregate
    // as well, and StrRef gets to its own branch only as long as it has no begin() and is no
    // aggregate.
    if constexpr (std::is_same_v<Payload, Unit>) {
      out_ += keyword_texts<Tag>[size_t(tag)];
    } else if constexpr (requires { payload.begin(); }) {
      write_items(payload, list_separator<T>);
    } else if constexpr (std::is_aggregate_v<Payload>) {
      write_fields(payload, field_separator<T>);
    } else if constexpr (std::is_same_v<Payload, StrRef>) {
      // A string that is the whole payload counts as a name and is escaped for CSS readers;
      // write() would copy it as it stands.
      write_identifier(payload);
    } else {
      write(payload);
    }
  }

  template <class T>
  void write(const Declared<T>& value) {
    // The tag is read as a Common whatever T is, so the shared keywords need the same numbers in
    // each declared type. A tag that isn't one of the two var() forms goes to the default branch.
    switch (Common(value.tag())) {
      case Common::Var:
        return write(*value.template get<Common::Var>());
      case Common::VarInShorthand:
        return write(*value.template get<Common::VarInShorthand>().text);
      default:
        // A tag that carries a value must leave here, since the table below is indexed by tag and
        // holds the shared keywords only.
        if (value.has_value()) return write(*value.to_inner_without_global());
        out_ += keyword_texts<Common>[value.tag()];
    }
  }

  void write(const Property& property) {
    if (property.is(Property::Unknown)) {
      out_ += property.get_property_name();
    } else {
      // The string may hold earlier text, so an empty value is recognised by the length not having
      // grown rather than by the string being empty.
      const size_t start = out_.size();
      property.visit([&](auto, const auto& value) { write(value); });
      if (for_css_ && out_.size() == start) out_ += "none";  // a list without items
    }
  }

  void write(const StrRef& text) { out_ += text.text(); }
  void write_identifier(const StrRef& name) {
    for_css_ ? append_identifier(out_, name.text()) : write(name);
  }
  void write(int32_t number) { out_ += std::to_string(number); }

  // The shortest digits that give the same number again, never with an exponent.
  void write(float number) { write_shifted(number, 0); }

  // With the decimal point moved to the right.
  void write_shifted(float number, int places) {
    // A float needs at most nine significant digits in its shortest form; with sign, point and
    // exponent that stays well below 32 characters, so the result isn't checked for lack of room.
    char digits[32];
    const char* const end =
        std::to_chars(digits, std::end(digits), number, std::chars_format::scientific).ptr;
    const std::string_view text(digits, end - digits);
    const size_t exponent_at = text.find('e');
    if (exponent_at == text.npos) {  // infinite or not a number
      out_ += text;
      return;
    }
    int exponent = 0;
    // from_chars accepts a minus but no plus. For "e+02" reading therefore starts behind the plus,
    // for "e-05" at the minus.
    std::from_chars(text.data() + exponent_at + (text[exponent_at + 1] == '+' ? 2 : 1), end,
                    exponent);
    // Zero has exponent 0 and must keep it: shifted by two places it would come out as "000".
    if (number != 0) exponent += places;
    std::string significant;
    // The sign goes out at once, ahead of everything below, and the point is dropped, so that
    // significant holds bare digits with the point implied after the first.
    for (const char c : text.substr(0, exponent_at)) {
      if (c == '-') out_ += c;
      if (c >= '0' && c <= '9') significant += c;
    }
    // Three places for the point. 5e-02 has exponent -2 and gives "0." with one zero and "5", so
    // "0.05". 1.5e+02 has two digits and needs three, so one zero is added: "150". 1.25e+01 is
    // split after two digits: "12.5".
    if (exponent < 0) {
      out_.append("0.").append(-exponent - 1, '0').append(significant);
    } else if (significant.size() <= size_t(exponent) + 1) {
      out_.append(significant).append(exponent + 1 - significant.size(), '0');
    } else {
      out_.append(significant, 0, exponent + 1).append(".").append(significant, exponent + 1);
    }
  }

  // --- Numbers, angles, lengths and colours ---

  void write(const Number& number) {
    if (const auto* const expression = number.get_if<Number::Calc>()) {
      write_calculation(**expression);
    } else if (number.is(Number::F32)) {
      write(number.get<Number::F32>());
    } else {
      write(number.get<Number::I32>());
    }
  }

  void write(const Angle& angle) {
    if (const auto* const expression = angle.get_if<Angle::Calc>()) {
      write_calculation(**expression);
    } else {
      write_with_unit(angle);
    }
  }

  void write(const Length& length) {
    switch (length.tag()) {
      case Length::Undefined:
        out_ += "null";
        break;
      case Length::Auto:
        out_ += "auto";
        break;
      // A ratio is kept as a fraction, so 0.5 comes out as "50%".
      case Length::Ratio:
        write_percentage(length.get<Length::Ratio>());
        break;
      case Length::Expr:
        write(length.get<Length::Expr>());
        break;
      default:
        write_with_unit(length);
    }
  }

  void write(const LengthExpr& expression) {
    if (const auto* const calculation = expression.get_if<LengthExpr::Calc>()) {
      write_calculation(**calculation);
    } else if (const auto* const env = expression.get_if<LengthExpr::Env>(); env && for_css_) {
      out_ += "env(";
      write_identifier(env->name);
      // Undefined means that no fallback was given; the comma is then left out with it, which
      // leaves "env(name)".
      if (!env->fallback->is(Length::Undefined)) {
        out_ += ", ";
        write(*env->fallback);
      }
      out_ += ')';
    } else {
      out_ += "not support";
    }
  }

  // Leaves return to the overloads for lengths, numbers and angles, operations to write_operation,
  // which calls back here for both operands. The recursion is as deep as the tree.
  void write(const CalcExpr& expression) {
    switch (expression.tag()) {
      case CalcExpr::Length:
        return write(*expression.get<CalcExpr::Length>());
      case CalcExpr::Number:
        return write(*expression.get<CalcExpr::Number>());
      case CalcExpr::Angle:
        return write(*expression.get<CalcExpr::Angle>());
      // CSS requires white space around plus and minus, where a sign could otherwise belong to the
      // number; the product signs below do without.
      case CalcExpr::Plus:
        return write_operation(expression, expression.get<CalcExpr::Plus>(), " + ");
      case CalcExpr::Sub:
        return write_operation(expression, expression.get<CalcExpr::Sub>(), " - ");
      case CalcExpr::Mul:
        return write_operation(expression, expression.get<CalcExpr::Mul>(), "*");
      case CalcExpr::Div:
        return write_operation(expression, expression.get<CalcExpr::Div>(), "/");
    }
  }

  void write(const Color& color) {
    if (color.is(Color::Specified)) {
      append_color_text(out_, color.get<Color::Specified>());
    } else {
      out_ += color.is(Color::CurrentColor) ? "currentcolor" : "undefined";
    }
  }

  // --- Functions ---

  void write(const FilterFunc& function) {
    // Handled first because write_payload would treat a string payload as an identifier and escape
    // it, where an address needs write_url.
    if (const auto* const url = function.get_if<FilterFunc::Url>()) return write_url(*url);
    function.visit([&](auto index) {
      write_function(keyword_texts<FilterFunc::Tag>[index],
                     [&] { write_payload<FilterFunc>(function.tag(), function.payload(index)); });
    });
  }

  void write(const TransformItem& item) {
    // Indexed by the item's tag, so a new or moved tag needs the same change here.
    constexpr std::string_view kNames[] = {"none",        "matrix", "matrix3d",   "translate",
                                           "translate3d", "scale",  "scale3d",    "rotate",
                                           "rotate3d",    "skew",   "perspective"};
    item.visit([&](auto index) {
      const auto& payload = item.payload(index);
      using Payload = std::remove_cvref_t<decltype(payload)>;
      if constexpr (std::is_same_v<Payload, Unit>) {
        out_ += kNames[index];
      } else {
        write_function(kNames[index], [&] {
          // The list and record cases of write_payload are repeated because the arguments take
          // commas here, not the separators tied to the type: 10px and 20px under the fourth name
          // give "translate(10px, 20px)".
          if constexpr (requires { payload.begin(); }) {
            write_items(payload, ", ");
          } else if constexpr (std::is_aggregate_v<Payload>) {
            write_fields(payload, ", ");
          } else {
            write(payload);
          }
        });
      }
    });
  }

  void write(const TransitionTimingFnItem& function) {
    if (const auto* const steps = function.get_if<TransitionTimingFnItem::Steps>()) {
      write_function("steps", [&] { write_fields(*steps, ", "); });
    } else if (const auto* const curve = function.get_if<TransitionTimingFnItem::CubicBezier>()) {
      write_function("cubic-bezier", [&] { write_fields(*curve, ", "); });
    } else {
      out_ += keyword_texts<TransitionTimingFnItem::Tag>[function.tag()];
    }
  }

  // --- Positions ---

  void write(const TransformOrigin& origin) {
    const auto* const lengths = origin.get_if<TransformOrigin::LengthTuple>();
    if (!lengths) {
      origin.visit(
          [&](auto index) { write_payload<TransformOrigin>(origin.tag(), origin.payload(index)); });
      return;
    }
    write_point(lengths->x, lengths->y);
    if (lengths->z != Length(as<Length::Px>, 0.0f)) {
      out_ += ' ';
      write(lengths->z);
    }
  }

  void write(const GradientPosition& position) {
    const Lengths2& point = position.get<GradientPosition::Pos>();
    write_point(point.x, point.y);
  }

  void write(const BackgroundPositionValue& value) {
    value.visit([&](auto edge) {
      constexpr bool kFromEnd =
          edge == BackgroundPositionValue::Bottom || edge == BackgroundPositionValue::Right;
      // Indexed by tag in the order top, bottom, left, right, each entry naming the facing edge.
      constexpr std::string_view kOpposite[] = {"bottom", "top", "right", "left"};
      const std::string_view name = keyword_texts<BackgroundPositionValue::Tag>[edge];
      const Length& offset = value.payload(edge);
      const float* const ratio = offset.get_if<Length::Ratio>();
      // What is read again keeps its edge.
      if (ratio && *ratio == 0) {
        out_ += name;
      } else if (ratio && *ratio == 1 && !for_css_) {
        out_ += kOpposite[edge];
      } else if (ratio && *ratio == 0.5f && !(for_css_ && kFromEnd)) {
        out_ += "center";
      } else {
        // A bare percentage is measured from the left or top, so the edge may be dropped there:
        // 25% from the left is "25%", from the right "right 25%". Other lengths keep their edge,
        // as in "left 10px".
        if (!ratio || kFromEnd) out_.append(name).append(" ");
        write(offset);
      }
    });
  }

  void write(const BackgroundPositionItem& item) {
    if (const auto* const value = item.get_if<BackgroundPositionItem::Value>()) {
      return write(*value);
    }
    const PositionPair& pair = item.get<BackgroundPositionItem::Pos>();
    if (for_css_) return write_in_full(pair);
    write(pair.horizontal);
    // Taken before the space is added, so that the comparison below covers the space too and the
    // cut removes both.
    const size_t end = out_.size();
    out_ += ' ';
    write(pair.vertical);
    // CSS takes a missing second position as the centre, so "left center" shrinks to "left" and
    // "center center" to "center".
    if (std::string_view(out_).substr(end) == " center") out_.resize(end);
  }

  // --- Images ---

  void write(const ImageSource& source) { write_source(source); }
  void write(const ListStyleImage& source) { write_source(source); }

  void write(const BackgroundImageItem& image) {
    switch (image.tag()) {
      case BackgroundImageItem::None:
        out_ += "none";
        break;
      case BackgroundImageItem::Url:
        // Quoted for both readers, unlike write_url, which leaves the quotes out of the short
        // form.
        write_function("url", [&] { write_quoted(image.get<BackgroundImageItem::Url>()); });
        break;
      case BackgroundImageItem::Gradient:
        write(image.get<BackgroundImageItem::Gradient>());
        break;
      case BackgroundImageItem::Image:
        write_function("image", [&] { write(image.get<BackgroundImageItem::Image>()); });
        break;
      case BackgroundImageItem::Element:
        out_ += "element(#";
        write_identifier(image.get<BackgroundImageItem::Element>());
        out_ += ')';
        break;
    }
  }

  void write(const ImageFunction& image) {
    const bool has_source = !image.source.is(ImageSource::None);
    const bool has_color = !image.color.is(Color::Undefined);
    // The space is added only if a source or a colour follows, so a lone "rtl" has no trailing
    // blank.
    if (image.tags == ImageTags::RTL) out_ += has_source || has_color ? "rtl " : "rtl";
    if (has_source) write(image.source);
    if (!has_color) return;
    if (!for_css_ || has_source) out_ += ", ";
    write(image.color);
  }

  void write(const BackgroundImageGradientItem& gradient) {
    using Gradient = BackgroundImageGradientItem;
    if (const auto* const linear = gradient.get_if<Gradient::LinearGradient>()) {
      write_function("linear-gradient", [&] {
        // 180 degrees, from top to bottom, is what CSS assumes without an angle, so it is left out
        // together with its comma.
        if (linear->angle != Angle(as<Angle::Deg>, 180.0f)) {
          write(linear->angle);
          out_ += ", ";
        }
        write_items(linear->items, ", ");
      });
    } else if (const auto* const radial = gradient.get_if<Gradient::RadialGradient>()) {
      write_function("radial-gradient", [&] {
        // Shape, size and position are written even where they equal the defaults, and the same
        // goes for the angle and position of a conic gradient.
        write(radial->shape);
        out_ += ' ';
        write(radial->size);
        out_ += " at ";
        write(radial->position);
        out_ += ", ";
        write_items(radial->items, ", ");
      });
    } else {
      const ConicGradientItem& conic = gradient.get<Gradient::ConicGradient>();
      write_function("conic-gradient", [&] {
        out_ += "from ";
        write(conic.angle);
        out_ += " at ";
        write(conic.position);
        out_ += ", ";
        write_items(conic.items, ", ");
      });
    }
  }

  void write(const GradientColorItem& stop) {
    if (const auto* const at_length = stop.get_if<GradientColorItem::ColorHint>()) {
      write(at_length->color);
      // Auto marks a stop without a position, for which the colour alone is enough.
      if (at_length->position.is(Length::Auto)) return;
      out_ += ' ';
      write(at_length->position);
    } else if (const auto* const color = stop.get_if<GradientColorItem::SimpleColorHint>()) {
      write(*color);
    } else {
      write_fields(stop.get<GradientColorItem::AngleOrPercentageColorHint>(), " ");
    }
  }

  void write(const AngleOrPercentage& position) {
    if (const auto* const angle = position.get_if<AngleOrPercentage::Angle>()) {
      write(*angle);
    } else if (for_css_) {
      write_percentage(position.get<AngleOrPercentage::Percentage>());
    } else {
      write(position.get<AngleOrPercentage::Percentage>());
    }
  }

  // --- Times, fonts, text ---

  void write(const TransitionTime& time) {
    time.visit([&](auto index) {
      std::string_view separator;
      for (const auto milliseconds : time.payload(index)) {
        out_ += separator;
        separator = ", ";
        // 2000 becomes "2s" and 1500 stays "1500ms". The lower bound is there for 0, which also
        // divides evenly by 1000 but is written as "0ms".
        const bool whole_seconds = milliseconds >= 1000 && milliseconds % 1000 == 0;
        out_ += std::to_string(whole_seconds ? milliseconds / 1000 : milliseconds);
        out_ += whole_seconds ? "s" : "ms";
      }
    });
  }

  void write(const FontFamilyName& name) {
    // Quotes set a family's own name apart from the generic keywords, which CSS recognises only
    // without them.
    if (const auto* const title = name.get_if<FontFamilyName::Title>()) {
      write_quoted(*title);
    } else {
      out_ += keyword_texts<FontFamilyName::Tag>[name.tag()];
    }
  }

  void write(const FontStyle& style) {
    out_ += keyword_texts<FontStyle::Tag>[style.tag()];
    const auto* const angle = style.get_if<FontStyle::Oblique>();
    // 14 degrees is the slant CSS assumes for a plain "oblique", so the angle is written only if
    // it differs.
    if (!angle || *angle == Angle(as<Angle::Deg>, 14.0f)) return;
    out_ += ' ';
    write(*angle);
  }

  void write(const FeatureTag& feature) {
    if (for_css_) {
      write_quoted(feature.opentype_tag);
    } else {
      write(feature.opentype_tag);
    }
    out_ += ' ';
    write(feature.value);
  }

  void write(const TextShadowItem& item) {
    const TextShadowParts& shadow = item.get<TextShadowItem::TextShadowValue>();
    write(shadow.offset_x);
    out_ += ' ';
    write(shadow.offset_y);
    // A blur that wasn't given is left out for both readers, one of 0px only in the short form:
    // "1px 2px" against "1px 2px 0px".
    if (!shadow.blur_radius.is(Length::Undefined) &&
        (for_css_ || shadow.blur_radius != Length(as<Length::Px>, 0.0f))) {
      out_ += ' ';
      write(shadow.blur_radius);
    }
    if (!shadow.color.is(Color::Undefined)) {
      out_ += ' ';
      write(shadow.color);
    }
  }

  void write(const Content& content) {
    const auto* const text = content.get_if<Content::Str>();
    const auto* const url = content.get_if<Content::Url>();
    // Tags without a string are keywords. For the rest the short form is the bare string, whether
    // it is text or an address.
    if (!text && !url) {
      out_ += keyword_texts<Content::Tag>[content.tag()];
    } else if (!for_css_) {
      write(text ? *text : *url);
    } else if (text) {
      write_quoted(*text);
    } else {
      write_function("url", [&] { write_quoted(*url); });
    }
  }

 private:
  // Two offsets from left and top, or both with their edges: shorter forms can be misread.
  void write_in_full(const PositionPair& pair) {
    // Without edge names two offsets count from left and top, so the names may go only if both
    // values start there: "10px 20%", but "right 10px top 20%".
    const bool from_start = pair.horizontal.is(BackgroundPositionValue::Left) &&
                            pair.vertical.is(BackgroundPositionValue::Top);
    std::string_view before;
    for (const BackgroundPositionValue* const value : {&pair.horizontal, &pair.vertical}) {
      out_ += before;
      before = " ";
      if (!from_start) {
        out_.append(keyword_texts<BackgroundPositionValue::Tag>[value->tag()]).append(" ");
      }
      value->visit([&](auto edge) { write(value->payload(edge)); });
    }
  }

  template <class Items>
  void write_items(const Items& items, std::string_view separator) {
    // Empty for the first item and the separator from then on, so nothing leads or trails. A list
    // without items adds no text at all, which is what write(Property) tests for.
    std::string_view before;
    for (const auto& item : items) {
      out_ += before;
      before = separator;
      write(item);
    }
  }

  template <class Record>
  void write_fields(const Record& record, std::string_view separator) {
    std::string_view before;
    const auto write_field = [&](const auto& field) {
      out_ += before;
      before = separator;
      write(field);
    };
    // The fold over the comma operator runs from left to right, so the fields come out in the
    // order in which fields_of lists them.
    std::apply([&](const auto&... fields) { (write_field(fields), ...); }, fields_of(record));
  }

  template <class F>
  void write_function(std::string_view name, F&& write_arguments) {
    // The arguments are written by a callback between the parentheses, straight into the output,
    // so no temporary string is needed.
    out_.append(name).append("(");
    write_arguments();
    out_ += ')';
  }

  template <class T>
  void write_with_unit(const T& value) {
    value.visit([&](auto index) {
      // Only tags with a float payload carry a unit, and their entry in the table of texts is that
      // unit: 5 with "px" gives "5px". For other payloads the branch is discarded and nothing is
      // written.
      if constexpr (std::is_same_v<std::remove_cvref_t<decltype(value.payload(index))>, float>) {
        write(value.payload(index));
        out_ += keyword_texts<decltype(value.tag())>[index];
      }
    });
  }

  void write_percentage(float fraction) {
    if (for_css_) {
      // Moving the point keeps the digits of the fraction and avoids the rounding of a
      // multiplication: 0.126 is "12.6%" here and "13%" in the short form.
      write_shifted(fraction, 2);
    } else {
      // The largest float has 39 digits before the point, so with a sign there is room for any
      // result.
      char digits[64];
      out_.append(
          digits,
          std::to_chars(digits, std::end(digits), fraction * 100, std::chars_format::fixed, 0).ptr);
    }
    out_ += '%';
  }

  void write_calculation(const CalcExpr& expression) {
    // A leaf may hold a calculation of its own and lead back here. The flag then keeps a second
    // "calc(" from being opened inside the first.
    if (!for_css_ || in_calculation_) return write(expression);
    in_calculation_ = true;
    write_function("calc", [&] { write(expression); });
    // Cleared again because one Writer may meet several calculations side by side, and each
    // outermost one needs its own "calc(".
    in_calculation_ = false;
  }

  // With the parentheses without which the text would mean another value.
  void write_operation(const CalcExpr& operation, const CalcOperands& operands,
                       std::string_view sign) {
    const auto is_sum = [](const CalcExpr& e) {
      return e.is(CalcExpr::Plus) || e.is(CalcExpr::Sub);
    };
    const auto is_product = [](const CalcExpr& e) {
      return e.is(CalcExpr::Mul) || e.is(CalcExpr::Div);
    };
    const auto write_operand = [&](const CalcExpr& operand, bool in_parentheses) {
      if (in_parentheses) out_ += '(';
      write(operand);
      if (in_parentheses) out_ += ')';
    };
    // On the left a sum needs parentheses only under a product, as in "(a + b)*c"; operators of
    // equal rank are read from left to right anyway.
    write_operand(*operands.left, is_product(operation) && is_sum(*operands.left));
    out_ += sign;
    // On the right, equal rank matters as well. 10px - (2px + 3px) is 5px but would read as 11px
    // without parentheses, and 12/(2*3) is 2 but would read as 18. Under a plus, or for a product
    // under "*", the value stays the same without them.
    write_operand(*operands.right,
                  (is_sum(*operands.right) && !operation.is(CalcExpr::Plus)) ||
                      (is_product(*operands.right) && operation.is(CalcExpr::Div)));
  }

  // A point by its edges where it lies on them.
  void write_point(const Length& x, const Length& y) {
    // Gives an empty text for a length that isn't a ratio or lies on no edge and not in the
    // middle; the caller then writes the length itself.
    const auto edge = [](const Length& length, std::string_view start, std::string_view end) {
      const float* const ratio = length.get_if<Length::Ratio>();
      return !ratio           ? std::string_view()
             : *ratio == 0.5f ? "center"
             : *ratio == 0    ? start
             : *ratio == 1    ? end
                              : std::string_view();
    };
    const std::string_view x_edge = edge(x, "left", "right");
    const std::string_view y_edge = edge(y, "top", "bottom");
    // One "center" stands for both axes. Otherwise both are written, each by name or by length: 0%
    // and 10px give "left 10px", 25% and 100% give "25% bottom".
    if (x_edge == "center" && y_edge == "center") {
      out_ += x_edge;
      return;
    }
    x_edge.empty() ? write(x) : void(out_ += x_edge);
    out_ += ' ';
    y_edge.empty() ? write(y) : void(out_ += y_edge);
  }

  template <class Source>
  void write_source(const Source& source) {
    // Shared by types that each have a Url tag; any other tag is written as "none".
    const auto* const url = source.template get_if<Source::Url>();
    url ? write_url(*url) : void(out_ += "none");
  }

  void write_url(const StrRef& url) {
    write_function("url", [&] { for_css_ ? write_quoted(url) : write(url); });
  }

  void write_quoted(const StrRef& text) {
    // CSS readers get quotes, backslashes and control characters escaped; the short form sets
    // quotes around the text as it stands.
    if (for_css_) {
      out_ += quoted_css_string(text.text());
    } else {
      out_.append("\"").append(text.text()).append("\"");
    }
  }

  std::string& out_;
  const bool for_css_;
  // True while write_calculation has a "calc(" open. Stays false for the short form.
  bool in_calculation_ = false;
};

}  // namespace

namespace {

// For characters that a backslash alone would give another meaning.
void append_by_code(std::string& out, char c) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  out += '\\';
  // A leading zero is left out: a line feed, 0x0A, has the code "a", the digit 1, 0x31, the code
  // "31".
  if (uint8_t(c) >= 0x10) out += kDigits[uint8_t(c) >> 4];
  // The space ends the escape and is swallowed by the CSS reader. Without it a following character
  // such as "b" would be read as one more hexadecimal digit.
  out.append(1, kDigits[c & 15]).append(" ");
}

// The cast matters where char is signed: bytes from 0x80 up would be negative there and count as
// control characters.
bool is_control(char c) { return uint8_t(c) < 0x20 || c == 0x7F; }

}  // namespace

void append_identifier(std::string& out, std::string_view name) {
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  const auto is_letter = [](char c) {
    // Bytes from 0x80 up pass as letters, so characters of several UTF-8 bytes stay whole.
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || uint8_t(c) >= 0x80;
  };
  // A digit is no more allowed straight after one leading hyphen than at the very start, so the
  // first position where it may stand bare moves by one.
  const size_t hyphens = name.starts_with('-') ? 1 : 0;
  for (size_t i = 0; i < name.size(); ++i) {
    const char c = name[i];
    // A hyphen may stand bare unless it is the whole name, which CSS doesn't accept as an
    // identifier; alone it gets a backslash below. In "a1" the digit passes, in "1a" and "-1a" it
    // is written by its code.
    if (is_letter(c) || (c == '-' && name.size() > 1) || (is_digit(c) && i > hyphens)) {
      out += c;
    } else if (is_digit(c) || is_control(c)) {  // a name can't begin with a digit
      append_by_code(out, c);
    } else {
      out.append("\\").append(1, c);
    }
  }
}

std::string quoted_css_string(std::string_view text) {
  std::string result = "\"";
  for (const char c : text) {
    // A raw line feed would end the string early for a CSS reader, and a backslash before it would
    // make it vanish, so control characters go by code.
    if (is_control(c)) {
      append_by_code(result, c);
    } else {
      if (c == '"' || c == '\\') result += '\\';
      result += c;
    }
  }
  return result + '"';
}

template <class T>
void append_css_text(std::string& out, const T& value, TextFor reader) {
  Writer(out, reader).write(value);
}

// The template is defined in this source file and not in the header, so callers elsewhere can link
// only against the types instantiated here. A further type needs its own line.
template void append_css_text(std::string&, const Property&, TextFor);
template void append_css_text(std::string&, const FontFamilyName&, TextFor);
template void append_css_text(std::string&, const FontStyleType&, TextFor);
template void append_css_text(std::string&, const FontWeightType&, TextFor);
template void append_css_text(std::string&, const Length&, TextFor);
template void append_css_text(std::string&, const Number&, TextFor);
template void append_css_text(std::string&, const Color&, TextFor);

}  // namespace bo
