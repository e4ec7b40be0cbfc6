/*
 * Lets a script ask for a picture of an element and hands the result back to it. A request is
 * checked first against the mount and against descendants that forbid it, then kept on the node
 * under a number. The widget makes the bytes and posts them back with that number, which leads to
 * the kept request again. The number ties the two halves together, so the request must be stored
 * before the widget is asked.
 */
#include <array>
#include <map>
#include <utility>

#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/shadow/worklet_nodes.h"
#include "tarnwell/widgets/snapshot.h"

namespace tarnwell {

namespace {

using binding::PlainJSValue;

constexpr std::pair<std::string_view, bool> kModes[] = {{"view", false}, {"picture", true}};
constexpr char kRefusal[] = "snapshot failed: aborted by descendants";

}  // namespace

constexpr Attribute<SnapshotProps> Snapshot::kAttributes[] = {
    kHiddenAttribute<SnapshotProps>,
    kListItemAttribute<SnapshotProps>,
    {"mode", ReadWord<&SnapshotProps::as_picture, kModes>,
     Send<Slot::kUpdateSnapshotMode, &SnapshotProps::as_picture>},
};

namespace {

class SnapshotShadowNode final : public ElementNode<Snapshot> {
 public:
  using ElementNode::ElementNode;

  // (delivery, format, function for the picture, function for a refusal)
  static void TakeSnapshot(SnapshotShadowNode& node, binding::ScriptCall& call) {
    if (!node.IsInflated()) return;
    // 0 asks for a file and 1 for a buffer. With another number the picture is still made, but
    // Deliver calls nothing.
    const auto delivery = static_cast<uint8_t>(call.Argument<uint32_t>(0));
    const auto format =
        call.Argument<uint32_t>(1) != 0 ? ImageByteFormat::kPng : ImageByteFormat::kRawRgba;
    auto function = call.Argument<binding::ScriptFunctionPtr>(2);
    // The refusal is settled before a number is given out, so nothing is left to clean up. The
    // function for it is optional: without a fourth argument the script gets just the log line.
    if (node.IsRefused()) {
      TARNWELL_LOG(kError) << kRefusal;
      if (call.count() > 3 && call.Kind(3) == binding::ValueKind::kFunction) {
        call.Argument<binding::ScriptFunctionPtr>(3)->Call({kRefusal});
      }
      return;
    }
    // The first request has number 1. The script function stays here on the node, and the widget
    // is given the number in its place.
    node.requests_[++node.last_request_] = {delivery, format, std::move(function)};
    // A script that waits for the picture may be the only one that knows the element and its page.
    qp::BindingBase* const page = node.tree() ? node.tree()->page : nullptr;
    const std::array waiting{call.Keep(node), page ? call.Keep(*page) : nullptr};
    node.CallConcreteWidget<Snapshot>(
        [request = node.last_request_, format, waiting](Snapshot& widget) {
          // The picture may come after this call has returned, so the widget is held until then.
          const base::RefPtr<Snapshot> kept(&widget);
          widget.TakeSnapshot(format, [kept, request, waiting](std::vector<uint8_t> bytes) {
            kept->PostToNode<SnapshotShadowNode>(
                [request, waiting,
                 bytes = std::make_shared<const std::vector<uint8_t>>(std::move(bytes))](
                    SnapshotShadowNode& node) { node.Deliver(request, bytes); });
          });
        });
  }

 private:
  // Scripts pass these as plain numbers, so the order must stay.
  enum SnapshotDelivery : uint8_t { kTempFile, kArrayBuffer };
  struct SnapshotRequest {
    uint8_t delivery;
    ImageByteFormat format;
    binding::ScriptFunctionPtr function;
  };
  using Bytes = std::shared_ptr<const std::vector<uint8_t>>;

  // The walk goes on while the visitor returns true, so it ends at the first descendant with the
  // flag.
  bool IsRefused() {
    bool is_refused = false;
    ForEachDescendant(*this, [&](ShadowNode& node) {
      is_refused |= node.HasFlag(ShadowNodeFlags::kPreventSnapshot);
      return !is_refused;
    });
    return is_refused;
  }

  void Deliver(uint32_t number, const Bytes& bytes) {
    // Taking the entry out means that a number is answered once. It also keeps the request alive
    // in a local, so the script may ask for another picture from within its function.
    const auto found = requests_.extract(number);
    if (!found || !found.mapped().function) return;
    const SnapshotRequest& request = found.mapped();
    if (request.delivery == kArrayBuffer) {
      // The buffer points into the bytes, and the shared pointer that goes along owns them.
      request.function->Call({PlainJSValue(BufferWrap::CreateWithoutCopy(*bytes, bytes))});
    } else if (request.delivery == kTempFile) {
      const base::RefPtr<Runtime> runtime = tree() ? tree()->runtime().Lock() : nullptr;
      if (!runtime) return;
      runtime->delegate()->WriteTempFileAsync(
          *bytes, request.format == ImageByteFormat::kPng ? "png" : "rgba",
          [js = runtime->task_runners().js, function = request.function](int32_t status,
                                                                         std::string path) {
            if (status != 0) return;
            // The file may be finished on another thread, but the function belongs to the script's
            // one.
            base::TaskRunner::RunNowOrPostTask(
                js, [function, path = std::move(path)] { function->Call({path}); });
          });
    }
  }

  WidgetMaker CreateConcreteWidget() override {
    // Worklets know it by its view tag alone.
    if (WorkletNodes::instance) WorkletNodes::instance->CreateRef(*this);
    return MakeSizedByChild<Snapshot>(props_);
  }

  std::map<uint32_t, SnapshotRequest> requests_;
  uint32_t last_request_ = 0;
};

constexpr binding::ScriptMember kSnapshotMembers[] = {
    binding::Method<&SnapshotShadowNode::TakeSnapshot>("takeSnapshot")};

}  // namespace

const ElementClass kSnapshotElement = {
    .script = {"SnapshotShadowNode", {binding::kNodeMembers, kSnapshotMembers}},
    .type = ShadowNodeType::kSnapshot,
    .tags = {"snapshot", "zt-snapshot"},
    .make = &MakeElement<SnapshotShadowNode>};

}  // namespace tarnwell
