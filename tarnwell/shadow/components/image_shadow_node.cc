/*
 * Puts pictures into a page: it reads the attributes that a script sets, makes the Image widget,
 * and carries the widget's reports back to the node. Reports of load and error pass PostNews,
 * which drops those about a replaced source, then TellInPage, which holds them while the node is
 * out of the page, and end in Trigger, which calls the script. Setting a new src clears both the
 * loaded mark and the held report, so that neither speaks of an earlier picture.
 */
#include <algorithm>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "tarnwell/css/developer_log.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/runtime_binding.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/image.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// --- Attributes ---

namespace {

// The nine words for positions all become kCenter, so which edge a page has named is lost here.
// The empty word means the same as "scaleToFill".
constexpr std::pair<std::string_view, BoxFit> kModes[] = {
    {"", BoxFit::kScaleToFill},        {"scaleToFill", BoxFit::kScaleToFill},
    {"aspectFit", BoxFit::kAspectFit}, {"aspectFill", BoxFit::kAspectFill},
    {"widthFix", BoxFit::kWidthFix},   {"heightFix", BoxFit::kHeightFix},
    {"auto", BoxFit::kAuto},           {"top", BoxFit::kCenter},
    {"bottom", BoxFit::kCenter},       {"center", BoxFit::kCenter},
    {"left", BoxFit::kCenter},         {"right", BoxFit::kCenter},
    {"top left", BoxFit::kCenter},     {"top right", BoxFit::kCenter},
    {"bottom left", BoxFit::kCenter},  {"bottom right", BoxFit::kCenter}};

// Here, so that whoever loads it ahead asks for the same.
bool ReadSrc(const binding::PlainJSValue& value, ImageProps& props) {
  const std::string* src = value.As<std::string>();
  if (src) props.src = src->starts_with("//") ? "http:" + *src : *src;
  return src;
}

void SendSrc(Widget& widget, const ImageProps&) { static_cast<Image&>(widget).SetSrc(); }
void SendFit(Widget& widget, const ImageProps&) { static_cast<Image&>(widget).ApplyFit(); }

}  // namespace

constexpr Attribute<ImageProps> Image::kAttributes[] = {
    {"src", ReadSrc, SendSrc},
    {"mode", ReadWord<&ImageProps::fit, kModes>, SendFit},
    {"fadeIn", ReadBool<&ImageProps::fade_in>},
    {"fadeInDuration", ReadNumber<&ImageProps::fade_in_duration>},
    {"showMenuByLongpress", ReadBool<&ImageProps::show_menu_by_longpress>},
    kHiddenAttribute<ImageProps>,
    kListItemAttribute<ImageProps>,
};

// --- The node ---

namespace {

class ImageShadowNode final : public ElementNode<Image> {
 public:
  using ElementNode::ElementNode;

  binding::PlainJSValue GetImageLoadInfo() const {
    binding::PlainJSValue::Object info{{"loaded", is_loaded_}};
    if (is_loaded_) {
      info.insert(info.end(), {{"actualWidth", width_},
                               {"actualHeight", height_},
                               {"x", box_.x},
                               {"y", box_.y},
                               {"width", box_.width},
                               {"height", box_.height}});
    }
    return info;
  }

  void OnLoad(uint32_t width, uint32_t height) {
    // Size and loaded mark change together with the event: while the news is held back,
    // GetImageLoadInfo still answers that nothing is loaded.
    TellInPage([=, this] {
      width_ = width;
      height_ = height;
      is_loaded_ = true;
      Trigger("load", {{"width", width}, {"height", height}});
    });
  }

  void OnError(const std::string& src) {
    TellInPage([=, this] {
      Trigger("error", {{"errMsg", "load " + src + " fail"}});
      // A data URL may be megabytes long.
      css::TellDeveloper(css::DeveloperLogLevel::kWarning, "load " + src.substr(0, 200) + " fail");
    });
  }

  void OnTextureSize(int64_t bytes) {
    constexpr int64_t kMost = 42'949'672;
    // The limit comes before the cast, as an int64_t may not fit: 100,000,000 bytes count as
    // 42,949,672, while 5,000,000 stay what they are.
    SetExternalMemory(static_cast<int32_t>(std::min(bytes, kMost)));
  }

  void OnFinalized() override { SetExternalMemory(0); }

 private:
  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    // The base goes first, since the steps below read the new values from props().
    ElementNode::HandleSetAttributes(attributes);
    const auto has = [&](std::string_view name) { return binding::Find(attributes, name); };
    const binding::PlainJSValue* src = has("src");
    if (src && src->As<std::string>()) {  // Nothing else changes the picture.
      is_loaded_ = false;
      // A report still waiting here is about the picture that has just been replaced.
      untold_ = nullptr;
      if (tree()) tree()->PreloadImage(props().src);
    }
    if (has("mode")) SetClassesOfMode();
    // Scripts ask for it only when there is a menu.
    if (has("showMenuByLongpress") && props().show_menu_by_longpress) {
      geometry().SetOnLayoutCallback([this](Rect box) { box_ = box; });
    }
  }

