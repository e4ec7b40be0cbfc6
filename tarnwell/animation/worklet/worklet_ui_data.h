/*
 * Keeps a table from string keys to script functions and offers a method for each kind of native
 * event, taking the key of the function concerned. ProcessEvent is the narrow point: it takes a
 * key and an event already turned into a script value, and hands back the script's answer. A key
 * needs its function from SetHandler before an event can reach a script. SetFrameTimestamp stands
 * apart, since it has no key and goes straight to the function given at construction.
 */
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <unordered_map>

#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell {

// Brings what happens on the UI thread to the worklets that handle it, and their answers back.
class WorkletUIData final : public WorkletEvents {
 public:
  using SetTimestamp = std::function<void(std::optional<double>)>;
  // The function must not be empty: SetFrameTimestamp calls it without a check, and as a const
  // member it can't be replaced later.
  explicit WorkletUIData(SetTimestamp set_timestamp) : set_timestamp_(std::move(set_timestamp)) {}

  // A second handler under the same key replaces the first. A null handler still makes an entry,
  // so HasHandler would then say true.
  void SetHandler(const std::string& key, binding::ScriptFunctionPtr handler) {
    handlers_[key] = std::move(handler);
  }
  // An unknown key is no error; nothing happens.
  void RemoveHandler(const std::string& key) { handlers_.erase(key); }

  // --- WorkletEvents ---

  bool HasHandler(const std::string& key) override { return handlers_.contains(key); }
  void HandleGestureEvent(const std::string& key, GestureType type,
                          const GestureEvent& event) override;
  // The result is returned directly, so a value has to be there even when the key has no handler
  // and ProcessEvent gives null.
  bool ShouldAcceptGesture(const std::string& key) override;
  bool ShouldGestureResponse(const std::string& key,
                             const NativeOriginalPointerEvent& event) override;
  double AdjustDecelerationVelocity(const std::string& key, double velocity) override;
  void NotifyUserGestureInProgressChange(const std::string& key, bool in_progress) override;
  NativeRect HandleHeroOnFrame(const std::string& key, const NativeRect& from, const NativeRect& to,
                               const NativeRect& current, double progress,
                               uint8_t direction) override;
  void HandlePageRoute(const std::string& key, uint8_t status, double progress) override;
  void DispatchScrollViewOnScrollStartEvent(const ScrollReport& report,
                                            const std::string& key) override;
  void DispatchScrollViewOnScrollEvent(const ScrollReport& report, const std::string& key) override;
  void DispatchScrollViewOnScrollEndEvent(const ScrollReport& report,
                                          const std::string& key) override;
  double DispatchScrollViewComputeContentSizeCallback(int32_t first, int32_t last,
                                                      const std::string& key) override;
  void DispatchSwiperViewOnScrollEvent(bool vertical, double delta, uint8_t state,
                                       const std::string& key) override;
  void DispatchDraggableSheetOnScrollEvent(double pixels, double size,
                                           const std::string& key) override;
  void DispatchOnKeyboardStatusChanged(double height, double page_bottom_padding,
                                       const std::string& key) override;
  // An empty optional is passed on as it is, so the function has to cope with it.
  void SetFrameTimestamp(std::optional<double> milliseconds) override {
    set_timestamp_(milliseconds);
  }

 private:
  // Null without a handler.
  binding::PlainJSValue ProcessEvent(const std::string& key, binding::PlainJSValue event) const;

  const SetTimestamp set_timestamp_;
  // There is no lock here, so changes and lookups must not overlap on different threads.
  std::unordered_map<std::string, binding::ScriptFunctionPtr> handlers_;
};

// With left, top, right, bottom, width and height.
binding::PlainJSValue::Object ObjectOfRect(const NativeRect& rect);

}  // namespace tarnwell
