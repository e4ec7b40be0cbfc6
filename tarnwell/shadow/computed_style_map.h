#pragma once

#include <functional>

#include "tarnwell/shadow/plain_js_value.h"

namespace tarnwell {

class ShadowNode;

// What scripts hear of a node's style: its values now and its boxes after the next layout, by name.
// Never called for a node that was never shown.
void SerializeComputedStyleAsync(ShadowNode& node,
                                 std::function<void(binding::PlainJSValue::Object)> callback);

}  // namespace tarnwell
