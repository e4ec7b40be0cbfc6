/*
 * Copies values out of one V8 isolate into trees of shared values that can cross threads, and
 * builds script values from them on the other side. Adapt runs an Adapter over the whole value
 * first and only then marks and freezes objects of the page; GetValue runs a Converter, through a
 * weak table on the page's side and afresh for worklets. A hidden mark leads from an object back
 * to its shared value, so that a later Adapt needn't read it again. Remember and Recall share the
 * tables with Forget, which finalized bindings call.
 */
#include "tarnwell/animation/worklet/binding/worklet_bridge.h"

#include <algorithm>
#include <string>
#include <utility>

#include "tarnwell/animation/worklet/binding/worklet_functions.h"
#include "tarnwell/jsbinding/js_call.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {

namespace {

// Set by Mark, read by AdaptObject. It holds the object of a FrozenObjectBinding, through which
// the earlier copy is found.
constexpr char kFrozenMark[] = "__hiddenHostObjectProp";
constexpr char kConvertedMark[] = "__alreadyConverted";
constexpr char kWorkletMark[] = "__worklet";
// Adapter and Converter call themselves once for each level, so this also bounds how deep the
// native stack gets.
constexpr int kMaxLevels = 1000;
constexpr uint64_t kMaxElements = 10'000'000;  // Of all lists: a script may claim four billion.
// Not enumerable, so AdaptProperties doesn't take a mark for one of the object's own values;
// read-only and undeletable, so that scripts can't change what it leads to.
constexpr auto kHidden =
    static_cast<v8::PropertyAttribute>(v8::ReadOnly | v8::DontEnum | v8::DontDelete);

template <typename T>
base::RefPtr<ShareableValue> Make(ValueType type, T value) {
  auto result = base::MakeRefCounted<ShareableValue>();
  result->type = type;
  result->value = std::move(value);
  return result;
}

// What a list or object has to know of its members.
struct Contents {
  bool has_host_function = false;
  // 1 for the list or object itself; a member with 3 levels makes it 4.
  int levels = 1;
  uint32_t size = 0;

  void Add(const ShareableValue& member) {
    // One page function anywhere below is enough: Adapt and ConvertObject then leave the mark off
    // the outermost object as well.
    has_host_function |= member.has_host_function;
    levels = std::max(levels, member.levels + 1);
    size = std::min(size + member.size, ShareableValue::kMaxSize);
  }
  template <typename T>
  SharedValue Make(ValueType type, T value) const {
    auto result = tarnwell::Make(type, std::move(value));
    result->has_host_function = has_host_function;
    result->levels = levels;
    result->size = std::min(result->size + size, ShareableValue::kMaxSize);
    return result;
  }
};

}  // namespace

const binding::ScriptClass FrozenObjectBinding::kClass{"FrozenObject", {}};
const binding::ScriptClass HostFunctionBinding::kClass{"HostFunction", {}};
const binding::ScriptClass AnimatedRefBinding::kClass{"AnimatedRef", {}};

// The table's entry holds a reference to the value, so it has to go with the script object. This
// binding still holds one of its own here, so erasing the entry can't end the value in the middle
// of it.
void FrozenObjectBinding::OnFinalized() { WorkletBridge::Forget(value.get()); }
void MutableValueBinding::OnFinalized() { WorkletBridge::Forget(value.get()); }

WorkletBridge& WorkletBridge::Current() {
  const qp::IsolateData* data = qp::IsolateData::Of(v8::Isolate::GetCurrent());
  if (!data || !data->worklets) throw binding::ScriptError{"there are no worklets any more"};
  return *data->worklets;
}

