/*
 * Checks shared ownership and weak references on small counted structs. In most tests the object
 * itself reports its end: its destructor lowers a counter, records its thread or notes the outcome
 * of a lock, through a pointer to a local of the test. Such a local must outlive the last
 * reference.
 */
#include "tarnwell/base/ref_counted.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "tarnwell/base/thread.h"
#include "tarnwell/base/weak_ptr.h"

namespace tarnwell::base {
namespace {

struct Base : RefCountedThreadSafe<Base> {
  explicit Base(int* alive) : alive(alive) { ++*alive; }
  // Virtual, since the last reference may be a RefPtr<Base> to a Derived.
  virtual ~Base() { --*alive; }
  int* alive;
  WeakPtrFactory weak_factory;
};

struct Derived : Base {
  using Base::Base;
  WeakPtr<Derived> GetWeakPtr() { return weak_factory.GetWeakPtr(this); }
};

TEST(RefPtr, LastReferenceDestroys) {
  int alive = 0;
  RefPtr<Derived> derived = MakeRefCounted<Derived>(&alive);
  EXPECT_TRUE(derived->HasOneRef());

  RefPtr<Base> base = derived;
  RefPtr<Base> from_this(derived.get());
  EXPECT_FALSE(derived->HasOneRef());
  EXPECT_EQ(base, derived);

  // Of three references, the assignment gives up the one from_this held and takes over that of
  // base, which leaves two; clearing derived leaves one.
  from_this = std::move(base);
  derived = nullptr;
  EXPECT_TRUE(from_this->HasOneRef());
  // The temporary adds a second reference before the old one goes, so the count doesn't touch zero
  // in between.
  from_this = RefPtr<Base>(from_this.get());  // To itself.
  EXPECT_EQ(alive, 1);

  // The count stays at one with no RefPtr to lower it, so Release must be called by hand.
  Base* leaked = from_this.LeakRef();
  EXPECT_EQ(alive, 1);
  leaked->Release();
  EXPECT_EQ(alive, 0);
}

// Whoever drops the last reference, the object ends on the thread that it belongs to.
struct Resident : RefCountedThreadSafe<Resident> {
  Resident(RefPtr<TaskRunner> home, std::thread::id* died_on)
      : home(std::move(home)), died_on(died_on) {}
  virtual ~Resident() { *died_on = std::this_thread::get_id(); }
  void Release() const {
    if (!DropRef()) return;
    // Deleting this object destroys home, possibly while RunNowOrPostTask is still at work, so the
    // runner needs a reference from outside the object.
    const RefPtr<TaskRunner> runner = home;
    TaskRunner::RunNowOrPostTask(runner, [this] { delete this; });
  }
  const RefPtr<TaskRunner> home;
  std::thread::id* const died_on;
};
struct SpecialResident : Resident {
  using Resident::Resident;
};

TEST(RefPtr, AClassMayChooseWhereItsObjectsEnd) {
  Thread home("home");
  std::thread::id home_id, died_on;
  home.GetRunner()->PostTask([&] { home_id = std::this_thread::get_id(); });
  auto resident = MakeRefCounted<SpecialResident>(home.GetRunner(), &died_on);
  RefPtr<Resident> second = resident;
  resident = nullptr;
  second = nullptr;
  home.Join();
  EXPECT_EQ(died_on, home_id);
}

TEST(WeakPtr, LocksOnlyWhileTheObjectLives) {
  int alive = 0;
  RefPtr<Derived> object = MakeRefCounted<Derived>(&alive);
  WeakPtr<Base> weak = object->GetWeakPtr();
  EXPECT_EQ(weak.Lock(), object);
  EXPECT_TRUE(object->HasOneRef());

  object = nullptr;
  EXPECT_EQ(alive, 0);
  EXPECT_FALSE(weak.Lock());
  EXPECT_FALSE(WeakPtr<Base>().Lock());
}

TEST(WeakPtr, FailsWhileTheDestructorRuns) {
  struct Object : RefCountedThreadSafe<Object> {
    ~Object() { *locked_in_destructor = bool(weak_factory.GetWeakPtr(this).Lock()); }
    bool* locked_in_destructor;
    WeakPtrFactory weak_factory;
  };
  // Starts as true, so that the test also fails if the destructor doesn't run.
  bool locked_in_destructor = true;
  auto object = MakeRefCounted<Object>();
  object->locked_in_destructor = &locked_in_destructor;
  object = nullptr;
  EXPECT_FALSE(locked_in_destructor);
}

// What a lock hands out is whole, however close the end of the object is.
TEST(WeakPtr, RacesWithDestruction) {
  struct Object : RefCountedThreadSafe<Object> {
    ~Object() { value = 0; }
    int value = 42;
    WeakPtrFactory weak_factory;
  };
  for (int round = 0; round < 200; ++round) {
    auto object = MakeRefCounted<Object>();
    std::atomic<int> ready = 0;
    std::vector<std::jthread> readers;
    for (int i = 0; i < 2; ++i) {
      readers.emplace_back([weak = object->weak_factory.GetWeakPtr(object.get()), &ready] {
        ++ready;
        while (auto locked = weak.Lock()) EXPECT_EQ(locked->value, 42);
      });
    }
    while (ready < 2) std::this_thread::yield();
    // Both readers have started, so this drop competes with their locks. They are joined at the
    // end of the round, before ready goes, as readers was declared after it.
    object = nullptr;
  }
}

}  // namespace
}  // namespace tarnwell::base
