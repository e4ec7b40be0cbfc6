#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "tarnwell/animation/worklet/binding/worklet_bridge.h"
#include "tarnwell/shadow/worklet_nodes.h"

namespace tarnwell::binding {

// `TarnwellGlobal.workletModule`: a page's way to its worklets. Scripts' thread.
class WorkletBinding final : public qp::BindingBase, public WorkletNodes {
 public:
  explicit WorkletBinding(Runtime& runtime);
  ~WorkletBinding() override;

  static const ScriptClass kClass;
  const ScriptClass* script_class() const override { return &kClass; }

  const base::WeakPtr<Runtime>& runtime() const { return runtime_; }
  const std::shared_ptr<WorkletEnvironment>& environment() const { return environment_; }

  // `functions`: those of the page that only this mapper's worklet can call.
  void DidStart(uint32_t mapper_id, std::weak_ptr<const ScriptFunctions> functions);

  // --- WorkletNodes ---

  void AttachShadowNodeToMapper(ShadowNode& node, uint32_t mapper_id) override;
  void DetachShadowNodeFromMappers(ShadowNode& node, std::vector<uint32_t> mapper_ids) override;
  base::RefPtr<qp::BindingBase> CreateRef(ShadowNode& node) override;
  void DidInflate(ShadowNode& node) override;
  void Forget(uint32_t view_tag) override;

 private:
  // What the UI thread knows of a node.
  struct Known {
    WindowRef window;
    const WidgetManager* chain;  // The UI thread holds it.
    std::set<uint32_t> mappers{};
    bool has_ref = false;
  };

  // `is_free`: no mapper moves the node any more.
  void Detach(uint32_t view_tag, const WindowRef& window, std::vector<uint32_t> mapper_ids,
              bool is_free);

  const base::WeakPtr<Runtime> runtime_;
  const std::shared_ptr<WorkletEnvironment> environment_;
  std::map<uint32_t, Known> nodes_;                                     // By view tag.
  std::map<uint32_t, std::weak_ptr<const ScriptFunctions>> functions_;  // By mapper.
};

}  // namespace tarnwell::binding
