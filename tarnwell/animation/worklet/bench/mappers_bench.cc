#include <benchmark/benchmark.h>

#include <vector>

#include "tarnwell/animation/worklet/registries/mapper_registry.h"

namespace tarnwell {
namespace {

// Each mapper reads what the one after it writes, so their ids are in the wrong order.
void BM_Order(benchmark::State& state) {
  const auto count = static_cast<uint32_t>(state.range(0));
  std::vector<base::RefPtr<MutableValue>> values;
  for (uint32_t i = 0; i <= count; ++i) {
    values.push_back(base::MakeRefCounted<MutableValue>(nullptr));
  }
  MapperRegistry registry;
  const auto start = [&](uint32_t id) {
    auto mapper = std::make_shared<Mapper>();
    mapper->id = id;
    mapper->inputs = {values[id + 1]};
    mapper->outputs = {values[id]};
    registry.StartMapper(std::move(mapper));
  };
  for (uint32_t id = 0; id < count; ++id) start(id);
  for (auto _ : state) {
    start(0);
    benchmark::DoNotOptimize(registry.Ordered().size());
  }
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(BM_Order)->Arg(1000)->Arg(10000);

}  // namespace
}  // namespace tarnwell
