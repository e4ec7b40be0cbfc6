/*
 * Carries what the UI thread shows over to the document's nodes. AddSyncStyleTask merges the
 * commands of each node until a delayed task on the UI thread trims them and posts them all to the
 * scripts' thread, where Excute writes them into the node. A command with a `base` only sets the
 * shown style beside the document's own; one without it changes the inline and the computed style.
 */
#include "tarnwell/animation/css/sync_style_command.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <utility>

#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

// Style, base and chain are replaced, while the written properties add up: width in one frame and
// height in the next leave both in `mutation` and in `declaration`. The earliest first write is
// kept, as Excute compares it with what scripts have set.
void SyncStyleCommand::Merge(SyncStyleCommand newer) {
  style = std::move(newer.style);
  base = std::move(newer.base);
  mutation |= newer.mutation;
  first_write = std::min(first_write, newer.first_write);
  chain = std::move(newer.chain);
  if (declaration && newer.declaration) {
    declaration->MergeDeclaration(*newer.declaration);
  } else if (newer.declaration) {
    declaration = std::move(newer.declaration);
  }
}

// Taking the chain out also drops this reference on the UI thread, before the command travels on.
// A second call changes nothing.
void SyncStyleCommand::ForgetReplaced() {
  if (chain) mutation &= std::exchange(chain, nullptr)->written;
}

void SyncStyleCommand::Excute() const {
  ShadowNode* node = ShadowNode::FromViewTag(view_tag);
  if (!node || !node->style_data.computed) return;
  NodeStyle& data = node->style_data;
  if (base) {
    // Made from a style that the document has replaced: a newer command follows.
    if (base != data.computed && base != data.styled) return;
    // Shown and document style are the same again, so no separate one is kept.
    data.shown = style == base ? nullptr : style;
    return;
  }

  // What a script has set meanwhile is newer than this word, and comes back to the screen.
  const auto inline_style = base::MakeRefCounted<CSSStyleDeclaration>(declaration->values());
  bool is_overruled = false;
  for (const CSSPropertyValue& value : declaration->values()) {
    const bool counts = mutation.Has(value.name.id);
    const bool is_older = counts && node->HasScriptSetSince(value.name.id, first_write);
    if (!counts || is_older) inline_style->RemovePropertyIfExists(value.name);
    is_overruled |= is_older;
  }
  node->UpdateInlineStyle(*inline_style, false);
  // The computed style may be shared, so a clone is changed and put in its place.
  const base::RefPtr<ComputedStyle> written = data.computed->Clone();
  mutation.ForEach([&](CSSPropertyID id) { written->SubsumeProperty(*style, id); });
  // Only the first write saves the document's own style; later ones would save a style that
  // worklets have already changed.
  if (!data.styled) data.styled = data.computed;
  data.computed = written;
  if (data.shown) data.shown = style;  // With all that moves.
  // `mutation` still held what a script has set since, so the copy above covered it; styling the
  // node again brings the script's value back.
  if (is_overruled) node->MarkNeedsStyleRecalc(ShadowNodeFlags::kInlineStyleChange);
}

// Outlives the controller: what was shown last is told even if the page goes on without it.
struct SyncStyleCommandController::Waiting : base::RefCountedThreadSafe<Waiting> {
  base::RefPtr<base::TaskRunner> ui, js;
  std::map<uint32_t, SyncStyleCommand> commands;
};

SyncStyleCommandController::SyncStyleCommandController(base::RefPtr<base::TaskRunner> ui,
                                                       base::RefPtr<base::TaskRunner> js)
    : waiting_(base::MakeRefCounted<Waiting>()) {
  waiting_->ui = std::move(ui);
  waiting_->js = std::move(js);
}
SyncStyleCommandController::~SyncStyleCommandController() = default;

void SyncStyleCommandController::AddSyncStyleTask(SyncStyleCommand command) {
  // Has to be asked before the insertion, as only the first command posts the task.
  const bool is_first = waiting_->commands.empty();
  // The command is copied here, because Merge still needs it if the node has one waiting.
  const auto [place, is_new] = waiting_->commands.try_emplace(command.view_tag, command);
  if (!is_new) place->second.Merge(std::move(command));
  if (!is_first) return;

  constexpr std::chrono::milliseconds kDelay(300);
  waiting_->ui->PostDelayedTask(
      [waiting = waiting_] {
        for (auto& [view_tag, command] : waiting->commands) command.ForgetReplaced();
        // Emptying the map makes the next command a first one again, which posts a new task.
        waiting->js->PostTask([commands = std::exchange(waiting->commands, {})] {
          for (const auto& [view_tag, command] : commands) command.Excute();
        });
      },
      kDelay);
}

}  // namespace tarnwell
