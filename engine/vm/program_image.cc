/*
 * Collects what a program declares, as plain descriptions; no runtime object is made here. An
 * image holds libraries, a library holds classes, and its own functions and variables lie as
 * static members in a class with an empty name. Calls on a class return that class, so that they
 * can be chained. References are numbers from a range that belongs to the image alone, handed out
 * while declaring, so code can hold them before the members they stand for exist.
 */
#include "engine/vm/include/program_image.h"

#include <algorithm>
#include <atomic>

#include "engine/vm/base.h"

namespace vm {
namespace {

// 1,048,576 numbers for each image. Members and classes are counted apart, so the first member and
// the first class of an image have the same number.
constexpr uint32_t kReferencesOfProgram = 1 << 20;

// The limit leaves room for whole ranges only, so that no reference can equal kNoReference. The
// second image, for example, gets program 1 and begins at 1048576.
uint32_t NextFirstReference() {
  static std::atomic<uint32_t> programs = 0;
  const uint32_t program = programs++;
  if (program >= kNoReference / kReferencesOfProgram) Fatal("Too many program images.");
  return program * kReferencesOfProgram;
}

}  // namespace

// ---- The image ------------------------------------------------------------------------------

ProgramImage::ProgramImage() : first_reference_(NextFirstReference()) {}

// Asking again for the same url gives the library that is there already, so a library can be
// declared in several steps.
LibraryDeclaration& ProgramImage::Library(std::string url) {
  const auto found = std::ranges::find(libraries_, url, &LibraryDeclaration::url_);
  return found != libraries_.end() ? *found : libraries_.emplace_back(*this, std::move(url));
}

uint32_t ProgramImage::NewReference() {
  // The check comes before the number is given out: the last one is first_reference_ + 1048575,
  // and one more would belong to the next image.
  if (references_ == kReferencesOfProgram) Fatal("The program image has too many members.");
  return first_reference_ + references_++;
}

// ClassAt takes the distance from the first number as a position among the program's classes, so
// numbers are given in the order of declaration and without gaps. The top-level class of a library
// takes one too.
ClassRef ProgramImage::NewClassReference() {
  if (classes_ == kReferencesOfProgram) Fatal("The program image has too many classes.");
  return {first_reference_ + classes_++};
}

// ---- Libraries ------------------------------------------------------------------------------

LibraryDeclaration::LibraryDeclaration(ProgramImage& image, std::string url)
    : image_(image), url_(std::move(url)), top_level_(image, "", image.NewClassReference()) {}

// Unlike Library, this doesn't look for the name: a second call with the same name declares a
// second class.
ClassDeclaration& LibraryDeclaration::Class(std::string name) {
  return classes_.emplace_back(image_, std::move(name), image_.NewClassReference());
}

FunctionRef LibraryDeclaration::Function(std::string name, Signature signature, CompiledCode code,
                                         Patching patching) {
  FunctionRef reference;
  // The reference is filled in during this call. It is kNoReference unless the function is
  // patchable.
  top_level_.StaticMethod(std::move(name), std::move(signature), code, patching, &reference);
  return reference;
}

FunctionRef LibraryDeclaration::Native(std::string name, Signature signature,
                                       std::string native_name) {
  const FunctionRef reference =
      Function(std::move(name), std::move(signature), nullptr, kPatchable);
  // Function has just put the declaration at the end, so back() is the one that gets the native
  // name.
  top_level_.functions_.back().native_name = std::move(native_name);
  return reference;
}

FieldRef LibraryDeclaration::Variable(std::string name, Type type, CompiledCode initializer) {
  FieldRef reference;
  top_level_.StaticField(std::move(name), type, initializer, &reference);
  return reference;
}

// ---- Classes --------------------------------------------------------------------------------

ClassDeclaration::ClassDeclaration(ProgramImage& image, std::string name, ClassRef reference)
    : image_(image), name_(std::move(name)), reference_(reference) {}

ClassDeclaration& ClassDeclaration::Extends(ClassRef superclass) {
  superclass_ = superclass;
  return *this;
}

ClassDeclaration& ClassDeclaration::NativeFields(int count) {
  native_fields_ = count;
  return *this;
}

ClassDeclaration& ClassDeclaration::StandsForObjects() {
  stands_for_objects_ = true;
  return *this;
}

ClassDeclaration& ClassDeclaration::Field(std::string name, Type type, FieldRef* reference) {
  // A field takes a number only if the caller wants its reference; for functions it is the
  // patching that decides.
  const uint32_t number = reference ? image_.NewReference() : kNoReference;
  if (reference) *reference = {number};
  fields_.push_back({std::move(name), type, false, nullptr, number});
  return *this;
}

ClassDeclaration& ClassDeclaration::StaticField(std::string name, Type type,
                                                CompiledCode initializer, FieldRef* reference) {
  // Field appends an instance field without an initializer; the lines below turn that last entry
  // into a static one.
  Field(std::move(name), type, reference);
  fields_.back().is_static = true;
  fields_.back().initializer = initializer;
  return *this;
}

ClassDeclaration& ClassDeclaration::Method(std::string name, CompiledCode code, Patching patching,
                                           FunctionRef* reference) {
  return Method(std::move(name), ProgramImage::Returns(ProgramImage::Any()), code, patching,
                reference);
}

ClassDeclaration& ClassDeclaration::Method(std::string name, Signature signature, CompiledCode code,
                                           Patching patching, FunctionRef* reference) {
  return Add({std::move(name), std::move(signature), FunctionDeclaration::Kind::kMethod, code, "",
              kNoReference},
             patching, reference);
}

ClassDeclaration& ClassDeclaration::StaticMethod(std::string name, Signature signature,
                                                 CompiledCode code, Patching patching,
                                                 FunctionRef* reference) {
  return Add({std::move(name), std::move(signature), FunctionDeclaration::Kind::kStatic, code, "",
              kNoReference},
             patching, reference);
}

ClassDeclaration& ClassDeclaration::Getter(std::string name, Type type, CompiledCode code,
                                           Patching patching, FunctionRef* reference) {
  return Add({std::move(name), ProgramImage::Returns(type), FunctionDeclaration::Kind::kGetter,
              code, "", kNoReference},
             patching, reference);
}

ClassDeclaration& ClassDeclaration::Add(FunctionDeclaration function, Patching patching,
                                        FunctionRef* reference) {
  // The number has to be set before the declaration is copied from and moved away: the caller and
  // the list must have the same one.
  if (patching == kPatchable) function.reference = image_.NewReference();
  if (reference) *reference = {function.reference};
  functions_.push_back(std::move(function));
  return *this;
}

}  // namespace vm
