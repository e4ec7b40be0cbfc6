/*
 * Checks message loops on real threads: the order of tasks, the thread on which closures and
 * objects end, observers, and shutdown while others still post. Events and joins make the outcome
 * independent of scheduling, and several tests read the order of events from a string that tasks
 * append to. A latch and path joining are checked at the end.
 */
#include "tarnwell/base/message_loop.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "tarnwell/base/count_down_latch.h"
#include "tarnwell/base/delete_on.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/paths.h"
#include "tarnwell/base/thread.h"
#include "tarnwell/base/waitable_event.h"

using namespace std::chrono_literals;

namespace tarnwell::base {
namespace {

// Returns when everything that was posted before has run.
void WaitFor(const RefPtr<TaskRunner>& runner) {
  AutoResetWaitableEvent done;
  // The closure refers to an event on this stack, so the function must not return before it has
  // run.
  runner->PostTask([&] { done.Signal(); });
  done.Wait();
}

TEST(TaskRunner, RunsInOrderOfTimeThenOfPosting) {
  Thread thread("test");
  const RefPtr<TaskRunner>& runner = thread.GetRunner();
  std::string order;
  AutoResetWaitableEvent posted, done;
  runner->PostTask([&] { posted.Wait(); });  // Everything below is there before any of it runs.

  const TimePoint soon = TimePoint::Now() + 20ms;
  auto add = [&](char letter) { return [&order, letter] { order += letter; }; };
  // Posted first but due last, so the wait below ends after all the letters. The others sort by
  // time: "a" an hour ago, "b" now, "c" just before soon, then "d" and "e" at the same time in
  // posting order.
  runner->PostTaskForTime([&] { done.Signal(); }, soon + 1ms);
  runner->PostTaskForTime(add('d'), soon);
  runner->PostTaskForTime(add('e'), soon);
  runner->PostTaskForTime(add('c'), soon + -1ms);
  runner->PostDelayedTask(add('a'), -1h);
  // The longest delay must not wrap around into the past, or "!" would appear in the order.
  runner->PostDelayedTask(add('!'), TimeDelta::max());
  runner->PostTask(add('b'));
  posted.Signal();
  done.Wait();
  EXPECT_GT(TimePoint::Now(), soon);
  EXPECT_EQ(order, "abcde");
}

TEST(TaskRunner, KnowsItsThread) {
  Thread thread("test");
  RefPtr<TaskRunner> runner = thread.GetRunner();
  EXPECT_FALSE(runner->RunsTasksOnCurrentThread());
  EXPECT_FALSE(MessageLoop::HasCurrent());

  std::string order;
  TaskRunner::RunNowOrPostTask(runner, [&] {
    EXPECT_TRUE(runner->RunsTasksOnCurrentThread());
    // Even on its own thread a posted task waits until the current one has returned, whereas
    // RunNowOrPostTask runs "1" on the spot, ahead of "2".
    runner->PostTask([&] { order += "3"; });
    TaskRunner::RunNowOrPostTask(runner, [&] { order += "1"; });
    order += "2";
  });
  WaitFor(runner);
  // The first wait may be queued before the outer task has posted "3". The second is posted after
  // that task has run, so it comes behind "3".
  WaitFor(runner);
  EXPECT_EQ(order, "123");
}

// Writes down where it ends.
struct DiesOn {
  explicit DiesOn(std::thread::id* thread) : thread(thread) {}
  ~DiesOn() { *thread = std::this_thread::get_id(); }
  std::thread::id* thread;
};

TEST(TaskRunner, ObjectsEndOnTheirThreadOrWithIt) {
  Thread thread("test");
  const RefPtr<TaskRunner> runner = thread.GetRunner();
  std::thread::id loop_thread, first, second, late;
  DeleteOn(runner, new DiesOn(&first));
  runner->PostTask([&] {
    loop_thread = std::this_thread::get_id();
    DeleteOn(runner, new DiesOn(&second));
    // On the runner's own thread the object is gone as soon as DeleteOn returns.
    EXPECT_EQ(second, loop_thread);
  });
  thread.Join();
  EXPECT_EQ(first, loop_thread);
  // The loop has ended, so the object ends on the thread that calls.
  DeleteOn(runner, new DiesOn(&late));
  EXPECT_EQ(late, std::this_thread::get_id());
}

TEST(Thread, JoinRunsWhatIsDueAndDropsTheRest) {
  std::thread::id loop_thread, dropped_on;
  std::atomic<int> ran = 0;
  Thread thread("test");
  RefPtr<TaskRunner> runner = thread.GetRunner();
  runner->PostTask([&] { loop_thread = std::this_thread::get_id(); });
  // The token goes with its closure and so records which thread dropped it; the hour makes sure
  // that it never comes due.
  runner->PostDelayedTask([&ran, token = std::make_shared<DiesOn>(&dropped_on)] { ++ran; }, 1h);
  for (int i = 0; i < 100; ++i) runner->PostTask([&ran] { ++ran; });
  thread.Join();
  // A second Join has to be harmless.
  thread.Join();
  EXPECT_EQ(ran, 100);
  EXPECT_EQ(dropped_on, loop_thread);

  // The runner outlives its thread and drops what it gets.
  auto token = std::make_shared<int>();
  runner->PostTask([token] { FAIL(); });
  // The closure with its copy of the token must be gone by the time PostTask returns.
  EXPECT_EQ(token.use_count(), 1);
}

TEST(MessageLoop, ObserversAndMonitorSeeEveryTask) {
  struct Monitor : TaskMonitor {
    explicit Monitor(std::string* log) : log(log) {}
    void OnBegin() override { *log += "("; }
    void OnEnd() override { *log += ")"; }
    std::string* log;
  };
  std::string log;
  Thread thread("test");
  const RefPtr<TaskRunner>& runner = thread.GetRunner();
  runner->PostTask([&] {
    const auto& loop = MessageLoop::GetCurrent().loop();
    // The monitor arrives in the middle of a task, so it sees the end of that task but not its
    // beginning; hence the log starts with ")".
    loop->SetMonitor(std::make_unique<Monitor>(&log));
    // Observers run in the order of their keys, not of their addition: 1 comes before 2. This one
    // removes 3 before its turn, so "3" never shows up.
    loop->AddTaskObserver(2, [&log, loop] {
      log += "2";
      loop->RemoveTaskObserver(2);
      // The closure still uses its captured loop after removing itself, so it has to stay alive
      // until it returns.
      loop->RemoveTaskObserver(3);
    });
    loop->AddTaskObserver(1, [&log] { log += "1"; });
    loop->AddTaskObserver(3, [&log] { log += "3"; });
  });
  runner->PostTask([&] { log += "t"; });
  thread.Join();
  // The last group belongs to the task that ends the loop.
  EXPECT_EQ(log, ")(1)(2)(t)(1)()(1)");
}

TEST(MessageLoopDeathTest, NeedsALoop) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(MessageLoop::GetCurrent(), testing::KilledBySignal(SIGABRT),
              "Check failed: loop != nullptr. MessageLoop::EnsureInitializedForCurrentThread was "
              "not called on this thread prior to message loop use.");
}

// Posts itself once more when it is destroyed without having run.
struct PostsFromDestructor {
  PostsFromDestructor(RefPtr<TaskRunner> runner, std::atomic<int>* destroyed)
      : runner(std::move(runner)), destroyed(destroyed) {}
  ~PostsFromDestructor() {
    ++*destroyed;
    // This posts to the same loop that may be dropping the closure at that moment; a loop that
    // destroyed closures under its posting lock would hang here.
    runner->PostTask([] {});
  }
  RefPtr<TaskRunner> runner;
  std::atomic<int>* destroyed;
};

TEST(MessageLoop, EndsWhileOthersPost) {
  constexpr int kLoops = 4, kPosters = 4, kTasks = 2000;
  std::atomic<int> created = 0, destroyed = 0;
  std::vector<std::unique_ptr<Thread>> loops;
  std::vector<RefPtr<TaskRunner>> runners;
  for (int i = 0; i < kLoops; ++i) {
    loops.push_back(std::make_unique<Thread>("loop"));
    runners.push_back(loops.back()->GetRunner());
  }
  {
    std::vector<std::jthread> posters;
    for (int i = 0; i < kPosters; ++i) {
      posters.emplace_back([&, i] {
        for (int task = 0; task < kTasks; ++task) {
          // Each poster goes round the loops from a different start, so every loop gets tasks from
          // all posters.
          const RefPtr<TaskRunner>& runner = runners[(i + task) % kLoops];
          ++created;
          runner->PostDelayedTask(
              [token = std::make_shared<PostsFromDestructor>(runner, &destroyed)] {},
              task % 3 * 100us);
        }
      });
    }
    // Loops end one after another while the posters still run. The posters are joined at the end
    // of the enclosing block, so the counts are final when they are compared.
    for (auto& loop : loops) {
      std::this_thread::sleep_for(1ms);
      loop->Join();
    }
  }
  loops.clear();
  EXPECT_EQ(created, kPosters * kTasks);
  // Each of the 8000 tokens must end exactly once, whether its closure ran or was dropped.
  EXPECT_EQ(destroyed, created);
}

TEST(MessageLoopDeathTest, ProcessExitsWhileLoopsRun) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto exit_while_running = [] {
    // Never deleted, so that nothing joins the threads and they are still running when the process
    // exits.
    auto& threads = *new std::vector<std::unique_ptr<Thread>>;
    for (int i = 0; i < 4; ++i) threads.push_back(std::make_unique<Thread>("busy"));
    struct Post {
      void operator()() const {
        TARNWELL_CHECK(to->GetTaskQueueId() != kNoTaskQueue);
        // Each run posts a copy with the two runners swapped, so the task goes back and forth
        // between two loops without end.
        from->PostTask(Post{to, from});
      }
      RefPtr<TaskRunner> from, to;
    };
    for (int i = 0; i < 4; ++i) {
      Post{threads[i]->GetRunner(), threads[(i + 1) % 4]->GetRunner()}();
    }
    std::this_thread::sleep_for(10ms);
    // Static objects are destroyed while the four threads go on posting; the exit code shows
    // whether they get through it.
    std::exit(0);
  };
  EXPECT_EXIT(exit_while_running(), testing::ExitedWithCode(0), "");
}

TEST(AsyncCountDownLatch, LastArrivalRunsTheCompletionOnce) {
  int ran = 0;
  AsyncCountDownLatch latch(2);
  latch.CountDown();
  latch.SetCompletion([&] { ++ran; });
  EXPECT_EQ(ran, 0);
  latch.CountDown();
  // One arrival more than the latch counts must not run the completion again.
  latch.CountDown();
  EXPECT_EQ(ran, 1);
}

TEST(Paths, JoinsWithOneSeparatorEach) {
  EXPECT_EQ(paths::JoinPaths({"dir", "flutter_assets"}), "dir/flutter_assets");
  // A separator goes between any two parts, whatever they contain: one already there is doubled,
  // and an empty last part leaves one at the end.
  EXPECT_EQ(paths::JoinPaths({"dir/", "a", ""}), "dir//a/");
}

}  // namespace
}  // namespace tarnwell::base
