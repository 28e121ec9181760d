#include "base/diagnostics/stack_trace.h"

#include <cxxabi.h>
#include <execinfo.h>
#include <pthread.h>
#include <stdlib.h>

#include <algorithm>
#include <memory>
#include <ostream>
#include <sstream>

#include "base/core/check.h"
#include "base/diagnostics/stack_walk.h"

namespace base {
namespace {

constexpr uintptr_t kLargestFrame = 100000;
constexpr uintptr_t kLowestCode = 0x8000;

constinit thread_local uintptr_t t_stack_end = 0;

struct Free {
  void operator()(void* memory) const { free(memory); }
};

// Returns the end of the calling thread's stack, or 0 on failure. This function isn't safe in
// signal handlers: `pthread_getattr_np` allocates memory, and on the main thread it also opens a
// file.
uintptr_t LookUpStackEnd() {
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
  void* lowest = nullptr;
  size_t size = 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  return reinterpret_cast<uintptr_t>(lowest) + size;
}

// Replaces the mangled C++ names in `line` by readable ones.
std::string Demangle(std::string line) {
  constexpr char kNameCharacters[] =
      "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
  size_t at = 0;
  while ((at = line.find("_Z", at)) != std::string::npos) {
    const size_t end = std::min(line.find_first_not_of(kNameCharacters, at), line.size());
    const std::string mangled = line.substr(at, end - at);
    int status = 0;
    const std::unique_ptr<char, Free> name(
        abi::__cxa_demangle(mangled.c_str(), nullptr, nullptr, &status));
    if (name) {
      line.replace(at, mangled.size(), name.get());
      at += std::string_view(name.get()).size();
    } else {
      at += 2;
    }
  }
  return line;
}

}  // namespace

uintptr_t KnownStackEnd() { return t_stack_end; }

bool IsPlausibleFrame(uintptr_t frame_pointer, uintptr_t lowest, uintptr_t stack_end) {
  return frame_pointer >= lowest && frame_pointer % sizeof(void*) == 0 &&
         stack_end > 2 * sizeof(void*) && frame_pointer <= stack_end - 2 * sizeof(void*);
}

// The sanitizers don't check this function. If the chain of frames is broken, it may read parts of
// the stack that the sanitizers forbid to read.
__attribute__((noinline, no_sanitize("address"), no_sanitize("thread"))) size_t WalkFramePointers(
    uintptr_t frame_pointer, uintptr_t stack_end, size_t skip, std::span<const void*> frames) {
  size_t count = 0;
  while (count < frames.size()) {
    const uintptr_t* const frame = reinterpret_cast<const uintptr_t*>(frame_pointer);
    if (skip > 0) {
      --skip;
    } else {
      frames[count++] = reinterpret_cast<const void*>(frame[1]);
    }
    const uintptr_t next = frame[0];
    if (!IsPlausibleFrame(next, frame_pointer + 1, stack_end) ||
        next - frame_pointer > kLargestFrame ||
        reinterpret_cast<const uintptr_t*>(next)[1] < kLowestCode) {
      break;
    }
    frame_pointer = next;
  }
  return count;
}

__attribute__((noinline)) size_t CollectStackTrace(std::span<const void*> frames, size_t skip) {
  if (t_stack_end == 0) t_stack_end = LookUpStackEnd();
  const size_t count = WalkFramePointers(reinterpret_cast<uintptr_t>(__builtin_frame_address(0)),
                                         t_stack_end, skip, frames);
  // Prevents a tail call of `WalkFramePointers`, which would remove this function's frame from the
  // stack before the walk.
  asm volatile("");
  return count;
}

StackTrace::StackTrace(size_t max_frames)
    : count_(CollectStackTrace(std::span(frames_).first(std::min(max_frames, kMaxFrames)))) {}

StackTrace::StackTrace(std::span<const void* const> addresses)
    : count_(std::min(addresses.size(), kMaxFrames)) {
  std::copy_n(addresses.begin(), count_, frames_);
}

std::string StackTrace::ToString() const {
  std::ostringstream out;
  out << *this;
  return std::move(out).str();
}

std::ostream& operator<<(std::ostream& out, const StackTrace& trace) {
  OutputStackTraceFrames(trace.addresses(), "", out);
  return out;
}

void OutputStackTraceFrames(std::span<const void* const> frames, const char* prefix,
                            std::ostream& out) {
  const int count = static_cast<int>(std::min(frames.size(), StackTrace::kMaxFrames));
  const std::unique_ptr<char*, Free> lines(
      backtrace_symbols(const_cast<void* const*>(frames.data()), count));
  if (!lines) return;
  for (int i = 0; i < count; ++i) out << prefix << Demangle(lines.get()[i]) << '\n';
}

ThreadStackScope::ThreadStackScope() {
  if (t_stack_end == 0) t_stack_end = LookUpStackEnd();
  const stack_t signal_stack = {.ss_sp = signal_stack_, .ss_size = sizeof(signal_stack_)};
  CHECK(sigaltstack(&signal_stack, &previous_signal_stack_) == 0);
}

ThreadStackScope::~ThreadStackScope() { CHECK(sigaltstack(&previous_signal_stack_, nullptr) == 0); }

}  // namespace base