void WorkletBridge::Forget(const void* native) {
  const qp::IsolateData* data = qp::IsolateData::Of(v8::Isolate::GetCurrent());
  if (!data || !data->worklets) return;
  const auto forget = [native](auto& table) {
    const auto found = table.find(native);
    // The address may meanwhile have got a new object through Recall; then the entry isn't empty
    // and stays.
    if (found != table.end() && found->second.object.IsEmpty()) table.erase(found);
  };
  forget(data->worklets->copies_);
  forget(data->worklets->mutable_values_);
}

v8::Local<v8::String> WorkletBridge::Text(std::string_view text) const {
  return qp::FromUtf8(data_.isolate(), text);
}

v8::Local<v8::Value> WorkletBridge::OwnProperty(v8::Local<v8::Object> object,
                                                const char* name) const {
  v8::Local<v8::Value> value;
  const auto key = Text(name);
  // Only the object's own property counts. An object whose prototype is a frozen copy would
  // otherwise pass for that copy and lose its own values.
  const v8::Maybe<bool> has_it = object->HasOwnProperty(context(), key);
  // An empty ScriptError says that V8 already has the script's exception, from a proxy's trap for
  // example; Guarded then throws no other.
  if (has_it.IsNothing()) throw binding::ScriptError{};
  if (!has_it.FromJust()) return v8::Undefined(data_.isolate());
  if (!object->Get(context(), key).ToLocal(&value)) throw binding::ScriptError{};
  return value;
}

// The result is a JSCompanion: Kept and ConvertObject cast to it without a check.
binding::ScriptFunctionPtr WorkletBridge::Keep(v8::Local<v8::Value> value) const {
  return base::MakeRefCounted<qp::JSCompanion>(data_, v8::Local<v8::Object>(), value);
}

// --- From scripts ---

struct WorkletBridge::Adapter {
  WorkletBridge& bridge;
  ScriptFunctions* const functions;
  v8::Isolate* const isolate = bridge.data_.isolate();

  // Each object once, however often it occurs; without a value while it is being read.
  struct Seen {
    v8::Local<v8::Object> object;
    SharedValue value;
  };
  // Identity hashes may collide, so an entry is only a hint and the object itself is compared.
  std::unordered_multimap<int, size_t> seen_by_hash{};
  std::vector<Seen> seen{};
  std::vector<size_t> copied{};  // Of these, the page's objects that were copied.
  uint64_t list_elements = 0;

  [[noreturn]] void ThrowTypeError(const char* message) const {
    isolate->ThrowException(v8::Exception::TypeError(bridge.Text(message)));
    throw binding::ScriptError{};
  }

  // Levels count from the outermost value, which has 0. Plain nesting passes at level 999, for 999
  // + 1 = 1000, and throws at level 1000.
  void CheckLevels(int levels) const {
    if (levels > kMaxLevels) ThrowTypeError("a value with more than 1000 levels can't be shared");
  }

  SharedValue Adapt(v8::Local<v8::Value> value, int level) {
    const v8::Local<v8::Context> context = bridge.context();
    if (value->IsNull()) return Make(ValueType::kNull, std::monostate());
    if (value->IsBoolean()) return Make(ValueType::kBoolean, value->IsTrue());
    if (value->IsNumber() || value->IsNumberObject()) {
      const v8::Maybe<double> number = value->NumberValue(context);
      if (number.IsNothing()) throw binding::ScriptError{};
      return Make(ValueType::kNumber, number.FromJust());
    }
    if (value->IsString() || value->IsStringObject()) {
      v8::Local<v8::String> text;
      if (!value->ToString(context).ToLocal(&text)) throw binding::ScriptError{};
      std::string bytes = qp::ToUtf8(isolate, text);
      const auto size = static_cast<uint32_t>(bytes.size());  // V8 has no text of 1 GB.
      auto result = Make(ValueType::kString, std::move(bytes));
      result->size = std::min(result->size + size, ShareableValue::kMaxSize);
      return result;
    }
    // What is left without being an object is undefined, a symbol or a bigint; they all become a
    // value in its default state.
    if (!value->IsObject()) return base::MakeRefCounted<ShareableValue>();

    const auto object = value.As<v8::Object>();
    const int hash = object->GetIdentityHash();
    const auto [begin, end] = seen_by_hash.equal_range(hash);
    for (auto entry = begin; entry != end; ++entry) {
      const Seen& known = seen[entry->second];
      if (known.object != object) continue;
      // No value yet means that AdaptObject for this very object is still running further up, as
      // in a.self = a. A second use after it has ended, as in [b, b], gets the same shared value.
      if (!known.value) ThrowTypeError("a value that contains itself can't be shared");
      // The copy may have been made nearer the outside. With 600 levels it fits at level 400, but
      // not at 401.
      CheckLevels(level + known.value->levels);
      return known.value;
    }
    CheckLevels(level + 1);
    const size_t index = seen.size();
    seen_by_hash.emplace(hash, index);
    // Entered before its members are read, or a cycle would go on until the level limit.
    seen.push_back({object, nullptr});
    SharedValue result = AdaptObject(object, level, index);
    CheckLevels(level + result->levels);  // It may have been shared before.
    // By index: reading the members may have made the vector grow and move.
    seen[index].value = result;
    return result;
  }

