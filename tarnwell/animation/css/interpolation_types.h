#pragma once

#include <limits>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_property_id.h"

namespace tarnwell {

// How a property gets from one style to another: writes into `result` what lies between. False:
// these two values have no way between them, and nothing was written.
using CSSInterpolationType = bool(const ComputedStyle& from, const ComputedStyle& to,
                                  double progress, ComputedStyle& result);

struct CSSInterpolationTypesMap {
  // Null: the property has no way at all and jumps.
  static CSSInterpolationType* Get(CSSPropertyID property);
};

// One property on its way between two styles, during a part of an iteration.
struct InvalidatableInterpolation {
  CSSPropertyID property;
  base::RefPtr<const ComputedStyle> from, to;
  double start = 0, end = 1;
  TimingFunction::Ptr easing{};  // Null: linear.

  // Where there is no way it jumps half way. `progress` is that of the iteration; at the jumps of
  // an easing `limit` decides.
  void Apply(double progress, gfx::TimingFunction::LimitDirection limit,
             ComputedStyle& result) const;
};

}  // namespace tarnwell
