/*
 * Turns the name of an easing, or a cubic-bezier text with four numbers, into a timing function.
 */
#include "framework/scroll/physics.h"

#include <array>
#include <charconv>
#include <cmath>
#include <optional>
#include <string>

namespace framework {

using Bezier = tarnwell::gfx::CubicBezierTimingFunction;

namespace {

// The four numbers of "cubic-bezier(a,b,c,d)".
std::optional<std::array<double, 4>> ControlPoints(std::string_view text) {
  constexpr std::string_view kName = "cubic-bezier(";
  if (!text.starts_with(kName) || !text.ends_with(')')) return std::nullopt;
  std::array<double, 4> points;
  // Where from_chars has to stop. The bracket here also ends both loops over spaces, so they need
  // no check of their own.
  const char* const last = text.data() + text.size() - 1;  // the closing bracket
  const char* at = text.data() + kName.size();
  for (size_t i = 0; i < points.size(); ++i) {
    while (*at == ' ') ++at;
    // Reads the same in every locale of the host.
    auto [end, error] = std::from_chars(at, last, points[i]);
    while (*end == ' ') ++end;
    if (error != std::errc() || !std::isfinite(points[i]) || *end != (i < 3 ? ',' : ')')) {
      return std::nullopt;
    }
    at = end + 1;
  }
  const auto is_time = [](double x) { return x >= 0 && x <= 1; };
  // A bracket that comes too early, as in "cubic-bezier(0,0,1,1))", leaves `at` short of the end.
  // Only the first and third number are times; the others may overshoot, so (0.3,-0.5,0.7,1.5) is
  // accepted.
  if (at != last + 1 || !is_time(points[0]) || !is_time(points[2])) return std::nullopt;
  return points;
}

}  // namespace

std::unique_ptr<tarnwell::gfx::TimingFunction> EasingOf(std::string_view text) {
  if (text == "linear") return std::make_unique<Bezier>(0, 0, 1, 1);
  if (text == "ease-in") return std::make_unique<Bezier>(Bezier::EaseType::EaseIn);
  if (text == "ease-out") return std::make_unique<Bezier>(Bezier::EaseType::EaseOut);
  if (text == "ease-in-out") return std::make_unique<Bezier>(Bezier::EaseType::EaseInOut);
  if (const auto points = ControlPoints(text)) {
    return std::make_unique<Bezier>((*points)[0], (*points)[1], (*points)[2], (*points)[3]);
  }
  return std::make_unique<Bezier>(Bezier::EaseType::Ease);
}

}  // namespace framework
