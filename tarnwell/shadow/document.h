#pragma once

#include <memory>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/feature_flags.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/shadow/shadow_tree.h"

namespace tarnwell {

class ImagePreloader;
class Runtime;
class Scheduler;
class WidgetSink;
struct PushedPage;
struct WidgetSurroundings;

// A page, or a bar, with all that keeps it up to date: its tree, its styles, its widgets in the
// window. The contexts of the scripts hold one.
//
//   Document document(runtime, runtime.GetOrCreateWindow(1), flags);
//   document.tree().SetRoot(page, nullptr, false);
//   document.StartRender([&] { document.FillPage(pushed_page); ... });
//
// Everything happens on the thread of the scripts.
class Document {
 public:
  Document(Runtime& runtime, WindowRef window, FeatureFlags flags);
  ~Document();
  Document(const Document&) = delete;
  Document& operator=(const Document&) = delete;

  ShadowTree& tree() const { return *tree_; }

  // Now, or as soon as the window is ready and has a size; never blocks. `on_started` is called
  // after the first update, on this thread, and not at all if the document goes first. A second
  // call does nothing.
  void StartRender(base::Closure on_started);

  // Its functions `page` and `host`.
  void FillPage(PushedPage& page) const;

  // Behind the next update, when the widgets show it. UI thread.
  void RunWhenShown(base::Closure task);

 private:
  struct Link;  // Lets other threads find the way back as long as the document lives.

  void SetViewport(Size size, EdgeInsets safe_area);

  const WindowRef window_;
  const std::shared_ptr<Link> link_;
  const std::shared_ptr<Scheduler> scheduler_;
  const std::shared_ptr<WidgetSurroundings> surroundings_;
  const std::unique_ptr<WidgetSink> sink_;
  const base::RefPtr<ImagePreloader> image_preloader_;
  const base::RefPtr<ShadowTree> tree_;
  bool render_started_ = false;
  std::vector<base::Subscription> subscriptions_;
};

}  // namespace tarnwell
