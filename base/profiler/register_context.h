#ifndef BASE_PROFILER_REGISTER_CONTEXT_H_
#define BASE_PROFILER_REGISTER_CONTEXT_H_

#include <stdint.h>

namespace base {

// The registers of a stopped x86-64 thread.
struct RegisterContext {
  uintptr_t rax, rbx, rcx, rdx, rdi, rsi, rbp, rsp;
  uintptr_t r8, r9, r10, r11, r12, r13, r14, r15;
  uintptr_t rip, rflags, cs, fs, gs;
};

// The registers that keep their values across function calls. They may contain addresses in the
// stack, which must be adjusted when the stack is copied.
inline constexpr uintptr_t RegisterContext::*kRewritableRegisters[] = {
    &RegisterContext::rbx, &RegisterContext::rbp, &RegisterContext::rsp, &RegisterContext::r12,
    &RegisterContext::r13, &RegisterContext::r14, &RegisterContext::r15};

}  // namespace base

#endif  // BASE_PROFILER_REGISTER_CONTEXT_H_
