#pragma once

#include <cstdint>
#include <functional>

#define ENGINE_EXPORT __attribute__((visibility("default")))

// Gets what programs and their virtual machine print: severity, tag and text.
namespace fml {

using EngineLogHandler = std::function<void(int severity, const char* tag, const char* text)>;
ENGINE_EXPORT void SetEngineLogHandler(EngineLogHandler handler);
ENGINE_EXPORT EngineLogHandler GetEngineLogHandler();

}  // namespace fml

// For Dart_SetLogHandler.
extern "C" ENGINE_EXPORT void DartLogHandler(int stream, const char* text);
