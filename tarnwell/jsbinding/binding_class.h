#pragma once

#include <v8.h>

#include <string>
#include <string_view>

#include "tarnwell/shadow/script_class.h"

namespace tarnwell::qp {

// Makes the rows of a class into what V8 calls.
v8::Local<v8::FunctionTemplate> MakeClassTemplate(v8::Isolate* isolate,
                                                  const binding::ScriptClass& script_class);

// A plain Error.
void ThrowError(v8::Isolate* isolate, std::string_view message);

// For members that need V8 itself.
const v8::FunctionCallbackInfo<v8::Value>& V8Arguments(binding::ScriptCall& call);
v8::Local<v8::Value> ValueOf(const binding::UnreadArgument& argument);

// As scripts turn it into one; throws ScriptError if that fails.
std::string ToText(v8::Isolate* isolate, v8::Local<v8::Value> value);

}  // namespace tarnwell::qp
