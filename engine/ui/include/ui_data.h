// The records that a program and the engine hand each other. Plain bytes: they arrive as typed
// data.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/text/text_style.h"

namespace ui {

enum class PointerPhase : int32_t { kCancel, kUp, kDown, kMove, kAdd, kRemove, kHover };
enum class PointerSignal : int32_t { kNone, kScroll };
enum class PointerDevice : int32_t { kMouse = 1, kTouch };

// A packet for Hooks::dispatch_pointer_data_packet holds any number of them, one behind the other.
// Places and distances are in pixels.
struct PointerData {
  int64_t time_micros = 0;
  PointerPhase phase = PointerPhase::kCancel;
  PointerSignal signal = PointerSignal::kNone;
  PointerDevice device = PointerDevice::kTouch;
  int32_t pointer = 0;  // which finger
  int64_t buttons = 0;
  double x = 0;
  double y = 0;
  double scroll_delta_x = 0;
  double scroll_delta_y = 0;
};
static_assert(sizeof(PointerData) == 64);

// Arguments of Hooks::update_window_metrics. Sizes are in pixels; insets and display features don't
// occur.
struct Metric {
  enum Index {
    kApplication,
    kView,
    kPixelRatio,
    kWidth,
    kHeight,
    kFeatureBounds = 18,
    kFeatureTypes,
    kFeatureStates,
    kDisplay,
    kCount,
  };
  static_assert(kCount == 22);
};

// A message on the channel "flutter/keyevent": a key without its character, in GLFW's numbers. The
// characters come on "flutter/textinput", as text.
struct KeyData {
  int32_t key = 0;
  int32_t scancode = 0;
  int32_t action = 0;  // 0: up, 1: down, 2: held
  int32_t modifiers = 0;
};
static_assert(sizeof(KeyData) == 16);

// What Hooks::report_timings gets for each frame that was drawn. Times are microseconds on the
// clock of Dart_TimelineGetMicros.
struct FrameTiming {
  int64_t frame_number = 0;
  int64_t vsync = 0;
  int64_t build_start = 0;
  int64_t build_finish = 0;
  int64_t raster_start = 0;
  int64_t raster_finish = 0;
};
static_assert(sizeof(FrameTiming) == 48);

// ---- Text styles ----------------------------------------------------------------------------
// They hold lists and texts, so they are written member by member and read in the same order.

template <typename T, typename Plain>
concept Is = std::same_as<std::remove_const_t<T>, Plain>;

template <Is<engine::FontChoice> T>
auto MembersOf(T& font) {
  return std::tie(font.families, font.weight, font.slant, font.locale);
}
template <Is<engine::TextStyle> T>
auto MembersOf(T& style) {
  return std::tie(style.font, style.font_size, style.features, style.letter_spacing,
                  style.word_spacing, style.height, style.half_leading, style.color,
                  style.background_color, style.decoration, style.decoration_style,
                  style.decoration_color, style.decoration_thickness, style.shadows);
}
template <Is<engine::StrutStyle> T>
auto MembersOf(T& strut) {
  return std::tie(strut.font, strut.font_size, strut.height, strut.half_leading, strut.leading,
                  strut.force_height);
}
template <Is<engine::ParagraphStyle> T>
auto MembersOf(T& style) {
  return std::tie(style.align, style.direction, style.soft_wrap, style.max_lines, style.ellipsis,
                  style.height_above_first_line, style.height_below_last_line, style.strut,
                  style.text);
}

// NaN, which stands for what isn't set, is the same as NaN.
template <typename T>
bool AreSame(const T& a, const T& b) {
  if constexpr (requires { MembersOf(a); }) {
    return [&]<size_t... index>(std::index_sequence<index...>) {
      const auto x = MembersOf(a), y = MembersOf(b);
      return (AreSame(std::get<index>(x), std::get<index>(y)) && ...);
    }
    (std::make_index_sequence<std::tuple_size_v<decltype(MembersOf(a))>>());
  } else if constexpr (requires { a.has_value(); }) {
    return a.has_value() == b.has_value() && (!a || AreSame(*a, *b));
  } else if constexpr (std::is_trivially_copyable_v<T>) {
    return std::memcmp(&a, &b, sizeof(T)) == 0;
  } else {
    return std::ranges::equal(a, b, [](const auto& x, const auto& y) { return AreSame(x, y); });
  }
}

class RecordWriter {
 public:
  template <typename T>
  void Write(const T& value) {
    if constexpr (requires { MembersOf(value); }) {
      std::apply([this](const auto&... members) { (Write(members), ...); }, MembersOf(value));
    } else if constexpr (requires { value.has_value(); }) {
      Write(value.has_value());
      if (value) Write(*value);
    } else if constexpr (std::is_trivially_copyable_v<T>) {
      const size_t end = bytes_.size();
      bytes_.resize(end + sizeof(T));
      std::memcpy(&bytes_[end], &value, sizeof(T));
    } else {
      Write(static_cast<uint32_t>(value.size()));
      for (const auto& element : value) Write(element);
    }
  }
  std::span<const uint8_t> bytes() const { return bytes_; }

 private:
  std::vector<uint8_t> bytes_;
};

class RecordReader {
 public:
  explicit RecordReader(std::span<const uint8_t> bytes) : rest_(bytes) {}

  // False when the bytes end too early.
  template <typename T>
  bool Read(T& value) {
    if constexpr (requires { MembersOf(value); }) {
      return std::apply([this](auto&... members) { return (Read(members) && ...); },
                        MembersOf(value));
    } else if constexpr (requires { value.has_value(); }) {
      bool has_value = false;
      return Read(has_value) && (!has_value || Read(value.emplace()));
    } else if constexpr (std::is_trivially_copyable_v<T>) {
      if (rest_.size() < sizeof(T)) return false;
      std::memcpy(&value, rest_.data(), sizeof(T));
      rest_ = rest_.subspan(sizeof(T));
      return true;
    } else {
      uint32_t count = 0;
      // Every element has at least a byte.
      if (!Read(count) || count > rest_.size()) return false;
      value.resize(count);
      for (auto& element : value) {
        if (!Read(element)) return false;
      }
      return true;
    }
  }

 private:
  std::span<const uint8_t> rest_;
};

}  // namespace ui
