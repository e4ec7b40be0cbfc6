#include "engine_changes/flutter/fml/message_monitor.h"

#include <benchmark/benchmark.h>

namespace {

// What a monitor adds to each task of its loop. Posting and waking cost more and vary by more.
void MonitoredTask(benchmark::State& state) {
  fml::MessageMonitor monitor(nullptr, 1000, false, false);
  for (auto _ : state) {
    monitor.OnBegin();
    monitor.OnEnd();
  }
}
BENCHMARK(MonitoredTask);

}  // namespace
