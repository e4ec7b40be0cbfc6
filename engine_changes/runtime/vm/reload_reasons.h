// Why an update is taken back.
#pragma once

#include <memory>
#include <string>

#include "engine_changes/runtime/vm/program_reload_context.h"

namespace vm {

class ReasonForCancelling {
 public:
  explicit ReasonForCancelling(std::string message) : message_(std::move(message)) {}
  virtual ~ReasonForCancelling() = default;

  const std::string& ToString() const { return message_; }
  void AppendTo(std::string& report) const;

 protected:
  virtual const char* key() const { return "ReasonForCancelling"; }

 private:
  const std::string message_;
};

class ClassReasonForCancelling : public ReasonForCancelling {
 public:
  using ReasonForCancelling::ReasonForCancelling;

 protected:
  const char* key() const override { return "ClassReasonForCancelling"; }
};

// The first thing for which a class can't take the place of its old self, or null. Finalizes it.
std::unique_ptr<ReasonForCancelling> CheckReplacement(IsolateGroup& group,
                                                      const ProgramReloadContext& context,
                                                      const Class& old, Class& replacement);

}  // namespace vm