  SharedValue AdaptObject(v8::Local<v8::Object> object, int level, size_t index) {
    // First of all, so that an object shared before gives the same value without its getters
    // running again; it isn't put in the list of copied ones either.
    const auto* frozen = dynamic_cast<const FrozenObjectBinding*>(
        bridge.data_.NativeOf(bridge.OwnProperty(object, kFrozenMark)));
    if (frozen) return frozen->value;
    if (object->IsFunction()) {
      if (bridge.OwnProperty(object, kWorkletMark)->IsNullOrUndefined()) {
        return AdaptHostFunction(object);
      }
      copied.push_back(index);
      return AdaptProperties(ValueType::kWorkletFunction, object, level);
    }
    if (object->IsArray()) return AdaptList(object.As<v8::Array>(), level);
    if (qp::BindingBase* bound = bridge.data_.NativeOf(object)) return AdaptNative(object, *bound);
    // Only plain objects and worklets are entered here. Lists, bound objects and page functions
    // are neither marked nor frozen.
    copied.push_back(index);
    return AdaptProperties(ValueType::kObject, object, level);
  }

  // Back on the page it is the same object.
  SharedValue AdaptNative(v8::Local<v8::Object> object, qp::BindingBase& native) const {
    if (const auto* value = dynamic_cast<MutableValueBinding*>(&native)) {
      bridge.Remember(bridge.mutable_values_, *value->value, object);
      return Make(ValueType::kMutableValue, value->value);
    }
    SharedValue result;
    if (const auto* remote = dynamic_cast<RemoteObjectBinding*>(&native)) {
      result = remote->value;
    } else if (const auto* element = dynamic_cast<AnimatedRefBinding*>(&native)) {
      result = Make(ValueType::kAnimatedRef, element->ref);
    } else {
      return base::MakeRefCounted<ShareableValue>();
    }
    if (!bridge.is_ui_) bridge.Remember(bridge.copies_, *result, object);
    return result;
  }

  // A worklet can only pass on what it got from the page.
  SharedValue AdaptHostFunction(v8::Local<v8::Object> function) const {
    if (bridge.is_ui_) {
      // FunctionOfHost has put the shared value here. A function that a worklet made itself has no
      // such property and becomes a default value.
      const auto* primal = dynamic_cast<HostFunctionBinding*>(
          bridge.data_.NativeOf(bridge.OwnProperty(function, "__primalFunction")));
      return primal ? primal->value : SharedValue(base::MakeRefCounted<ShareableValue>());
    }
    auto host = base::MakeRefCounted<HostFunction>();
    const auto name = function.As<v8::Function>()->GetName();
    if (name->IsString()) host->name = qp::ToUtf8(isolate, name.As<v8::String>());
    host->function = bridge.Keep(function);
    if (functions) functions->push_back(host->function);
    auto result = Make(ValueType::kHostFunction, base::RefPtr<const HostFunction>(std::move(host)));
    result->has_host_function = true;
    return result;
  }

