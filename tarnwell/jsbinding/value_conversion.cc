/*
 * Copies V8 values into PlainJSValue trees that outlast the handle scope, and builds V8 values
 * from such trees. ToPlain and PropertiesOf each make a Reader, whose Read, ReadObject and
 * ReadList call one another and share one budget of values and one stack of the objects being
 * read. ToV8 visits the tree with a Writer, which calls itself for elements and members. Reading
 * may run script through getters and proxy traps, so these steps can fail, and the TryCatch of the
 * two entry points takes what was thrown.
 */
#include "tarnwell/jsbinding/value_conversion.h"

#include <algorithm>
#include <cstring>
#include <tuple>
#include <utility>
#include <vector>

#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/base/utf8.h"

namespace tarnwell::qp {

namespace {

using binding::PlainJSValue;

// Scripts may give objects that lead to all others of a program, or lists that claim to have four
// billion elements. Nobody looks deeper than three levels, or at thousands of values.
constexpr int kMaxDepth = 8;
constexpr int kMaxValues = 100'000;

class Reader {
 public:
  explicit Reader(IsolateData& data)
      : data_(data), isolate_(data.isolate()), context_(data.context()) {}

  PlainJSValue Read(v8::Local<v8::Value> value, int depth) {
    // Each call costs one value, the list itself included: a list of numbers that claims four
    // billion of them gives 99,999. The outermost value has depth 0, so depths 0 to 8 are read,
    // and what lies deeper becomes empty.
    if (--values_left_ < 0 || depth > kMaxDepth || value->IsNullOrUndefined()) return {};
    if (value->IsBoolean()) return value->IsTrue();
    if (value->IsNumber() || value->IsNumberObject()) {
      const v8::Maybe<double> number = value->NumberValue(context_);
      return number.IsNothing() ? PlainJSValue() : number.FromJust();
    }
    if (value->IsString() || value->IsStringObject()) {
      v8::Local<v8::String> text;
      if (!value->ToString(context_).ToLocal(&text)) return {};
      return ToUtf8(isolate_, text);
    }
    if (!value->IsObject()) return {};
    if (BindingBase* native = data_.NativeOf(value)) return native;
    if (value->IsArrayBuffer() || value->IsArrayBufferView()) return GetBytes(value);
    const auto object = value.As<v8::Object>();
    // Only the objects around this one count. In {a: x, b: x} x is read twice, once for each name;
    // after x.self = x the inner one becomes empty.
    if (std::ranges::find(around_, object) != around_.end()) return {};  // It contains itself.
    around_.push_back(object);
    PlainJSValue result = IsList(value) ? ReadList(object, depth) : ReadObject(object, depth);
    around_.pop_back();
    return result;
  }

  // Without `is_wanted`: all its properties.
  PlainJSValue::Object ReadObject(v8::Local<v8::Object> object, int depth,
                                  const std::function<bool(std::string_view)>& is_wanted = {}) {
    v8::Local<v8::Array> names;
    PlainJSValue::Object result;
    if (!object
             ->GetOwnPropertyNames(
                 context_, static_cast<v8::PropertyFilter>(v8::ONLY_ENUMERABLE | v8::SKIP_SYMBOLS),
                 v8::KeyConversionMode::kConvertToString)
             .ToLocal(&names)) {
      return result;
    }
    for (uint32_t i = 0; i < names->Length() && values_left_ > 0; ++i) {
      const v8::HandleScope scope(isolate_);
      v8::Local<v8::Value> name, value;
      if (!names->Get(context_, i).ToLocal(&name) || !name->IsString()) break;
      std::string text = ToUtf8(isolate_, name.As<v8::String>());
      // Names end at the first zero character. Without one, find gives npos, and min keeps the
      // whole size.
      text.resize(std::min(text.find('\0'), text.size()));
      // Decided by the name alone, before Get, so the getter of an unwanted property doesn't run,
      // and it costs nothing of the budget.
      if (is_wanted && !is_wanted(text)) continue;
      const bool has_value = object->Get(context_, name).ToLocal(&value);
      // Read counts the values it gets, but it isn't called when the getter threw, so that is
      // counted here. The name stays, with an empty value.
      if (!has_value) --values_left_;
      result.emplace_back(std::move(text), has_value ? ReadMember(value, depth) : PlainJSValue());
    }
    return result;
  }

