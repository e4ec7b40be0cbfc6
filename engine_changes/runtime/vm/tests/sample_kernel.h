// A kernel with something of everything, for whoever wants to damage it.
#pragma once

#include "engine_changes/runtime/vm/tests/kernel_assembler.h"

inline constexpr char kSampleUrl[] = "package:app/sample.dart";

// `marked` gives its functions and fields the mark by which an update replaces others.
std::string SampleKernel(const std::string& url = kSampleUrl, bool marked = false);
