/*
 * Finds the function that a name means on a class and makes it if the class only implies it:
 * accessors of fields, extractors that turn methods into values, dispatchers for calls through
 * getters, and forwarders for dynamic calls. The search goes up the superclasses, and on each
 * level a declared function is tried before a synthetic one. What the search makes is added to its
 * class, so the next search finds it like a declared one. Names must be symbols, since they are
 * compared as values and not by their text.
 */
#include "engine_changes/runtime/vm/member_resolver.h"

#include "engine/vm/lib/string.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/interpreter.h"

namespace vm {
namespace {

// Looks at this class alone and doesn't complete it; the caller has to see to that. The name is
// compared again because the functions after the first match may have other names.
Function* OwnFunction(IsolateGroup& group, const Class& klass, Value symbol) {
  for (Value element : FromFirstNamed<Function>(group, klass.functions, symbol)) {
    Function& function = To<Function>(element);
    if (function.name == symbol) return &function;
  }
  return nullptr;
}

// Makes the member that a class has by one of its fields or methods, if there is any.
class Synthesis {
 public:
  Synthesis(IsolateGroup& group, Class& klass, Value symbol)
      : group_(group), klass_(klass), symbol_(symbol), name_(ToUtf8(To<String>(symbol))) {}

  // The prefix of the name picks what to make, and each prefix is four characters long. A name
  // without one, such as f, is a call, which can still succeed through a getter or field f.
  Function* Make() const {
    if (name_.starts_with("get:")) return Getter(Symbol(name_.substr(4)));
    if (name_.starts_with("set:")) return Setter(Symbol(name_.substr(4)));
    if (name_.starts_with("dyn:")) {
      // The symbol is created if need be, unlike for getters and setters. For dyn:get:x the rest
      // is get:x, which may not be a symbol yet although the class has a field x to make it from.
      return Forwarder(group_.symbols.Symbol(group_.heap, name_.substr(4)));
    }
    return Dispatcher();
  }

 private:
  // Only looks the name up. Members are named by symbols, so a name that isn't one can't belong to
  // a field or method, and null ends the attempt.
  Value Symbol(const std::string& name) const { return group_.symbols.Find(name); }
  Function* Added(Function& function) const {
    AddFunction(group_, klass_, function);
    return &function;
  }
  Value dynamic() const { return SimpleType(group_, TypeKind::kDynamic).value(); }

  // A field, static or not, gives an accessor. Otherwise an instance method of that name gives an
  // extractor, which keeps the method as its data; a static method gives nothing.
  Function* Getter(Value name) const {
    if (name.IsNull()) return nullptr;
    if (Field* field = FindOwnField(group_, klass_, name)) {
      return Added(NewAccessor(group_, *field, false, symbol_));
    }
    Function* method = OwnFunction(group_, klass_, name);
    if (!method || method->is_static) return nullptr;
    Function& extractor = NewSynthetic(group_, FunctionKind::kMethodExtractor, false, symbol_,
                                       klass_.value(), method->value());
    extractor.signature = PlainSignature(group_, {}, dynamic());
    return Added(extractor);
  }

  Function* Setter(Value name) const {
    Field* field = name.IsNull() ? nullptr : FindOwnField(group_, klass_, name);
    // Without a setter here, the search in Resolve goes on in the superclass.
    if (!field || field->is_final || field->is_const) return nullptr;
    return Added(NewAccessor(group_, *field, true, symbol_));
  }

  Function* Forwarder(Value name) const {
    Function* target = OwnFunction(group_, klass_, name);
    // The target may itself have to be made first: dyn:get:x makes the getter get:x.
    // DynamicInvocationForwarder hands such synthetic targets back unchanged, so the result can be
    // the target rather than a forwarder.
    if (!target) target = Synthesis(group_, klass_, name).Make();
    return target && !target->is_static ? &DynamicInvocationForwarder(group_, *target) : nullptr;
  }

