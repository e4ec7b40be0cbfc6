/*
 * Brings fonts from their sources to the UI engine and tells the words on the pages when their
 * look changes. `Load` makes a request, and `TryNextSource` asks for one source at a time. The
 * bytes come back through a slot, or at once from a data URL, to `Take`, which gives them to the
 * engine. The engine's answer enters at `ReadFont`, which ends the request or goes on to the next
 * source. Requests stay in `requests_` until `Finish`, and `known_` keeps a sheet's font from
 * being asked for again.
 */
#include "framework/text/fonts.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "framework/pages/page_stack.h"
#include "framework/render/walk.h"
#include "framework/text/text.h"
#include "framework/window.h"
#include "tarnwell/common/data_url.h"

namespace framework {

namespace {

// Set by `DeclareFontLibrary`, which has to run before `Take` can bind it to a request.
vm::FunctionRef font_was_read;

// Everything of this kind on the window's pages, to which one may call handlers.
template <class T>
std::vector<T*> AllOf(Window& window) {
  // The list is complete before the caller touches the first object, so the walk itself never runs
  // while handlers do.
  std::vector<T*> all;
  RenderObject& pages = window.pages();
  for (RenderObject* object = &pages; object; object = NextBelow(pages, object)) {
    // A cast across the classes: `FontFollower` isn't a render object, but an object found on the
    // way may be both.
    if (auto* found = dynamic_cast<T*>(object)) all.push_back(found);
  }
  return all;
}

}  // namespace

// A render object only for the clock's sake.
class Fonts::Request final : public RenderObject {
 public:
  Request(int32_t id, Utf8 family, Strings sources, int32_t tag)
      : id(id), family(family), sources(sources.begin(), sources.end()), tag(tag) {}

  // The time limit is over. The request goes on loading and stays in `requests_`; only its words
  // are shown from now on.
  bool Animate(TimePoint) override {
    StopHidingText();
    return false;
  }
  void HideText(int32_t timeout_ms) {
    hides_text = true;
    vm::CallHandler(AddPendingFont, window().runtime(), Utf8(family));
    AnimateAfter(std::chrono::milliseconds(timeout_ms));
    TellTexts();
  }
  void StopHidingText() {
    // Runs at the time limit and again in `Finish`. The exchange lets only the first call after
    // `HideText` through, so each added pending font is removed once.
    if (!std::exchange(hides_text, false)) return;
    vm::CallHandler(RemovePendingFont, window().runtime(), Utf8(family));
    TellTexts();
  }
  void TellTexts() {
    // The count is for texts that are on no page now: they compare it when they are attached.
    // Those on a page are told directly.
    ++window().fonts().changes_;
    for (RenderText* text : AllOf<RenderText>(window())) text->WaitingChanged(family);
  }

  std::string Key() const {
    // Family "A" with sources "x" and "y" gives "A\nx\ny", so the same family with other sources
    // counts as another font.
    std::string key = family;
    for (const std::string& source : sources) key += '\n' + source;
    return key;
  }

