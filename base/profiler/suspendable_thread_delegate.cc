#include "base/profiler/suspendable_thread_delegate.h"

#include <errno.h>
#include <limits.h>
#include <signal.h>
#include <stddef.h>
#include <string.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>

#include "base/core/check.h"
#include "base/core/lock.h"
#include "base/core/time_point.h"

// The program is linked with "-z now": the dynamic loader finds all library functions when the
// program starts. So no call here needs the loader's lock, which the stopped thread may hold.
namespace base {
namespace {

constexpr TimeDelta kAnswerTimeout = Seconds(1);

// FUTEX_WAIT and FUTEX_WAKE with FUTEX_PRIVATE_FLAG. The C library has no header for them.
constexpr int kFutexWait = 128;
constexpr int kFutexWake = 129;

// While no thread has to stop, `g_state` is 0. Otherwise it contains the id of the thread that has
// to stop. The signal handler on that thread first adds `kAnswering` to the id, and then replaces
// `kAnswering` by `kStopped`. If the handler starts or wakes up so late that `g_state` has changed
// meanwhile, it returns at once.
constexpr uint32_t kAnswering = 1u << 30;
constexpr uint32_t kStopped = 1u << 31;

// Held while a thread is stopped, so that only one thread is stopped at a time.
constinit Lock g_suspension_lock;
constinit std::atomic<uint32_t> g_state = 0;
constinit RegisterContext g_registers = {};

void SetState(uint32_t state) {
  g_state = state;
  syscall(SYS_futex, &g_state, kFutexWake, INT_MAX);
}

// Waits until `g_state` has another value than `state`. Returns false if this takes longer than
// `timeout`.
bool WaitWhileStateIs(uint32_t state, TimeDelta timeout = TimeDelta::Max()) {
  const TimeDelta deadline = ReadSystemClock(CLOCK_MONOTONIC) + timeout;
  while (g_state == state) {
    const TimeDelta left = deadline - ReadSystemClock(CLOCK_MONOTONIC);
    if (!left.is_positive()) return false;
    const timespec limit = left.ToTimeSpec();
    syscall(SYS_futex, &g_state, kFutexWait, state, left.is_max() ? nullptr : &limit);
  }
  return true;
}

RegisterContext ReadRegisters(const ucontext_t& context) {
#if defined(__x86_64__)
  const auto r = [&](int index) {
    return static_cast<uintptr_t>(context.uc_mcontext.gregs[index]);
  };
  const auto segment = [&](int index) { return r(REG_CSGSFS) >> (16 * index) & 0xFFFF; };
  return {r(REG_RAX), r(REG_RBX), r(REG_RCX), r(REG_RDX), r(REG_RDI), r(REG_RSI), r(REG_RBP),
          r(REG_RSP), r(REG_R8),  r(REG_R9),  r(REG_R10), r(REG_R11), r(REG_R12), r(REG_R13),
          r(REG_R14), r(REG_R15), r(REG_RIP), r(REG_EFL), segment(0), segment(2), segment(1)};
#else
  const mcontext_t& machine = context.uc_mcontext;
  RegisterContext registers;
  static_assert(sizeof(machine.regs) == offsetof(RegisterContext, sp));
  memcpy(&registers, machine.regs, sizeof(machine.regs));
  registers.sp = machine.sp;
  registers.pc = machine.pc;
  registers.pstate = machine.pstate;
  return registers;
#endif
}

void StopHereIfAsked(int, siginfo_t*, void* context) {
  const int saved_errno = errno;
  const auto id = static_cast<uint32_t>(gettid());
  if (uint32_t asked = id; g_state.compare_exchange_strong(asked, id | kAnswering)) {
    g_registers = ReadRegisters(*static_cast<const ucontext_t*>(context));
    SetState(id | kStopped);
    WaitWhileStateIs(id | kStopped);
  }
  errno = saved_errno;
}

// Returns the signal that stops a thread. The first call installs the signal's handler. The handler
// is never removed, since a signal may arrive long after it was sent.
int SuspendSignal() {
  static const int signal_number = [] {
    struct sigaction action = {};
    action.sa_sigaction = &StopHereIfAsked;
    action.sa_flags = SA_SIGINFO | SA_RESTART;
    // Blocks all signals, so that no other handler runs on the stopped thread.
    sigfillset(&action.sa_mask);
    CHECK(sigaction(SIGRTMIN, &action, nullptr) == 0);
    return SIGRTMIN;
  }();
  return signal_number;
}

class SuspendedBySignal final : public SuspendableThreadDelegate::ScopedSuspendThread {
 public:
  explicit SuspendedBySignal(uint32_t id) : was_successful_(Suspend(id)) {}
  ~SuspendedBySignal() override { SetState(0); }

  bool WasSuccessful() const override { return was_successful_; }

 private:
  static bool Suspend(uint32_t id) {
    const int signal_number = SuspendSignal();
    g_state = id;
    if (tgkill(getpid(), static_cast<pid_t>(id), signal_number) == 0)
      WaitWhileStateIs(id, kAnswerTimeout);
    if (uint32_t unanswered = id; g_state.compare_exchange_strong(unanswered, 0)) return false;
    return WaitWhileStateIs(id | kAnswering);
  }

  const AutoLock hold_{g_suspension_lock};
  const bool was_successful_;
};

}  // namespace

SuspendableThreadDelegateMac::SuspendableThreadDelegateMac(
    const SamplingProfilerThreadToken& thread)
    : thread_id_(thread.id) {
  // If the bounds of the stack can't be found, they stay 0, and the stack is never copied.
  pthread_attr_t attributes;
  if (pthread_getattr_np(thread.handle, &attributes) != 0) return;
  void* limit;
  size_t size;
  if (pthread_attr_getstack(&attributes, &limit, &size) == 0) {
    stack_limit_ = reinterpret_cast<uintptr_t>(limit);
    stack_base_ = stack_limit_ + size;
  }
  pthread_attr_destroy(&attributes);
}

std::unique_ptr<SuspendableThreadDelegate::ScopedSuspendThread>
SuspendableThreadDelegateMac::CreateScopedSuspendThread() {
  // A thread that stopped itself could never continue.
  CHECK(thread_id_ != PlatformThreadIdentity::CurrentId());
  return std::make_unique<SuspendedBySignal>(static_cast<uint32_t>(thread_id_));
}

bool SuspendableThreadDelegateMac::GetThreadContext(RegisterContext* context) {
  if (g_state != (thread_id_ | kStopped)) return false;
  *context = g_registers;
  return true;
}

}  // namespace base
