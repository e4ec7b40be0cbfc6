#pragma once

#include <v8.h>

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/shadow/plain_js_value.h"

// Between V8's values and ours. Nothing here throws, and no script's exception is left pending.
namespace tarnwell::qp {

binding::PlainJSValue ToPlain(IsolateData& data, v8::Local<v8::Value> value);
// None of what is no object.
binding::PlainJSValue::Object PropertiesOf(
    IsolateData& data, v8::Local<v8::Value> value,
    const std::function<bool(std::string_view name)>& is_wanted);
v8::Local<v8::Value> ToV8(IsolateData& data, const binding::PlainJSValue& value);

std::string ToUtf8(v8::Isolate* isolate, v8::Local<v8::String> text);
v8::Local<v8::String> FromUtf8(v8::Isolate* isolate, std::string_view text);

// An ArrayBuffer or a view of one, cut to what there is; without a store for anything else.
struct BufferRange {
  std::shared_ptr<v8::BackingStore> store;
  std::span<uint8_t> bytes;
};
BufferRange BufferRangeOf(v8::Local<v8::Value> value);
// The same to keep, or null. The bytes stay where they are, but for those of a resizable buffer,
// which are copied.
std::shared_ptr<const BufferWrap> GetBytes(v8::Local<v8::Value> value);

}  // namespace tarnwell::qp
