#include "base/diagnostics/crash_reporter.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <limits.h>
#include <poll.h>
#include <signal.h>
#include <stdint.h>
#include <time.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <atomic>
#include <charconv>
#include <string_view>
#include <utility>

#include "base/allocator/partition_arena/reports.h"
#include "base/core/check.h"
#include "base/diagnostics/check_error.h"
#include "base/diagnostics/crash_key.h"
#include "base/diagnostics/logging.h"
#include "base/diagnostics/stack_trace.h"
#include "base/diagnostics/stack_walk.h"

// All code that reports a crash is safe in signal handlers: it uses no memory allocation, no locks
// and no stdio.
namespace base {
namespace {

constexpr int kFatalSignals[] = {SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP};
constexpr int kTimeoutInMilliseconds = 2000;

constinit std::atomic<int> g_fd = -1;
// True while a thread is writing a report. Stays true if that thread is crashing.
constinit std::atomic<bool> g_writing = false;
// The addresses that were passed to the newest `ScopedPostedFrom` of this thread, or null if there
// is no such object.
constinit thread_local const void* const* t_posted_from = nullptr;

class ReportWriter {
 public:
  explicit ReportWriter(int fd) : fd_(fd) {}
  ~ReportWriter() { Flush(); }

  void Add(char c) {
    if (size_ == sizeof(buffer_)) Flush();
    buffer_[size_++] = c;
  }
  void Add(std::string_view text) {
    for (const char c : text) Add(c);
  }
  void AddLine(std::string_view name, std::string_view value) {
    Add(name);
    Add(' ');
    Add(value);
    Add('\n');
  }
  void AddNumber(std::string_view name, uint64_t value) {
    char text[24];
    AddLine(name, {text, std::to_chars(text, text + sizeof(text), value).ptr});
  }
  void AddAddress(std::string_view name, const void* address) {
    char text[24] = "0x";
    const auto end =
        std::to_chars(text + 2, text + sizeof(text), reinterpret_cast<uintptr_t>(address), 16);
    AddLine(name, {text, end.ptr});
  }
  void AddEscaped(char c) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    const uint8_t byte = static_cast<uint8_t>(c);
    if (byte >= 0x20 && byte != 0x7f && byte != '\\') return Add(c);
    Add("\\x");
    Add(kDigits[byte >> 4]);
    Add(kDigits[byte & 15]);
  }

  // After an error or a timeout, the rest of the report is discarded.
  void Flush() {
    const char* next = buffer_;
    while (size_ > 0 && fd_ >= 0) {
      pollfd ready = {.fd = fd_, .events = POLLOUT};
      ssize_t written = 0;
      if (poll(&ready, 1, kTimeoutInMilliseconds) > 0) written = write(fd_, next, size_);
      if (written <= 0) {
        fd_ = -1;
        break;
      }
      next += written;
      size_ -= static_cast<size_t>(written);
    }
    size_ = 0;
  }

