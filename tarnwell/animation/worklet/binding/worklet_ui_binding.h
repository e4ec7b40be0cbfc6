#pragma once

namespace tarnwell {

class WorkletUI;

// Gives worklets their world: "workletUIModule", "setTimeout" and what else they find. Within a
// ScriptScope.
void SetupWorkletGlobals(WorkletUI& ui);

}  // namespace tarnwell