  // News of its picture: old ones if a script has given it another source meanwhile.
  static void PostNews(const Image& image, std::function<void(ImageShadowNode&)> tell) {
    // The source is copied when the widget reports and compared when the node hears of it. If
    // "a.png" has loaded but the script has set "b.png" by then, the two differ and the report is
    // dropped.
    image.PostToNode<ImageShadowNode>([src = image.props.src, tell = std::move(tell)](auto& node) {
      if (src == node.props().src) tell(node);
    });
  }

  // The widget reports a picture once, maybe while a script has taken the image out of the page.
  void TellInPage(base::Closure tell) {
    if (IsConnected()) return tell();
    // There is one place for held news, so a later report replaces an earlier one.
    untold_ = std::move(tell);
  }
  void WillConnect() override {
    if (!IsInflated()) untold_ = nullptr;  // Its new widget reports it again.
    if (!untold_) return;
    // The node is only about to connect, so the news waits for the end of the rendering. The
    // RefPtr keeps the node alive until then.
    tree()->AddRenderCompletionTask([self = base::RefPtr(this)] {
      // The slot is emptied before the call, because TellInPage fills it again if the node has
      // left the page meanwhile. It also means that a second task finds nothing and the script
      // hears the news once.
      if (const auto tell = std::exchange(self->untold_, nullptr)) self->TellInPage(tell);
    });
  }

  // What the page's stylesheets say of a side that follows the picture.
  void SetClassesOfMode() {
    const auto set = [this](const char* name, bool is_on) {
      const ScopedClass scoped_class{0, base::AtomString::FromUtf8(name)};
      // Removing matters as much as adding: going from widthFix to heightFix must take the class
      // for height away while it adds the one for width. kAuto sets both, and the remaining modes
      // set neither.
      if (is_on) {
        AddScopedClass(scoped_class);
      } else {
        RemoveScopedClass(scoped_class);
      }
    };
    const BoxFit fit = props().fit;
    set("__zt_image_height_auto__", fit == BoxFit::kWidthFix || fit == BoxFit::kAuto);
    set("__zt_image_width_auto__", fit == BoxFit::kHeightFix || fit == BoxFit::kAuto);
  }

  void HandleSemantics(SemanticsInfo& info) override {
    if (!info.label.empty()) info.role = "img";
  }

  WidgetMaker CreateConcreteWidget() override {
    // The maker works on a copy of the props. The reports capture nothing of the node and find it
    // through the image that they are given.
    return [props = props()](WidgetManager& chain) {
      const Image::Reports reports{
          .load =
              [](const Image& image, uint32_t width, uint32_t height) {
                PostNews(image, [=](ImageShadowNode& node) { node.OnLoad(width, height); });
              },
          .error =
              [](const Image& image, const std::string& src) {
                PostNews(image, [src](ImageShadowNode& node) { node.OnError(src); });
              },
          .texture_size =
              [](const Image& image, int64_t bytes) {
                // Memory goes straight to the node, without the comparison of sources in PostNews
                // and without waiting for the page.
                image.PostToNode<ImageShadowNode>(
                    [bytes](ImageShadowNode& node) { node.OnTextureSize(bytes); });
              },
      };
      const auto image = base::MakeRefCounted<Image>(chain, props, reports);
      chain.layout_node()->SetMeasurableNode(*image);
      chain.Set(WidgetIdentifier::kConcreteWidget, image);
    };
  }

  void Trigger(const char* event, binding::PlainJSValue::Object detail) {
    // The locked reference holds the runtime for the length of the call. Without a tree, a runtime
    // or a binding the event is silently dropped.
    const base::RefPtr<Runtime> runtime = tree() ? tree()->runtime().Lock() : nullptr;
    const auto* events =
        runtime ? dynamic_cast<binding::RuntimeBinding*>(runtime->script_events()) : nullptr;
    if (!events) return;
    events->Call(binding::RuntimeCallback::kTriggerEvent,
                 {this, event, std::move(detail), binding::PlainJSValue::Object()});
  }

  void SetExternalMemory(int32_t bytes) {
    // Passes on the difference from the last amount: after 1,000,000 bytes, a report of 400,000
    // gives -600,000. OnFinalized uses this with 0 to give back all that was counted.
    AdjustAmountOfExternalAllocatedMemory(bytes - std::exchange(external_memory_, bytes));
  }

  base::Closure untold_;
  bool is_loaded_ = false;
  uint32_t width_ = 0, height_ = 0;
  Rect box_;
  int32_t external_memory_ = 0;
};

constexpr binding::ScriptMember kMembers[] = {
    binding::Method<[](ImageShadowNode& node) { return node.GetImageLoadInfo(); }>(
        "getImageLoadInfo"),
};

}  // namespace

const ElementClass kImageElement = {
    .script = {"ImageShadowNode", {binding::kNodeMembers, kMembers}},
    .type = ShadowNodeType::kImage,
    .tags = {"image", "zt-image", "cover-image", "zt-cover-image"},
    .make = &MakeElement<ImageShadowNode>};

}  // namespace tarnwell
