// A program as the framework would be written: two libraries, functions, classes, closures, objects
// that stand for C++ objects. It is a shared object that is linked against nothing.
#include "engine/vm/tests/test_program.h"

#include <atomic>
#include <stdexcept>

#include "engine/vm/include/program_image.h"

using vm::Arguments;
using vm::Value;

namespace {

vm::FunctionRef greet, increment, add, recurse, host_check;
vm::FieldRef counter_value, cell_next, title, total;
vm::ClassRef counter, cell, node;

// ---- Calls and errors -----------------------------------------------------------------------

std::atomic<int64_t> guards_destroyed = 0;
struct Guard {
  ~Guard() { ++guards_destroyed; }
};

Value GuardsDestroyed(const Arguments&) { return vm::NewInteger(guards_destroyed); }

Value Greet(const Arguments& arguments) {
  return vm::NewString("Hello " + vm::ToUtf8(arguments[0]) + "!");
}

Value GreetTwice(const Arguments& arguments) {
  const Dart_Handle first = vm::HandleOf(greet(arguments[0]));
  const Value second = greet(arguments[0]);
  return vm::NewString(vm::ToUtf8(vm::ValueOf(first)) + " " + vm::ToUtf8(second));
}

Value Fail(const Arguments& arguments) {
  const Guard guard;
  if (vm::ToUtf8(arguments[0]) == "C++") throw std::out_of_range("a C++ exception");
  vm::ThrowError(vm::ToUtf8(arguments[0]));
}

// Whatever the embedder does in between, the list stays.
Value CallHost(const Arguments& arguments) {
  const Guard guard;
  const Dart_Handle list = vm::HandleOf(vm::NewList({arguments[0]}));
  const Value answer = host_check(arguments[0]);
  return vm::ListAt(vm::ValueOf(list), 0) == arguments[0] ? answer : Value();
}

Value Recurse(const Arguments& arguments) { return recurse(arguments[0]); }

Value Add(const Arguments& arguments) {
  return vm::NewInteger(vm::ToInteger(arguments[0]) + vm::ToInteger(arguments[1]));
}

Value MakeAdder(const Arguments& arguments) { return add.Bind(arguments[0]); }

Value Attempt(const Arguments& arguments) {
  try {
    return vm::CallClosure(arguments[0], {arguments[1]});
  } catch (const vm::ProgramError& error) {
    return vm::NewString(std::string("caught ") + vm::ToUtf8(vm::NewString(error.what())));
  }
}

// ---- Members --------------------------------------------------------------------------------

Value NewCounter(const Arguments& arguments) {
  const Value instance = counter.New();
  counter_value.Set(instance, arguments[0]);
  return instance;
}

Value Increment(const Arguments& arguments) {
  const int64_t value = vm::ToInteger(counter_value.Get(arguments[0])) + 1;
  counter_value.Set(arguments[0], vm::NewInteger(value));
  total.SetStatic(vm::NewInteger(vm::ToInteger(total.GetStatic()) + 1));
  return vm::NewInteger(value);
}

Value IncrementTwice(const Arguments& arguments) {
  increment(arguments[0]);
  return increment(arguments[0]);
}

Value Doubled(const Arguments& arguments) {
  return vm::NewInteger(2 * vm::ToInteger(counter_value.Get(arguments[0])));
}

Value FirstTotal(const Arguments&) { return vm::NewInteger(1000); }
Value FirstTitle(const Arguments&) { return vm::NewString("old"); }
Value Heading(const Arguments&) { return title.GetStatic(); }

// ---- Objects that refer to each other -------------------------------------------------------

struct Node : vm::NativeObject {
  static inline std::atomic<int64_t> alive = 0;
  Node() { ++alive; }
  ~Node() override { --alive; }
  void Visit(vm::Visitor& visitor) const override {
    visitor.Visit(next);
    visitor.Visit(next_cell);
  }

