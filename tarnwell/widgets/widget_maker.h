#pragma once

#include <functional>
#include <vector>

namespace tarnwell {

class WidgetManager;

// How an element brings its own widgets to the UI thread: made on the thread of the scripts, run
// once on the UI thread, when the node is connected for the first time. It holds values only.
//
//   return [props = props_](WidgetManager& chain) {
//     chain.Set(WidgetIdentifier::kConcreteWidget, base::MakeRefCounted<Texture>(chain, props));
//   };
using WidgetMaker = std::function<void(WidgetManager& chain)>;
using WidgetSteps = std::vector<WidgetMaker>;  // Of one node, in their order.

}  // namespace tarnwell
