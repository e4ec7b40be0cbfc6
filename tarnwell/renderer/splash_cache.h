#pragma once

#include <memory>
#include <string>

#include "tarnwell/base/weak_ptr.h"

namespace tarnwell {

class Runtime;
class Window;

// Pictures of first pages, by which the next launch shows itself while the app starts. They lie in
// the system's temporary folder: width and height as 32-bit numbers, then what the framework has
// drawn. The export GetSplashCacheImage reads them.

// In 100 ms, when the page stands. UI thread.
void TakeSplashLater(base::WeakPtr<Runtime> runtime, std::weak_ptr<Window> window,
                     std::string page_key);

}  // namespace tarnwell
