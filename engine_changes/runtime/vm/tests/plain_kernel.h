// Writes kernels without bytecode: declarations and constants. Like the other assembler it follows
// the format alone.
//
//   PlainKernel k;
//   auto& library = k.Library("package:app/main.dart");
//   library.fields.push_back({.name = "title", .flags = PlainKernel::kConstField, .marked = true,
//                             .value = k.Constant(k.Text("new"))});
//   const std::string kernel = k.Build();
#pragma once

#include <deque>
#include <map>
#include <string>
#include <vector>

#include "engine_changes/runtime/vm/tests/kernel_assembler.h"

class PlainKernel {
 public:
  enum FieldFlag { kFinalField = 1, kConstField = 2, kStaticField = 4, kLateField = 0x20 };
  enum ProcedureFlag {
    kStaticProcedure = 1,
    kAbstractProcedure = 2,
    kExternalProcedure = 4,
    kConstProcedure = 8,
  };
  enum LibraryFlag { kStrong = 4, kMixed = 8, kAgnostic = 12 };

  struct Field {
    std::string name = {};
    Bytes type = {};  // dynamic if empty
    int flags = 0;
    bool marked = false;
    int value = -1;         // a constant
    Bytes expression = {};  // in place of one
  };
  struct Procedure {
    std::string name = {};
    std::vector<Parameter> parameters = {};
    int flags = 0;
    bool marked = false;
    std::vector<int> annotations = {};  // constants
    Bytes result = {};
    Bytes inferred_type = {};  // a class, flags, and a constant if they tell of one
    int first_parameter_flags = 0;
    bool is_factory = false;
  };
  struct Class {
    std::string name = {};
    Bytes super_type = {};  // Object if empty
    std::vector<TypeParameterSpec> type_parameters = {};
    int flags = 0;  // 1 abstract, 2 enum
    bool force_patchable = false;
    std::vector<Field> fields = {};
    std::vector<Procedure> procedures = {};
  };
  struct LibraryNode {
    std::string url = {};
    int flags = kStrong;
    std::vector<std::string> imports = {};
    std::vector<Field> fields = {};
    std::vector<Procedure> procedures = {};
    std::deque<Class> classes = {};
    std::vector<int> used_scripts = {};
  };

  LibraryNode& Library(const std::string& url) { return libraries_.emplace_back(LibraryNode{url}); }

  // ---- Names ----
  Bytes String(const std::string& text);  // a reference to it
  // A reference to the name at the end of the path.
  Bytes Name(const std::vector<std::string>& path);
  Bytes ClassName(const std::string& library, const std::string& name) {
    return Name({library, name});
  }

  // ---- Types ----
  static Bytes Tag(int tag) { return Bytes(1, static_cast<char>(tag)); }
  static Bytes Dynamic() { return Tag(91); }
  Bytes SimpleType(const Bytes& klass, int nullability = 0) {
    return Tag(96) + Tag(nullability) + klass;
  }
  Bytes Core(const std::string& name, int nullability = 0) {
    return SimpleType(ClassName("dart:core", name), nullability);
  }
  static Bytes List(const std::vector<Bytes>& elements);

  // ---- Constants ----
  int Constant(const Bytes& encoded);  // its index
  Bytes Text(const std::string& text) { return Tag(4) + String(text); }
  static Bytes Integer(int number) { return Tag(2) + Tag(55) + UInt(0) + UInt(number); }
  // Fields as pairs of a path and a constant.
  Bytes Instance(const Bytes& klass, const std::vector<std::pair<Bytes, int>>& fields);
  int Pragma(const std::string& name, int options = -1);

  std::string Build();

  std::vector<std::string> scripts = {"package:app/update.dart"};  // everything is in the first
  bool has_lines = true;  // whether it tells where the lines of its scripts start

 private:
  Bytes FieldBytes(const std::vector<std::string>& owner, const Field& field, uint32_t offset);
  Bytes ProcedureBytes(const std::vector<std::string>& owner, const Procedure& procedure,
                       uint32_t offset);
  Bytes ClassBytes(const std::string& library, const Class& klass, uint32_t offset);
  Bytes LibraryBytes(const LibraryNode& library, uint32_t offset);

  std::deque<LibraryNode> libraries_;
  std::map<std::string, int> strings_;
  std::vector<std::string> string_order_;
  std::map<std::vector<std::string>, int> names_;
  Bytes name_table_;
  Bytes constants_;
  Bytes constant_offsets_;
  int constant_count_ = 0;
  // By tag: offsets of nodes, each with that of its payload.
  std::map<std::string, std::vector<std::pair<uint32_t, uint32_t>>> metadata_;
  Bytes payloads_ = Tag(0);  // of those whose presence is all that they say
};
