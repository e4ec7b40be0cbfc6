#pragma once

#include "engine/shell/engine_log.h"

// Which way texts are shaped on machines that have several. Kept for the host that sets them: here
// there is one.
namespace fml {

ENGINE_EXPORT void setUseHarfbuzzCoreText(bool use);
ENGINE_EXPORT bool getUseHarfbuzzCoreText();
ENGINE_EXPORT void setUseCoreTextShape(bool use);
ENGINE_EXPORT bool getUseCoreTextShape();

}  // namespace fml
