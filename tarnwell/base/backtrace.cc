#include "tarnwell/base/backtrace.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <signal.h>
#include <unistd.h>
#include <unwind.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <ostream>
#include <string>

#include "tarnwell/base/logging.h"

namespace tarnwell::base {
namespace {

struct KnownSignal {
  int number;
  const char* name;
};
constexpr KnownSignal kKnownSignals[] = {
    {SIGABRT, "SIGABRT"}, {SIGFPE, "SIGFPE"},   {SIGBUS, "SIGBUS"},   {SIGSEGV, "SIGSEGV"},
    {SIGSYS, "SIGSYS"},   {SIGPIPE, "SIGPIPE"}, {SIGALRM, "SIGALRM"}, {SIGTERM, "SIGTERM"},
};

constexpr const char* kUnknownFrameName = "Unknown";

// The stack below the signal handler, the interrupted function first.
struct Backtrace {
  static constexpr size_t kMaxFrames = 256;

  Backtrace() { _Unwind_Backtrace(&Backtrace::AddFrame, this); }

  static _Unwind_Reason_Code AddFrame(_Unwind_Context* context, void* self) {
    auto& backtrace = *static_cast<Backtrace*>(self);
    int interrupted = 0;
    const uintptr_t address = _Unwind_GetIPInfo(context, &interrupted);
    // What came before are this code, the handler and the system's way into it.
    if (interrupted) {
      backtrace.size = 0;
    } else if (address == 0) {
      return _URC_END_OF_STACK;
    }
    if (backtrace.size == kMaxFrames) return _URC_END_OF_STACK;
    backtrace.addresses[backtrace.size++] = address;
    return _URC_NO_REASON;
  }

  uintptr_t addresses[kMaxFrames];
  size_t size = 0;
};

std::string FrameName(uintptr_t address) {
  Dl_info info;
  if (!dladdr(reinterpret_cast<void*>(address), &info) || !info.dli_sname) return kUnknownFrameName;
  int status = 0;
  std::unique_ptr<char, decltype(&std::free)> demangled(
      abi::__cxa_demangle(info.dli_sname, nullptr, nullptr, &status), &std::free);
  return demangled && status == 0 ? demangled.get() : info.dli_sname;
}

std::ostream& operator<<(std::ostream& stream, const Backtrace& backtrace) {
  for (size_t i = 0; i < backtrace.size; ++i) {
    const uintptr_t address = backtrace.addresses[i];
    // A return address may already belong to the next function.
    const uintptr_t inside = i == 0 ? address : address - 1;
    stream << "Frame " << i << ": " << reinterpret_cast<void*>(address) << " " << FrameName(inside)
           << "\n";
  }
  return stream;
}

std::string SignalName(int number) {
  for (const KnownSignal& known : kKnownSignals) {
    if (known.number == number) return known.name;
  }
  return std::to_string(number);
}

void UnblockSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  for (const KnownSignal& known : kKnownSignals) sigaddset(&signals, known.number);
  pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
}

void SignalHandler(int number) {
  // First of all, so that a fault in here ends the process at once.
  AttachSignalHandlers(false);
  UnblockSignals();
  // The report needs memory and locks, which the crashed thread may hold: don't wait for ever.
  alarm(5);
  TARNWELL_LOG(kError) << "Caught signal " << SignalName(number) << " during program execution.\n"
                       << Backtrace();
  raise(number);
}

}  // namespace

void AttachSignalHandlers(bool install) {
  for (const KnownSignal& known : kKnownSignals) {
    if (signal(known.number, install ? SignalHandler : SIG_DFL) == SIG_ERR) {
      TARNWELL_LOG(kError) << "Could not attach signal handler for " << known.number;
    }
  }
}

}  // namespace tarnwell::base
