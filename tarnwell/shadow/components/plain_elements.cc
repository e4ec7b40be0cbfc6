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

const ElementClass kStickySectionElement = {.script = {"StickySectionShadowNode", {kNodeMembers}},
                                            .type = ShadowNodeType::kStickySection,
                                            .tags = {"stickysection"},
                                            .make = &MakeElement<ShadowNode>};

static constexpr ScriptMember kStickyHeaderMembers[] = {{"onStickOnTopChangeEvent"}};
const ElementClass kStickyHeaderElement = {
    .script = {"StickyHeaderShadowNode", {kNodeMembers, kStickyHeaderMembers}},
    .type = ShadowNodeType::kStickyHeader,
    .tags = {"stickyheader"},
    .make = &MakeElement<ShadowNode>};

const ElementClass kListViewElement = {.script = {"ListViewShadowNode", {kNodeMembers}},
                                       .type = ShadowNodeType::kListView,
                                       .tags = {"listview"},
                                       .make = &MakeElement<ShadowNode>};

static constexpr ScriptMember kListBuilderMembers[] = {{"onBuildChild"}, {"onDisposeChild"}};
const ElementClass kListBuilderElement = {
    .script = {"ListBuilderShadowNode", {kNodeMembers, kListBuilderMembers}},
    .type = ShadowNodeType::kListBuilder,
    .tags = {"listbuilder"},
    .make = &MakeElement<ShadowNode>};

const ElementClass kListBuilderItemElement = {
    .script = {"ListBuilderItemShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kListBuilderItem,
    .tags = {"listbuilderitem"},
    .make = &MakeElement<ShadowNode>};

static constexpr ScriptMember kGridBuilderMembers[] = {{"onBuildChild"}, {"onDisposeChild"}};
const ElementClass kGridBuilderElement = {
    .script = {"GridBuilderShadowNode", {kNodeMembers, kGridBuilderMembers}},
    .type = ShadowNodeType::kGridBuilder,
    .tags = {"gridbuilder"},
    .make = &MakeElement<ShadowNode>};

const ElementClass kGridBuilderItemElement = {
    .script = {"GridBuilderItemShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kGridBuilderItem,
    .tags = {"gridbuilderitem"},
    .make = &MakeElement<ShadowNode>};

const ElementClass kGridViewElement = {.script = {"GridViewShadowNode", {kNodeMembers}},
                                       .type = ShadowNodeType::kGridView,
                                       .tags = {"gridview"},
                                       .make = &MakeElement<ShadowNode>};

const ElementClass kNestedScrollHeaderElement = {
    .script = {"NestedScrollHeaderShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kNestedScrollHeader,
    .tags = {"nestedscrollheader"},
    .make = &MakeElement<ShadowNode>};

const ElementClass kNestedScrollBodyElement = {
    .script = {"NestedScrollBodyShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kNestedScrollBody,
    .tags = {"nestedscrollbody"},
    .make = &MakeElement<ShadowNode>};

}  // namespace tarnwell
