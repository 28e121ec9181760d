#include "lumet/updater/process_tests/disk_stepper.h"

#include <errno.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <poll.h>
#include <pthread.h>
#include <stddef.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <span>
#include <thread>

#include "base/diagnostics/check_error.h"
#include "base/time/time.h"
#include "testing/eventually.h"

namespace updater {
namespace {

constexpr base::TimeDelta kPatience = base::Minutes(5);
constexpr int kPollMilliseconds = 20;

constexpr int kNoDescriptor = -1;
constexpr struct Call {
  int number;
  int descriptor_argument;
  bool is_rename = false;
} kCalls[] = {
    {SYS_write, 0},
    {SYS_pwrite64, 0},
    {SYS_sendfile, 0},
    {SYS_copy_file_range, 2},
    {SYS_fsync, 0},
    {SYS_fdatasync, 0},
    {SYS_mkdirat, 0},
    {SYS_unlinkat, 0},
    {SYS_renameat, 0, true},
    {SYS_renameat2, 0, true},
#ifdef SYS_rename  // Newer architectures only have the system calls above.
    {SYS_rename, kNoDescriptor, true},
    {SYS_mkdir, kNoDescriptor},
    {SYS_unlink, kNoDescriptor},
    {SYS_rmdir, kNoDescriptor},
#endif
};

// Returns a seccomp filter for the given system calls. A thread that makes one of them is stopped
// until this test has answered the call. All other system calls run as usual.
std::vector<sock_filter> MakeFilter(std::span<const Call> calls) {
  std::vector<sock_filter> code = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
  for (const Call& call : calls) {
    code.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, static_cast<uint32_t>(call.number), 0, 1));
    code.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF));
  }
  code.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
  return code;
}

// Installs the filter for this thread and for all processes that it starts. Returns the file
// descriptor through which the test answers the stopped system calls, or -1 on failure.
int InstallFilter(std::span<sock_filter> code) {
  const sock_fprog filter = {static_cast<unsigned short>(code.size()), code.data()};
  const auto install = [&] {
    return static_cast<int>(
        syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_NEW_LISTENER, &filter));
  };
  const int listener = install();
  return listener < 0 && prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 ? install() : listener;
}

bool IsFileOfInterest(int descriptor, std::string_view path) {
  return descriptor > STDERR_FILENO && path.starts_with('/') && !path.starts_with("/dev/") &&
         !path.ends_with(".log") && !path.ends_with(".jsonl");
}

// Returns whether the child has ended. Its exit code can still be collected later.
bool HasEnded(const base::Process& child) {
  siginfo_t info = {};
  return waitid(P_PID, child.Pid(), &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0;
}

}  // namespace

bool DiskStepper::IsAvailable() {
  bool is_available = false;
  std::vector<sock_filter> code = MakeFilter({});
  std::thread([&] { is_available = base::ScopedFD(InstallFilter(code)).is_valid(); }).join();
  return is_available;
}

DiskStepper::DiskStepper(ScratchMachine& machine, const std::vector<std::string>& argv)
    : machine_(machine) {
  // A filter can't be removed again. So it is installed on a separate thread, which only starts the
  // program. The filter also stops the system calls of that thread, so they have to be answered
  // until the thread has ended. A sanitizer, for example, writes to pipes at the end of a thread.
  constexpr int kNotYet = -2;
  std::atomic<int> listener = kNotYet;
  std::vector<sock_filter> code = MakeFilter(kCalls);
  std::function<void()> start = [&] {
    listener = InstallFilter(code);
    program_ = machine.Start(argv);
  };
  const auto run = [](void* function) -> void* {
    (*static_cast<std::function<void()>*>(function))();
    return nullptr;
  };
  pthread_t starter;
  CHECK(pthread_create(&starter, nullptr, run, &start) == 0);
  CHECK(testing::Eventually([&] { return listener != kNotYet; }));
  listener_.reset(listener);
  CHECK(listener_.is_valid());
  while (pthread_tryjoin_np(starter, nullptr) != 0) {
    if (WaitForCall()) TakeCall();
    AnswerCall(0);
  }
}

std::optional<DiskStepper::Step> DiskStepper::Next() {
  const base::TimeTicks deadline = base::TimeTicks::Now() + kPatience;
  // The loop ends only when two searches in a row have found no process. If a process starts
  // another one and then ends, a single search could miss both of them.
  for (int quiet_looks = 0; quiet_looks < 2 && base::TimeTicks::Now() < deadline;) {
    AnswerCall(0);
    if (!WaitForCall())
      quiet_looks =
          HasEnded(program_.process) && machine_.Processes().empty() ? quiet_looks + 1 : 0;
    else if (std::optional<Step> step = TakeCall())
      return step;
  }
  return std::nullopt;
}

void DiskStepper::Fail(int error) { AnswerCall(error); }

bool DiskStepper::WaitForCall() const {
  pollfd listener = {.fd = listener_.get(), .events = POLLIN};
  return poll(&listener, 1, kPollMilliseconds) > 0 && (listener.revents & POLLIN);
}

std::optional<DiskStepper::Step> DiskStepper::TakeCall() {
  seccomp_notif request = {};
  // The `ioctl` fails if the process that made the system call has been killed in the meantime.
  if (ioctl(listener_.get(), SECCOMP_IOCTL_NOTIF_RECV, &request) != 0) return std::nullopt;
  held_call_ = request.id;

  const Call& call = *std::ranges::find(kCalls, request.data.nr, &Call::number);
  const int descriptor = call.descriptor_argument == kNoDescriptor
                             ? kNoDescriptor
                             : static_cast<int>(request.data.args[call.descriptor_argument]);
  if (descriptor < 0) return Step{.is_rename = call.is_rename};
  const std::string place = ScratchMachine::ReadProcessLink(static_cast<pid_t>(request.pid),
                                                            "fd/" + std::to_string(descriptor));
  if (!IsFileOfInterest(descriptor, place)) return std::nullopt;
  return Step{call.is_rename, place};
}

void DiskStepper::AnswerCall(int error) {
  if (!held_call_) return;
  seccomp_notif_resp answer = {.id = *held_call_, .error = -error};
  if (!error) answer.flags = SECCOMP_USER_NOTIF_FLAG_CONTINUE;
  ioctl(listener_.get(), SECCOMP_IOCTL_NOTIF_SEND, &answer);
  held_call_.reset();
}

}  // namespace updater
