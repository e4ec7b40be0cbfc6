/*
 * Checks how a shadow tree turns changes into updates, in which order updates and tasks run, and
 * what becomes of nodes when their page or tree is exchanged. The fixture hands itself to the tree
 * as its style sink, so EndUpdate counts updates and lets a test act at the end of one. After the
 * start, a test changes nodes and then flushes the loop; before the flush a change is only noted.
 * One runner serves both of the scheduler's threads, which lets the tests compare order without
 * any locks.
 */
#include "tarnwell/shadow/shadow_tree.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/thread.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/style/style_sink.h"

namespace tarnwell {
namespace {

using base::AtomString;
using base::String;

// A page with a real scheduler. The test's thread is that of the scripts and of the UI.
class ShadowTreeTest : public testing::Test, public StyleSink {
 protected:
  // The order matters: the runner comes from the loop, MakeTree reads the scheduler, and Create
  // needs the tree.
  ShadowTreeTest() {
    base::MessageLoop::EnsureInitializedForCurrentThread();
    const auto& runner = base::MessageLoop::GetCurrent().GetRunner();
    scheduler = std::make_shared<Scheduler>(runner, runner, [](Scheduler::UITasks tasks) {
      for (const base::Closure& task : tasks) task();
    });
    tree = MakeTree(std::make_shared<css::CSSParser>(base::Thread("loader").GetRunner(), nullptr));
    page = Create();
    tree->SetViewport({400, 800}, {});
  }

  // Each tree made here reports to the same fixture, so a test with two trees has one count of
  // updates and one on_update for both.
  base::RefPtr<ShadowTree> MakeTree(std::shared_ptr<css::CSSParser> parser) {
    return base::MakeRefCounted<ShadowTree>(
        ShadowTree::Host{.parser = std::move(parser), .scheduler = scheduler}, *this);
  }

  // The node belongs to the tree that is in the member right now. A test that exchanges trees has
  // to do that first and create its nodes after it.
  base::RefPtr<ShadowNode> Create() {
    return base::MakeRefCounted<ShadowNode>(*tree, ShadowNodeType::kView);
  }

  // The flush at the end also takes care of what was queued before the start, so a test that
  // counts updates sets the count back afterwards.
  void Start() {
    tree->SetRoot(page, nullptr, false);
    tree->StartRender(nullptr);
    RunTasks();
  }

  static void RunTasks() { base::MessageLoop::GetCurrent().loop()->FlushTasks(); }

  static void SetStyle(ShadowNode& node, const char* text) {
    node.SetInlineStyle(String::FromUtf8(text));
  }

  // The node must have been styled already, since its computed style is used without a check.
  static float WidthOf(const ShadowNode& node) {
    return node.style_data.computed->box().width.GetValue();
  }

  void EndUpdate() override {
    ++updates;
    // Taken out before it is called, so it runs for one update only. A callback that changes a
    // style leads to another update and would otherwise be called again by that one.
    if (on_update) std::exchange(on_update, nullptr)();
  }

