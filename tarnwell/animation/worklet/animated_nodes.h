#pragma once

#include <optional>
#include <string>

#include "tarnwell/animation/css/sync_style_command.h"

namespace tarnwell {

// Writes a worklet's inline style above the one that the document gives the element, for this
// frame. The answer is what the document has to hear of it; none if nothing in the text counts, or
// the element isn't shown yet. UI thread.
std::optional<SyncStyleCommand> UpdateNodeStyle(WidgetManager& chain, const std::string& text);

}  // namespace tarnwell
