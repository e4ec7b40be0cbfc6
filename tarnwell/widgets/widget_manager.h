#pragma once

#include <array>
#include <memory>
#include <span>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell {

class YGConnector;
class YogaNode;

// The places in a node's chain, from the outermost one inwards. The head takes its place among the
// siblings' heads, the tail has the children.
enum class WidgetIdentifier : uint8_t {
  kWidgetSpan = 1,  // Of a box within text.
  kLayoutNode = 2,
  kGestureDetector = 4,
  kBackdropFilter = 5,
  kFilter = 6,
  kOpacity = 7,
  kDecoratedBox = 8,
  kClipRRect = 9,
  kSemantics = 10,
  kConnector = 11,
  kConcreteWidget = 13,  // The element's own one.
  kTextSpan = 14,
};

// The widgets of one node. The document makes an empty one and passes it on; it is opened on the UI
// thread when the node is connected for the first time. Any thread may hold one; the last reference
// takes the widgets down, on the UI thread.
class WidgetManager : public base::RefCountedThreadSafe<WidgetManager> {
 public:
  explicit WidgetManager(uint32_t view_tag, bool is_words = false)
      : view_tag_(view_tag), is_words_(is_words) {}
  ~WidgetManager();
  void Release() const;

  uint32_t view_tag() const { return view_tag_; }
  // Of an element, in which they stand directly. They look like it, also while it moves.
  bool is_words() const { return is_words_; }

  // --- UI thread, in the window's isolate ---

  // Makes the layout node. Whoever fills the chain links it afterwards.
  void Open(std::shared_ptr<WidgetSurroundings> surroundings, const ComputedStyle& initial_style,
            bool has_layout_node);
  bool IsOpen() const { return surroundings_ != nullptr; }

  Widget* Get(WidgetIdentifier place) const { return places_[static_cast<size_t>(place)].get(); }
  template <class W>
  W* GetAs(WidgetIdentifier place) const {
    return static_cast<W*>(Get(place));
  }
  // For a WidgetMaker. Links nothing.
  void Set(WidgetIdentifier place, base::RefPtr<Widget> widget);
  // The widget in this place, or a new one, which becomes part of what is shown.
  template <class W>
  W& Ensure(WidgetIdentifier place) {
    if (!Get(place)) {
      Set(place, base::MakeRefCounted<W>(*this));
      InsertConnection();
    }
    return *GetAs<W>(place);
  }
  // Links the chain. Where it is mounted already, new widgets are mounted around what is there, and
  // the ones outside of them take them over.
  void InsertConnection();

  YogaNode* layout_node() const;
  YGConnector* connector() const;
  Widget* head() const;
  Widget* tail() const;

  const std::shared_ptr<WidgetSurroundings>& surroundings() const { return surroundings_; }

  // Null as long as the chain isn't open.
  const ComputedStyle* shown_style() const { return shown_style_.get(); }
  void set_shown_style(base::RefPtr<const ComputedStyle> style) { shown_style_ = std::move(style); }
  PropertySet written;  // By worklets.

  // At the end of a document, or of its window: whoever still holds a chain has an empty one.
  static void TakeDownAll(WidgetSurroundings& document);

 private:
  // Ends the widgets' render objects. What the framework still shows keeps its widget.
  static void TakeDown(std::span<WidgetManager* const> chains);
  void Leave();

  std::shared_ptr<WidgetSurroundings> surroundings_;
  std::array<base::RefPtr<Widget>, 15> places_;
  base::RefPtr<const ComputedStyle> shown_style_;
  size_t place_ = 0;  // Among the document's chains.
  const uint32_t view_tag_;
  const bool is_words_;
};

}  // namespace tarnwell
