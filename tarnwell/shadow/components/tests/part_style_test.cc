/*
 * Checks how style texts for a part of an element, the indicator of a picker column or the
 * placeholder of an input, turn into slot calls, and how methods answer wrong arguments. Each test
 * works on a single element throughout, so a step starts from the state that the one before has
 * left. Slot calls are compared in their order, and complaints about styles are caught through the
 * developer log.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tarnwell/css/developer_log.h"
#include "tarnwell/shadow/tests/element_test.h"

namespace tarnwell {
namespace {

using binding::PlainJSValue;
using testing::ElementsAre;
using testing::StartsWith;

class PickerViewColumnTest : public ElementTest {
 protected:
  PickerViewColumnTest() : ElementTest("picker-view-column", "c") {}

  std::vector<std::string> CallsOfIndicator(const char* style) {
    return page.CallsOf([&] { Call("setIndicatorStyle", {style}); });
  }
};

class InputTest : public ElementTest {
 protected:
  InputTest() : ElementTest("input", "i") {}
};

TEST_F(PickerViewColumnTest, TheIndicatorSendsWhatDiffers) {
  std::vector<std::string> told;
  // The handler writes into a local of this test, so it has to be taken away again before the test
  // ends.
  css::SetDeveloperLogHandler([&](auto, const std::string& text) { told.push_back(text); });
  EXPECT_THAT(
      CallsOfIndicator("height:50px;background-color:red"),
      ElementsAre("UpdatePickerColumnIndicatorBackgroundColor(c.PickerViewColumn, #ffff0000)",
                  "UpdatePickerColumnIndicatorHeight(c.PickerViewColumn, 50)"));
  // A new style replaces the old one as a whole. The height is still 50 and stays quiet, while the
  // colour is no longer named and goes back to white.
  EXPECT_THAT(
      CallsOfIndicator("height:50px"),
      ElementsAre("UpdatePickerColumnIndicatorBackgroundColor(c.PickerViewColumn, #ffffffff)"));
  // The height falls back to 34 as it is missing now. The colour is white already, so it isn't
  // sent.
  EXPECT_THAT(CallsOfIndicator("border:1px solid red"),
              ElementsAre("UpdatePickerColumnIndicatorBorder(c.PickerViewColumn)",
                          "UpdatePickerColumnIndicatorHeight(c.PickerViewColumn, 34)"));
  // Checked here, before the first property that the indicator doesn't know.
  EXPECT_TRUE(told.empty());
  // The width is refused, which leaves an empty style. That still takes the border away, so there
  // is one call along with the complaint.
  EXPECT_THAT(CallsOfIndicator("width:10px"),
              ElementsAre("UpdatePickerColumnIndicatorBorder(c.PickerViewColumn)"));
  EXPECT_THAT(told, ElementsAre("[picker-view] indicator-style unsupported kWidth"));
  css::SetDeveloperLogHandler(nullptr);
}

TEST_F(PickerViewColumnTest, MethodsCheckWhatTheyGet) {
  // An empty error means that the call was accepted, an empty slot call that nothing was sent. The
  // first row shows that 2.9 is cut to 2, and the last that a style which is a number passes
  // without error or effect.
  const struct {
    const char* name;
    std::vector<PlainJSValue> arguments;
    std::string error;
    std::string slot_call;
  } kCases[] = {
      {"setCurrent", {2.9}, "", "UpdatePickerColumnCurrent(c.PickerViewColumn, 2)"},
      {"setCurrent", {"2"}, "SetCurrent expects 1 integer number parameters", ""},
      {"setCurrent", {}, "SetCurrent expects 1 parameters", ""},
      {"setCurrent", {-1}, "", "UpdatePickerColumnCurrent(c.PickerViewColumn, -1)"},
      {"setImmediateChangeChanged",
       {PlainJSValue::Object()},
       "SetImmediateChangeChanged expects 1 bool parameters",
       ""},
      {"setImmediateChangeChanged",
       {true},
       "",
       "UpdatePickerColumnImmediateChange(c.PickerViewColumn, 1)"},
      {"setIndicatorStyle", {7}, "", ""},
  };
  for (const auto& [name, arguments, error, slot_call] : kCases) {
    std::string found;
    const auto calls = page.CallsOf([&] { found = Call(name, arguments); });
    EXPECT_EQ(found, error);
    // No expected call must become an empty list, not a list with an empty text in it.
    EXPECT_EQ(calls, slot_call.empty() ? std::vector<std::string>() : std::vector{slot_call});
  }
}

// Weight, colour and size.
TEST_F(InputTest, ThePlaceholderHasAStyle) {
  std::vector<std::string> told;
  css::SetDeveloperLogHandler([&](auto, const std::string& text) { told.push_back(text); });
  // The slot takes weight, colour and size together, and what a style doesn't name returns to 3,
  // grey and 16. That is why the row with the unsupported width still makes a call: the size goes
  // from 20 back to 16.
  const struct {
    PlainJSValue style;
    std::string slot_call;
  } kCases[] = {
      {"color:red", "UpdateInputPlaceholderStyle(i.Input, 3, #ffff0000, 16)"},
      {"font-size:20px", "UpdateInputPlaceholderStyle(i.Input, 3, #ff808080, 20)"},
      {"width:10px", "UpdateInputPlaceholderStyle(i.Input, 3, #ff808080, 16)"},
      {PlainJSValue::Object{{"fontWeight", "bold"}},
       "UpdateInputPlaceholderStyle(i.Input, 6, #ff808080, 16)"},
  };
  for (const auto& [style, slot_call] : kCases) {
    EXPECT_THAT(page.CallsOf([&] {
      node().SetAttributes({{"placeholderStyle", style}});
    }),
                ElementsAre(slot_call));
  }
  // One complaint for four styles: the other three are understood completely.
  EXPECT_THAT(told, ElementsAre("[input] placeholder-style unsupported kWidth"));
  css::SetDeveloperLogHandler(nullptr);
}

}  // namespace
}  // namespace tarnwell