  SharedValue AdaptList(v8::Local<v8::Array> list, int level) {
    const uint32_t length = list->Length();  // Getters may change it.
    // Added before anything is read, so a list that only claims a huge length fails at once.
    // Nested lists count together: after one with 6 million elements, one with 5 million throws.
    list_elements += length;
    if (list_elements > kMaxElements) {
      ThrowTypeError("lists with more than 10 million elements can't be shared");
    }
    std::vector<SharedValue> elements;
    Contents contents;
    for (uint32_t i = 0; i < length; ++i) {
      const v8::Local<v8::Value> element = Get(list, v8::Integer::NewFromUnsigned(isolate, i));
      elements.push_back(Adapt(element, level + 1));
      contents.Add(*elements.back());
    }
    return contents.Make(ValueType::kArray, std::move(elements));
  }

  SharedValue AdaptProperties(ValueType type, v8::Local<v8::Object> object, int level) {
    const v8::Local<v8::Context> context = bridge.context();
    v8::Local<v8::Array> names;
    // Index keys come as text too, or the cast to a string in the loop would be wrong: {1: x}
    // gives the name "1".
    if (!object
             ->GetOwnPropertyNames(
                 context, static_cast<v8::PropertyFilter>(v8::ONLY_ENUMERABLE | v8::SKIP_SYMBOLS),
                 v8::KeyConversionMode::kConvertToString)
             .ToLocal(&names)) {
      throw binding::ScriptError{};
    }
    auto frozen = base::MakeRefCounted<FrozenObject>();
    Contents contents;
    for (uint32_t i = 0; i < names->Length(); ++i) {
      const auto name = Get(names, v8::Integer::NewFromUnsigned(isolate, i)).As<v8::String>();
      SharedValue value = Adapt(Get(object, name), level + 1);
      contents.Add(*value);
      frozen->properties.emplace_back(base::AtomString::FromUtf8(qp::ToUtf8(isolate, name)),
                                      std::move(value));
    }
    return contents.Make(type, base::RefPtr<const FrozenObject>(std::move(frozen)));
  }

  v8::Local<v8::Value> Get(v8::Local<v8::Object> object, v8::Local<v8::Value> key) const {
    v8::Local<v8::Value> value;
    if (!object->Get(bridge.context(), key).ToLocal(&value)) throw binding::ScriptError{};
    return value;
  }
};

// Fails quietly on an object that takes no new properties; such an object of a page is then copied
// again the next time.
void WorkletBridge::Mark(v8::Local<v8::Object> object, const SharedValue& value) {
  const auto holder = base::MakeRefCounted<FrozenObjectBinding>(value);
  std::ignore =
      object->DefineOwnProperty(context(), Text(kFrozenMark), data_.ObjectOf(*holder), kHidden);
}

SharedValue WorkletBridge::Adapt(v8::Local<v8::Value> value, ScriptFunctions* functions) {
  const v8::HandleScope scope(data_.isolate());
  Adapter adapter{*this, functions};
  SharedValue result = adapter.Adapt(value, 0);
  // A worklet's own objects stay as they are: they can be changed after they have been passed on.
  if (is_ui_) return result;

  // A typed array can't be frozen, so its copy can't be kept either.
  const v8::TryCatch ignore(data_.isolate());
  for (const size_t index : adapter.copied) {
    const auto& [object, copy] = adapter.seen[index];
    if (object->IsArrayBufferView()) continue;
    // Marked before it is frozen, as a frozen object takes no new property. With a page function
    // in it there is no mark, so each Adapt reads it again.
    if (!copy->has_host_function) Mark(object, copy);
    // A worklet isn't frozen. What a script sets on it after it has been marked doesn't cross,
    // since the mark leads to the first copy.
    if (!object->IsFunction()) {
      std::ignore = object->SetIntegrityLevel(context(), v8::IntegrityLevel::kFrozen);
    }
  }
  return result;
}

