#pragma once

#include <v8.h>

#include "tarnwell/shadow/script_class.h"

namespace tarnwell::qp {

// Makes the rows of a class into what V8 calls.
v8::Local<v8::FunctionTemplate> MakeClassTemplate(v8::Isolate* isolate,
                                                  const binding::ScriptClass& script_class);

// A plain Error.
void ThrowError(v8::Isolate* isolate, std::string_view message);

// For members that need V8 itself.
const v8::FunctionCallbackInfo<v8::Value>& V8Arguments(binding::ScriptCall& call);

}  // namespace tarnwell::qp
