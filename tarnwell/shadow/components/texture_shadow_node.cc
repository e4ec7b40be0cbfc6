/*
 * Collects the attributes of a native view in TextureProps and hands a copy to the Texture widget
 * when that is made. Whether a texture is used is either told by the script or asked of the
 * runtime's delegate, so the type has to be read before that question.
 */
#include <string>
#include <string_view>

#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/texture.h"

namespace tarnwell {

namespace {

// Shows a native view of the host. Its attributes count when it is shown for the first time.
class TextureShadowNode final : public ShadowNode {
 public:
  using ShadowNode::ShadowNode;

  // Accepts any name, since the attributes are meant for the native view as well as for this node.
  bool KnowsAttribute(std::string_view /*name*/) const override { return true; }

 private:
  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    const binding::PlainJSValue all(attributes);
    // A missing value or one that is no text leaves the former one, so texts carry over from call
    // to call.
    const auto read_text = [&](std::string_view name, std::string& text) {
      if (const auto* value = all[name].As<std::string>()) text = *value;
    };
    read_text("type", props_.type);
    if (const auto* id = all["viewId"].As<double>()) {
      // Clamps to the range of int32_t: 3000000000 becomes 2147483647.
      props_.view_id = base::SaturatedCast<int32_t>(*id);
    }

    // Unlike the texts, this is decided anew with each call and stays false without a runtime. A
    // useTexture that is given but is no boolean also means false, and then the delegate is not
    // asked.
    props_.use_texture = false;
    if (const binding::PlainJSValue* told = binding::Find(attributes, "useTexture")) {
      const bool* use_texture = told->As<bool>();
      props_.use_texture = use_texture && *use_texture;
    } else if (const base::RefPtr<Runtime> runtime = tree() ? tree()->runtime().Lock() : nullptr) {
      read_text("nativeViewType", native_view_type_);
      read_text("extraData", extra_data_);
      props_.use_texture =
          runtime->delegate()->NativeViewUseTexture(props_.type, native_view_type_, extra_data_);
    }
  }

  WidgetMaker CreateConcreteWidget() override {
    return [props = props_](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kConcreteWidget, base::MakeRefCounted<Texture>(chain, props));
    };
  }

  TextureProps props_;
  std::string native_view_type_, extra_data_;
};

}  // namespace

const ElementClass kTextureElement = {.script = {"TextureShadowNode", {binding::kNodeMembers}},
                                      .type = ShadowNodeType::kTexture,
                                      .tags = {"texture"},
                                      .make = &MakeElement<TextureShadowNode>};

}  // namespace tarnwell
