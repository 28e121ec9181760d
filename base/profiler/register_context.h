#ifndef BASE_PROFILER_REGISTER_CONTEXT_H_
#define BASE_PROFILER_REGISTER_CONTEXT_H_

#include <stdint.h>

// `RegisterContext` contains the registers of a stopped thread. Its functions return those
// registers that x86-64 and ARM64 both have, but under different names.
//
// `kRewritableRegisters` are the registers that keep their values across function calls. They may
// contain addresses in the stack, which must be adjusted when the stack is copied.
namespace base {

#if defined(__x86_64__)

struct RegisterContext {
  uintptr_t rax, rbx, rcx, rdx, rdi, rsi, rbp, rsp;
  uintptr_t r8, r9, r10, r11, r12, r13, r14, r15;
  uintptr_t rip, rflags, cs, fs, gs;

  uintptr_t& instruction_pointer() { return rip; }
  uintptr_t& stack_pointer() { return rsp; }
  uintptr_t& frame_pointer() { return rbp; }
};

inline constexpr uintptr_t RegisterContext::*kRewritableRegisters[] = {
    &RegisterContext::rbx, &RegisterContext::rbp, &RegisterContext::rsp, &RegisterContext::r12,
    &RegisterContext::r13, &RegisterContext::r14, &RegisterContext::r15};

#else

struct RegisterContext {
  uintptr_t x0, x1, x2, x3, x4, x5, x6, x7, x8, x9, x10, x11, x12, x13, x14, x15, x16, x17, x18;
  uintptr_t x19, x20, x21, x22, x23, x24, x25, x26, x27, x28, fp, lr;
  uintptr_t sp, pc, pstate;

  uintptr_t& instruction_pointer() { return pc; }
  uintptr_t& stack_pointer() { return sp; }
  uintptr_t& frame_pointer() { return fp; }
};

inline constexpr uintptr_t RegisterContext::*kRewritableRegisters[] = {
    &RegisterContext::x19, &RegisterContext::x20, &RegisterContext::x21, &RegisterContext::x22,
    &RegisterContext::x23, &RegisterContext::x24, &RegisterContext::x25, &RegisterContext::x26,
    &RegisterContext::x27, &RegisterContext::x28, &RegisterContext::fp,  &RegisterContext::sp};

#endif

}  // namespace base

#endif  // BASE_PROFILER_REGISTER_CONTEXT_H_
