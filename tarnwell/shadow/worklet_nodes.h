#pragma once

#include <cstdint>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/shadow/binding_base.h"

namespace tarnwell {

class ShadowNode;

// What elements ask of the worklets. Scripts' thread.
class WorkletNodes {
 public:
  // There is one runtime in a process. Null without worklets.
  inline static WorkletNodes* instance = nullptr;

  // From now on the mapper moves the node, too.
  virtual void AttachShadowNodeToMapper(ShadowNode& node, uint32_t mapper_id) = 0;
  // No ids: from all.
  virtual void DetachShadowNodeFromMappers(ShadowNode& node, std::vector<uint32_t> mapper_ids) = 0;
  // The object by which worklets measure and scroll the node.
  virtual base::RefPtr<qp::BindingBase> CreateRef(ShadowNode& node) = 0;
  // It is shown by other widgets than before.
  virtual void DidInflate(ShadowNode& node) = 0;
  // It has gone.
  virtual void Forget(uint32_t view_tag) = 0;

 protected:
  ~WorkletNodes() = default;
};

}  // namespace tarnwell
