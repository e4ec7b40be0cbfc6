#pragma once

namespace tarnwell {

class WorkletUI;

// Gives worklets their world: "workletUIModule", "setTimeout" and what else they find. Within an
// IsolateScope.
void SetupWorkletGlobals(WorkletUI& ui);

}  // namespace tarnwell
