/*
 * Connects the member names that scripts use with the functions of nodes and fragments. A call
 * finds its entry in one of the two tables at the end, Invoke() casts the receiver and converts
 * the arguments, and a small function here checks them and passes them on to the node, its
 * geometry or the worklets. Functions that take the ScriptCall itself do so to look at an argument
 * before it is converted, or to leave it unread. A thrown ScriptError reaches the script as an
 * Error; answers that come later go through a ScriptFunction held by the listener.
 */
#include "tarnwell/shadow/shadow_node_binding.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/shadow/fragment.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/shadow/worklet_nodes.h"

// Elements and fragments as scripts see them. A child or reference that stands elsewhere, or is no
// node at all, changes nothing.
namespace tarnwell::binding {

namespace {

// --- Tree ---

bool Equal(Node& self, ScriptCall& call) {
  // Reading a Node* gives null both for null and for an object of another kind. Looking at the
  // kind first keeps them apart: null throws, the other just isn't equal.
  if (call.Kind(0) == ValueKind::kNull) {
    throw ScriptError{"Node.equal expects first parameter not to be null or undefined"};
  }
  return call.Argument<Node*>(0) == &self;
}

Node* ParentOf(Node& self) {
  // The cast is unchecked and relies on a Node being either a fragment or a ShadowNode. A fragment
  // stands nowhere, so scripts get null.
  return self.IsFragment() ? nullptr : static_cast<ShadowNode&>(self).parent_node();
}

int32_t Length(Node& self) { return self.child_count(); }

bool IsConnected(ShadowNode& self) {
  // ConnectToShadowTree() leaves pseudo nodes out, so the parent answers for them. One without a
  // parent answers for itself.
  const bool is_part = self.type() == ShadowNodeType::kPseudo && self.parent();
  return (is_part ? *self.parent() : self).IsConnected();
}

// A pseudo node has a parent, but is no child.
bool IsChild(const Node& self, const ShadowNode& node) {
  return node.parent_node() == &self && node.type() != ShadowNodeType::kPseudo;
}

// Counts the siblings before the child: the first gives 0, the third 2. The time grows with the
// position. Anything that is no child of this node gives -1, a pseudo node too.
int32_t FindChildPosition(Node& self, const ShadowNode* child) {
  if (!child || !IsChild(self, *child)) return -1;
  int32_t position = 0;
  while ((child = child->previous_sibling())) ++position;
  return position;
}

// Called before an edit begins, so that a refused one leaves the tree as it was. A node below
// itself would close a circle, and loops along parents and siblings might not end.
void CheckIsOutside(const Node& inserted, const Node& parent) {
  if (inserted.Contains(parent)) throw ScriptError{"a node can't be put into itself"};
}

void AppendChild(Node& self, ScriptCall& call) {
  // Only fragments have a message of their own for null. For elements null goes on to the check
  // below, together with objects that are no ShadowNode.
  if (self.IsFragment() && call.Kind(0) == ValueKind::kNull) {
    throw ScriptError{"FragmentBinding expect non-null node"};
  }
  ShadowNode* child = call.Argument<ShadowNode*>(0);
  if (!child) throw ScriptError{"Node.appendChild expects first parameter to be a valid Node"};
  CheckIsOutside(*child, self);
  self.AppendChild(*child);
}

void InsertBefore(ShadowNode& self, ShadowNode* child, ShadowNode* reference) {
  // No child means no edit and no error, unlike in AppendChild(), which throws.
  if (!child) return;
  CheckIsOutside(*child, self);
  self.InsertBefore(*child, reference);
}

void RemoveChild(Node& self, ScriptCall& call) {
  // A number would convert to a null node and get the message about an invalid one. It is caught
  // first, as removing by position has an error of its own.
  if (call.Kind(0) == ValueKind::kNumber) {
    TARNWELL_LOG(kError) << "Not implemented in: void tarnwell::"
                         << (self.IsFragment() ? "FragmentBinding" : "ShadowNodeBinding")
                         << "::RemoveChildFunc(v8::Isolate *, const "
                            "v8::FunctionCallbackInfo<v8::Value> &)";
    throw ScriptError{"not implemented"};
  }
  ShadowNode* child = call.Argument<ShadowNode*>(0);
  if (!child) throw ScriptError{"Node.removeChild expects first parameter to be a valid Node"};
  self.RemoveChild(*child);
}

// Used in two ways: directly as replaceChild of fragments, where the second argument is a
// position, and by ReplaceChild() for elements when no old child is given.
void ReplaceChildAt(Node& self, ShadowNode* new_child, int32_t index) {
  if (!new_child) return;
  CheckIsOutside(*new_child, self);
  self.ReplaceChildAt(*new_child, index);
}

void ReplaceChild(ShadowNode& self, ShadowNode* new_child, ShadowNode* old_child,
                  const std::optional<int32_t>& index) {
  // The position counts only without an old child: (a, null, 2) replaces at 2, (a, b, 2) replaces
  // b, and (a) alone passes -1.
  if (!old_child) return ReplaceChildAt(self, new_child, index.value_or(-1));
  if (!new_child) return;
  CheckIsOutside(*new_child, self);
  self.ReplaceChild(*new_child, *old_child);
}

void InsertFragmentBefore(ShadowNode& self, Node* fragment, ShadowNode* reference) {
  if (!fragment) return;
  CheckIsOutside(*fragment, self);
  self.InsertFragmentBefore(*fragment, reference);
}

void AppendFragment(ShadowNode& self, Node* fragment) {
  // Shares the null and circle checks, and differs just in giving no reference.
  InsertFragmentBefore(self, fragment, nullptr);
}

void Splice(Node& self, int32_t start, int32_t delete_count, Node* fragment) {
  // Checked before anything is removed; otherwise a refused fragment would still cost the node its
  // children.
  if (fragment) CheckIsOutside(*fragment, self);
  if (ShadowNode* first = self.ChildAt(start)) self.RemoveMultiChild(*first, delete_count);
  // The position is looked up again, since the child found above may be gone. With children a, b,
  // c, d, start 1 and count 2, b and c are removed, position 1 is now d, and the fragment goes
  // before it.
  if (fragment) self.InsertFragmentBefore(*fragment, self.ChildAt(start));
}

void SpliceBefore(ShadowNode& self, ShadowNode* start, int32_t count, Node* fragment) {
  if (fragment) CheckIsOutside(*fragment, self);
  // A start that is given must be a child of this node. Without one there is nothing to count
  // from, so only a count that removes nothing may go on, to insert without a reference.
  if (start ? !IsChild(self, *start) : count > 0) return;
  ShadowNode* next = start;
  // Found before the removal, while the links between siblings still lead on. From b in a, b, c,
  // d, a count of 2 ends at d. A count beyond the last child ends at null.
  for (int32_t i = 0; i < count && next; ++i) next = next->next_sibling();
  if (start) self.RemoveMultiChild(*start, count);
  if (fragment) self.InsertFragmentBefore(*fragment, next);
}

void SpliceRemove(ShadowNode& self, ShadowNode* start, int32_t count) {
  if (start) self.RemoveMultiChild(*start, count);
}

// --- Attributes, classes, style ---

// Attributes have the precision of a float, also within lists and objects.
PlainJSValue AttributeOf(const PlainJSValue& value);

// Calls AttributeOf() for each value, which comes back here for objects within objects, so the
// depth of the recursion is that of the value.
JSArguments AttributesOf(const PlainJSValue::Object& values) {
  JSArguments attributes;
  attributes.reserve(values.size());
  for (const auto& [name, value] : values) attributes.emplace_back(name, AttributeOf(value));
  return attributes;
}

// Numbers lose what a float can't hold, at any depth: a list of 16777217 and "a" becomes 16777216
// and "a". Whatever is no number, object or list passes unchanged.
PlainJSValue AttributeOf(const PlainJSValue& value) {
  if (const double* number = value.As<double>()) return static_cast<float>(*number);
  if (const auto* object = value.As<PlainJSValue::Object>()) return AttributesOf(*object);
  const auto* list = value.As<PlainJSValue::Array>();
  if (!list) return value;
  PlainJSValue::Array result;
  result.reserve(list->size());
  for (const PlainJSValue& element : *list) result.push_back(AttributeOf(element));
  return result;
}

// Takes the call itself because Invoke() would otherwise convert the value before the name could
// be checked, and that may run scripts and copy a lot.
void SetAttribute(ShadowNode& self, ScriptCall& call) {
  const auto name = call.Argument<std::string>(0);
  if (!self.KnowsAttribute(name)) return;
  self.SetAttributes({{name, AttributeOf(call.Argument<PlainJSValue>(1))}});
}

void SetAttributes(ShadowNode& self, ScriptCall& call) {
  // Anything but a plain object is ignored without an error, functions included, as they are a
  // kind of their own.
  if (call.Kind(0) != ValueKind::kObject) return;
  // The filter sees the names first, so that values of unknown attributes are left unread.
  self.SetAttributes(AttributesOf(
      call.ReadProperties(0, [&](std::string_view name) { return self.KnowsAttribute(name); })));
}

void RemoveAttribute(ShadowNode& self, const std::string& name) {
  // KnowsAttribute() isn't asked, for there is no value of the script's whose reading could be
  // spared.
  self.SetAttributes({{name, false}});
}

PlainJSValue::Array ClassList(ShadowNode& self) {
  PlainJSValue::Array names;
  // Scopes are left out, so a name that the node has in scopes 0 and 3 is listed twice.
  for (const ScopedClass& scoped_class : self.classes()) names.emplace_back(scoped_class.name);
  return names;
}

void SetClass(ShadowNode& self, const std::string& names) {
  // Replaces the whole list, also the classes that AddClass() has put there with another scope.
  self.SetClass(base::String::FromUtf8(names));
}

void AddClass(ShadowNode& self, const base::AtomString& name, uint32_t scope) {
  self.AddScopedClass({scope, name});
}

void RemoveClass(ShadowNode& self, const base::AtomString& name, uint32_t scope) {
  self.RemoveScopedClass({scope, name});
}

void SetStyle(ShadowNode& self, const std::string& text) {
  self.SetInlineStyle(base::String::FromUtf8(text));
}

// Merges into the present inline style, while SetStyle() replaces it. Both updateStyle and
// appendStyle lead here.
void UpdateStyle(ShadowNode& self, const std::string& text) {
  self.UpdateInlineStyle(base::String::FromUtf8(text));
}

bool Matches(ShadowNode& self, uint32_t scope, const std::string& selector) {
  ShadowTree* tree = self.tree();
  // The node may have outlived its page; then nothing matches. It needn't be connected to be
  // asked.
  return tree && tree->style_engine().Matches(self, scope, base::String::FromUtf8(selector));
}

// --- Geometry and events ---

// All edges are given, whatever the sign of the size.
PlainJSValue::Object RectObject(const Rect& rect) {
  // A negative size extends to the other side: x 10 and width -4 give left 6 and right 10, while x
  // and width stay as they are.
  return {{"x", rect.x},
          {"y", rect.y},
          {"width", rect.width},
          {"height", rect.height},
          {"top", rect.y + std::min(rect.height, 0.f)},
          {"right", rect.x + std::max(rect.width, 0.f)},
          {"bottom", rect.y + std::max(rect.height, 0.f)},
          {"left", rect.x + std::min(rect.width, 0.f)}};
}

void GetBoundingClientRect(ShadowNode& self, const ScriptFunctionPtr& callback,
                           const std::optional<bool>& sync) {
  if (!callback) return;
  // Holds its own reference to the callback, which has to last beyond this call when the answer
  // comes after layout. For x 10 and width -4 it gives left 10 and right 6, so RectObject() can't
  // simply take its place.
  const auto answer = [callback](const Rect& rect) {
    callback->Call({PlainJSValue::Object{{"x", rect.x},
                                         {"y", rect.y},
                                         {"left", rect.x},
                                         {"top", rect.y},
                                         {"right", rect.x + rect.width},
                                         {"bottom", rect.y + rect.height},
                                         {"width", rect.width},
                                         {"height", rect.height}}});
  };
  // Not given means false: the answer then waits for the layout. Of the two rects that come with
  // it this one takes the first, in the window; GetOffsetPosition() takes the second, in the
  // parent.
  if (sync.value_or(false)) {
    self.geometry().GetBoundingClientRect(answer);
  } else {
    self.geometry().SetOnLayoutFinished(
        [answer](const Rect& in_window, const Rect&) { answer(in_window); });
  }
}

void GetOffsetPosition(ShadowNode& self, const ScriptFunctionPtr& callback) {
  if (!callback) return;
  self.geometry().SetOnLayoutFinished([callback](const Rect&, const Rect& in_parent) {
    callback->Call({PlainJSValue::Object{{"offsetLeft", in_parent.x}, {"offsetTop", in_parent.y}}});
  });
}

void SetLayoutCallback(ShadowNode& self, const ScriptFunctionPtr& callback) {
  // Null is passed on here instead of being ignored, so that a script can take its callback away
  // again.
  if (!callback) return self.geometry().SetOnLayoutCallback(nullptr);
  self.geometry().SetOnLayoutCallback([callback](const Rect& rect) {
    callback->Call({PlainJSValue::Object{
        {"x", rect.x}, {"y", rect.y}, {"width", rect.width}, {"height", rect.height}}});
  });
}

void ObserveIntersection(ShadowNode& self, const PlainJSValue& margins,
                         const PlainJSValue& thresholds, const ScriptFunctionPtr& callback) {
  EdgeInsets insets;
  const auto* sides = margins.As<PlainJSValue::Array>();
  // Margins count only as a list of exactly four numbers; with three, or with a string among them,
  // the insets keep their defaults. The test looks at the pointer that As() returns and not at the
  // number, so 0 is accepted as a side.
  if (sides && sides->size() == 4 &&
      std::ranges::all_of(*sides, [](const auto& side) { return side.template As<double>(); })) {
    const auto side = [&](int index) { return static_cast<float>((*sides)[index].ToNumber()); };
    insets = {side(0), side(1), side(2), side(3)};
  }
  std::vector<float> limits;
  // Without a list there is a single limit of 0. An empty list gives no limits at all.
  if (const auto* list = thresholds.As<PlainJSValue::Array>()) {
    for (const PlainJSValue& limit : *list) limits.push_back(static_cast<float>(limit.ToNumber()));
  } else {
    limits.push_back(0);
  }
  if (!callback) return self.geometry().SetIntersectionListener(insets, std::move(limits), nullptr);
  self.geometry().SetIntersectionListener(
      insets, std::move(limits), [callback](const IntersectionReport& report) {
        // The script gets a list with one entry, in the shape that IntersectionObserver callbacks
        // have on the web.
        callback->Call({PlainJSValue::Array{
            PlainJSValue::Object{{"boundingClientRect", RectObject(report.bounding_client_rect)},
                                 {"intersectionRect", RectObject(report.intersection_rect)},
                                 {"rootBounds", RectObject(report.root_bounds)},
                                 {"intersectionRatio", report.ratio},
                                 {"isIntersecting", report.is_intersecting}}}});
      });
}

// The first argument keeps its place but is never read. As an UnreadArgument it costs no
// conversion, whatever the script passes.
void CreateIntersectionObserver(ShadowNode& self, const UnreadArgument&,
                                const PlainJSValue& margins, const PlainJSValue& thresholds,
                                const ScriptFunctionPtr& callback) {
  ObserveIntersection(self, margins, thresholds, callback);
}

void SetIntersectionListener(ShadowNode& self, const PlainJSValue& options,
                             const ScriptFunctionPtr& callback) {
  const PlainJSValue& threshold = options["threshold"];
  // The fallback to `thresholds` depends on whether there is a value, not on which: a `threshold`
  // of 0 is still used.
  ObserveIntersection(self, options["rootMargin"],
                      threshold.As<std::monostate>() ? options["thresholds"] : threshold, callback);
}

// The last argument is converted like the others and then dropped; it is here because scripts pass
// three.
void SetListenerOption(ShadowNode& self, const base::AtomString& event, bool option, bool) {
  self.SetListenerOption(event, option);
}

void SetEventDefaultPrevented(ShadowNode& self, const base::AtomString& event, bool prevented) {
  // The option is the opposite of what the script says: prevented true is stored as false.
  self.SetListenerOption(event, !prevented);
}

// --- Worklets ---

void AddAnimatedStyle(ShadowNode& self, const PlainJSValue& options) {
  // Done before RememberScriptWrites(), so at the first call the initial style isn't noted as a
  // write by a script. In later calls the map exists and it is. It is applied even when there are
  // no worklets.
  if (const auto* style = options["initialStyle"].As<std::string>()) UpdateStyle(self, *style);
  if (!WorkletNodes::instance) return;
  self.RememberScriptWrites();
  WorkletNodes::instance->AttachShadowNodeToMapper(
      self, base::SaturatedCast<uint32_t>(options["mapperId"].ToNumber()));
}

void ClearAnimatedStyle(ShadowNode& self, const PlainJSValue& mapper_ids) {
  const auto* list = mapper_ids.As<PlainJSValue::Array>();
  // Without worklets nothing was attached, and without a list there is nothing to go by. An empty
  // list is passed on.
  if (!WorkletNodes::instance || !list) return;
  std::vector<uint32_t> ids;
  for (const PlainJSValue& id : *list) {
    ids.push_back(base::SaturatedCast<uint32_t>(id.ToNumber()));
  }
  WorkletNodes::instance->DetachShadowNodeFromMappers(self, std::move(ids));
}

PlainJSValue::Native GetRef(ShadowNode& self) {
  return WorkletNodes::instance ? WorkletNodes::instance->CreateRef(self) : nullptr;
}

template <css::PseudoElementType type>
ShadowNode* PseudoNodeOf(ShadowNode& self) {
  return self.pseudo_node(type);
}

// Sets the bit and tells nobody; no member here clears it. ConnectToShadowTree() reads kListItem
// and kDetached while it connects nodes, so these two should be set before the node is inserted to
// have their effect there.
template <ShadowNodeFlags flag>
void Mark(ShadowNode& self) {
  self.SetFlag(flag);
}

// For members that scripts may call without any effect. An entry without a function would raise an
// error instead.
void DoNothing(Node&) {}

}  // namespace

// The number after a name is the least count of arguments: addClass with one gives an Error with
// the text beside it, before AddClass() runs. The size must follow the entries: one too many
// doesn't compile, one too few leaves a last entry whose name is null.
const ScriptMember kNodeMembers[52] = {
    Accessor<[](ShadowNode& self) { return self.view_tag(); }>("viewTag"),
    Method<&DoNothing>("release"),
    Method<&DoNothing>("associateComponent"),
    Method<&DoNothing>("cloneNode"),
    Method<&Equal>("equal", 1, "Node.equal expects 1 parameter"),
    Method<&SetAttribute>("setAttribute", 2, "shadowNode.setAttribute expects 2 arguments"),
    Method<&SetAttributes>("setAttributes"),
    Method<&RemoveAttribute>("removeAttribute", 1, "shadowNode.removeAttribute expects 1 argument"),
    Method<&ParentOf>("getParentNode"),
    Method<&Length>("getChildNode"),
    Method<&AppendChild>("appendChild", 1, "Node.appendChild expects 1 parameter"),
    Method<&DoNothing>("insertChild"),
    Method<&InsertBefore>("insertBefore", 2, "Node.insertBefore requires 2 arguments"),
    Method<&RemoveChild>("removeChild", 1, "Node.removeChild expects 1 parameter"),
    Method<&ReplaceChild>("replaceChild"),
    Method<&AppendFragment>("appendFragment", 1, "Node.appendFragment requires 1 argument"),
    Method<&InsertFragmentBefore>("insertFragmentBefore", 2,
                                  "Node.insertFragmentBefore requires 2 arguments"),
    Method<&Splice>("splice", 3, "Node.splice expects 3 parameters"),
    Method<&SpliceBefore>("spliceBefore", 3, "Node.spliceBefore requires 3 arguments"),
    Method<&AppendFragment>("spliceAppend", 1, "Node.spliceAppend requires 1 argument"),
    Method<&SpliceRemove>("spliceRemove", 2, "Node.spliceRemove requires 2 arguments"),
    Method<&FindChildPosition>("findChildPosition", 1,
                               "Node.findChildPosition expects 1 parameter"),
    Method<&Length>("length"),
    Method<[](ShadowNode& self, uint32_t scope) { self.SetStyleScope(scope); }>(
        "setStyleScope", 1, "setStyleScope requires 1 arguments"),
    Method<&Mark<ShadowNodeFlags::kListItem>>("markAsListItem"),
    Method<&GetBoundingClientRect>("getBoundingClientRect", 1,
                                   "Node.getBoundingClientRect expects 1 parameter"),
    Method<&GetOffsetPosition>("getOffsetPosition", 1,
                               "Node.getOffsetPosition expects 1 parameter"),
    Method<&SetEventDefaultPrevented>("setEventDefaultPrevented"),
    Method<[](ShadowNode& self, const base::AtomString& id) { self.SetId(id); }>(
        "setId", 1, "setId expects 1 parameters"),
    Accessor<&ClassList>("classList"),
    Method<&SetClass>("setClass", 1, "setClass expects 1 parameters"),
    Method<&AddClass>("addClass", 2, "addClass requires 2 arguments"),
    Method<&RemoveClass>("removeClass", 2, "removeClass requires 2 arguments"),
    Method<[](ShadowNode& self) { self.SetClasses({}); }>("clearClasses"),
    Method<&SetStyle>("setStyle", 1, "setStyle expects 1 parameters"),
    Method<&Matches>("matches", 2, "Matches expects 2 parameters"),
    Method<&Mark<ShadowNodeFlags::kDetached>>("forceDetached"),
    Method<&UpdateStyle>("updateStyle", 1, "updateStyle expects 1 parameters"),
    Method<&UpdateStyle>("appendStyle", 1, "updateStyle expects 1 parameters"),
    Method<&AddAnimatedStyle>("addAnimatedStyle", 1, "AddAnimatedStyle expects 1 parameters"),
    Method<&ClearAnimatedStyle>("clearAnimatedStyle", 1, "ClearAnimatedStyle expects 1 parameters"),
    Method<&SetLayoutCallback>("setLayoutCallback", 1, "onLayout requires 1 parameters"),
    Method<&CreateIntersectionObserver>("createIntersectionObserver", 4,
                                        "createIntersectionObserver requires 4 parameters"),
    Method<&SetIntersectionListener>("setIntersectionListener", 2,
                                     "setIntersectionListener requires 2 parameters"),
    Method<&SetListenerOption>("setListenerOption", 3, "SetListenerOption requires 3 parameters"),
    Method<&Mark<ShadowNodeFlags::kRepaintBoundary>>("markAsRepaintBoundary"),
    Method<&PseudoNodeOf<css::PseudoElementType::kBefore>>("getBeforePseudoNode"),
    Method<&PseudoNodeOf<css::PseudoElementType::kAfter>>("getAfterPseudoNode"),
    Method<&Mark<ShadowNodeFlags::kPreventSnapshot>>("preventSnapshot"),
    Accessor<&IsConnected>("isConnected"),
    Method<&Mark<ShadowNodeFlags::kTouchLocalCoords>>("setTouchEventNeedsLocalCoords"),
    Accessor<&GetRef>("ref"),
};

// Pseudo nodes are ShadowNodes, so the whole table works for them. There is no `create`, hence
// nothing for `new` to call.
const ScriptClass kPseudoNodeClass{"PseudoNode", {kNodeMembers}};

namespace {

void InsertChildOfFragment(Fragment&) {
  // Only logs, and the script goes on, whereas RemoveChild() logs and throws for a number.
  TARNWELL_LOG(kError) << "Not implemented in: void tarnwell::FragmentBinding::InsertChildFunc("
                          "v8::Isolate *, const v8::FunctionCallbackInfo<v8::Value> &)";
}

// Functions that take a Node& are shared with the table of elements. replaceChild differs: its
// second argument is a position here, not the old child, and both are required.
constexpr ScriptMember kFragmentMembers[] = {
    Method<&DoNothing>("release"),
    Method<&DoNothing>("associateComponent"),
    Method<&Equal>("equal", 1, "Node.equal expects 1 parameter"),
    Method<&ParentOf>("getParentNode"),
    Method<&Length>("getChildNode"),
    Method<&AppendChild>("appendChild", 1, "Node.appendChild expects 1 parameter"),
    Method<&InsertChildOfFragment>("insertChild"),
    Method<&RemoveChild>("removeChild", 1, "Node.removeChild expects 1 parameter"),
    Method<&ReplaceChildAt>("replaceChild", 2, "Node.replaceChild expects 2 parameters"),
    Method<&Splice>("splice", 3, "Node.splice expects 3 parameters"),
    Method<&FindChildPosition>("findChildPosition", 1,
                               "Node.findChildPosition expects 1 parameter"),
};

}  // namespace

}  // namespace tarnwell::binding

namespace tarnwell {

const binding::ScriptClass* Fragment::script_class() const {
  // Static, since the caller gets a pointer to it and the list of tables inside lives only as long
  // as the object. It is made at the first call and serves all fragments. The method is defined in
  // this file because kFragmentMembers can't be named outside it.
  static const binding::ScriptClass kClass{"FragmentBinding", {binding::kFragmentMembers}};
  return &kClass;
}

}  // namespace tarnwell
