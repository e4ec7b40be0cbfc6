// Shells without an embedder: several applications in one isolate, updates, the start-up report.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>

#include "engine/shell/shell.h"
#include "engine/shell/start_up_statistics.h"
#include "engine/shell/update_description.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/tests/temporary_folder.h"

namespace engine {
namespace {

// Called when a test has let go of its shells. Terminate has to wait until End has called back.
void EndThreads() {
  std::promise<void> ended;
  EngineThreads::End([&ended] { ended.set_value(); });
  ended.get_future().wait();
  EngineThreads::Terminate();
}

// Takes each frame and reports success, so that shells can draw without a window.
class HiddenSurface final : public Surface {
  bool Present(const std::shared_ptr<const Bitmap>&) override { return true; }
};

// Has no handler for platform messages; a test that wants to see them sets its own.
PlatformView View() {
  PlatformView view;
  view.create_surface = [] { return std::make_unique<HiddenSurface>(); };
  view.create_vsync_waiter = [](const base::RefPtr<base::TaskRunner>& ui) {
    return std::make_unique<TimerVsyncWaiter>(ui, 0);
  };
  return view;
}

// Makes the calling thread the platform thread. Tests call it once for each shell, so all their
// shells share that thread.
TaskRunners Runners() {
  base::MessageLoop::EnsureInitializedForCurrentThread();
  return EngineThreads::Get().RunnersFor(base::MessageLoop::GetCurrent().GetRunner());
}

// The asset manager is there but has no directories.
RunConfiguration Program() {
  char* error = nullptr;
  RunConfiguration configuration;
  configuration.image = Dart_OpenProgramImage(TEST_APP, &error);
  EXPECT_TRUE(configuration.image) << error;
  configuration.assets = std::make_shared<AssetManager>();
  return configuration;
}

TEST(ShellTest, ReportsHowLongTheStartTakes) {
  // Made before the shell, because creating one already reports phases.
  fml::stat::StatEventRecorder recorder;
  auto shell = Shell::Create(Runners(), {}, View());
  shell->RunEngine(Program());
  shell->OnPlatformViewDestroyed();
  shell = nullptr;
  // With the shell and the threads gone, no phase is still open when the report is written. The
  // names come in alphabetical order, not in the order of the start.
  EndThreads();
  EXPECT_THAT(
      recorder.ToJsonString(),
      testing::MatchesRegex(R"(\{"type":"StartUp","CreateRootIsolate":[0-9]+,)"
                            R"("CreateShell":[0-9]+,"DartVMInit":[0-9]+,"RunEngine":[0-9]+,)"
                            R"("SetupIO":[0-9]+,"SetupRaster":[0-9]+,"SetupUI":[0-9]+\})"));
  // The first report took the results with it, so only the type is left.
  EXPECT_EQ(R"({"type":"StartUp"})", recorder.ToJsonString());
}

TEST(ShellTest, ApplicationsShareAnIsolate) {
  std::vector<std::shared_ptr<Shell>> shells{Shell::Create(Runners(), {}, View())};
  shells[0]->RunEngine(Program());
  // The first shell is application 0, and those spawned from it count on from 1.
  for (int64_t id = 1; id <= 3; ++id) {
    shells.push_back(shells[0]->Spawn(Runners(), {}, Program(), View(), true));
    EXPECT_EQ(id, shells.back()->rasterizer().lock()->GetApplicationId());
  }

  // Applications 0 and 2 both get a first message that waits for an answer.
  std::promise<std::string> answers[2];
  // Gives shells 0 and 2. The question has no bytes, and its answer arrives in the promise with
  // the index i.
  for (int i : {0, 1}) {
    shells[2 * i]->DispatchPlatformMessage(std::make_unique<PlatformMessage>(
        PlatformMessage{"question", std::nullopt, [answer = &answers[i]](MessageBytes bytes) {
                          answer->set_value(bytes ? std::string(bytes->begin(), bytes->end()) : "");
                        }}));
  }
  const auto answer = [&](int shell, const char* channel, const char* text) {
    shells[shell]->DispatchPlatformMessage(std::make_unique<PlatformMessage>(
        PlatformMessage{channel, std::vector<uint8_t>(text, text + std::strlen(text))}));
  };
  // The answers go crosswise: application 2 is told to answer the question of application 0, and
  // the other way round. Both questions are the first of their application, so this fails if they
  // are told apart by a number that each application counts for itself.
  answer(2, "answer 0", "zero");
  answer(0, "answer 2", "two");
  EXPECT_EQ("zero", answers[0].get_future().get());
  EXPECT_EQ("two", answers[1].get_future().get());

  // All views are given up before the first shell goes.
  for (auto& shell : shells) shell->OnPlatformViewDestroyed();
  shells.clear();
  EndThreads();
}

// Requests for statistics are answered by the engine itself, whoever sends them.
TEST(ShellTest, ReportsMemoryUsage) {
  // Static, so that the callbacks below can reach them without a capture. The count is set back
  // for a repeated run.
  static std::atomic<int> reports;
  static std::atomic<bool> reached_platform;
  reports = 0;
  PlatformView view = View();
  view.handle_platform_message = [](auto) { reached_platform = true; };
  auto shell = Shell::Create(Runners(), {}, view);
  shell->RunEngine(Program());
  // Waits for the answer before it returns, so the callback may refer to the local promise. An
  // answer without bytes becomes an empty string, which no expectation here accepts.
  const auto send = [&](const char* channel, std::string_view text) {
    std::promise<std::string> answer;
    shell->DispatchPlatformMessage(std::make_unique<PlatformMessage>(PlatformMessage{
        channel, std::vector<uint8_t>(text.begin(), text.end()), [&answer](MessageBytes bytes) {
          answer.set_value(bytes ? std::string(bytes->begin(), bytes->end()) : "");
        }}));
    return answer.get_future().get();
  };
  // Begins with the three bytes of a UTF-8 byte order mark, which the engine has to skip before it
  // reads the JSON.
  constexpr char kRequest[] = "\xEF\xBB\xBF{\"method\":\"QPDataStat.MemoryUsage\"}";
  EXPECT_EQ("[true]", send("flutter/data_stat", kRequest));  // nobody listens
  // The result is handed to the caller to free. The callback adds 1 for a text that starts as a
  // memory report and 0 for another; the text is taken by its length.
  free(Dart_SetReportJSONCallback([](const char* json, intptr_t length, void*) {
    reports += std::string_view(json, length).starts_with(R"({"type":"MemoryUsage","DartVM":{)");
  }));
  EXPECT_EQ("[true]", send("flutter/data_stat", kRequest));
  // Holds as soon as the answer is there, so the report is made before the answer is sent.
  EXPECT_EQ(1, reports);
  const std::string_view request = kRequest;
  // Has the program send the same request from its side. It brings no callback, so the test can't
  // wait for it directly.
  shell->DispatchPlatformMessage(std::make_unique<PlatformMessage>(PlatformMessage{
      "send flutter/data_stat", std::vector<uint8_t>(request.begin(), request.end())}));
  // The program's own request stands in front of the second one here.
  for (int i = 0; i < 2; ++i) EXPECT_EQ("[true]", send("flutter/data_stat", kRequest));
  // One report from before, one for the program's request and two for those just sent. The request
  // made before the callback was set left none.
  EXPECT_EQ(4, reports);
  EXPECT_FALSE(reached_platform);
  free(Dart_SetReportJSONCallback(nullptr));
  shell->OnPlatformViewDestroyed();
  shell = nullptr;
  EndThreads();
}

TEST(VsyncTest, TheFirstFrameAfterARestBeginsAtOnceAndNoTickIsGivenTwice) {
  base::MessageLoop::EnsureInitializedForCurrentThread();
  base::MessageLoopImpl& loop = *base::MessageLoop::GetCurrent().loop();
  // 50 ticks a second are 20 ms apart, the distance between start and target that is checked
  // below.
  TimerVsyncWaiter waiter(base::MessageLoop::GetCurrent().GetRunner(), 50);
  std::vector<base::TimePoint> ticks;
  // A std::function, so that the callback can call it again by name. Each tick asks for the next
  // until there are four; the fourth ends the loop.
  const std::function<void()> ask = [&] {
    waiter.AwaitVsync([&](base::TimePoint start, base::TimePoint target) {
      EXPECT_EQ(start + std::chrono::milliseconds(20), target);
      ticks.push_back(start);
      ticks.size() < 4 ? ask() : loop.TerminateLoop();
    });
  };
  ask();
  const base::TimePoint asked = base::TimePoint::Now();
  loop.RunUntilTerminated();
  // The first start is no later than the request, so the waiter didn't hold it back until the next
  // tick.
  EXPECT_LE(ticks[0], asked);
  // Strictly later each time; an equal start would be the same tick given twice.
  for (size_t i = 1; i < ticks.size(); ++i) EXPECT_LT(ticks[i - 1], ticks[i]);
}

// ---- Updates --------------------------------------------------------------------------------

class UpdateTest : public testing::Test {
 protected:
  // The same asset exists as "old" in the package and as "new" in the update, so its text tells
  // which directory was read. The file "outside" lies beside both, where neither may reach.
  void SetUp() override {
    std::filesystem::create_directories(root_ + "/packaged");
    std::filesystem::create_directories(root_ + "/update/new");
    Write("packaged/asset", "old");
    Write("update/new/asset", "new");
    Write("update/kernel", "kernel");
    Write("outside", "secret");
  }
  void Write(const std::string& name, const std::string& text) const {
    std::ofstream(root_ + "/" + name) << text;
  }

