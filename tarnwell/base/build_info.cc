/*
 * Defines the revision strings and the user agent from macros given at compile time, and leaves
 * tagged copies in the binary.
 */
#include "tarnwell/base/build_info.h"

namespace tarnwell::base {

const char* const kTarnwellRevision = TARNWELL_REVISION;
const char* const kEngineRevision = ENGINE_REVISION;
// Adjacent literals are joined, so TARNWELL_REVISION must itself be a string literal.
const char* const kUserAgent = "tarnwell/1.4.0 (;" TARNWELL_REVISION ";)";

// Read by nobody but `strings`.
[[gnu::used]] static const char kBuildInfo[] = "ZT_BUILD_INFO";
[[gnu::used]] static const char kBuildVersion[] = "ZT_BUILD_VERSION : 1.4.0.";
[[gnu::used]] static const char kBuildRevision[] = "ZT_BUILD_REVISION : " TARNWELL_REVISION;
[[gnu::used]] static const char kBuildJob[] = "ZT_BUILD_JOB : tarnwell-#";

}  // namespace tarnwell::base
