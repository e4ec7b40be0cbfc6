/*
 * Writes computed values in CSS notation, larger texts being put together from smaller ones. An
 * image is visited by ImageText, whose gradients let StopsText join the colours, each kind with
 * its own function for the positions. A length or gradient size that has no notation here is
 * logged and leaves an empty piece in the text.
 */
#include "tarnwell/css/css_text.h"

#include <string_view>

#include "tarnwell/base/logging.h"

namespace tarnwell {

namespace {

std::string ToString(float number) { return std::to_string(number); }

// The leading blank parts the position from its colour, as in "rgba(...) 50.000000%".
std::string PositionText(const Length& position) {
  return std::string(" ").append(ToString(position));
}

// There may be fewer positions than colours.
template <typename Position, typename PositionText>
std::string StopsText(const std::vector<Color>& colors, const std::vector<Position>& positions,
                      PositionText position_text) {
  std::string text;
  for (size_t i = 0; i < colors.size(); ++i) {
    if (i > 0) text += ", ";
    text += ToString(colors[i]);
    // The loop goes by the colours: of three colours with one position only the first gets it, and
    // positions beyond the last colour are dropped.
    if (i < positions.size()) text += position_text(positions[i]);
  }
  return text;
}

// Each text ends in the blank that parts it from "at"; with the empty one the caller still gets
// "circle at".
std::string_view SizeText(RadialGradient::Size size) {
  // Scripts compare these texts, spelling included.
  switch (size) {
    case RadialGradient::Size::kFarthestCorner:
      return "farthest-corner ";
    case RadialGradient::Size::kClosestSide:
      return "cloest-side ";
    case RadialGradient::Size::kClosestCorner:
      return "cloest-corner ";
    case RadialGradient::Size::kFarthestSide:
      return "farthest-side ";
    case RadialGradient::Size::kRadius:
      break;
  }
  TARNWELL_LOG(kWarning) << "Not implemented in: std::string tarnwell::RadialGradient::ToString() "
                            "const";
  return "";
}

// std::visit compiles only if each alternative of the image has a fitting overload here, so a new
// kind of image needs one.
struct ImageText {
  std::string operator()(std::monostate) const { return {}; }

  std::string operator()(const std::string& url) const { return "url(\"" + url + "\")"; }

  std::string operator()(const LinearGradient& gradient) const {
    std::string text = gradient.repeating ? "repeating-linear-gradient(" : "linear-gradient(";
    // An angle of exactly zero is left out, and the text begins with the colours.
    if (gradient.angle != 0) text += ToString(gradient.angle) + "rad, ";
    return text + StopsText(gradient.colors, gradient.stops, PositionText) + ")";
  }

  std::string operator()(const RadialGradient& gradient) const {
    std::string text =
        gradient.repeating ? "repeating-radial-gradient(circle " : "radial-gradient(circle ";
    text.append(SizeText(gradient.size)).append("at ").append(ToString(gradient.center));
    // The stops are fractions and become percent: 0.25 is written as " 25.000000%".
    return text + ", " +
           StopsText(gradient.colors, gradient.stops,
                     [](float fraction) { return PositionText(Length::Percent(fraction)); }) +
           ")";
  }

  std::string operator()(const ConicGradient& gradient) const {
    std::string text = "conic-gradient(from ";
    text.append(ToString(gradient.angle)).append("rad at ").append(ToString(gradient.center));
    // Here the fractions stay plain numbers: 0.25 is written as " 0.250000".
    return text + ", " +
           StopsText(gradient.colors, gradient.stops,
                     [](float fraction) { return std::string(" ").append(ToString(fraction)); }) +
           ")";
  }
};

}  // namespace

std::string ToString(Color color) {
  std::string text = "rgba(";
  for (uint8_t channel : {color.red(), color.green(), color.blue()}) {
    text.append(std::to_string(channel)).append(", ");
  }
  return text.append(std::to_string(color.alpha())).append(")");
}

std::string ToString(const Length& length) {
  if (length.kind() == Length::Kind::Fixed) return ToString(length.GetValue()) + "px";
  // Percentages are kept as fractions, so 0.5 gives "50.000000%".
  if (length.kind() == Length::Kind::Percent) return ToString(length.GetValue() * 100) + "%";
  TARNWELL_LOG(kWarning) << "Not implemented in: std::string tarnwell::Length::ToString() const";
  return {};
}

std::string ToString(const OffsetLength& lengths) {
  return ToString(lengths.x) + " " + ToString(lengths.y);
}

std::string ToString(const BackgroundImageDatum& image) { return std::visit(ImageText(), image); }

}  // namespace tarnwell
