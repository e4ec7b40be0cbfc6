/*
 * Measures two costs: posting small tasks between two threads, and turning UTF-8 names into atoms.
 * Both report items per second from the benchmark's argument, so runs of different sizes can be
 * compared.
 */
#include <benchmark/benchmark.h>

#include <cstdint>
#include <string>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/thread.h"
#include "tarnwell/base/waitable_event.h"

namespace tarnwell::base {
namespace {

// Two threads that post to each other's loop at the same time.
void BM_PostAndRunAcrossTwoThreads(benchmark::State& state) {
  Thread a("bench.a"), b("bench.b");
  // Each direction gets half: an argument of 100'000 means 50'000 counting tasks each way.
  const int64_t tasks = state.range(0) / 2;
  for (auto _ : state) {
    AutoResetWaitableEvent a_done, b_done;
    auto post_all = [tasks](const RefPtr<TaskRunner>& to, AutoResetWaitableEvent& done) {
      // On the heap because post_all returns before the tasks have run. Only the receiving thread
      // touches it, so it needs no atomic, and the last task posted deletes it.
      int64_t* ran = new int64_t(0);
      for (int64_t i = 0; i < tasks; ++i) to->PostTask([ran] { ++*ran; });
      to->PostTask([ran, &done] {
        benchmark::DoNotOptimize(*ran);
        delete ran;
        done.Signal();
      });
    };
    a.GetRunner()->PostTask([&] { post_all(b.GetRunner(), b_done); });
    b.GetRunner()->PostTask([&] { post_all(a.GetRunner(), a_done); });
    // The tasks refer to locals of this iteration, so both directions must finish before it ends.
    a_done.Wait();
    b_done.Wait();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
// The measuring thread mostly waits, so its CPU time would say little; hence real time.
BENCHMARK(BM_PostAndRunAcrossTwoThreads)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// Names as a page has them: each comes up several times.
void BM_InternStrings(benchmark::State& state) {
  std::vector<std::string> names;
  for (int64_t i = 0; i < state.range(0); ++i) {
    // Dividing by 4 gives 0, 0, 0, 0, 1 and so on: 10'000 names hold 2'500 different texts.
    names.push_back("component-" + std::to_string(i / 4) + "__title");
  }
  for (auto _ : state) {
    // Holds the atoms so that repeats find them. Its end drops them, and the next iteration has to
    // create them again.
    std::vector<AtomString> atoms;
    atoms.reserve(names.size());
    for (const std::string& name : names) atoms.push_back(AtomString::FromUtf8(name));
    benchmark::DoNotOptimize(atoms.data());
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BM_InternStrings)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tarnwell::base