  const Node* next = nullptr;
  Value next_cell;
};

// Says its last words through the embedding interface.
struct Speaker : vm::NativeObject {
  static inline std::string last_words;
  ~Speaker() override {
    last_words = vm::ToUtf8(vm::ValueOf(Dart_HandleFromPersistent(words)));
    Dart_DeletePersistentHandle(words);
  }
  void Visit(vm::Visitor&) const override {}
  Dart_PersistentHandle words = nullptr;
};

Value MakeSpeaker(const Arguments& arguments) {
  auto speaker = std::make_unique<Speaker>();
  speaker->words = Dart_NewPersistentHandle(vm::HandleOf(arguments[0]));
  return node.New(std::move(speaker));
}

Value LastWords(const Arguments&) { return vm::NewString(Speaker::last_words); }

Value NodesAlive(const Arguments&) { return vm::NewInteger(Node::alive); }

// A ring in which two C++ objects follow each plain one. Nothing here collects, so plain values
// will do.
Value MakeRing(const Arguments& arguments) {
  const int64_t cells = vm::ToInteger(arguments[0]) / 3;
  const Value first = cell.New();
  Value last = first;
  for (int64_t i = 1; i <= cells; ++i) {
    auto* first_node = new Node;
    auto* second_node = new Node;
    cell_next.Set(last, node.New(std::unique_ptr<Node>(first_node)));
    node.New(std::unique_ptr<Node>(second_node));
    first_node->next = second_node;
    last = second_node->next_cell = i < cells ? cell.New() : first;
  }
  return first;
}

Value RingLength(const Arguments& arguments) {
  int64_t length = 0;
  Value at = arguments[0];
  do {
    ++length;
    at = cell_next.Get(at);
    if (node.IsInstance(at)) {
      length += 2;
      at = vm::ObjectOf<Node>(at).next->next_cell;
    }
  } while (at != arguments[0]);
  return vm::NewInteger(length);
}

// Each list is the only element of the next.
Value MakeNest(const Arguments& arguments) {
  Value list = vm::NewList({});
  for (int64_t i = 1; i < vm::ToInteger(arguments[0]); ++i) list = vm::NewList({list});
  return list;
}

// ---- What it hands out ----------------------------------------------------------------------

Value GreetSlot(Dart_Handle name) { return greet(vm::ValueOf(name)); }

int64_t CallHandlerSlot(int64_t (*handler)(void* peer), void* peer) {
  return vm::CallHandler(handler, peer) + 1;
}

bool CheckSlot(bool fail) {
  const Guard guard;
  if (fail) vm::ThrowError("The check failed.");
  return true;
}

Value Register(const Arguments& arguments) {
  *reinterpret_cast<TestSlots*>(vm::ToInteger(arguments[0])) = {
      vm::HandOut<GreetSlot>(), vm::HandOut<CallHandlerSlot>(), vm::HandOut<CheckSlot>()};
  return Value();
}

}  // namespace

void DescribeProgram(vm::ProgramImage& b) {
  using vm::kPatchable;

  auto& app = b.Library("package:app/main.dart");
  greet = app.Function("greet", b.Returns(b.String()).Takes({b.String()}), Greet, kPatchable);
  app.Function("greetTwice", b.Returns(b.String()).Takes({b.String()}), GreetTwice);
  app.Function("fail", b.Returns(b.Any()).Takes({b.String()}), Fail);
  app.Function("callHost", b.Returns(b.Any()).Takes({b.Any()}), CallHost);
  host_check = app.Native("hostCheck", b.Returns(b.Any()).Takes({b.Any()}), "Host::check");
  recurse = app.Function("recurse", b.Returns(b.Any()).Takes({b.Any()}), Recurse, kPatchable);
  add = app.Function("add", b.Returns(b.Int()).Takes({b.Int(), b.Int()}), Add, kPatchable);
  app.Function("makeAdder", b.Returns(b.Closure()).Takes({b.Int()}), MakeAdder);
  app.Function("attempt", b.Returns(b.Any()).Takes({b.Closure(), b.Any()}), Attempt);
  app.Function("guardsDestroyed", b.Returns(b.Int()), GuardsDestroyed);
  title = app.Variable("title", b.String(), FirstTitle);
  app.Function("heading", b.Returns(b.String()), Heading);
  app.Function("register", b.Returns(b.Any()).Takes({b.Int()}), Register);

  auto& objects = b.Library("package:app/objects.dart");
  total = objects.Variable("total", b.Int(), FirstTotal);
  counter = objects.Class("Counter")
                .Field("value", b.Int(), &counter_value)
                .Method("increment", Increment, kPatchable, &increment)
                .Method("incrementTwice", IncrementTwice)
                .Getter("doubled", b.Int(), Doubled, kPatchable)
                .StaticMethod("from", b.Returns(b.Any()).Takes({b.Int()}), NewCounter);
  objects.Class("Resettable").Extends(counter).Field("first", b.Int());
  objects.Class("Picture").NativeFields(2).Field("name", b.String().OrNull());
  cell = objects.Class("Cell").Field("next", b.Any(), &cell_next);
  node = objects.Class("Node").StandsForObjects();
  objects.Function("makeRing", b.Returns(b.Any()).Takes({b.Int()}), MakeRing);
  objects.Function("ringLength", b.Returns(b.Int()).Takes({b.Instance(cell)}), RingLength);
  objects.Function("makeNest", b.Returns(b.List()).Takes({b.Int()}), MakeNest);
  objects.Function("makeSpeaker", b.Returns(b.Any()).Takes({b.String()}), MakeSpeaker);
  objects.Function("lastWords", b.Returns(b.String()), LastWords);
  objects.Function("nodesAlive", b.Returns(b.Int()), NodesAlive);
}