 private:
  int fd_;
  size_t size_ = 0;
  // If `poll` says that a pipe is ready, the pipe accepts this many bytes without blocking.
  char buffer_[PIPE_BUF];
};

void AddCrashKeys(ReportWriter& report) {
  for (const CrashKeyString* key = CrashKeyString::First(); key; key = key->next()) {
    const uint32_t length = key->length();
    if (length == 0) continue;
    report.Add("key ");
    report.Add(key->name());
    report.Add(' ');
    for (uint32_t i = 0; i < length; ++i) report.AddEscaped(key->at(i));
    report.Add('\n');
  }
}

void AddKeysOfHeap(ReportWriter& report) {
  for (const auto& [name, value] : partition_arena::ReportedValues()) {
    if (!name) continue;
    report.Add("key heap-");
    report.AddNumber(name, value);
  }
}

// Adds `line` to the report if it describes an executable mapping. `line` is a line of
// /proc/self/maps, such as "55d0c1a00000-55d0c1b00000 r-xp 00001000 08:01 1234 /usr/bin/name".
void AddMappingIfExecutable(ReportWriter& report, std::string_view line) {
  const size_t space = line.find(' ');
  if (space != std::string_view::npos && line.substr(space).starts_with(" r-x"))
    report.AddLine("map", line);
}

void AddMappings(ReportWriter& report) {
  const int fd = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
  if (fd < 0) return;
  char chunk[512];
  char line[512];
  size_t length = 0;
  ssize_t size;
  while ((size = read(fd, chunk, sizeof(chunk))) > 0) {
    for (const char c : std::string_view(chunk, static_cast<size_t>(size))) {
      if (c == '\n') {
        AddMappingIfExecutable(report, {line, length});
        length = 0;
      } else if (length < sizeof(line)) {
        line[length++] = c;
      }
    }
  }
  close(fd);
}

void AddPostedFrom(ReportWriter& report) {
  if (!t_posted_from) return;
  for (const void* const place : std::span(t_posted_from, ScopedPostedFrom::kPlaces))
    if (place) report.AddAddress("posted-from", place);
}

void AddFrames(ReportWriter& report, std::span<const void* const> frames) {
  for (const void* const frame : frames) report.AddAddress("frame", frame);
}

bool IsInProgramOrLibrary(const void* address) {
  dl_find_object object;
  return _dl_find_object(const_cast<void*>(address), &object) == 0;
}

// Stores the return addresses of the functions that have called the code at `code`. Uses the unwind
// tables, which libraries without frame pointers have as well. The C library finds these tables
// without locks and without allocating memory.
size_t UnwindFrom(const void* code, std::span<const void*> frames) {
  struct Search {
    const void* code;
    std::span<const void*> frames;
    bool found;
    size_t count;
  } search = {code, frames, false, 0};
  _Unwind_Backtrace(
      [](_Unwind_Context* context, void* argument) {
        Search& search = *static_cast<Search*>(argument);
        const void* const address = reinterpret_cast<const void*>(_Unwind_GetIP(context));
        if (!address) return _URC_END_OF_STACK;
        if (search.found) search.frames[search.count++] = address;
        search.found |= address == search.code;
        return search.count < search.frames.size() ? _URC_NO_REASON : _URC_END_OF_STACK;
      },
      &search);
  return search.count;
}

void AddInterruptedStack(ReportWriter& report, const ucontext_t& context) {
#if defined(__x86_64__)
  const uintptr_t code = static_cast<uintptr_t>(context.uc_mcontext.gregs[REG_RIP]);
  const uintptr_t stack = static_cast<uintptr_t>(context.uc_mcontext.gregs[REG_RSP]);
  const uintptr_t frame = static_cast<uintptr_t>(context.uc_mcontext.gregs[REG_RBP]);
#elif defined(__aarch64__)
  const uintptr_t code = context.uc_mcontext.pc;
  const uintptr_t stack = context.uc_mcontext.sp;
  const uintptr_t frame = context.uc_mcontext.regs[29];
#else
#error "Where are the registers?"
#endif
  const void* const address = reinterpret_cast<const void*>(code);
  report.AddAddress("frame", address);
  // Writes the first frame now. If the stack is damaged, reading it below may end the process. Then
  // the report contains at least this frame.
  report.Flush();
  const void* frames[StackTrace::kMaxFrames - 1];
  size_t count = 0;
  if (IsInProgramOrLibrary(address)) {
    count = UnwindFrom(address, frames);
  } else if (IsPlausibleFrame(frame, stack, KnownStackEnd())) {
    // The program has jumped to an address outside of all code. The unwinder has no table for it,
    // and would crash when it tries to read instructions there.
    count = WalkFramePointers(frame, KnownStackEnd(), 0, frames);
  }
  AddFrames(report, std::span(frames).first(count));
}

// Waits until no other thread is writing a report, but not longer than the timeout. If the timeout
// is negative, waits for as long as necessary.
void StartWriting(int timeout_in_milliseconds) {
  while (g_writing.exchange(true) && timeout_in_milliseconds-- != 0) {
    const timespec pause = {.tv_nsec = 1000000};
    nanosleep(&pause, nullptr);
  }
}

void AddHeader(ReportWriter& report, int signal, const void* address) {
  report.AddNumber("crash-report", 1);
  report.AddNumber("signal", static_cast<uint64_t>(signal));
  if (address) report.AddAddress("address", address);
  report.AddNumber("process", static_cast<uint64_t>(getpid()));
  report.AddNumber("thread", static_cast<uint64_t>(gettid()));
  report.AddNumber("time", static_cast<uint64_t>(time(nullptr)));
  AddCrashKeys(report);
  AddKeysOfHeap(report);
  AddMappings(report);
  AddPostedFrom(report);
}

void ReportDump() {
  constexpr int kNoTimeout = -1;
  const void* frames[StackTrace::kMaxFrames];
  const size_t count = CollectStackTrace(frames);
  StartWriting(kNoTimeout);
  {
    ReportWriter report(g_fd);
    AddHeader(report, 0, nullptr);
    AddFrames(report, std::span(frames).first(count));
    report.Add("end\n");
  }
  g_writing = false;
}

void ReportDeath(int signal, siginfo_t* information, void* context) {
  StartWriting(kTimeoutInMilliseconds);
  {
    ReportWriter report(g_fd);
    // Only faults have an address, not signals that a process has sent.
    AddHeader(report, signal, information->si_code > 0 ? information->si_addr : nullptr);
    AddInterruptedStack(report, *static_cast<const ucontext_t*>(context));
    report.Add("end\n");
  }
  // Sends the signal again, now with its default action, which ends the process. This happens when
  // this handler returns, because the signal is blocked until then.
  struct sigaction action = {};
  action.sa_handler = SIG_DFL;
  sigaction(signal, &action, nullptr);
  raise(signal);
}

}  // namespace

void InstallCrashReporter(ScopedFD fd) {
  CHECK(g_fd == -1);
  g_fd = fd.release();
  SurviveBrokenPipes();
  InitializeCrashKeys();
  SetDumpWithoutCrashingFunction(&ReportDump);

  struct sigaction action = {};
  action.sa_sigaction = &ReportDeath;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  // Since all signals are blocked in the handler, a fault in the handler ends the process at once.
  sigfillset(&action.sa_mask);
  for (const int signal : kFatalSignals) CHECK(sigaction(signal, &action, nullptr) == 0);
}

ScopedPostedFrom::ScopedPostedFrom(std::span<const void* const, kPlaces> places)
    : previous_(std::exchange(t_posted_from, places.data())) {}

ScopedPostedFrom::~ScopedPostedFrom() { t_posted_from = previous_; }

}  // namespace base