  // obj.f(...), where f is a getter or field.
  Function* Dispatcher() const {
    const bool is_closure = klass_.id == kClosureClass;
    Function* getter = nullptr;
    if (is_closure) {
      // Closures are called without a getter, so the dispatcher's data stays null.
      if (name_ != "call") return nullptr;
    } else {
      const Value getter_name = group_.symbols.Symbol(group_.heap, "get:" + name_);
      getter = OwnFunction(group_, klass_, getter_name);
      if (!getter) {
        Field* field = FindOwnField(group_, klass_, symbol_);
        if (!field || field->is_static) return nullptr;
        getter = &NewAccessor(group_, *field, false, getter_name);
        // The accessor is added under its own name too, so a later read of the field uses the same
        // function.
        AddFunction(group_, klass_, *getter);
      }
      if (getter->is_static || getter->kind == FunctionKind::kMethodExtractor) return nullptr;
    }
    Function& dispatcher =
        NewSynthetic(group_, FunctionKind::kInvokeFieldDispatcher, false, symbol_, klass_.value(),
                     getter ? getter->value() : Value());
    dispatcher.signature = PlainSignature(group_, {}, dynamic());
    return Added(dispatcher);
  }

  IsolateGroup& group_;
  Class& klass_;
  const Value symbol_;
  const std::string name_;
};

// References may name abstract functions, but mean one that can run if there is any.
Function* Resolve(IsolateGroup& group, Class& klass, Value symbol, bool is_reference) {
  Function* abstract = nullptr;
  for (Class* level = &klass; level; level = As<Class>(level->superclass)) {
    // A class that is being completed may get here through its own completion. Starting that again
    // would recurse, so it is searched as it stands.
    if (level->state != Class::State::kCompleting) CompleteClass(group, *level);
    Function* function = OwnFunction(group, *level, symbol);
    // Done before going up a level, so that a field here overrides a getter of the superclass.
    if (!function) function = Synthesis(group, *level, symbol).Make();
    // An instance lookup passes over static functions and keeps looking further up.
    if (!function || (function->is_static && !is_reference)) continue;
    if (!function->is_abstract) return function;
    if (!abstract) abstract = function;
  }
  // If B declares f as abstract and its superclass A has code for it, both kinds of lookup give
  // A's. If A has no f, a reference gets B's abstract one and a member lookup gets null. The
  // abstract function kept is the one nearest to the class.
  return is_reference ? abstract : nullptr;
}

}  // namespace

// Makes a function without source positions that belongs to owner but isn't in its list of
// functions yet; adding it is up to the caller. Its code is the lazy compile stub, so the real
// code is only made when it is needed.
Function& NewSynthetic(IsolateGroup& group, FunctionKind kind, bool is_static, Value name,
                       Value owner, Value data) {
  Function& function = group.heap.New<Function>();
  function.kind = kind;
  function.is_static = is_static;
  function.patch_slot = function.position = function.end_position = -1;
  // Not 0, which DynamicInvocationForwarder takes for a precompiled function. Accessors and
  // initializers with code in the kernel replace it by the field's declaration.
  function.declaration.word = 1;
  function.name = name;
  function.owner = owner;
  function.data = data;
  function.code = InterpreterGroup::Of(group).lazy_compile->value();
  return function;
}

// All parameters are required and positional, and their number has to fit in 16 bits. The receiver
// isn't listed: a setter passes just the type of its field.
Value PlainSignature(IsolateGroup& group, std::span<const Value> parameters, Value result) {
  return FunctionType(group, {.required = static_cast<uint16_t>(parameters.size()),
                              .parameter_types = NewTypeArguments(group, parameters),
                              .result = result})
      .value();
}

Function* ResolveMember(IsolateGroup& group, Class& klass, Value symbol) {
  Function* member = Resolve(group, klass, symbol, false);
  // Only records go on from here, and only after the ordinary search has failed, so a getter
  // inherited from a superclass wins. Any other getter name succeeds, even if no record has such a
  // field.
  if (member || klass.id != kRecordClass || !ToUtf8(To<String>(symbol)).starts_with("get:")) {
    return member;
  }
  // Which fields a record has isn't told by its class.
  Function& getter =
      NewSynthetic(group, FunctionKind::kRecordFieldGetter, false, symbol, klass.value(), Value());
  getter.signature = PlainSignature(group, {}, SimpleType(group, TypeKind::kDynamic).value());
  AddFunction(group, klass, getter);
  return &getter;
}

Function* ResolveReference(IsolateGroup& group, Class& klass, Value symbol) {
  return Resolve(group, klass, symbol, true);
}

Field* FindOwnField(IsolateGroup& group, Class& klass, Value symbol) {
  // Fields are only known once the class is complete. One that is being completed is searched as
  // it is, for the same reason as in Resolve.
  if (klass.state != Class::State::kCompleting) CompleteClass(group, klass);
  for (Value element : FromFirstNamed<Field>(group, klass.fields, symbol)) {
    auto* field = As<Field>(element);
    if (field && field->name == symbol) return field;
  }
  return nullptr;
}

// The new accessor isn't added to the class. Setters have one kind for static and instance fields,
// and is_static tells them apart; getters have a kind for each.
Function& NewAccessor(IsolateGroup& group, Field& field, bool is_setter, Value name) {
  const FunctionKind kind = is_setter         ? FunctionKind::kImplicitSetter
                            : field.is_static ? FunctionKind::kImplicitStaticGetter
                                              : FunctionKind::kImplicitGetter;
  Function& accessor = NewSynthetic(group, kind, field.is_static, name, field.owner, field.value());
  accessor.is_const = !is_setter && field.is_const;
  accessor.script = field.script;
  // A constant that has to be computed: the getter has the code.
  if (!is_setter && field.is_const && field.has_nontrivial_initializer) {
    accessor.declaration = field.declaration;
  }
  accessor.signature = is_setter ? PlainSignature(group, {&field.type, 1},
                                                  SimpleType(group, TypeKind::kVoid).value())
                                 : PlainSignature(group, {}, field.type);
  return accessor;
}

// Has the field's own name and declaration, so its code is read from where the field stands. It
// isn't added to the class, where it would be found as a method of that name.
Function& NewFieldInitializer(IsolateGroup& group, Field& field) {
  Function& initializer = NewSynthetic(group, FunctionKind::kFieldInitializer, field.is_static,
                                       field.name, field.owner, field.value());
  initializer.declaration = field.declaration;
  initializer.script = field.script;
  initializer.signature = PlainSignature(group, {}, field.type);
  return initializer;
}

// Gives the function that a dynamic call should enter, which is the target itself for the kinds
// listed. As forwarders are among them, applying this twice doesn't give a dyn:dyn: name.
Function& DynamicInvocationForwarder(IsolateGroup& group, Function& target) {
  switch (target.kind) {
    case FunctionKind::kClosure:
    case FunctionKind::kImplicitClosure:
    case FunctionKind::kMethodExtractor:
    case FunctionKind::kRecordFieldGetter:
    case FunctionKind::kImplicitGetter:
    case FunctionKind::kImplicitStaticGetter:
    case FunctionKind::kImplicitSetter:
    case FunctionKind::kInvokeFieldDispatcher:
    case FunctionKind::kDynamicInvocationForwarder:
      return target;
    default:
      break;
  }
  // Precompiled functions check what they get.
  if (target.declaration.word == 0 || target.is_abstract) return target;
  Class& owner = To<Class>(target.owner);
  const Value name = group.symbols.Symbol(group.heap, "dyn:" + ToUtf8(To<String>(target.name)));
  // One forwarder is shared by all callers, whether they come through Synthesis or directly.
  if (Function* known = OwnFunction(group, owner, name)) return *known;
  Array& only_target = group.heap.NewArray(1);
  only_target.data()[0] = target.value();
  Function& forwarder = NewSynthetic(group, FunctionKind::kDynamicInvocationForwarder,
                                     target.is_static, name, target.owner, only_target.value());
  // Arguments are passed on as they come, so the forwarder must accept the same shape of call as
  // its target.
  forwarder.signature = target.signature;
  forwarder.type_parameters = target.type_parameters;
  forwarder.script = target.script;
  AddFunction(group, owner, forwarder);
  return forwarder;
}

const char* FunctionKindName(FunctionKind kind) {
  // Indexed by the value of the kind, so the names must stay in the order of FunctionKind, and a
  // new kind needs its name at the same place.
  static constexpr const char* kNames[] = {
      "RegularFunction",       "ClosureFunction",  "ImplicitClosureFunction",
      "GetterFunction",        "SetterFunction",   "Constructor",
      "ImplicitGetter",        "ImplicitSetter",   "ImplicitStaticGetter",
      "FieldInitializer",      "MethodExtractor",  "NoSuchMethodDispatcher",
      "InvokeFieldDispatcher", "IrregexpFunction", "DynamicInvocationForwarder",
      "FfiTrampoline",         "RecordFieldGetter"};
  return kNames[static_cast<int>(kind)];
}

}  // namespace vm
