#pragma once

#include <memory>

#include "engine/display_list/bitmap.h"

namespace engine {

// A copy of another size in which every pixel is the weighted mean of those that it stands for.
// Null when it is too large or there is no memory for it.
std::shared_ptr<Bitmap> Stretch(const Bitmap& source, int width, int height);

}  // namespace engine