 private:
  // IsArray is false for a proxy of an array, so the targets are followed, through proxies of
  // proxies too. The elements are still read through the proxy itself.
  static bool IsList(v8::Local<v8::Value> value) {
    while (value->IsProxy()) value = value.As<v8::Proxy>()->GetTarget();
    return value->IsArray();
  }

  PlainJSValue ReadMember(v8::Local<v8::Value> member, int depth) {
    return Read(member, depth + 1);
  }

  PlainJSValue ReadList(v8::Local<v8::Object> list, int depth) {
    v8::Local<v8::Value> length;
    if (!list->Get(context_, Text("length")).ToLocal(&length)) return {};
    // A double, for a proxy may give any length: NaN or a negative one makes an empty list, and
    // the budget ends a huge one.
    const double count = length->NumberValue(context_).FromMaybe(0);
    PlainJSValue::Array result;
    for (uint32_t i = 0; i < count && values_left_ > 0; ++i) {
      const v8::HandleScope scope(isolate_);
      v8::Local<v8::Value> element;
      result.push_back(list->Get(context_, i).ToLocal(&element) ? ReadMember(element, depth)
                                                                : PlainJSValue());
      if (element.IsEmpty()) --values_left_;
    }
    return result;
  }

  v8::Local<v8::String> Text(std::string_view text) const { return FromUtf8(isolate_, text); }

  IsolateData& data_;
  v8::Isolate* const isolate_;
  const v8::Local<v8::Context> context_;
  int values_left_ = kMaxValues;
  std::vector<v8::Local<v8::Object>> around_;  // Being read, from the outermost one inwards.
};

struct Writer {
  IsolateData& data;
  v8::Isolate* const isolate = data.isolate();

