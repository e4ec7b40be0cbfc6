#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"

// Elements that have no class of their own yet: a box each, with all names that scripts may look
// for. Whoever builds one takes its row away from here.
namespace tarnwell {

namespace {
using binding::kNodeMembers;
using binding::ScriptMember;
}  // namespace

static constexpr ScriptMember kInputMembers[] = {{"onKeyboardValueChange"},
                                                 {"onKeyboardShow"},
                                                 {"onKeyboardComplete"},
                                                 {"onKeyboardLineChange"},
                                                 {"onKeyboardConfirm"},
                                                 {"onKeyboardHeightChange"},
                                                 {"onKeyboardSelectionChange"},
                                                 {"onKeyboardCompositionStart"},
                                                 {"onKeyboardCompositionEnd"},
                                                 {"onKeyboardCompositionUpdate"},
                                                 {"onSetValueCompleted"},
                                                 {"focus"},
                                                 {"blur"}};
const ElementClass kInputElement = {.script = {"InputShadowNode", {kNodeMembers, kInputMembers}},
                                    .type = ShadowNodeType::kInput,
                                    .tags = {"input"},
                                    .make = &MakeElement<ShadowNode>};

}  // namespace tarnwell
