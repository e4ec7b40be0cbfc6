#include "engine_changes/runtime/vm/reload_reasons.h"

#include "engine/vm/resolver.h"
#include "tarnwell/base/json_text.h"

namespace vm {

void ReasonForCancelling::AppendTo(std::string& report) const {
  report += ",\"";
  report += key();
  report += "\":{\"message\":\"";
  report += tarnwell::base::EscapedForJson(message_);
  report += "\"}";
}

namespace {

// Whether instances would need other ordinary words in front of the class's own.
bool HasOtherInheritedWords(const ProgramReloadContext& context, const Class& old,
                            const Class& replacement) {
  if (old.superclass == replacement.superclass) return false;
  const auto words = [&](Value superclass, bool as_it_was) -> uint64_t {
    auto* klass = As<Class>(superclass);
    if (!klass) return 1;
    const Class* before = as_it_was ? context.OldClassOrNull(*klass) : nullptr;
    return (before ? before : klass)->ordinary_words;
  };
  return words(old.superclass, true) != 1 || words(replacement.superclass, false) != 1;
}

}  // namespace

std::unique_ptr<ReasonForCancelling> CheckReplacement(IsolateGroup& group,
                                                      const ProgramReloadContext& context,
                                                      const Class& old, Class& replacement) {
  const auto reason = [](std::string message) {
    return std::make_unique<ClassReasonForCancelling>(std::move(message));
  };
  // What nobody has read yet has no instances, and nothing is known to compare with.
  if (old.state != Class::State::kComplete) return nullptr;
  const std::string name = MemberText(old.name);
  if (old.is_enum != replacement.is_enum) {
    return reason(old.is_enum ? "Enum class cannot be redefined to be a non-enum class: " + name
                              : "Class cannot be redefined to be a enum class: " + name);
  }
  if (old.own_type_parameters != replacement.own_type_parameters) {
    return reason("Limitation: type parameters have changed for " + name);
  }
  try {
    CompleteClass(group, replacement);
  } catch (const ProgramError& error) {
    return reason(error.what());
  }
  if (old.is_const && !replacement.is_const) {
    return reason("Const class cannot become non-const: " + name);
  }
  if (old.native_fields != replacement.native_fields) {
    return reason("Number of native fields changed in " + name);
  }
  // The machine itself knows where the parts of these lie.
  const auto is_prefinalized = [](const Class& klass) { return klass.id < kFirstProgramClass; };
  if (is_prefinalized(old)) {
    const std::string other = MemberText(replacement.name);
    const auto size_of = [](const Class& klass) {
      return std::to_string(klass.instance_words * sizeof(Value));
    };
    if (!is_prefinalized(replacement)) {
      return reason("Original class ('" + name + "') is prefinalized and replacement class ('" +
                    other + "') is not ");
    }
    if (old.instance_words != replacement.instance_words) {
      return reason("Instance size mismatch between '" + name + "' (" + size_of(old) +
                    ") and replacement '" + other + "' ( " + size_of(replacement) + ")");
    }
  }
  if (HasOtherInheritedWords(context, old, replacement)) {
    return reason("[halvex] Class '" + name + "' cannot be morphed safely");
  }
  return nullptr;
}

}  // namespace vm
