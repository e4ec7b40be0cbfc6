#pragma once

#include <vector>

#include "tarnwell/base/task_runner.h"

namespace engine {

namespace base = tarnwell::base;

// The threads that one window's engine works on: those of the process, but for the platform runner,
// which is the window's own.
struct TaskRunners {
  base::RefPtr<base::TaskRunner> platform;
  base::RefPtr<base::TaskRunner> ui;
  base::RefPtr<base::TaskRunner> raster;
  base::RefPtr<base::TaskRunner> io;
  // For work that others would do themselves if nobody had done it yet.
  std::vector<base::RefPtr<base::TaskRunner>> workers = {};
  // For reading and drawing images, which nobody waits for. SVGs may take seconds each.
  std::vector<base::RefPtr<base::TaskRunner>> images = {};
  std::vector<base::RefPtr<base::TaskRunner>> svgs = {};
};

}  // namespace engine
