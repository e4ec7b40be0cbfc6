#pragma once

#include "engine/shell/settings.h"

namespace engine {

// Reads "config.json" in the directory of the updates, if the settings allow them, and sets the
// path of the update's assets and what reads its kernel.
void ApplyUpdateDescription(Settings& settings);

}  // namespace engine
