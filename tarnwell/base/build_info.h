#pragma once

// Of which sources this was built: for scripts, and for whoever looks into a program's file.
namespace tarnwell::base {

inline constexpr char kVersion[] = "1.4.0";
extern const char* const kTarnwellRevision;  // 40 hexadecimal digits each.
extern const char* const kEngineRevision;
extern const char* const kUserAgent;

}  // namespace tarnwell::base