  const int32_t id;
  const std::string family;
  const std::vector<std::string> sources;
  const int32_t tag;
  size_t next_source = 0;
  bool hides_text = false;
};

void Fonts::Visit(vm::Visitor& visitor) const {
  for (const Request* request : requests_) visitor.Visit(request);
}

bool Fonts::IsPending(const std::vector<std::string>& families) const {
  // Only the first family counts: while "A" is hidden, words in "A, B" wait, but words in "B, A"
  // don't.
  return !families.empty() && std::ranges::any_of(requests_, [&](const Request* request) {
    return request->hides_text && request->family == families.front();
  });
}

void Fonts::Load(Utf8 family, Strings sources, int32_t timeout_ms, int32_t tag) {
  auto made = std::make_unique<Request>(++last_id_, family, sources, tag);
  bool is_shown = false;
  if (tag == kNoTag) {
    // A new key starts as `kElsewhere` and goes on. A known one ends here, unless it has become
    // `kOldFile`: then it is read again, but without hiding text that already has the font.
    const auto [known, is_new] = known_.emplace(made->Key(), Origin::kElsewhere);
    is_shown = known->second == Origin::kOldFile;
    if (!is_new && !is_shown) return;
    known->second = Origin::kElsewhere;
  }
  Request& request = vm::ObjectOf<Request>(ToHeap(std::move(made)));
  requests_.push_back(&request);
  if (timeout_ms > 0 && !is_shown) request.HideText(timeout_ms);
  TryNextSource(request);
}

void Fonts::TryNextSource(Request& request) {
  while (request.next_source < request.sources.size()) {
    // The index moves on before the source is tried, so that whoever comes back after a failure
    // gets the next one.
    const std::string& source = request.sources[request.next_source++];
    Window& window = request.window();
    if (source.starts_with("http:") || source.starts_with("https:") || source.starts_with("//")) {
      const std::string url = source.starts_with("//") ? "https:" + source : source;
      return vm::CallHandler(ForwardHttpGet, window.runtime(), window.handle(), Utf8(url),
                             vm::HandleOf(request.heap_object()));
    }
    if (!source.starts_with("data:")) {
      // Only files of the app can become old when pages are launched again, so only they are
      // marked.
      if (request.tag == kNoTag) known_[request.Key()] = Origin::kFile;
      return vm::CallHandler(LoadResourceAsync, window.runtime(), window.handle(), Utf8(source),
                             request.id);
    }
    if (const auto bytes = DataUrl::Decode(source)) {
      return Take(request, vm::HandleOf(vm::NewTypedData(kDartUint8, *bytes)));
    }
  }
  Finish(request, false);
}

void Fonts::Take(Request& request, Dart_Handle bytes) {
  if (Dart_IsNull(bytes)) return TryNextSource(request);
  ui::FontCollection_LoadFontFromList(vm::ValueOf(bytes), font_was_read.Bind(request.heap_object()),
                                      request.family);
}

void Fonts::Finish(Request& request, bool is_loaded) {
  // Out of the list first: an answer for this id that comes later finds nothing.
  std::erase(requests_, &request);
  request.StopHidingText();
  if (is_loaded) {
    // Counted before the followers are told, since `FollowFonts` does nothing while the count is
    // the one it knows.
    ++changes_;
    for (FontFollower* words : AllOf<FontFollower>(request.window())) words->FollowFonts(*this);
  } else {
    known_.erase(request.Key());  // the next sheet may have more luck
  }
  if (request.tag != kNoTag) {
    vm::CallHandler(NotifyFontFaceLoad, request.window().runtime(), request.tag,
                    int32_t{is_loaded});
  }
}

void DeclareFonts(Slots& slots) {
  slots.On<Slot::kLoadFontFace, [](Utf8 family, Strings sources, int32_t timeout_ms, int32_t tag) {
    Window::Current().fonts().Load(family, sources, timeout_ms, tag);
  }>();
  slots.On<Slot::kRelaunchPages, [](RouteType type) {
    if (type != RouteType::kAutoReLaunch) return;  // That one comes when files have changed.
    for (auto& [key, origin] : Window::Current().fonts().known_) {
      if (origin == Fonts::Origin::kFile) origin = Fonts::Origin::kOldFile;
    }
  }>();
  slots.On<Slot::kDeliverResource, [](int32_t id, DataOrNull bytes) {
    Fonts& fonts = Window::Current().fonts();
    // A file's answer knows its request only by number, whereas an HTTP body brings the request
    // itself.
    const auto request = std::ranges::find(fonts.requests_, id, &Fonts::Request::id);
    if (request != fonts.requests_.end()) fonts.Take(**request, bytes);
  }>();
  slots.On<Slot::kDeliverHttpBody, [](DataOrNull bytes, Fonts::Request& request) {
    Window::Current().fonts().Take(request, bytes);
  }>();
}

namespace {

vm::Value OnFontRead(const vm::Arguments& arguments) {
  Fonts::ReadFont(arguments[0], vm::ToBoolean(arguments[1]));
  SlotEnds();
  return vm::Value();
}

}  // namespace

void Fonts::ReadFont(vm::Value request, bool is_font) {
  Request& read = vm::ObjectOf<Request>(request);
  Fonts& fonts = read.window().fonts();
  is_font ? fonts.Finish(read, true) : fonts.TryNextSource(read);
}

void DeclareFontLibrary(vm::ProgramImage& b, vm::LibraryDeclaration& library) {
  font_was_read = library.Function("fontWasRead", b.Returns(b.Any()).Takes({b.Any(), b.Any()}),
                                   OnFontRead, vm::kPatchable);
}

}  // namespace framework
