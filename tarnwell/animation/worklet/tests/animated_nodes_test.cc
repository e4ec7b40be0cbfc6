/*
 * Checks how styles that worklets write on the UI thread live beside those of the document.
 * Write() changes the shown style and returns a command, which HandOver() brings to the document
 * later. What a test does between the two calls decides which side wins, so the shown width and
 * the document's are read apart.
 */
#include "tarnwell/animation/worklet/animated_nodes.h"

#include <gtest/gtest.h>

#include <string>

#include "tarnwell/widgets/tests/widget_document.h"

namespace tarnwell {
namespace {

// A box that worklets and the document style in turn.
class AnimatedNodesTest : public testing::Test {
 protected:
  AnimatedNodesTest() {
    box_.RememberScriptWrites();
    page_.Update();
  }

  // What a worklet writes is shown at once; the document hears of it by the command.
  SyncStyleCommand Write(const std::string& text) {
    std::optional<SyncStyleCommand> command;
    page_.RunOnUIThread([&] { command = UpdateNodeStyle(box_.widgets(), text); });
    return command.value_or(SyncStyleCommand());
  }
  void HandOver(SyncStyleCommand command) {
    command.ForgetReplaced();
    command.Excute();
    page_.Update();
  }
  float ShownWidth() { return box_.widgets().shown_style()->box().width.GetValue(); }
  float DocumentWidth() { return box_.style_data.Shown()->box().width.GetValue(); }

  WidgetDocument page_{".wide{width:70px} .red{background-color:#f00} .moves{opacity:.5}"};
  ShadowNode& box_ = page_.Build(page_.root(), {"view {width:10px; font-size:20px}"});
};

TEST_F(AnimatedNodesTest, OtherChangesOfTheDocumentStopNoMovement) {
  const SyncStyleCommand command = Write("width:30px");
  EXPECT_EQ(ShownWidth(), 30);
  page_.SetClass(box_, "red");
  page_.Update();
  EXPECT_EQ(ShownWidth(), 30);
  HandOver(command);
  EXPECT_EQ(DocumentWidth(), 30);
  page_.SetClass(box_, "moves");
  page_.Update();
  EXPECT_EQ(ShownWidth(), 30);
  EXPECT_EQ(DocumentWidth(), 30);
}

TEST_F(AnimatedNodesTest, WhatTheDocumentHasTakenBackStaysItsOwn) {
  box_.SetInlineStyle(base::String());
  page_.Update();
  const SyncStyleCommand command = Write("width:30px");
  // The class sets a width after the worklet has written 30px, so the box shows 70 at once and the
  // late command doesn't bring 30 back.
  page_.SetClass(box_, "wide");
  page_.Update();
  EXPECT_EQ(ShownWidth(), 70);
  HandOver(command);
  EXPECT_EQ(ShownWidth(), 70);
  EXPECT_EQ(DocumentWidth(), 70);
}

// The command is older than what the script says, even if that is what the document has had before.
TEST_F(AnimatedNodesTest, ScriptsOverruleOlderWorklets) {
  for (const char* text : {"width:50px", "width:10px"}) {
    SCOPED_TRACE(text);
    // The digit after the colon tells the two cases apart: 50px is new, 10px is what the box began
    // with.
    const float width = text[6] == '5' ? 50 : 10;
    const SyncStyleCommand command = Write("width:30px; height:40px");
    box_.UpdateInlineStyle(base::String::FromUtf8(text));
    page_.Update();
    HandOver(command);
    EXPECT_EQ(ShownWidth(), width);
    EXPECT_EQ(DocumentWidth(), width);
    // The script said nothing of the height, so that part of the older command still counts.
    EXPECT_EQ(box_.style_data.Shown()->box().height.GetValue(), 40);
  }
  const SyncStyleCommand command = Write("width:30px");
  // Replaces the whole inline style: the width is gone from it, and the older command mustn't
  // declare one again.
  box_.SetInlineStyle(base::String::FromUtf8("height:5px"));
  HandOver(command);
  EXPECT_FALSE(box_.style_data.computed->declared().Has(CSSPropertyID::kWidth));
}

// It gets other widgets there.
TEST_F(AnimatedNodesTest, AnElementThatMovesIntoATextIsHeardOf) {
  SyncStyleCommand command = Write("height:30px");
  const auto text = base::MakeRefCounted<ShadowNode>(page_.tree(), ShadowNodeType::kText,
                                                     base::AtomString::FromUtf8("text"));
  page_.root().AppendChild(*text);
  page_.Move(box_, *text, nullptr);
  page_.Update();
  // One part was written before the move and the other after it; the merged command has to carry
  // the later width to the document.
  command.Merge(Write("width:30px"));
  HandOver(command);
  EXPECT_EQ(DocumentWidth(), 30);
}

TEST_F(AnimatedNodesTest, LengthsReferToElementAndPage) {
  page_.SetStyle(*page_.tree().page_root(), "font-size:32px");
  page_.SetStyle(box_, "width:10px; font-size:20px");
  page_.Update();
  const struct {
    const char* text;
    float width;
  } cases[] = {{"width:2em", 40},
               {"width:2rem", 64},
               {"width:50vw", 200},
               {"width:2em; font-size:.5em", 32},
               {"width:2em; font-size:.5em", 32}};  // Of the parent's, each time.
  // An em is 20px here and a rem 32px, so 2em is 40 and 2rem is 64. The last two cases halve the
  // parent's 32px, so 2em is 32; if the second one halved the 16px left by the first, it would be
  // 16.
  for (const auto& [text, width] : cases) {
    Write(text);
    EXPECT_EQ(ShownWidth(), width) << text;
  }
  Write("width:initial");
  EXPECT_EQ(box_.widgets().shown_style()->box().width.kind(), Length::Kind::Auto);
}

}  // namespace
}  // namespace tarnwell
