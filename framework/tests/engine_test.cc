// The module in the engine, on its threads: what slots have made shows in the window's pixels.
#include <future>
#include <optional>

#include "engine/shell/embedder.h"
#include "engine/shell/engine_threads.h"
#include "framework/tests/host.h"
#include "tarnwell/base/message_loop.h"

namespace host {
namespace {

TEST(EngineTest, ARedBoxMadeBySlotsReachesTheWindow) {
  constexpr uint32_t kRed = 0xFFFF0000;
  // All of this belongs to the UI thread.
  struct Page {
    Window window{Size{100, 50}};
    Element root{window}, red{window};
  };
  std::optional<Page> page;
  std::weak_ptr<engine::UIDartState> state;
  window_ready = [&] {
    state = engine::UIDartState::Current()->weak_from_this();
    page->red.Width(30).Height(20).Color(kRed);
    page->root.Append(page->red);
    page->window.Show(page->root);
  };
  page.emplace();

  std::promise<void> red_is_there;
  engine::FlutterRendererConfig renderer{.type = engine::kSoftware};
  renderer.software.surface_present_callback = [](void* seen, const void* pixels, size_t row_bytes,
                                                  size_t) {
    const auto at = [&](int x, int y) {
      return static_cast<const uint32_t*>(pixels)[y * row_bytes / 4 + x];
    };
    // Ratio 2.
    if (at(59, 39) == kRed && at(60, 39) != kRed && at(59, 40) != kRed) {
      auto* first_time = std::exchange(*static_cast<std::promise<void>**>(seen), nullptr);
      if (first_time) first_time->set_value();
    }
    return true;
  };
  base::MessageLoop::EnsureInitializedForCurrentThread();
  engine::FlutterCustomTaskRunners runners;
  runners.platform_task_runner = base::MessageLoop::GetCurrent().GetRunner().get();
  engine::FlutterProjectArgs args;
  args.assets_path = ".";
  char* error = nullptr;
  args.aot_data = Dart_OpenProgramImage(FRAMEWORK, &error);
  ASSERT_TRUE(args.aot_data) << error;
  args.custom_task_runners = &runners;
  const char* const entries[] = {"1", "1", "100", "50", "1", ""};
  args.dart_entrypoint_argc = std::size(entries);
  args.dart_entrypoint_argv = entries;
  engine::FlutterEngine engine = nullptr;
  auto* seen = &red_is_there;
  ASSERT_EQ(engine::kSuccess, engine::FlutterEngineRun(&renderer, &args, &seen, &engine));
  engine::FlutterEngineSendWindowMetricsEvent(engine, {2, 200, 100});
  red_is_there.get_future().wait();

  std::promise<void> page_is_gone;
  engine::EngineThreads::Get().RunnersFor(nullptr).ui->PostTask([&] {
    const engine::IsolateScope scope(*state.lock());
    page->window.Call<Slot::kShutdownWindow>();
    page.reset();
    page_is_gone.set_value();
  });
  page_is_gone.get_future().wait();
  engine::FlutterEngineShutdown(engine);
  engine::EngineThreads::Terminate();
}

}  // namespace
}  // namespace host
