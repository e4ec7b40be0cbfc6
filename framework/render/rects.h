#pragma once

#include "engine/ui/include/ui_library.h"
#include "tarnwell/base/geometry.h"
#include "tarnwell/renderer/ffi_types.h"

// A box as it is laid out, for those who draw it and for the renderer's functions.
namespace framework {

// How Canvas_clipRect joins a box and the clip that is there already.
inline constexpr int kIntersect = 1;

inline ui::Rect EdgesOf(const tarnwell::Rect& box) {
  return {box.x, box.y, box.x + box.width, box.y + box.height};
}

inline tarnwell::NativeRect ToNative(const tarnwell::Rect& box) {
  return {box.x, box.y, box.x + box.width, box.y + box.height, box.width, box.height};
}
inline tarnwell::NativeRect ToNative(const ui::Rect& box) {
  return {box.left, box.top, box.right, box.bottom, box.right - box.left, box.bottom - box.top};
}

}  // namespace framework
