/*
 * Checks what boxes look like and what they answer, by giving a WidgetDocument styles and
 * attributes and comparing text. RenderTree shows the state after an update and a layout, while
 * CallsOf shows the slot calls that one change makes; a test that measures a change to a mounted
 * box calls Show first, to have the mount's calls out of the way. The notation is that of
 * SlotRecorder: neutral values are left out, and objects are numbered in the order in which they
 * are made.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/widgets/tests/widget_document.h"

// How a box looks, what is told of it, and what is asked about it.
namespace tarnwell {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class LooksTest : public testing::Test {
 protected:
  // As scripts make them, with attributes.
  ShadowNode& Element(const char* tag, ShadowNode& parent, const binding::JSArguments& attributes) {
    const auto name = base::AtomString::FromUtf8(tag);
    const auto& node = nodes_.emplace_back(NodeFactory::CreateNamed(name, name, page.tree()));
    auto& element = static_cast<ShadowNode&>(*node);
    // By this id the calls name the element's objects, as in e.Semantics.
    element.SetId(base::AtomString::FromUtf8("e"));
    element.SetAttributes(attributes);
    // Comes last, so that the mount already finds the attributes.
    parent.AppendChild(element);
    return element;
  }

  void Show() {
    page.Update();
    page.Layout();
  }

  WidgetDocument page;

 private:
  // Keeps the nodes alive for the references that Element hands out. Declared after `page`, so it
  // lets go of them before the page is destroyed.
  std::vector<base::RefPtr<Node>> nodes_;
};

TEST_F(LooksTest, AFixedBoxIsNoItemOfItsRow) {
  page.Build(page.root(), {"view {flex-direction:row;justify-content:space-between;width:100px}",
                           " view {width:10px;height:5px}", " view {width:10px;height:5px}",
                           " view {position:fixed;width:10px;height:5px}"});
  Show();
  // Of 100px the two boxes leave 80 between them, which puts the second at 90. Were the fixed one
  // an item, 70 would be shared by two gaps, and the second would stand at 45.
  EXPECT_THAT(page.RenderTree(), HasSubstr("\n    0 0 10 5\n    90 0 10 5\n"));
}

TEST_F(LooksTest, TransformsFollowTheBox) {
  // One box takes all cases in turn, so each must also undo the one before: the bare width at the
  // end shows neither origin nor matrix.
  ShadowNode& box = page.Add(page.root(), "view {height:10px}");
  // Percentages follow the width: 10% is 5 of 50 and 10 of 100, and calc(50% - 2px) is 38 of 80
  // and 28 of 60. An origin is two offsets and two alignments from -1 to 1, so 0 100% becomes -1
  // and 1 without offsets.
  const struct {
    const char* style;
    const char* shown;
  } cases[] = {
      {"width:50px;transform:translate(10%,3px)", "0 0 50 10 matrix [1, 0, 0, 1, 5, 3]\n"},
      {"width:100px;transform:translate(10%,3px)", "0 0 100 10 matrix [1, 0, 0, 1, 10, 3]\n"},
      {"width:100px;transform:scale(2,3);transform-origin:0 100%",
       "0 0 100 10 origin [0, 0, -1, 1] matrix [2, 0, 0, 3, 0, 0]\n"},
      {"width:80px;transform-origin:calc(50% - 2px) 7px", "0 0 80 10 origin [38, 7, -1, -1]\n"},
      {"width:60px;transform-origin:calc(50% - 2px) 7px", "0 0 60 10 origin [28, 7, -1, -1]\n"},
      {"width:60px", "0 0 60 10\n"},
  };
  for (const auto& test : cases) {
    page.SetStyle(box, std::string("height:10px;") + test.style);
    Show();
    EXPECT_THAT(page.RenderTree(), HasSubstr(std::string("   ") + test.shown)) << test.style;
  }
}

TEST_F(LooksTest, ShadowsComeInReverse) {
  ShadowNode& box = page.Add(page.root(), "view#b {background-color:#fff}");
  Show();
  // The first shadow of a style lies on top, and so does the last one of the list.
  EXPECT_THAT(page.CallsOf([&] {
    // The second shadow names no colour and takes #123 from `color`; its blur and spread are 0.
    // Numbers count the objects made so far, so a page that mounts one more shifts #10 and #11.
    page.SetStyle(box,
                  "background-color:#fff;color:#123;"
                  "box-shadow:1px 2px 3px 4px #f00, inset 5px 6px");
  }),
              ElementsAre("#10 = CreateBoxShadow(#ffff0000, 0, 1, 2, 3, 4)",
                          "#11 = CreateBoxShadow(#ff112233, 1, 5, 6, 0, 0)",
                          "UpdateBoxShadows(b.DecoratedBox, [#11, #10])"));
}

TEST_F(LooksTest, GradientsAreMadeOfTheirStops) {
  ShadowNode& box = page.Add(page.root(), "view#b {background-color:#fff}");
  Show();
  // A linear gradient keeps lengths and percentages apart, since the share that 20px takes depends
  // on the box; without an angle it gets half a turn, 3.14159. The round ones get fractions: 50%
  // is 0.5. Angles are in radians: 90deg is 1.5708 and 45deg is 0.785398.
  const struct {
    const char* image;
    const char* call;
  } cases[] = {
      {"linear-gradient(90deg, #f00 10%, #00f 20px)",
       "= CreateLinearGradient([#ffff0000, #ff0000ff], [10%, 20], 1.5708)"},
      {"linear-gradient(#f00, #00f)",
       "= CreateLinearGradient([#ffff0000, #ff0000ff], [0%, 100%], 3.14159)"},
      {"radial-gradient(circle closest-side at 25% 3px, #f00 0%, #00f 50%)",
       "= CreateRadialGradient([#ffff0000, #ff0000ff], [0, 0.5], 25%, 3, 1, 0)"},
      {"conic-gradient(from 45deg at 50% 50%, #f00, #00f)",
       "= CreateConicGradient([#ffff0000, #ff0000ff], [0, 1], 50%, 50%, 0.785398)"},
  };
  for (const auto& test : cases) {
    const auto calls = page.CallsOf([&] {
      page.SetStyle(box, std::string("background-color:#fff;background-image:") + test.image);
    });
    EXPECT_THAT(calls, Contains(HasSubstr(test.call)));
  }
  EXPECT_THAT(page.CallsOf([&] { page.SetStyle(box, "background-color:#fff"); }),
              Contains("ClearBackgroundGradient(b.DecoratedBox)"));
}

TEST_F(LooksTest, GradientsAsMasksAreLogged) {
  ShadowNode& box = page.Add(page.root(), "view#b {background-color:#fff}");
  Show();
  const struct {
    const char* image;
    const char* function;
  } cases[] = {{"linear-gradient(#f00, #00f)", "ApplyMaskLinearGradient"},
               {"radial-gradient(circle, #f00, #00f)", "ApplyMaskRadialGradient"},
               {"none", "ClearMaskGradient"}};
  for (const auto& test : cases) {
    // Each round has its own capture, since gtest holds only one at a time; GetCapturedStderr ends
    // it.
    testing::internal::CaptureStderr();
    const auto calls = page.CallsOf(
        [&] { page.SetStyle(box, std::string("background-color:#fff;mask-image:") + test.image); });
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                HasSubstr(std::string("Not implemented in: void tarnwell::DecoratedBox::") +
                          test.function + "()"));
    EXPECT_THAT(calls, Contains("UpdateMaskImage(b.DecoratedBox, 0)"));
  }
}

TEST_F(LooksTest, ScreenReadersHearOfElementsWhileTheyListen) {
  const binding::JSArguments attributes{{"ariaLabel", "Tea"}, {"ariaRole", "button"}};
  EXPECT_THAT(page.CallsOf([&] { Element("view", page.root(), attributes); }),
              testing::Not(Contains(HasSubstr("Semantics"))));
  page.tree().SetAccessibilityEnabled(true);
  ShadowNode* heard = nullptr;
  EXPECT_THAT(page.CallsOf([&] { heard = &Element("view", page.root(), attributes); }),
              Contains(HasSubstr("MountSemanticsRenderObject(\"Tea\", \"button\", 0, 0, ")));
  EXPECT_THAT(page.CallsOf([&] {
    // The word "true" counts like the value true, and a label that is a number makes no call.
    heard->SetAttributes({{"ariaHidden", "true"}, {"ariaDisabled", true}, {"ariaLabel", 5.0}});
  }),
              ElementsAre("UpdateSemanticsHidden(e.Semantics, 1)",
                          "UpdateSemanticsDisabled(e.Semantics, 1)"));
}

TEST_F(LooksTest, AttributesOfAllElements) {
  // Shadows the fixture's page, because this one needs a style sheet: a width of 7 tells that the
  // class is set, 400 that it isn't.
  WidgetDocument page(".__zt_builtin_component_hidden__{width:7px}");
  const auto name = base::AtomString::FromUtf8("view");
  const auto node = NodeFactory::CreateNamed(name, name, page.tree());
  auto& element = static_cast<ShadowNode&>(*node);
  page.root().AppendChild(element);
  // Of these values only false shows the element; the word "false" and a default-made value hide
  // it. False stands between the others, so that each of them has something to change.
  const struct {
    binding::PlainJSValue value;
    float width;
  } cases[] = {{true, 7}, {false, 400}, {"false", 7}, {false, 400}, {binding::PlainJSValue(), 7}};
  for (const auto& test : cases) {
    element.SetAttributes({{"hidden", test.value}});
    page.Update();
    page.Layout();
    Rect box;
    element.geometry().SetOnLayoutFinished([&](Rect, Rect in_parent) { box = in_parent; });
    page.Update();
    page.Layout();
    EXPECT_EQ(box.width, test.width);
  }
  // The flag comes even with the value false.
  element.SetAttributes({{"listItem", false}});
  EXPECT_TRUE(element.HasFlag(ShadowNodeFlags::kListItem));
}

TEST_F(LooksTest, ATextureTakesItsAttributesOnce) {
  ShadowNode* texture = nullptr;
  EXPECT_THAT(page.CallsOf([&] {
    // 3.7 loses its fraction, and a viewId given after the mount makes no call.
    texture =
        &Element("texture", page.root(), {{"type", "map"}, {"viewId", 3.7}, {"useTexture", true}});
  }),
              Contains("e.Texture = MountTextureRenderObject(3, \"map\", 1)"));
  EXPECT_THAT(page.CallsOf([&] { texture->SetAttributes({{"viewId", 4.0}}); }), IsEmpty());
}

// --- Questions ---

TEST_F(LooksTest, ObserversNameTheirMargins) {
  ShadowNode& box = page.Add(page.root(), "view#b");
  Show();
  EXPECT_THAT(page.CallsOf([&] {
    box.geometry().SetIntersectionListener({.left = 1, .top = 2, .right = 3, .bottom = 4},
                                           {0, 0.5f}, [](const IntersectionReport&) {});
  }),
              ElementsAre("SetIntersectionListener(b, [0, 0.5] in [1, 2, 3, 4])"));
  EXPECT_THAT(page.CallsOf([&] { box.geometry().SetIntersectionListener({}, {}, nullptr); }),
              ElementsAre("SetIntersectionListener(b, none)"));
}

TEST_F(LooksTest, OnlyRepaintBoundariesCanBePhotographed) {
  ShadowNode& plain = page.Add(page.root(), "view");
  ShadowNode& boundary = page.Create("view");
  boundary.SetFlag(ShadowNodeFlags::kRepaintBoundary);
  page.root().AppendChild(boundary);
  Show();
  std::vector<uint8_t> picture;
  // Its count of owners tells whether a callback that copied it is still kept.
  const auto waits = std::make_shared<bool>();
  const auto take = [&](ShadowNode& node) {
    node.geometry().TakeSnapshotPrivate(
        ImageByteFormat::kPng,
        [&picture, waits](std::vector<uint8_t> bytes) { picture = std::move(bytes); });
    page.Update();
  };
  testing::internal::CaptureStderr();
  take(plain);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("[Tarnwell.Critical] takeSnapshotPrivate can only be used in "
                        "repaintBoundary"));
  EXPECT_THAT(picture, IsEmpty());
  take(boundary);
  // These are the three bytes with which SlotRecorder answers a snapshot.
  EXPECT_THAT(picture, ElementsAre(1, 2, 3));

  // Nobody waits for the picture of what isn't shown.
  ShadowNode& hidden = page.Create("view");
  hidden.SetFlag(ShadowNodeFlags::kRepaintBoundary);
  ShadowNode& list = Element("listview", page.root(), {});
  list.AppendChild(hidden);
  page.Update();
  // Counted just before asking: if the number is the same afterwards, the callback was dropped and
  // not stored for later.
  const auto uses = waits.use_count();
  take(hidden);
  EXPECT_EQ(waits.use_count(), uses);
}

// An element has other widgets within a text: those that were asked are gone.
TEST_F(LooksTest, QuestionsOutliveAMoveIntoAText) {
  ShadowNode& text = Element("text", page.root(), {});
  ShadowNode& box = page.Add(page.root(), "view {width:10px;height:5px}");
  ShadowNode& words = Element("text", page.root(), {});
  Show();
  std::vector<std::string> answers;
  const auto ask = [&](ShadowNode& node) {
    node.geometry().SetOnLayoutFinished([&](Rect, Rect in_parent) {
      answers.push_back("finished " + std::to_string(static_cast<int>(in_parent.width)));
    });
    node.geometry().GetBoundingClientRect([&](Rect) { answers.emplace_back("rect"); });
  };
  ask(box);
  ask(words);
  text.AppendChild(box);
  text.AppendChild(words);
  // As a text within a text, `words` becomes a span and is answered here, with width 0; the box
  // still waits for its layout.
  page.Update();
  // A span has no box of its own.
  EXPECT_THAT(answers, ElementsAre("finished 0", "rect"));
  answers.clear();
  page.Layout();
  EXPECT_THAT(answers, ElementsAre("finished 10", "rect"));
}

}  // namespace
}  // namespace tarnwell
