#pragma once

#include <functional>

namespace tarnwell::base {

// What is posted to another thread.
using Closure = std::function<void()>;

}  // namespace tarnwell::base
