// Who lives how long: handles, finalizers, rings, isolates.
#include <gmock/gmock.h>

#include <map>

#include "engine/vm/tests/vm_fixture.h"
#include "tarnwell/base/time_point.h"

using testing::HasSubstr;
using testing::Pair;
using testing::UnorderedElementsAre;

namespace {

// Peers are addresses of local variables in the tests; they serve as keys only and are never read
// through.
std::map<void*, int> finalized;  // how often, by peer
void* data_of_finalizer;

void Finalize(void* data, void* peer) {
  ++finalized[peer];
  data_of_finalizer = data;
  // Finalizers run without a current isolate, so they can't call back into the program.
  EXPECT_EQ(nullptr, Dart_CurrentIsolate());
}

class HeapTest : public VmTest {
 protected:
  void SetUp() override {
    VmTest::SetUp();
    // The map is global and outlives a test. Tests that call SetUp again after a shutdown lose
    // their counts here, so they check them first.
    finalized.clear();
  }

  static int64_t NodesAlive() {
    // Stays -1 if no number is written, which no test expects.
    int64_t count = -1;
    Dart_IntegerToInt64(Call(Objects(), "nodesAlive"), &count);
    return count;
  }
};

// The road of a render object whose widget is unmounted.
TEST_F(HeapTest, AFinalizerRunsOnceWhenItsObjectIsGone) {
  int peer;
  Dart_EnterScope();
  const Dart_PersistentHandle persistent =
      Dart_NewPersistentHandle(Call(Objects(), "makeRing", {Int(3)}));
  const Dart_WeakPersistentHandle weak =
      Dart_NewWeakPersistentHandle(Dart_HandleFromPersistent(persistent), nullptr, 0, nullptr);
  Dart_ExitScope();
  Dart_CollectGarbage();
  // The scope of the first handle is gone, so only the persistent one has kept the object through
  // the collection. This line makes a new handle in the outer scope, which matters below.
  EXPECT_EQ("Instance of 'Cell'", Text(Dart_HandleFromPersistent(persistent)));

  Dart_EnterScope();
  const Dart_FinalizableHandle finalizable =
      Dart_NewFinalizableHandle(Dart_HandleFromPersistent(persistent), &peer, 100, Finalize);
  Dart_UpdateFinalizableExternalSize(finalizable, 5000);
  const Dart_GenericHandle generic = {kDartGenericWeak, finalizable};
  EXPECT_EQ("[Instance of 'Cell']", Text(Dart_NewGrowableListOfGenericHandles(&generic, 1)));
  Dart_DeletePersistentHandle(persistent);
  // The update replaces the 100 bytes given at first and doesn't add to them.
  EXPECT_EQ(5000, group().heap.external());
  Dart_ExitScope();
  // Deleting the persistent handle isn't enough: the handle made in the outer scope still holds
  // the object.
  EXPECT_THAT(finalized, UnorderedElementsAre());

  Dart_ExitScope();  // the handle from above
  Dart_EnterScope();
  Dart_CollectGarbage();
  // The second collection shows that the finalizer doesn't run again.
  Dart_CollectGarbage();
  EXPECT_THAT(finalized, UnorderedElementsAre(Pair(&peer, 1)));
  EXPECT_EQ(&group_data, data_of_finalizer);
  EXPECT_EQ(0, group().heap.external());
  EXPECT_TRUE(Dart_IsNull(Dart_HandleFromWeakPersistent(weak)));

  // Handles that have ended are recognised, even when their slots are in use again.
  Dart_NewPersistentHandle(Int(1));
  Dart_NewFinalizableHandle(String("x"), nullptr, 7, nullptr);
  // The slot may belong to the new handle by now; the old handle must give an error and not the
  // number 1.
  EXPECT_THAT(Text(Dart_HandleFromPersistent(persistent)), HasSubstr("a persistent handle"));
  EXPECT_EQ("[null]", Text(Dart_NewGrowableListOfGenericHandles(&generic, 1)));
  Dart_DeleteFinalizableHandle(finalizable);
  // Deleting a handle that has ended must not hit its successor, whose 7 bytes still count.
  EXPECT_EQ(7, group().heap.external());
}

TEST_F(HeapTest, OnlyHeapObjectsCanBeWatched) {
  // Numbers like 5 and null are refused with nullptr, and so is a negative size for a string that
  // could otherwise be watched.
  EXPECT_EQ(nullptr, Dart_NewWeakPersistentHandle(Int(5), nullptr, 0, Finalize));
  EXPECT_EQ(nullptr, Dart_NewFinalizableHandle(Dart_Null(), nullptr, 0, Finalize));
  EXPECT_EQ(nullptr, Dart_NewFinalizableHandle(String("x"), nullptr, -1, Finalize));
  EXPECT_EQ(0, group().heap.external());
}

TEST_F(HeapTest, RingsOfObjectsAndCppObjectsLiveAndDieTogether) {
  Dart_EnterScope();
  const Dart_Handle ring = Call(Objects(), "makeRing", {Int(9999)});
  EXPECT_EQ(6666, NodesAlive());
  Dart_CollectGarbage();
  EXPECT_EQ("9999", Text(Call(Objects(), "ringLength", {ring})));
  Dart_ExitScope();
  Dart_CollectGarbage();
  // Each object of a ring is still referred to by another, so counting references would never free
  // it; only reachability from outside does.
  EXPECT_EQ(0, NodesAlive());
}

TEST_F(HeapTest, DepthCostsNoStack) {
  const int64_t used = Dart_GetCurrentIsolateUsedMemory();
  Dart_EnterScope();
  // A million levels would exhaust the stack if marking or printing called itself once for each
  // level.
  const Dart_Handle nest = Call(Objects(), "makeNest", {Int(1000000)});
  const Dart_Handle list = Dart_NewList(1000000);
  Dart_CollectGarbage();
  EXPECT_EQ("[[[[...]]]]", Text(nest).substr(0, 11));
  // Storing the nest in the last element makes the collector go through the long list to reach it.
  EXPECT_FALSE(Dart_IsError(Dart_ListSetAt(list, 999999, nest)));
  EXPECT_GT(Dart_GetCurrentIsolateUsedMemory(), used + 70000000);
  Dart_ExitScope();
  Dart_CollectGarbage();
  EXPECT_LT(Dart_GetCurrentIsolateUsedMemory(), used + 10000);
}

TEST_F(HeapTest, ObjectsOfEverySizeKeepTheirContent) {
  // Lengths run up to 9980 and then jump to 500850, 502700 and 504550, as 10017, 10054 and 10091
  // are multiplied by 50. The letter changes with the length, so neighbours can't be mistaken for
  // each other.
  const auto content = [](int i) { return std::string(i < 10000 ? i : i * 50, 'a' + i % 26); };
  std::map<int, Dart_PersistentHandle> strings;
  for (int i = 0; i < 10100; i += i < 1100 ? 1 : 37) {
    Dart_EnterScope();
    strings[i] = Dart_NewPersistentHandle(String(content(i).c_str()));
    Dart_ExitScope();
  }
  // First every second string goes, then every third of the rest, which leaves gaps between
  // survivors.
  for (int divisor : {2, 3}) {
    std::erase_if(strings, [&](const auto& entry) {
      if (entry.first % divisor) return false;
      Dart_DeletePersistentHandle(entry.second);
      return true;
    });
    Dart_CollectGarbage();
    // New strings move into the gaps before the comparison, so a survivor that was freed by
    // mistake is likely to be overwritten and noticed.
    for (int i = 0; i < 3000; ++i) String("takes the place of what is gone");
    for (const auto& [i, handle] : strings) {
      ASSERT_EQ(content(i), Text(Dart_HandleFromPersistent(handle))) << i;
    }
  }
}

TEST_F(HeapTest, GarbageIsCollectedWithoutBeingAskedFor) {
  int peer;
  for (int i = 0; i < 20; ++i) {
    Dart_EnterScope();
    // The string is tiny, but it claims 10 MiB of external memory. The 20 rounds claim 200 MiB,
    // which has to set off collections by itself.
    Dart_NewFinalizableHandle(String("picture"), &peer, 10 << 20, Finalize);
    Dart_ExitScope();
  }
  EXPECT_GE(finalized[&peer], 10);
}

TEST_F(HeapTest, IdleTimeIsUsedWhenItSuffices) {
  int peer;
  Dart_EnterScope();
  Dart_NewFinalizableHandle(String("picture"), &peer, 8 << 20, Finalize);
  Dart_ExitScope();
  // A deadline of 0 has long passed, so no time is left for a collection; only the stress flag
  // causes one anyway.
  Dart_NotifyIdle(0);
  EXPECT_EQ(vm::flags.stress_collections ? 1 : 0, finalized[&peer]);
  // An hour from now, in microseconds. The count must be 1 in both modes, so nothing is finalized
  // twice.
  Dart_NotifyIdle(Dart_TimelineGetMicros() + 3'600'000'000);
  EXPECT_EQ(1, finalized[&peer]);
}

// Deadlines come from the engine's frames, which are timed by TimePoint.
TEST_F(HeapTest, TheTimelineIsTheSystemsClock) {
  const auto engine_micros = [] { return tarnwell::base::TimePoint::Now().nanoseconds() / 1000; };
  const int64_t before = engine_micros();
  const int64_t now = Dart_TimelineGetMicros();
  // Lying between two readings of the engine's clock shows that both have the same origin and
  // unit.
  EXPECT_LE(before, now);
  EXPECT_LE(now, engine_micros());
}

TEST_F(HeapTest, LatencyModeCollectsLater) {
  const auto collected_after = [](intptr_t megabytes) {
    int peer;
    Dart_CollectGarbage();
    Dart_EnterScope();
    Dart_NewFinalizableHandle(String("picture"), &peer, megabytes << 20, Finalize);
    Dart_ExitScope();
    // The external size alone doesn't collect at once; this allocation gives the heap the
    // occasion.
    String("where a collection may happen");
    return finalized.erase(&peer) == 1;
  };
  // By default 33 MiB are enough for a collection; in latency mode they aren't, but 65 MiB are.
  // Setting a mode returns the one before it.
  EXPECT_TRUE(collected_after(33));
  EXPECT_EQ(kDartPerformanceDefault, Dart_SetPerformanceMode(kDartPerformanceLatency));
  EXPECT_EQ(vm::flags.stress_collections, collected_after(33));
  EXPECT_TRUE(collected_after(65));
  EXPECT_EQ(kDartPerformanceLatency, Dart_SetPerformanceMode(kDartPerformanceDefault));
}

TEST_F(HeapTest, ShutdownRunsWhatHasNotRun) {
  int dead, alive, deleted;
  Dart_EnterScope();
  Dart_NewFinalizableHandle(String("dead"), &dead, 0, Finalize);
  Dart_ExitScope();
  Dart_CollectGarbage();
  const Dart_Handle object = Call(Objects(), "makeRing", {Int(30)});
  Dart_NewPersistentHandle(object);
  Dart_NewWeakPersistentHandle(object, &alive, 0, Finalize);
  Dart_DeleteWeakPersistentHandle(Dart_NewWeakPersistentHandle(object, &deleted, 0, Finalize));
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  // "dead" ran at the collection and not again at the shutdown. "alive" runs although a persistent
  // handle still held its object, and the deleted handle never runs.
  EXPECT_THAT(finalized, UnorderedElementsAre(Pair(&dead, 1), Pair(&alive, 1)));

  SetUp();
  EXPECT_EQ(0, NodesAlive());
}

TEST_F(HeapTest, DestructorsUseTheInterfaceEvenAtTheEnd) {
  Call(Objects(), "makeSpeaker", {String("farewell")});
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  SetUp();
  // The words were spoken while the first isolate shut down and are read from a new one, so they
  // are kept outside of both.
  EXPECT_EQ("farewell", Text(Call(Objects(), "lastWords")));
}

TEST_F(HeapTest, AnIsolateThatWasLeftKeepsItsHandles) {
  const Dart_Isolate first = Dart_CurrentIsolate();
  const Dart_Isolate second = Dart_CreateIsolateInGroup("second", nullptr);
  // Creating the second isolate doesn't enter it, so this handle belongs to the first.
  const Dart_Handle kept = Call(Objects(), "makeRing", {Int(300)});
  Dart_ExitIsolate();
  Dart_EnterIsolate(second);
  Dart_EnterScope();
  EXPECT_EQ(nullptr, Dart_CurrentIsolateData());
  EXPECT_EQ(&group_data, Dart_CurrentIsolateGroupData());
  // Collects while no thread is in the first isolate; its handles have to count as roots all the
  // same.
  Dart_CollectGarbage();
  Dart_ExitScope();
  Dart_ShutdownIsolate();

  Dart_EnterIsolate(first);
  EXPECT_EQ("300", Text(Call(Objects(), "ringLength", {kept})));
  EXPECT_EQ(&isolate_data, Dart_CurrentIsolateData());
}

TEST_F(HeapTest, CallsWithoutTheirSurroundingsEndTheProcess) {
  // The statement runs in a child process, so the isolate and scope of this one remain for the
  // checks that follow.
  EXPECT_DEATH(
      {
        Dart_ExitScope();
        Dart_NewList(1);
      },
      "Dart_NewList expects to find a current scope. Did you forget to call Dart_EnterScope\\?");
  const Dart_Isolate isolate = Dart_CurrentIsolate();
  // Needs another thread, because this one has a current isolate and would be refused for that
  // reason, as the next check shows.
  EXPECT_DEATH(std::thread([&] { Dart_EnterIsolate(isolate); }).join(),
               "Dart_EnterIsolate can't enter isolate 'test': another thread has entered it.");
  EXPECT_DEATH(Dart_EnterIsolate(isolate), "expects a thread without a current isolate");
  EXPECT_DEATH(
      {
        Dart_ExitIsolate();
        Dart_EnterScope();
      },
      "Dart_EnterScope expects there to be a current isolate. Did you forget to call "
      "Dart_CreateIsolateGroup or Dart_EnterIsolate\\?");
  EXPECT_DEATH(
      {
        Dart_ShutdownIsolate();
        Dart_EnterIsolate(isolate);
      },
      "Dart_EnterIsolate expects an isolate that exists");
}

}  // namespace
