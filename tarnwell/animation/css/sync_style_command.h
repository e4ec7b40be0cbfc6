#pragma once

#include <cstdint>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/widgets/widget_manager.h"

// What moves on the UI thread is told to the document: scripts that ask for a computed style get
// what is shown. The document keeps its own styles beside that, so frames and styling can't race.
namespace tarnwell {

struct SyncStyleCommand {
  uint32_t view_tag = 0;
  base::RefPtr<const ComputedStyle> style{};  // What is shown.

  // Of animations: the document's style that this one was made from.
  base::RefPtr<const ComputedStyle> base{};

  // Of worklets: the properties that they wrote, the same as inline style, and since when.
  PropertySet mutation{};
  base::RefPtr<CSSStyleDeclaration> declaration{};
  base::TimePoint first_write{};
  base::RefPtr<WidgetManager> chain{};  // UI thread.

  // Leaves out what the document has taken back since. UI thread.
  void ForgetReplaced();

  // Makes this one say what both say, one after the other.
  void Merge(SyncStyleCommand newer);

  // Thread of the scripts.
  void Excute() const;
};

// Collects the commands of many frames, the last word for each node, and takes them to the scripts'
// thread in one task. UI thread.
class SyncStyleCommandController {
 public:
  SyncStyleCommandController(base::RefPtr<base::TaskRunner> ui, base::RefPtr<base::TaskRunner> js);
  ~SyncStyleCommandController();

  // Handed over together, 300 ms after the first.
  void AddSyncStyleTask(SyncStyleCommand command);

 private:
  struct Waiting;
  base::RefPtr<Waiting> waiting_;
};

}  // namespace tarnwell
