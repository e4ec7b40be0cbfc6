#pragma once

#include "tarnwell/base/task_runner.h"

namespace engine {

namespace base = tarnwell::base;

// The threads that one window's engine works on. UI, raster and IO are those of the process; the
// platform runner is the window's own.
struct TaskRunners {
  base::RefPtr<base::TaskRunner> platform;
  base::RefPtr<base::TaskRunner> ui;
  base::RefPtr<base::TaskRunner> raster;
  base::RefPtr<base::TaskRunner> io;
};

}  // namespace engine