  const base::TemporaryFolder folder_;
  // Refers into folder_, which therefore has to be declared first.
  const std::string& root_ = folder_.path();
};

TEST_F(UpdateTest, StaysInItsDirectory) {
  // The extra key "x" must be ignored.
  const auto config = [](const std::string& kernel, const std::string& assets) {
    return R"({"updateKernelFile": ")" + kernel + R"(", "assetDir": ")" + assets + R"(", "x": 1})";
  };
  // The last three columns are expectations: the text of the asset, how many kernels are found,
  // and how many lines go to the log. A path that leads outside costs only its own part: with a
  // kernel outside, the new assets are still used.
  const struct {
    const char* what;
    bool has_switch;
    std::string update_path;
    std::string config;
    const char* asset;
    size_t kernels;
    int errors;
  } kCases[] = {
      {"a whole update", true, "update", config("kernel", "new"), "new", 1, 0},
      {"no switch", false, "update", config("kernel", "new"), "old", 0, 0},
      {"no directory", true, "missing", "", "old", 0, 0},
      {"out by dots", true, "update", config("../outside", "../packaged/.."), "old", 0, 2},
      {"an absolute name outside", true, "update", config(root_ + "/outside", "new"), "new", 0, 1},
      {"and one inside", true, "update", config(root_ + "/update/kernel", "new"), "new", 1, 0},
      {"no such kernel", true, "update", config("missing", "new"), "new", 0, 0},
      {"damaged", true, "update", R"({"updateKernelFile": "kernel")", "old", 0, 1},
      {"no object", true, "update", "[]", "old", 0, 1},
      {"deep", true, "update", std::string(1'000'000, '['), "old", 0, 1},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.what);
    // The rows share one folder, so each writes its description over the last one. An empty
    // description isn't written, as its directory doesn't exist.
    if (!row.config.empty()) Write(row.update_path + "/config.json", row.config);
    Settings settings;
    settings.use_aot_reload = row.has_switch;
    settings.update_path = root_ + "/" + row.update_path;
    testing::internal::CaptureStderr();
    ApplyUpdateDescription(settings);
    AssetManager assets;
    // Added before the package, so that an asset in the update comes first and the packaged one
    // fills in when there is no update.
    if (!settings.update_assets_path.empty()) {
      assets.AddDirectory(settings.update_assets_path, AssetManager::Links::kStayInside);
    }
    assets.AddDirectory(root_ + "/packaged");
    const auto asset = assets.Read("asset");
    // Still within the capture, because reading the kernels can add to the log as well. The
    // function is empty when the update was refused or not asked for.
    const size_t kernels = settings.update_kernels ? settings.update_kernels().size() : 0;
    const std::string log = testing::internal::GetCapturedStderr();
    // Ends the test here on failure, since the next line reads through the pointer.
    ASSERT_TRUE(asset);
    EXPECT_EQ(row.asset, std::string(asset->begin(), asset->end()));
    EXPECT_EQ(row.kernels, kernels);
    EXPECT_EQ(row.errors, std::ranges::count(log, '\n')) << log;
    // The file does exist one level above the package, so only the check of the name keeps it from
    // being read.
    EXPECT_FALSE(assets.Read("../outside"));
  }
}

}  // namespace
}  // namespace engine
