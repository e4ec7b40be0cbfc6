/*
 * Answers how large a node is and lays out what is below it, from a cache, a shortcut or a run of
 * one algorithm. LayoutRoot starts at the root, and the algorithms get the same Pass. Compute
 * settles hidden nodes and imposed sizes first, then tries remembered answers, then checks the
 * stack and the work done, and only then calls Run. The counters in the pass tell Run which
 * answers it may store. The root has to be set in the pass before Compute, since the work limit
 * counts nodes from there.
 */
#include "layout/compute.h"

#include <pthread.h>

#include <cstdio>

namespace bo::layout {
namespace {

// --- Limits of a pass ---

// The lowest address that the layout may reach on this thread's stack. What lies below is left to
// the callbacks of the host.
const char* FindStackEnd() {
  // Of a stack of 8 MiB the lowest 1 MiB is left alone; of one of 512 KiB it is a quarter, 128
  // KiB.
  constexpr size_t kLeftToCallbacks = 1024 * 1024;
  pthread_attr_t attributes;
  // Fails for the main thread when /proc can't be read; its stack usually has 8 MiB.
  if (pthread_getattr_np(pthread_self(), &attributes) != 0)
    return static_cast<const char*>(__builtin_frame_address(0)) - 4 * kLeftToCallbacks;
  void* lowest = nullptr;
  size_t size = 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  return static_cast<const char*>(lowest) + std::min(kLeftToCallbacks, size / 4);
}

const char* StackEnd() {
  thread_local const char* const end = FindStackEnd();  // asking costs more than a small layout
  return end;
}

bool StackIsUsedUp(const Pass& pass) {
  return static_cast<const char*>(__builtin_frame_address(0)) < pass.stack_end;
}

// Only the first cut of a pass prints the message. The counter also tells the runs still open
// above that their answers are incomplete. For a final layout the boxes below are zeroed here, as
// no algorithm will set them.
Result CutShort(Pass& pass, Node& node, const Request& request) {
  if (pass.cut_answers++ == 0)
    std::fprintf(stderr, "[bo:: layout] The tree is too deep, its lowest levels get empty boxes\n");
  if (request.kind == RequestKind::Position) HideSubtree(node);
  return {};
}

// --- Requests and answers ---

bool IsFlexContainer(Display display) {
  return display == Display::Flex || display == Display::InlineFlex;
}

bool MarginsMayCollapseThrough(const Node& node) {
  const Display display = node.style().box->display;
  return !node.measure && !IsFlexContainer(display) && display != Display::FlowRoot;
}

// An imposed size leaves no room to choose from.
Size AvailableUnder(const Request& request) {
  // A width of 100 imposed with 300 or 500 available gives 100 both times, so both requests share
  // one cache entry.
  return {or_else(request.size.width, request.available.width),
          or_else(request.size.height, request.available.height)};
}

// Drops what can't change the answer, so that more requests meet the same entry. Anything that
// does matter has to stay in, or the cache would answer one request with the result of another.
CacheKey KeyOf(const Node& node, const Request& request) {
  const bool width = node.depends_on_parent(Axis::X), height = node.depends_on_parent(Axis::Y);
  return {request.size,
          AvailableUnder(request),
          {width ? request.parent_inner.width : kAbsent,
           height ? request.parent_inner.height : kAbsent},
          request.in_block && MarginsMayCollapseThrough(node)};
}

// A final layout is only answered by a stored final layout, since a size says nothing about the
// boxes below. The last search is for measured nodes: if one came out as 80 by 20 before, that
// answer also serves a request that imposes 80 by 20.
const Result* FindKnownAnswer(Pass& pass, Node& node, const Request& request, const CacheKey& key) {
  LayoutCache& cache = node.unit.cache;
  if (!pass.use_caches) return nullptr;
  if (request.kind == RequestKind::Position) return cache.find_position(key, pass.viewport);
  if (const Result* known = cache.find_size(key)) return known;
  return node.measure && key.size.both_present() ? cache.find_answer_of_size(key) : nullptr;
}

// Both baselines lie at the far edges of the box. The margin is the node's own, with auto as zero;
// Compute comes here only when no margins from inside can join it.
Result ImposedAnswer(const Node& node, const Request& request) {
  Result result;
  result.size = request.size;
  result.first_baseline = result.last_baseline = {request.size.width, request.size.height};
  if (node.style().margin.is_private())
    result.margin = ResolveBox(node, request.parent_inner).margin.absent_as_zero();
  return result;
}

// The remembered answer may stem from another request: if it was 80 by 20 and a width of 100 is
// now imposed with a free height, the result is 100 by 20.
Result WithImposedSize(Result result, const Request& request) {
  for (const Axis axis : kAxes) result.size[axis] = or_else(request.size[axis], result.size[axis]);
  return result;
}

void MakeFinite(Result& result) {
  for (const Axis axis : kAxes) {
    result.size[axis] = usable_or_zero(result.size[axis]);
    result.first_baseline[axis] = usable_or_zero(result.first_baseline[axis]);
    result.last_baseline[axis] = usable_or_zero(result.last_baseline[axis]);
    result.margin.start(axis) = usable_or_zero(result.margin.start(axis));
    result.margin.end(axis) = usable_or_zero(result.margin.end(axis));
  }
}

// --- Runs ---

Result Run(Pass& pass, Node& node, Request request, const CacheKey& key) {
  // The algorithm has to see what the key holds. If it could still read the values that the key
  // replaced, two requests with one key might need different answers.
  request.available = key.available;
  request.in_block = key.in_block;
  // Compared with the counters after the run, to learn whether anything below was placed or cut
  // short meanwhile.
  const uint64_t final_layouts_before = pass.final_layouts;
  const uint64_t cut_answers_before = pass.cut_answers;
  const bool is_final = request.kind == RequestKind::Position;
  LayoutCache& cache = node.unit.cache;
  if (is_final) {
    ++pass.final_layouts;
    // The old final layout is void once boxes below start to change. This also removes the hidden
    // mark, without which HideSubtree would skip the node when it is hidden again.
    cache.drop_position();
  } else {
    // While this is above 0, a final layout further down only helps to find a size, so Compute may
    // skip it for a tired node.
    ++pass.open_size_runs;
  }
  node.busy = true;

  const Box box = ResolveBox(node, request.parent_inner);
  Result result = node.measure ? LayoutLeaf(pass, node, request, box)
                  : IsFlexContainer(node.style().box->display)
                      ? LayoutFlex(pass, node, request, box)
                      : LayoutFlow(pass, node, request, box);
  MakeFinite(result);

  node.busy = false;
  if (is_final) {
    node.unit.result.size = result.size;
    SaveEdges(node, box);
    node.has_new_layout = true;
  } else {
    --pass.open_size_runs;
    // Something below was laid out for this size, so the boxes there aren't the final ones.
    if (pass.final_layouts != final_layouts_before) cache.drop_position();
  }
  // An answer without the lowest levels must not outlive the pass.
  if (!pass.use_caches || pass.cut_answers != cut_answers_before) return result;
  if (is_final)
    cache.set_position(key, pass.viewport, result);
  else
    cache.insert_size(key, result);
  return result;
}

// What a specified length makes of the border box. It covers some of the edges and is never smaller
// than these; the others are added.
Length BorderBoxLength(BoxSizing sizing, const Box& box, Axis axis, Length specified) {
  // With borders of 10 and paddings of 20 in total, a specified 100 becomes 130 for ContentBox,
  // 110 for PaddingBox and 100 for BorderBox; a specified 15 becomes 45, 30 and 30. The order of
  // arguments matters: std::max returns the first one if the two don't compare, as with NaN.
  const Length border = box.border.sum(axis);
  const Length padding_border = box.padding_border.sum(axis);
  switch (sizing) {
    case BoxSizing::ContentBox:
      return std::max(specified, Length(0)) + padding_border;
    case BoxSizing::PaddingBox:
      return std::max(specified, padding_border - border) + border;
    case BoxSizing::BorderBox:
      break;
  }
  return std::max(specified, padding_border);
}

}  // namespace

// --- Work limit ---

bool WorkLimit::exceeded(uint64_t runs, const Node& root) {
  if (runs <= limit_) return false;
  if (!all_nodes_counted_) {
    // Run 20,001 is the first to get here. The limit then grows by 8 per node until it reaches
    // 40,002, which takes 2,501 nodes. A tree of 1,000 nodes is counted to its end instead, and
    // its limit stays at 28,000.
    limit_ = kFreeRuns;
    std::vector<const Node*> open{&root};
    while (!open.empty() && limit_ < 2 * runs) {
      const Node* const node = open.back();
      open.pop_back();
      open.insert(open.end(), node->children().begin(), node->children().end());
      limit_ += kRunsPerNode;
    }
    all_nodes_counted_ = open.empty();
  }
  return runs > limit_;
}

const Result* WorkLimit::tired_answer(const Node& node) const {
  const auto found = last_answers_.find(&node);
  // Compute calls remember only past the limit, so a node has to run 64 times after that before
  // its last answer is repeated.
  if (found == last_answers_.end() || found->second.runs < kRunsOfTiredNode) return nullptr;
  return &found->second.result;
}

void WorkLimit::remember(const Node& node, const Result& result) {
  LastAnswer& last = last_answers_[&node];
  ++last.runs;
  last.result = result;
}

// The stack limit is that of the constructing thread, so the layout has to run on the same one.
Pass::Pass(Size viewport)
    : viewport{usable_or_zero(viewport.width), usable_or_zero(viewport.height)},
      stack_end(StackEnd()) {}

// --- Edges, limits and specified sizes ---

Box ResolveBox(const Node& node, Size parent_inner) {
  const Style& style = node.style();
  const BOResolveCalcFunc calc = node.resolve_calc;
  // Percentages on all four sides refer to this one axis: under a parent of 200 by 100, a top
  // padding of 10% is 20 if the style is horizontal.
  const Length base = parent_inner[style.is_horizontal() ? Axis::X : Axis::Y];
  Box box;
  if (style.margin.is_private()) {
    const MarginStyle& margin = *style.margin;
    box.margin = {margin.margin_left.resolve_margin(base, calc),
                  margin.margin_right.resolve_margin(base, calc),
                  margin.margin_top.resolve_margin(base, calc),
                  margin.margin_bottom.resolve_margin(base, calc)};
  }
  // A calculation may come out below 0, which neither a border nor a padding can be.
  const auto resolve_edge = [&](const DefLength& length) {
    return std::max(Length(0), or_zero(length.resolve(base, calc)));
  };
  if (style.border.is_private()) {
    const BorderStyle& border = *style.border;
    box.border = {resolve_edge(border.border_left), resolve_edge(border.border_right),
                  resolve_edge(border.border_top), resolve_edge(border.border_bottom)};
  }
  box.padding_border = box.border;
  if (style.padding.is_private()) {
    const PaddingStyle& padding = *style.padding;
    box.padding_border =
        box.border + Edges{resolve_edge(padding.padding_left), resolve_edge(padding.padding_right),
                           resolve_edge(padding.padding_top), resolve_edge(padding.padding_bottom)};
  }
  box.limits.min = {box.padding_border.sum(Axis::X), box.padding_border.sum(Axis::Y)};
  if (style.size_limit.is_private()) {
    const SizeLimitStyle& limit = *style.size_limit;
    const Size min{limit.min_width.resolve(parent_inner.width, calc),
                   limit.min_height.resolve(parent_inner.height, calc)};
    const Size max{limit.max_width.resolve(parent_inner.width, calc),
                   limit.max_height.resolve(parent_inner.height, calc)};
    for (const Axis axis : kAxes) {
      // A limit can't undercut the edges: with BorderBox and edges of 30, a maximum of 10 becomes
      // 30.
      box.limits.min[axis] = BorderBoxLength(style.box->box_sizing, box, axis, or_zero(min[axis]));
      box.limits.max[axis] = BorderBoxLength(style.box->box_sizing, box, axis, max[axis]);
    }
  }
  return box;
}

Size SpecifiedSize(const Node& node, Size parent_inner, const Box& box) {
  const Style& style = node.style();
  Size size = kFreeSize;
  if (!style.size.is_private()) return size;
  for (const Axis axis : kAxes) {
    const Length length = style.length(axis).resolve(parent_inner[axis], node.resolve_calc);
    size[axis] = BorderBoxLength(style.box->box_sizing, box, axis, length);
  }
  return size;
}

// --- Compute ---

Result Compute(Pass& pass, Node& node, const Request& request) {
  // Comes before the caches, so the subtree is zeroed even if only a size was asked for.
  if (node.style().box->display == Display::None) {
    HideSubtree(node);
    return {};
  }
  const CacheKey key = KeyOf(node, request);
  // A box of imposed size needs no look inside, unless margins come out of it.
  const bool only_size = request.kind == RequestKind::Size;
  if (only_size && request.size.both_present() && !key.in_block && !node.measure)
    return ImposedAnswer(node, request);

  if (const Result* known = FindKnownAnswer(pass, node, request, key)) return *known;
  if (StackIsUsedUp(pass)) return CutShort(pass, node, request);

  ++pass.runs;
  // Outside of size runs a final layout is not replaced by a tired answer, since nothing would set
  // its boxes afterwards.
  const bool tired =
      pass.work.exceeded(pass.runs, *pass.root) && (only_size || pass.open_size_runs > 0);
  if (tired) {
    if (const Result* last = pass.work.tired_answer(node)) return WithImposedSize(*last, request);
  }
  const Result result = Run(pass, node, request, key);
  if (tired) pass.work.remember(node, result);
  return result;
}

// --- Whole trees ---

Size LayoutRoot(Pass& pass, Node& root, Size available, Size containing) {
  pass.root = &root;
  const Display display = root.style().box->display;
  const bool shrinks_to_fit = display == Display::InlineBlock || display == Display::InlineFlex;
  const Box box = ResolveBox(root, containing);
  const Size specified = SpecifiedSize(root, containing, box);

  Request request{.parent_inner = containing, .kind = RequestKind::Position};
  request.in_block =
      display == Display::Block || display == Display::InlineBlock || display == Display::Inline;
  for (const Axis axis : kAxes) {
    // With 400 available and margins of 10 on both sides, a block without a width gets 380, which
    // the limits may still change. A root that shrinks to fit stays free unless a size is
    // specified.
    const Length stretched = shrinks_to_fit ? kAbsent : available[axis] - box.margin.sum(axis);
    request.size[axis] = box.limits.clamp(axis, or_else(specified[axis], stretched));
  }
  const Result result = Compute(pass, root, request);

  // No parent places the root, so its own margins do. They are saved again below because Run
  // stored them as they were before collapsing.
  SetOrigin(root, {result.margin.left, result.margin.top});
  root.unit.margin = result.margin;
  return result.size;
}

void SetOrigin(Node& node, Point origin) {
  node.unit.result.origin = {usable_or_zero(origin.x), usable_or_zero(origin.y)};
}

void SaveEdges(Node& node, const Box& box) {
  node.unit.margin = box.margin.absent_as_zero();
  node.unit.border = box.border;
  // A box holds only the sum of border and padding: 15 with a border of 5 leaves a padding of 10.
  node.unit.padding = {
      box.padding_border.left - box.border.left, box.padding_border.right - box.border.right,
      box.padding_border.top - box.border.top, box.padding_border.bottom - box.border.bottom};
}

// Keeps a list of open nodes instead of recursing, because CutShort calls this when the stack is
// nearly used up.
void HideSubtree(Node& top) {
  if (top.unit.cache.is_hidden()) return;
  std::vector<Node*> open{&top};
  while (!open.empty()) {
    Node* const node = open.back();
    open.pop_back();
    // Everything below a marked node was zeroed with it, so the walk can stop here.
    if (node->unit.cache.is_hidden()) continue;
    node->unit.cache.set_hidden();
    node->has_new_layout = true;
    node->unit.result = {};
    node->unit.margin = node->unit.border = node->unit.padding = {};
    open.insert(open.end(), node->children().begin(), node->children().end());
  }
}

}  // namespace bo::layout