// --- To scripts ---

struct WorkletBridge::Converter {
  WorkletBridge& bridge;
  v8::Isolate* const isolate = bridge.data_.isolate();
  // Keeps a list, object or function that occurs twice in one tree a single one on the other side,
  // too.
  std::unordered_map<const ShareableValue*, v8::Local<v8::Value>> converted{};

  v8::Local<v8::Value> Convert(const SharedValue& value) {
    switch (value->type) {
      case ValueType::kNull:
        return v8::Null(isolate);
      case ValueType::kUndefined:
        return v8::Undefined(isolate);
      case ValueType::kBoolean:
        return v8::Boolean::New(isolate, value->As<bool>());
      case ValueType::kNumber:
        return v8::Number::New(isolate, value->As<double>());
      case ValueType::kString:
        return bridge.Text(value->As<std::string>());
      case ValueType::kMutableValue:
        if (!bridge.data_.runtime.Lock()) return v8::Null(isolate);
        return bridge.ObjectOf(*value->As<base::RefPtr<MutableValue>>());
      case ValueType::kAnimatedRef:
      case ValueType::kRemoteObject:
        if (bridge.is_ui_) return ConvertObject(value);
        return bridge.Recall(bridge.copies_, *value, [&] { return ConvertObject(value); });
      default:
        break;
    }
    if (const auto known = converted.find(value.get()); known != converted.end()) {
      return known->second;
    }
    const v8::Local<v8::Value> result = ConvertObject(value);
    converted.emplace(value.get(), result);
    return result;
  }

  v8::Local<v8::Value> ConvertObject(const SharedValue& value) {
    switch (value->type) {
      case ValueType::kArray: {
        std::vector<v8::Local<v8::Value>> elements;
        for (const auto& element : value->As<std::vector<SharedValue>>()) {
          elements.push_back(Convert(element));
        }
        return v8::Array::New(isolate, elements.data(), elements.size());
      }
      case ValueType::kHostFunction:
        if (bridge.is_ui_) return FunctionOfHost(bridge, value);
        return static_cast<const qp::JSCompanion&>(
                   *value->As<base::RefPtr<const HostFunction>>()->function)
            .Get();
      case ValueType::kWorkletFunction: {
        const auto function = FunctionOfWorklet(bridge, value);
        // So that Adapt gives this worklet's own value if a script passes the function on.
        bridge.Mark(function, value);
        return function;
      }
      case ValueType::kRemoteObject:
        return CopyOf(*value);
      case ValueType::kAnimatedRef:
        if (!bridge.data_.runtime.Lock()) return v8::Null(isolate);
        return bridge.data_.ObjectOf(
            *base::MakeRefCounted<AnimatedRefBinding>(value->As<AnimatedRef>()));
      default: {
        const v8::Local<v8::Object> copy = CopyOf(*value);
        // Both marks come before the freeze, which would keep them out.
        if (!value->has_host_function) {
          bridge.Mark(copy, value);
          std::ignore = copy->DefineOwnProperty(bridge.context(), bridge.Text(kConvertedMark),
                                                v8::True(isolate), kHidden);
        }
        std::ignore = copy->SetIntegrityLevel(bridge.context(), v8::IntegrityLevel::kFrozen);
        return copy;
      }
    }
  }

  v8::Local<v8::Object> CopyOf(const ShareableValue& value) {
    const auto copy = v8::Object::New(isolate);
    for (const auto& [name, property] : value.As<base::RefPtr<const FrozenObject>>()->properties) {
      // Defines an own property in any case. Set would take a property named __proto__ as the
      // object's prototype.
      std::ignore =
          copy->CreateDataProperty(bridge.context(), bridge.data_.TextOf(name), Convert(property));
    }
    return copy;
  }
};

