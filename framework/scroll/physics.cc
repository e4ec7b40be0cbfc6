#include "framework/scroll/physics.h"

#include <array>
#include <cstdlib>
#include <optional>
#include <string>

namespace framework {

using Bezier = tarnwell::gfx::CubicBezierTimingFunction;

namespace {

// The four numbers of "cubic-bezier(a,b,c,d)".
std::optional<std::array<double, 4>> ControlPoints(std::string_view text) {
  constexpr std::string_view kName = "cubic-bezier(";
  if (!text.starts_with(kName) || !text.ends_with(')')) return std::nullopt;
  const std::string inside(text.substr(kName.size()));
  std::array<double, 4> points;
  const char* at = inside.c_str();
  for (size_t i = 0; i < points.size(); ++i) {
    char* end;
    points[i] = std::strtod(at, &end);
    while (*end == ' ') ++end;
    if (end == at || !std::isfinite(points[i]) || *end != (i < 3 ? ',' : ')')) return std::nullopt;
    at = end + 1;
  }
  const auto is_time = [](double x) { return x >= 0 && x <= 1; };
  if (*at || !is_time(points[0]) || !is_time(points[2])) return std::nullopt;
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
