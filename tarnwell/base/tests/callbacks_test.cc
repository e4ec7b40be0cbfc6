/*
 * Checks that a CallbackList copes with subscriptions that change during Notify or outlive the
 * list.
 */
#include <gtest/gtest.h>

#include <string>

#include "tarnwell/base/callback_list.h"

namespace tarnwell::base {
namespace {

TEST(CallbackList, WhoComesOrGoesDuringARound) {
  CallbackList<const std::string&> list;
  std::string log;
  Subscription second, late;
  Subscription first = list.Add([&](const std::string& text) {
    log += "1" + text;
    second = Subscription();  // Isn't called any more.
    // Added during the round, this callback has to wait for the next one: "a " reaches only the
    // first callback, "b " only this one.
    late = list.Add([&](const std::string& text) { log += "3" + text; });
  });
  second = list.Add([&](const std::string& text) { log += "2" + text; });
  list.Notify("a ");
  EXPECT_EQ(log, "1a ");
  first = Subscription();
  list.Notify("b ");
  EXPECT_EQ(log, "1a 3b ");
}

TEST(CallbackList, MayGoBeforeItsSubscriptions) {
  Subscription subscription;
  {
    CallbackList<> list;
    subscription = list.Add([] {});
  }
  // Letting go must not reach into the list, which is already destroyed.
  subscription = Subscription();
}

}  // namespace
}  // namespace tarnwell::base
