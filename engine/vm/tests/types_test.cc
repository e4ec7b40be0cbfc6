// Types as objects: identity, subtypes, and what values are instances of.
#include "engine/vm/types.h"

#include "engine/vm/lib/list.h"
#include "engine/vm/tests/vm_fixture.h"

using vm::Value;

namespace {

class TypesTest : public VmTest {
 protected:
  using Type = vm::TypeObject;

  static Type& Of(vm::ClassId id, std::initializer_list<Type*> arguments = {},
                  bool nullable = false) {
    return vm::ClassType(group(), *group().classes[id], Arguments(arguments), nullable);
  }
  static Value Arguments(std::initializer_list<Type*> types) {
    if (types.size() == 0) return {};
    std::vector<Value> values;
    for (Type* type : types) values.push_back(type->value());
    return vm::NewTypeArguments(group(), values);
  }
  static Type& Nullable(Type& type) { return vm::WithNullability(group(), type, true); }
  static Value Name(const char* name) { return group().symbols.Symbol(group().heap, name); }
  static Value List(std::initializer_list<Value> values) {
    vm::Array& array = group().heap.NewArray(values.size());
    std::ranges::copy(values, array.data());
    return group().canonical.Canonicalize(array).value();
  }
};

TEST_F(TypesTest, Subtypes) {
  const auto simple = [](vm::TypeKind kind) -> Type& { return vm::SimpleType(group(), kind); };
  Type& dynamic = simple(vm::TypeKind::kDynamic);
  Type& nothing = simple(vm::TypeKind::kNull);
  Type& never = simple(vm::TypeKind::kNever);
  Type& integer = Of(vm::kIntegerClass);
  Type& number = Of(vm::kNumberClass);
  Type& object = Of(vm::kObjectClass);
  Type& future_or_int = Of(vm::kFutureOrClass, {&integer});

  const auto function = [&](uint16_t required, uint16_t optional,
                            std::initializer_list<Type*> types, Type& result,
                            std::initializer_list<Value> names = {}) -> Type& {
    return vm::FunctionType(group(), {.required = required,
                                      .optional = optional,
                                      .parameter_types = Arguments(types),
                                      .names = names.size() ? List(names) : Value(),
                                      .result = result.value()});
  };
  const Value yes = Value::Boolean(true), no = Value::Boolean(false);
  const auto record = [&](std::initializer_list<Type*> types,
                          std::vector<Value> names = {}) -> Type& {
    return vm::RecordType(group(), Arguments(types), vm::RecordShape(group(), types.size(), names),
                          false);
  };

  const struct {
    Type& type;
    Type& other;
    bool expected;
    bool the_other_way;
  } kRows[] = {
      {integer, number, true, false},
      {integer, Nullable(integer), true, false},
      {Nullable(integer), Nullable(number), true, false},
      {Nullable(integer), object, false, false},
      {Nullable(object), dynamic, true, true},
      {nothing, Nullable(integer), true, false},
      {never, integer, true, false},
      {Of(vm::kArrayClass, {&integer}), Of(vm::kArrayClass, {&number}), true, false},
      {Of(vm::kArrayClass, {&integer}), Of(vm::kArrayClass), true, false},
      {integer, future_or_int, true, false},
      {Of(vm::kFutureClass, {&integer}), future_or_int, true, false},
      {future_or_int, Of(vm::kFutureOrClass, {&number}), true, false},
      {nothing, Of(vm::kFutureOrClass, {&Nullable(integer)}), true, false},
      // A function may take more than it is given, and give less than is expected.
      {function(1, 0, {&number}, integer), function(1, 0, {&integer}, number), true, false},
      {function(1, 1, {&integer, &integer}, integer), function(1, 0, {&integer}, integer), true,
       false},
      {function(0, 0, {&integer}, integer, {Name("a"), no}), function(0, 0, {}, integer), true,
       false},
      {function(0, 0, {&integer}, integer, {Name("a"), yes}), function(0, 0, {}, integer), false,
       false},
      {function(0, 0, {&integer, &number}, integer, {Name("a"), no, Name("b"), no}),
       function(0, 0, {&integer, &integer}, integer, {Name("b"), no, Name("a"), no}), true, false},
      {function(0, 0, {}, integer), Of(vm::kClosureClass), true, false},
      {record({&integer, &integer}), record({&number, &integer}), true, false},
      {record({&integer}, {Name("a")}), record({&integer}, {Name("b")}), false, false},
      {record({}), Of(vm::kRecordClass), true, false},
  };
  for (const auto& [type, other, expected, the_other_way] : kRows) {
    EXPECT_EQ(expected, vm::IsSubtype(group(), type, other))
        << vm::TypeText(type) << " <: " << vm::TypeText(other);
    EXPECT_EQ(the_other_way, vm::IsSubtype(group(), other, type))
        << vm::TypeText(other) << " <: " << vm::TypeText(type);
  }
}

TEST_F(TypesTest, EqualTypesAreTheSameObject) {
  Type& integer = Of(vm::kIntegerClass);
  Type& map = Of(vm::kMapClass, {&integer, &Nullable(integer)});
  EXPECT_EQ(&map, &Of(vm::kMapClass, {&integer, &Nullable(integer)}));
  EXPECT_EQ("Map<int, int?>", vm::TypeText(map));
  EXPECT_EQ(&map, &vm::WithNullability(group(), Nullable(map), false));
  Dart_CollectGarbage();
  EXPECT_EQ(&map, &Of(vm::kMapClass, {&integer, &Nullable(integer)}));
}

TEST_F(TypesTest, TypeParametersAreReplaced) {
  Type& integer = Of(vm::kIntegerClass);
  Type& text = Of(vm::kOneByteStringClass);
  // <X1>(X0, X1) => T0, inside a function with one type parameter.
  Type& x0 = vm::TypeParameterType(group(), Value(), 0, false);
  Type& x1 = vm::TypeParameterType(group(), Value(), 1, false);
  Type& t0 = vm::TypeParameterType(group(), group().classes[vm::kArrayClass]->value(), 0, true);
  Type& inner = vm::FunctionType(
      group(), {.required = 2,
                .parameter_types = Arguments({&x0, &x1}),
                .result = t0.value(),
                .bounds = Arguments({&vm::SimpleType(group(), vm::TypeKind::kDynamic)}),
                .outer_type_parameters = 1});
  EXPECT_EQ(
      "<X0>(int, X0) => String?",
      vm::TypeText(vm::Instantiate(group(), inner, Arguments({&text}), Arguments({&integer}))));
  EXPECT_EQ("<X0>(dynamic, X0) => dynamic",
            vm::TypeText(vm::Instantiate(group(), inner, Value(), Value())));
}

// Each type holds the one before twice.
TEST_F(TypesTest, HugeTypesAreRefused) {
  Type* type = &Of(vm::kIntegerClass);
  const auto grow = [&] {
    for (int i = 0; i < 60; ++i) type = &Of(vm::kMapClass, {type, type});
  };
  vm::ProgramEntry entry;
  EXPECT_THROW(grow(), vm::ProgramError);
}

}  // namespace
