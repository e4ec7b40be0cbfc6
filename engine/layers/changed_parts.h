#pragma once

#include <vector>

#include "engine/layers/layer_tree.h"
#include "engine/raster/pixel_view.h"

namespace engine {

// The parts of the picture in which two trees of one size may differ: a few rectangles that don't
// touch. Drawn anew within them, the picture of the first tree becomes that of the second.
//
// What hasn't changed is found by comparing, so it pays to keep layers and display lists from frame
// to frame.
std::vector<IRect> ChangedParts(const LayerTree& before, const LayerTree& now);

}  // namespace engine
