#pragma once
// Lengths, sizes, points and edges of the layout engine, indexed by axis, so that rows and columns,
// horizontal and vertical writing, x and y are the same code.

#include <cmath>
#include <limits>

namespace bo::layout {

#ifndef BO_LAYOUT_NUMBER
#define BO_LAYOUT_NUMBER float
#endif

// A length in points. NaN means absent: not specified, free, without limit. Sums and differences
// with an absent length are absent by themselves.
using Length = BO_LAYOUT_NUMBER;
inline constexpr Length kAbsent = std::numeric_limits<Length>::quiet_NaN();

constexpr bool present(Length length) { return length == length; }
constexpr Length or_else(Length length, Length other) { return present(length) ? length : other; }
constexpr Length or_zero(Length length) { return or_else(length, 0); }

// Hosts write "unlimited" as infinity or as the largest 32-bit float.
inline constexpr float kUnlimited = std::numeric_limits<float>::max();
constexpr bool usable(Length length) { return length > -kUnlimited && length < kUnlimited; }
constexpr Length usable_or_absent(Length length) { return usable(length) ? length : kAbsent; }
constexpr Length usable_or_zero(Length length) { return usable(length) ? length : 0; }

constexpr bool same(Length a, Length b) { return a == b || (!present(a) && !present(b)); }

// Sums of lengths that fill a box exactly may come out a rounding error larger than the box.
constexpr bool fits(Length length, Length room) { return !(length > room + Length(0.01)); }

enum class Axis : unsigned char { X, Y };
inline constexpr Axis kAxes[] = {Axis::X, Axis::Y};
constexpr Axis across(Axis axis) { return axis == Axis::X ? Axis::Y : Axis::X; }

struct Size {
  Length width = 0;
  Length height = 0;

  constexpr Length& operator[](Axis axis) { return axis == Axis::X ? width : height; }
  constexpr Length operator[](Axis axis) const { return axis == Axis::X ? width : height; }
  constexpr bool both_present() const { return present(width) && present(height); }
};
inline constexpr Size kFreeSize{kAbsent, kAbsent};
constexpr bool same(Size a, Size b) { return same(a.width, b.width) && same(a.height, b.height); }

struct Point {
  Length x = 0;
  Length y = 0;

  constexpr Length& operator[](Axis axis) { return axis == Axis::X ? x : y; }
  constexpr Length operator[](Axis axis) const { return axis == Axis::X ? x : y; }
};

// A point told by an axis and the one across it. Assembling it as a whole is what lets a compiler
// keep it in registers, which counts where thousands of boxes are placed.
constexpr Point PointAt(Axis axis, Length along, Length across) {
  return axis == Axis::X ? Point{along, across} : Point{across, along};
}
constexpr Size SizeAt(Axis axis, Length along, Length across) {
  return axis == Axis::X ? Size{along, across} : Size{across, along};
}

struct Rect {
  Point origin;
  Size size;
};

// One length for each side of a box. An absent one is a margin left to the algorithm ("auto") or an
// inset that isn't given; sums count it as 0.
struct Edges {
  Length left = 0;
  Length right = 0;
  Length top = 0;
  Length bottom = 0;

  constexpr Length& start(Axis axis) { return axis == Axis::X ? left : top; }
  constexpr Length start(Axis axis) const { return axis == Axis::X ? left : top; }
  constexpr Length& end(Axis axis) { return axis == Axis::X ? right : bottom; }
  constexpr Length end(Axis axis) const { return axis == Axis::X ? right : bottom; }
  constexpr Length sum(Axis axis) const { return or_zero(start(axis)) + or_zero(end(axis)); }
  constexpr Edges absent_as_zero() const {
    return {or_zero(left), or_zero(right), or_zero(top), or_zero(bottom)};
  }
};
constexpr Edges operator+(const Edges& a, const Edges& b) {
  return {a.left + b.left, a.right + b.right, a.top + b.top, a.bottom + b.bottom};
}

// The smallest and largest border box that a style allows. A minimum is always there, a maximum may
// be absent, and the minimum wins where they cross.
struct Limits {
  Size min;
  Size max = kFreeSize;

  constexpr Length clamp(Axis axis, Length length) const {
    if (length > max[axis]) length = max[axis];
    if (length < min[axis]) length = min[axis];
    return length;
  }
  constexpr Size clamp(Size size) const {
    return {clamp(Axis::X, size.width), clamp(Axis::Y, size.height)};
  }
};

}  // namespace bo::layout
