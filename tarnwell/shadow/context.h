#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/shadow/document.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell::binding {

// What a script builds its elements with: a document in one window. Pages and bars are contexts; a
// context goes with the script's object, and its elements with it.
class ContextBinding : public qp::BindingBase {
 public:
  enum class Kind : uint8_t { kAppBar = 1, kPage = 2, kTabBar = 3 };

  // Of `new`: the window's id is the second argument, options are the third.
  ContextBinding(Kind kind, ScriptCall& call);

  // `on_rendered` is called on the UI thread, once the window shows it; never, if it doesn't.
  virtual void StartRender(base::Closure on_rendered) = 0;
  // It shows it already, but the document has got other roots.
  virtual void ShowNewRoots() = 0;
  virtual int64_t GetContextId() const = 0;

  Document& document() { return document_; }
  const Document& document() const { return document_; }
  const WindowRef& window() const { return window_; }
  int32_t window_id() const { return window_id_; }
  const base::WeakPtr<Runtime>& runtime() const { return runtime_; }
  bool is_bar() const { return kind_ != Kind::kPage; }

  // As "attach" got them.
  ScriptFunctionPtr root, host;
  // How "createElement" reads its arguments. Scripts know the numbers; by others it makes nothing.
  enum FrameworkType : uint8_t { kKindAndTag = 1, kElementAndTag = 2 };
  uint8_t framework_type = kKindAndTag;

 private:
  const Kind kind_;
  const int32_t window_id_;
  const base::WeakPtr<Runtime> runtime_;
  const WindowRef window_;
  Document document_;
};

// What all contexts have.
extern const ScriptMember kContextMembers[24];

}  // namespace tarnwell::binding
