#include <thread>

#include "engine/vm/tests/vm_fixture.h"
#include "tarnwell/base/thread_local.h"

namespace {

class ThreadsTest : public VmTest {};

void Work(const char* name) {
  for (int i = 0; i < 200; ++i) {
    Dart_EnterScope();
    const Dart_Handle objects = Dart_LookupLibrary("package:app/objects.dart");
    const Dart_Handle length = Dart_NewInteger(300);
    const Dart_Handle ring = Dart_Invoke(objects, "makeRing", 1, &length);
    if (i % 20 == 0) Dart_CollectGarbage();
    int64_t counted = 0;
    Dart_IntegerToInt64(Dart_Invoke(objects, "ringLength", 1, &ring), &counted);
    EXPECT_EQ(300, counted) << name;
    Dart_ExitScope();
  }
}

TEST_F(ThreadsTest, GroupsRunSideBySide) {
  std::thread other([] {
    ASSERT_TRUE(Dart_CreateIsolateGroup("other", TestImage(), nullptr, nullptr, nullptr));
    Work("other");
    Dart_ShutdownIsolate();
  });
  Work("first");
  other.join();
}

// What the engine keeps for each thread ends after the thread's C++ objects, and may hold handles.
TEST_F(ThreadsTest, AThreadThatEndsHasLeftItsIsolate) {
  static Dart_Isolate seen_last;
  static const tarnwell::base::internal::ThreadLocalPointer slot(
      [](void*) { seen_last = Dart_CurrentIsolate(); });
  const Dart_Isolate isolate = seen_last = Dart_CurrentIsolate();
  Dart_ExitIsolate();
  std::thread([&] {
    slot.set(&seen_last);
    Dart_EnterIsolate(isolate);
  }).join();
  EXPECT_EQ(nullptr, seen_last);
  Dart_EnterIsolate(isolate);
}

TEST_F(ThreadsTest, IsolatesOfAGroupTakeTurns) {
  const Dart_Isolate second = Dart_CreateIsolateInGroup("second", nullptr);
  const int started_before = threads_started;
  std::thread other([&] {
    for (int i = 0; i < 3; ++i) {
      Dart_EnterIsolate(second);
      Work("second");
      Dart_ExitIsolate();
    }
  });
  const Dart_Isolate first = Dart_CurrentIsolate();
  for (int i = 0; i < 3; ++i) {
    Work("first");
    Dart_ExitIsolate();  // in the middle of the test's own scope
    std::this_thread::yield();
    Dart_EnterIsolate(first);
  }
  Dart_ExitIsolate();
  other.join();
  Dart_EnterIsolate(first);
  EXPECT_EQ(started_before + 1, threads_started);
}

}  // namespace
