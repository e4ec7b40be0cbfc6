#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnwell/widgets/tests/widget_document.h"

// What an edit of the document says to the framework.
namespace tarnwell {
namespace {

using testing::ElementsAre;

class WidgetsTest : public testing::Test {
 protected:
  WidgetsTest() {
    page.Build(page.root(), {"view#a", "view#m", "view#z"});
    page.Update();
    page.Layout();
  }

  ShadowNode& Node(const char* id) {
    ShadowNode* node = &page.root();
    while (node->id().Utf8() != id) node = TestDocument::NextInOrder(*node);
    return *node;
  }

  WidgetDocument page;
};

TEST_F(WidgetsTest, ANewNodeIsMountedOnceAndThenFollowsItsStyle) {
  EXPECT_THAT(page.CallsOf([&] { page.Add(page.root(), "view#b {width:10px;opacity:.5}"); }),
              ElementsAre("b.YGConnector = MountYGConnector(0, [])",
                          "b.Opacity = MountOpacity(b.YGConnector, 0.5)",
                          "b = MountYogaNode(b.YGConnector, b.Opacity)",
                          "ConnectorAppendChild(P.YGConnector, 0, b)"));
  EXPECT_THAT(page.CallsOf([&] { page.SetStyle(Node("b"), "width:20px;opacity:1;z-index:2"); }),
              ElementsAre("ConnectorZIndexChanged(P.YGConnector, 1)", "UpdateOpacity(b.Opacity, 1)",
                          "MarkRenderObjectNeedsLayout(b)"));
}

TEST_F(WidgetsTest, LateStyleWidgetsAreSplicedIn) {
  page.CallsOf([&] { page.SetStyle(Node("a"), "background-color:#f00"); });
  EXPECT_THAT(page.CallsOf([&] {
    page.SetStyle(Node("a"), "background-color:#f00;opacity:.3;filter:blur(2px);overflow:hidden");
  }),
              ElementsAre("a.ClipRRect = MountClipRRect(0, [0, 0, 0, 0], a.YGConnector)",
                          "SetConnectorClip(a.YGConnector, a.ClipRRect)",
                          "AdoptChild(a.DecoratedBox, a.ClipRRect)",
                          "a.Opacity = MountOpacity(a.DecoratedBox, 0.3)",
                          "a.Filter = MountFilter(0, a.Opacity, 2)", "AdoptChild(a, a.Filter)",
                          "MarkRenderObjectNeedsLayout(a)"));
}

TEST_F(WidgetsTest, TheFrameworkHearsOfTheEndState) {
  const std::vector<std::string> calls = page.CallsOf([&] {
    ShadowNode& x = page.Add(page.root(), "view#x");
    page.Remove(x);
    ShadowNode& y = page.Add(page.root(), "view#y");
    page.Add(page.root(), "view#n", &y);
  });
  ASSERT_EQ(calls.size(), 6);
  EXPECT_EQ(calls[4], "ConnectorAppendChild(P.YGConnector, 0, y)");
  EXPECT_EQ(calls[5], "ConnectorInsertChild(P.YGConnector, 0, n, y)");
}

TEST_F(WidgetsTest, BoxesAreThoseOfTheLayout) {
  page.SetStyle(Node("a"), "width:100px;height:50px;margin:10px 0 0 20px");
  page.SetStyle(Node("m"), "width:50%;height:40px");
  page.Update();
  page.Layout();
  EXPECT_EQ(page.RenderTree(),
            "0 0 400 800\n"
            " 0 0 400 800\n"
            "  0 0 400 100\n"
            "   20 10 100 50\n"
            "   0 60 200 40\n"
            "   0 100 400 0\n");
}

}  // namespace
}  // namespace tarnwell