  std::shared_ptr<Scheduler> scheduler;
  base::RefPtr<ShadowTree> tree;
  base::RefPtr<ShadowNode> page;
  int updates = 0;
  std::function<void()> on_update;
};

// Ten children and a style make eleven changes but a single update. The second flush shows that
// the first left nothing scheduled.
TEST_F(ShadowTreeTest, ManyChangesMakeOneUpdate) {
  Start();
  updates = 0;
  for (int i = 0; i < 10; ++i) page->AppendChild(*Create());
  SetStyle(*page->first_child(), "width:5px");
  EXPECT_EQ(updates, 0);
  RunTasks();
  EXPECT_EQ(updates, 1);
  EXPECT_EQ(WidthOf(*page->first_child()), 5);
  RunTasks();
  EXPECT_EQ(updates, 1);
}

// In the same cycle it is too late for them.
TEST_F(ShadowTreeTest, ChangesDuringAnUpdateMakeTheNextOne) {
  Start();
  // The change comes while the update for 1px is ending, hence the second flush for 2px.
  on_update = [&] { SetStyle(*page, "width:2px"); };
  SetStyle(*page, "width:1px");
  RunTasks();
  RunTasks();
  EXPECT_EQ(WidthOf(*page), 2);

  // The same holds for a change made by a UI task, which runs after the update of its cycle.
  scheduler->PostUITask([&] { SetStyle(*page, "width:3px"); });
  RunTasks();
  RunTasks();
  EXPECT_EQ(WidthOf(*page), 3);
}

TEST_F(ShadowTreeTest, TasksForTheEndOfAnUpdateMayAddOthers) {
  Start();
  std::string order;
  on_update = [&] { order += "update "; };
  // The inner task is added while the outer one runs and still has its turn in the same flush.
  tree->AddRenderCompletionTask([&] {
    order += "1 ";
    tree->AddRenderCompletionTask([&] { order += "2"; });
  });
  SetStyle(*page, "width:1px");
  RunTasks();
  EXPECT_EQ(order, "update 1 2");
}

TEST_F(ShadowTreeTest, UITasksRunInOrderAfterTheUpdate) {
  Start();
  std::string order;
  // Task 1 is posted before the update and task 2 during it, yet both wait for its end and keep
  // the order in which they were posted.
  on_update = [&] {
    order += "update ";
    scheduler->PostUITask([&] { order += "2 "; });
  };
  scheduler->PostUITask([&] { order += "1 "; });
  SetStyle(*page, "width:1px");
  EXPECT_EQ(order, "");
  RunTasks();
  EXPECT_EQ(order, "update 1 2 ");

  // What is left when everything goes still arrives.
  tree->SetRoot(nullptr, nullptr, false);
  // No flush stands between this and the check: letting go of the tree and then of the scheduler
  // must deliver the task. The flush after that runs whatever the loop still holds once both have
  // gone.
  scheduler->PostUITask([&] { order += "3"; });
  tree = nullptr;
  scheduler = nullptr;
  EXPECT_EQ(order, "update 1 2 3");
  RunTasks();
}

TEST_F(ShadowTreeTest, StartsOnce) {
  int starts = 0;
  // Setting the root connects nothing yet. StartRender styles the page before it calls back,
  // without a flush, and the callback of a second start is dropped.
  tree->SetRoot(page, nullptr, false);
  EXPECT_FALSE(page->IsConnected());
  tree->StartRender([&] {
    ++starts;
    EXPECT_TRUE(page->style_data.computed);
  });
  tree->StartRender([&] { ++starts; });
  EXPECT_EQ(starts, 1);
}

TEST_F(ShadowTreeTest, ThePageTakesItsPlaceInTheOuterRoot) {
  const base::RefPtr<ShadowNode> outer = Create();
  const base::RefPtr<ShadowNode> behind = Create();
  outer->AppendChild(*page);
  outer->AppendChild(*behind);
  // Set on the page to show that the container takes the flag over along with the page's place.
  page->SetFlag(ShadowNodeFlags::kDetached);
  tree->SetRoot(page, outer, /*pointer_events_none=*/true);
  tree->StartRender(nullptr);

  ShadowNode* container = outer->first_child();
  EXPECT_EQ(page->parent(), container);
  EXPECT_EQ(container->next_sibling(), behind.get());
  EXPECT_TRUE(container->HasFlag(ShadowNodeFlags::kDetached));
  EXPECT_FALSE(page->HasFlag(ShadowNodeFlags::kDetached));
  EXPECT_EQ(page->style_data.computed->inherited().pointer_events, PointerEvents::kNone);
  EXPECT_EQ(page->style_data.computed->box().width, Length::Percent(1));

  // Another page comes instead.
  const base::RefPtr<ShadowNode> next_page = Create();
  tree->SetRoot(next_page, outer, false);
  RunTasks();
  EXPECT_FALSE(page->IsConnected());
  EXPECT_TRUE(next_page->style_data.computed);
  // The container and the node behind it; the old page leaves nothing.
  EXPECT_EQ(outer->child_count(), 2);
}

// The window has got the container and shows whatever is in it.
TEST_F(ShadowTreeTest, AnotherPageComesIntoTheSameContainer) {
  Start();
  // Only compared, never read through.
  const ShadowNode* container = page->parent();
  const base::RefPtr<ShadowNode> next_page = Create();
  tree->SetRoot(next_page, nullptr, false);
  RunTasks();
  EXPECT_EQ(next_page->parent(), container);
  EXPECT_TRUE(next_page->style_data.computed);
  EXPECT_FALSE(page->IsConnected());
}

TEST_F(ShadowTreeTest, UnitsFollowTheViewportAndTheRootFontSize) {
  base::RefPtr<ShadowNode> node = Create();
  page->AppendChild(*node);
  SetStyle(*node, "width:750rpx;height:1rem");
  // On the page itself rem means the initial size, so 2rem of 16 gives 32, and 1rem below it is
  // 32. Were it measured by its own result, each new viewport would make it grow.
  SetStyle(*page, "font-size:2rem");
  Start();
  EXPECT_EQ(WidthOf(*node), 400);
  // 750rpx is the full width of the viewport, so the expected width is the viewport's own.
  for (float width : {500, 600, 700}) {
    tree->SetViewport({width, 800}, {});
    RunTasks();
    EXPECT_EQ(WidthOf(*node), width);
    EXPECT_EQ(node->style_data.computed->box().height.GetValue(), 32);
  }
}

TEST_F(ShadowTreeTest, NodesOutliveTheirPage) {
  Start();
  const base::RefPtr<ShadowNode> child = Create();
  const base::RefPtr<ShadowNode> spare = Create();
  page->AppendChild(*child);
  tree = nullptr;
  EXPECT_FALSE(page->IsConnected());
  SetStyle(*child, "width:1px");
  child->SetClass(String::FromUtf8("a"));
  // The new child comes first, the old one second. That the spare can be removed next proves the
  // exchange was made without a tree.
  EXPECT_TRUE(page->ReplaceChild(*spare, *child));
  EXPECT_TRUE(page->RemoveChild(*spare));
  RunTasks();

  // They may go on in another one.
  tree = MakeTree(std::make_shared<css::CSSParser>(base::Thread("loader").GetRunner(), nullptr));
  const base::RefPtr<ShadowNode> old_page = std::exchange(page, Create());
  page->AppendChild(*old_page);
  Start();
  EXPECT_TRUE(old_page->style_data.computed);
}

TEST_F(ShadowTreeTest, APageCanMoveIntoAnother) {
  const base::RefPtr<ShadowNode> outer = Create();
  tree->SetRoot(page, outer, false);
  tree->StartRender(nullptr);
  base::RefPtr<ShadowTree> old_tree = std::exchange(
      tree,
      MakeTree(std::make_shared<css::CSSParser>(base::Thread("loader").GetRunner(), nullptr)));
  const base::RefPtr<ShadowNode> old_page = std::exchange(page, Create());
  Start();
  page->AppendChild(*outer);
  // The old tree goes after its outer root has moved, and must not take along nodes that are now
  // the other tree's.
  old_tree = nullptr;
  EXPECT_TRUE(old_page->IsConnectedTo(*tree));
  SetStyle(*old_page, "width:1px");
  RunTasks();
  EXPECT_EQ(WidthOf(*old_page), 1);
}

// The runtime has gone before the page came.
TEST_F(ShadowTreeTest, WithoutARuntimeNothingHappens) {
  tree = MakeTree(nullptr);
  // The page from the constructor belongs to the tree that was just replaced.
  page = Create();
  Start();
  SetStyle(*page, "width:1px");
  tree->style_engine().AddStylesheetFromString(0, String::FromUtf8("view{width:1px}"));
  RunTasks();
  EXPECT_TRUE(page->IsConnected());
  EXPECT_FALSE(page->style_data.computed);
}

}  // namespace
}  // namespace tarnwell