  // Empty becomes null, while a missing native or buffer becomes undefined. So what was undefined
  // in a script comes back as null.
  v8::Local<v8::Value> operator()(std::monostate) const { return v8::Null(isolate); }
  v8::Local<v8::Value> operator()(bool value) const { return v8::Boolean::New(isolate, value); }
  v8::Local<v8::Value> operator()(double value) const { return v8::Number::New(isolate, value); }
  v8::Local<v8::Value> operator()(const std::string& text) const { return FromUtf8(isolate, text); }
  v8::Local<v8::Value> operator()(const base::AtomString& text) const { return data.TextOf(text); }
  v8::Local<v8::Value> operator()(const PlainJSValue::Native& native) const {
    if (!native) return v8::Undefined(isolate);
    return data.ObjectOf(*native);
  }
  v8::Local<v8::Value> operator()(const PlainJSValue::Bytes& bytes) const {
    if (!bytes) return v8::Undefined(isolate);
    // A copy, for scripts may write into it.
    const auto buffer = v8::ArrayBuffer::New(isolate, bytes->bytes().size());
    if (!bytes->bytes().empty()) {
      std::memcpy(buffer->Data(), bytes->bytes().data(), bytes->bytes().size());
    }
    return buffer;
  }
  v8::Local<v8::Value> operator()(const PlainJSValue::Array& list) const {
    std::vector<v8::Local<v8::Value>> elements;
    elements.reserve(list.size());
    for (const PlainJSValue& element : list) elements.push_back(element.Visit(*this));
    const auto result = v8::Array::New(isolate, elements.data(), elements.size());
    for (uint32_t i = 0; i < elements.size(); ++i) {  // What isn't there is a hole.
      // Deleting leaves the length as it is: 1, a null Native and 3 become [1, , 3], still of
      // length 3.
      if (elements[i]->IsUndefined()) std::ignore = result->Delete(data.context(), i);
    }
    return result;
  }
  v8::Local<v8::Value> operator()(const PlainJSValue::Object& object) const {
    const auto result = v8::Object::New(isolate);
    for (const auto& [name, value] : object) {
      v8::Local<v8::String> key;
      if (v8::String::NewFromUtf8(isolate, name.data(), v8::NewStringType::kInternalized,
                                  static_cast<int>(name.size()))
              .ToLocal(&key)) {
        // Defines an own property, so a name such as __proto__ is plain data and no setter runs.
        // Where a name comes twice, the later value stays.
        std::ignore = result->CreateDataProperty(data.context(), key, value.Visit(*this));
      }
    }
    return result;
  }
};

}  // namespace

PlainJSValue ToPlain(IsolateData& data, v8::Local<v8::Value> value) {
  const v8::HandleScope scope(data.isolate());
  const v8::TryCatch ignore(data.isolate());
  return Reader(data).Read(value, 0);
}

PlainJSValue::Object PropertiesOf(IsolateData& data, v8::Local<v8::Value> value,
                                  const std::function<bool(std::string_view)>& is_wanted) {
  if (!value->IsObject()) return {};
  const v8::HandleScope scope(data.isolate());
  const v8::TryCatch ignore(data.isolate());
  return Reader(data).ReadObject(value.As<v8::Object>(), 0, is_wanted);
}

v8::Local<v8::Value> ToV8(IsolateData& data, const PlainJSValue& value) {
  v8::EscapableHandleScope scope(data.isolate());
  return scope.Escape(value.Visit(Writer{data}));
}

std::string ToUtf8(v8::Isolate* isolate, v8::Local<v8::String> text) {
  std::string result(text->Length(), '\0');
  if (text->IsOneByte()) {  // Most are ASCII, and those are copied as they stand.
    // One-byte strings are Latin-1, which equals UTF-8 only for ASCII. An "é" is one byte here and
    // two in UTF-8, so such text is measured and written anew.
    text->WriteOneByte(isolate, reinterpret_cast<uint8_t*>(result.data()), 0, text->Length(),
                       v8::String::NO_NULL_TERMINATION);
    if (base::IsAscii(result)) return result;
  }
  result.resize(text->Utf8Length(isolate));
  // Half a surrogate pair has no UTF-8 form and becomes U+FFFD, of three bytes, which is what
  // Utf8Length counts for it.
  text->WriteUtf8(isolate, result.data(), static_cast<int>(result.size()), nullptr,
                  v8::String::NO_NULL_TERMINATION | v8::String::REPLACE_INVALID_UTF8);
  return result;
}

v8::Local<v8::String> FromUtf8(v8::Isolate* isolate, std::string_view text) {
  return v8::String::NewFromUtf8(isolate, text.data(), v8::NewStringType::kNormal,
                                 static_cast<int>(text.size()))
      .FromMaybe(v8::String::Empty(isolate));
}

BufferRange BufferRangeOf(v8::Local<v8::Value> value) {
  v8::Local<v8::ArrayBuffer> buffer;
  size_t start = 0, length = SIZE_MAX;
  if (value->IsArrayBufferView()) {
    const auto view = value.As<v8::ArrayBufferView>();
    buffer = view->Buffer();
    start = view->ByteOffset();
    length = view->ByteLength();
  } else if (value->IsArrayBuffer()) {
    buffer = value.As<v8::ArrayBuffer>();
  } else {
    return {};
  }
  const std::shared_ptr<v8::BackingStore> store = buffer->GetBackingStore();
  // A view of 8 bytes at 4 in a buffer of 16 gives min(8, 12) = 8, a whole buffer min(SIZE_MAX,
  // 16) = 16. A detached buffer has length 0, so its span is empty.
  start = std::min(start, buffer->ByteLength());
  return {store, std::span(static_cast<uint8_t*>(store->Data()) + start,
                           std::min(length, buffer->ByteLength() - start))};
}

std::shared_ptr<const BufferWrap> GetBytes(v8::Local<v8::Value> value) {
  const auto [store, bytes] = BufferRangeOf(value);
  if (!store) return nullptr;
  // A script could shrink a resizable buffer while its bytes are still in use. For others the
  // store goes along as the owner, and later writes by the script show in the wrap.
  if (!store->IsResizableByUserJavaScript()) return BufferWrap::CreateWithoutCopy(bytes, store);
  const auto copy = std::make_shared<const std::vector<uint8_t>>(bytes.begin(), bytes.end());
  return BufferWrap::CreateWithoutCopy(*copy, copy);
}

}  // namespace tarnwell::qp