template <typename T>
void WorkletBridge::Remember(Table<T>& table, T& native, v8::Local<v8::Value> object) {
  std::vector<base::RefPtr<T>> gone;  // As they end they may have the collector come back here.
  // True for sizes 0, 1, 3, 7, 15 and so on: 7 & 8 is 0, but 5 & 6 is 4. As a growing table about
  // doubles between two sweeps, their cost per entry stays low.
  if ((table.size() & (table.size() + 1)) == 0) {  // Now and then: those that nobody holds go.
    std::erase_if(table, [&](auto& entry) {
      const bool is_gone = entry.second.object.IsEmpty();
      if (is_gone) gone.push_back(std::move(entry.second.native));
      return is_gone;
    });
  }
  Entry<T>& entry = table[&native];
  // Besides keeping the value for the script, the reference keeps its address, the key, from being
  // used for another value.
  entry.native = base::RefPtr<T>(&native);
  entry.object.Reset(data_.isolate(), object);
  entry.object.SetWeak();
}

template <typename T, typename Function>
v8::Local<v8::Value> WorkletBridge::Recall(Table<T>& table, T& native, Function&& make) {
  if (const auto found = table.find(&native);
      found != table.end() && !found->second.object.IsEmpty()) {
    return found->second.object.Get(data_.isolate());
  }
  // This may enter more objects into the same table, so nothing found above is used after it.
  const v8::Local<v8::Value> object = make();
  Remember(table, native, object);
  return object;
}

v8::Local<v8::Value> WorkletBridge::GetValue(const SharedValue& value) {
  v8::EscapableHandleScope scope(data_.isolate());
  const auto convert = [&] { return Converter{*this}.Convert(value); };
  const bool is_copy = value->type == ValueType::kArray || value->type == ValueType::kObject ||
                       value->type == ValueType::kWorkletFunction;
  return scope.Escape(is_ui_ || !is_copy ? convert() : Recall(copies_, *value, convert));
}

v8::Local<v8::Value> WorkletBridge::ObjectOf(MutableValue& value) {
  return Recall(mutable_values_, value, [&] {
    return data_.ObjectOf(
        *base::MakeRefCounted<MutableValueBinding>(base::RefPtr<MutableValue>(&value)));
  });
}

std::vector<base::RefPtr<MutableValue>> WorkletBridge::ExtractMutableValues(
    v8::Local<v8::Value> list) {
  std::vector<base::RefPtr<MutableValue>> result;
  std::vector<SharedValue> waiting;
  std::unordered_map<const ShareableValue*, bool> seen;
  // Adapt also freezes the page's objects in the list. Anything but a list gives an empty result.
  if (list->IsArray()) waiting.push_back(Adapt(list));
  while (!waiting.empty()) {
    const SharedValue value = waiting.back();
    waiting.pop_back();
    // By shared value, so one that occurs twice is listed once, at its first place.
    if (!seen.emplace(value.get(), true).second) continue;
    if (value->type == ValueType::kMutableValue) {
      result.push_back(value->As<base::RefPtr<MutableValue>>());
    } else if (value->type == ValueType::kArray) {
      const auto& elements = value->As<std::vector<SharedValue>>();
      // Reversed, since the last one in is read first: for [a, {x: b}, c] the stack is c, {x: b},
      // a, which gives a, b, c.
      waiting.insert(waiting.end(), elements.rbegin(), elements.rend());
    } else if (value->type == ValueType::kObject) {
      const auto& properties = value->As<base::RefPtr<const FrozenObject>>()->properties;
      for (auto property = properties.rbegin(); property != properties.rend(); ++property) {
        waiting.push_back(property->second);
      }
    }
  }
  return result;
}

}  // namespace tarnwell
