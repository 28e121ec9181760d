/*
 * Tests crash reports across processes, and crash keys and stack walks within one. For a report,
 * the parent starts the child `Dying` with a pipe as descriptor `kReportFd`. The child writes one
 * report without crashing, then dies in the requested way. The parent reads the pipe to its end,
 * parses the text and compares it with the child's end. The crash key "caller" carries the address
 * of `Call`, which the parent looks for among the frames.
 */
#include "base/diagnostics/crash_reporter.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <thread>
#include <utility>
#include <vector>

#include "base/diagnostics/check_error.h"
#include "base/diagnostics/crash_key.h"
#include "base/diagnostics/stack_trace.h"
#include "base/diagnostics/stack_walk.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "testing/child.h"
#include "testing/output.h"

namespace base {
namespace {

constexpr int kReportFd = 10;

using Report = std::multimap<std::string, std::string>;

std::vector<Report> ParseReports(const std::string& text) {
  std::vector<Report> reports;
  for (const std::string& line : testing::LinesOf(text)) {
    if (line.starts_with("crash-report ")) reports.emplace_back();
    // A line without a space, such as "end", gets an empty value: `space` becomes 3, and the
    // second `substr` starts at min(4, 3) = 3. Starting at 4 would throw.
    const size_t space = std::min(line.find(' '), line.size());
    reports.back().emplace(line.substr(0, space), line.substr(std::min(space + 1, line.size())));
  }
  return reports;
}

[[gnu::noinline]] void CallDirectly(void (*function)()) {
  function();
  // Keeps the call above from becoming a tail call, which would remove this function's frame from
  // the stack.
  asm volatile("");
}

// Stack traces in these tests must contain this function. It doesn't call `function` directly: if a
// function crashes before it has created its own stack frame, the trace leaves out the direct
// caller.
[[gnu::noinline]] void Call(void (*function)()) {
  CallDirectly(function);
  asm volatile("");
}

// A return address lies behind the call instruction, so it is greater than the function's start.
// The limit assumes a small function: for 0x1000, addresses up to 0x10C7 match.
bool IsIn(uintptr_t function, uintptr_t address) {
  return address > function && address < function + 200;
}

// Never ends if it starts with 0, since each level copies that value. The volatile array takes at
// least 400 bytes per level, and the addition after the call prevents a tail call.
[[gnu::noinline]] int Recurse(volatile int* previous) {
  volatile int local[100] = {*previous};
  return *previous < 0 ? 0 : Recurse(local) + local[0];
}

__attribute__((no_sanitize("thread"))) void WriteToNowhere() {
  int* volatile nowhere = reinterpret_cast<int*>(64);
  *nowhere = 1;
}

void UseUpStack() {
  int start = 0;
  Recurse(&start);
}

// `name` selects the entry in the child, and `signal` is what the parent expects. The logged check
// must stay first, since the test looks for it at `kDeaths[0]`.
constexpr struct {
  const char* name;
  void (*run)();
  int signal;
} kDeaths[] = {
    {"logged check", [] { CHECK_LOGGED(kReportFd == 0) << "a\\b\n"; }, testing::kFailedCheckSignal},
    {"silent check", [] { CHECK(kReportFd == 0); }, testing::kFailedCheckSignal},
    {"bad pointer", &WriteToNowhere, SIGSEGV},
    {"wild jump", [] { reinterpret_cast<void (*)()>(64)(); }, SIGSEGV},
    {"abort", [] { abort(); }, SIGABRT},
    {"endless recursion", &UseUpStack, SIGSEGV},
};

// Starts a second thread that first writes a report without crashing, and then crashes in the way
// that argv[0] names.
TEST_CHILD(Dying) {
  // Must come before `InstallCrashReporter`, which initialises the crash keys and so makes
  // allocation possible.
  CHECK(!AllocateCrashKeyString("too early", CrashKeySize::k32));
  // With the default action, an unguarded write to a pipe without a reader would end the child by
  // SIGPIPE, and `EndsTheProcessAlsoWhenNobodyReads` would see the wrong signal.
  signal(SIGPIPE, SIG_DFL);
  InstallCrashReporter(ScopedFD(kReportFd));
  const ScopedCrashKeyString key(AllocateCrashKeyString("caller", CrashKeySize::k32),
                                 NumberToString(reinterpret_cast<uintptr_t>(&Call)));
  std::thread([&] {
    const ThreadStackScope stack;
    Call([] { DumpWithoutCrashing(); });
    for (const auto& death : kDeaths)
      if (argv[0] == death.name) Call(death.run);
  }).join();
  return 0;
}

std::string Get(const Report& report, const std::string& name) {
  const auto line = report.find(name);
  return line == report.end() ? "missing" : line->second;
}

// The space after the name keeps it from matching a longer key with the same beginning.
std::string GetKey(const Report& report, const std::string& name) {
  const auto [begin, end] = report.equal_range("key");
  for (auto line = begin; line != end; ++line)
    if (line->second.starts_with(name + " ")) return line->second.substr(name.size() + 1);
  return "missing";
}

// Returns whether the stack in the report contains the function `Call`, through which the tests
// call code that crashes or writes a report. The crash key "caller" contains the address of `Call`.
bool ShowsCaller(const Report& report) {
  const uintptr_t caller = std::stoull(GetKey(report, "caller"));
  const auto [begin, end] = report.equal_range("frame");
  return std::any_of(begin, end, [caller](const auto& line) {
    return IsIn(caller, std::stoull(line.second, nullptr, 16));
  });
}

TEST(CrashReporterTest, ReportsDumpsAndEveryKindOfDeath) {
  for (const auto& death : kDeaths) {
    SCOPED_TRACE(death.name);
    Pipe pipe;
    testing::Child child("Dying", {death.name}, {.fds = {{pipe.write_end.get(), kReportFd}}});
    // Otherwise the parent itself would keep the pipe open for writing, and `ReadAll` would never
    // reach the end.
    pipe.write_end.reset();
    const std::vector<Report> reports = ParseReports(testing::ReadAll(pipe.read_end.get()));
    const std::string process = std::to_string(child.pid());
    EXPECT_EQ(child.Wait(), -death.signal);

    ASSERT_EQ(reports.size(), 2u);
    for (const Report& report : reports) {
      EXPECT_EQ(Get(report, "process"), process);
      EXPECT_EQ(Get(report, "end"), "");
      EXPECT_GT(report.count("map"), 1u);
    }
    EXPECT_EQ(Get(reports[0], "signal"), "0");
    EXPECT_EQ(GetKey(reports[0], "DumpWithoutCrashing-file"),
              "base/diagnostics/crash_reporter_test.cc");
    EXPECT_TRUE(ShowsCaller(reports[0]));
    EXPECT_EQ(Get(reports[1], "signal"), std::to_string(death.signal));
    EXPECT_EQ(GetKey(reports[1], "DumpWithoutCrashing-file"), "missing");
    if (death.run == kDeaths[0].run) {
      EXPECT_THAT(GetKey(reports[1], "LOG_FATAL"),
                  testing::EndsWith(": Check failed: kReportFd == 0. a\\x5Cb\\x0A"));
    }
    // Endless recursion fills the trace with inner frames before it gets to `Call`, so a full
    // trace is accepted as well.
    const bool too_deep = reports[1].count("frame") == StackTrace::kMaxFrames;
    EXPECT_TRUE(too_deep || ShowsCaller(reports[1]));
  }
}

TEST(CrashReporterTest, EndsTheProcessAlsoWhenNobodyReads) {
  for (const bool reader_is_gone : {true, false}) {
    Pipe pipe;
    const int write_end = pipe.write_end.get();
    if (reader_is_gone) {
      pipe.read_end.reset();
    } else {
      // Fills the pipe to its capacity, so that the child finds no room although a reader still
      // exists.
      const std::string full(static_cast<size_t>(fcntl(write_end, F_GETPIPE_SZ)), 'x');
      ASSERT_TRUE(WriteAll(write_end, AsByteSpan(full)));
    }
    testing::Child child("Dying", {"silent check"}, {.fds = {{write_end, kReportFd}}});
    EXPECT_EQ(child.Wait(), -testing::kFailedCheckSignal);
  }
}

TEST(CrashKeyTest, HoldsWhatFits) {
  InitializeCrashKeys();
  EXPECT_FALSE(AllocateCrashKeyString("odd", static_cast<CrashKeySize>(128)));
  CrashKeyString* const key = AllocateCrashKeyString("test", CrashKeySize::k256);
  EXPECT_EQ(key->length(), 0u);
  {
    // The value has 257 characters, one too many: "b" lands at index 255 and "c" is cut off.
    const ScopedCrashKeyString scope(key, std::string(255, 'a') + "bc");
    EXPECT_EQ(key->length(), 256u);
    EXPECT_EQ(key->at(255), 'b');
    SetCrashKeyString(key, "x");
    EXPECT_EQ(key->length(), 1u);
    EXPECT_EQ(CrashKeyString::First(), key);
    // Setting a key again must not link it to itself, or a walk along `next` wouldn't end.
    EXPECT_NE(key->next(), key);
  }
  EXPECT_EQ(key->length(), 0u);
  const ScopedCrashKeyString none(nullptr, "ignored");
}

TEST(StackTraceTest, FollowsTheCallers) {
  static bool found;
  const auto trace = [] {
    const StackTrace trace;
    found =
        std::any_of(trace.addresses().begin(), trace.addresses().end(), [](const void* address) {
          return IsIn(reinterpret_cast<uintptr_t>(&Call), reinterpret_cast<uintptr_t>(address));
        });
  };
  Call(trace);
  EXPECT_TRUE(std::exchange(found, false));
  std::thread([&trace] { Call(trace); }).join();
  EXPECT_TRUE(found);

  // `qsort` in the C library may have no frame pointers. Then the trace may end there, but must not
  // contain wrong addresses.
  int numbers[] = {3, 1, 2};
  qsort(numbers, 3, sizeof(int), [](const void* a, const void* b) {
    const StackTrace trace;
    EXPECT_GE(trace.addresses().size(), 2u);
    EXPECT_LE(trace.addresses().size(), StackTrace::kMaxFrames);
    return *static_cast<const int*>(a) - *static_cast<const int*>(b);
  });
}

TEST(StackTraceTest, PrintsALineForEachFrame) {
  // Only 250 of the 300 addresses are printed. Each is the function's first byte, hence "+0"
  // below.
  const std::vector<const void*> addresses(300, reinterpret_cast<const void*>(&InitLogging));
  const std::string text = StackTrace(addresses).ToString();
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 250);
  EXPECT_THAT(text.substr(0, text.find('\n')),
              testing::HasSubstr("(base::InitLogging(base::LoggingSettings const&)+0"));
  EXPECT_EQ(StackTrace(std::span<const void*>()).ToString(), "");
}

TEST(StackTraceTest, StopsAtABrokenChain) {
  alignas(16) uintptr_t stack[64] = {};
  const uintptr_t start = reinterpret_cast<uintptr_t>(stack);
  const uintptr_t end = start + sizeof(stack);
  constexpr uintptr_t kCode = 0x400000;
  // A frame is two words: the address of the caller's frame, then the return address. The second
  // frame must lie above the first, be aligned and fit below `stack_end`: `end - 16` leaves room
  // for its 16 bytes, `end - 8` doesn't. Adding 16 to `UINTPTR_MAX - 7` would overflow, and a step
  // of 200000 bytes is too long.
  const struct {
    uintptr_t second_frame;
    uintptr_t return_address;
    uintptr_t stack_end;
    size_t frames;
  } kCases[] = {
      {start + 64, kCode, end, 2},      {end - 16, kCode, end, 2},
      {end - 8, kCode, end, 1},         {start + 64, kCode, 0, 1},
      {start, kCode, end, 1},           {start + 60, kCode, end, 1},
      {start + 64, 0x7fff, end, 1},     {0, kCode, end, 1},
      {UINTPTR_MAX - 7, kCode, end, 1}, {start + 200000, kCode, UINTPTR_MAX, 1},
  };
  for (const auto& expected : kCases) {
    std::fill(std::begin(stack), std::end(stack), 0);
    stack[0] = expected.second_frame;
    stack[1] = kCode;
    // Writes the second frame only where it fits into `stack`. Its zero ends the chain there.
    if (expected.second_frame > start && expected.second_frame <= end - 16) {
      const uintptr_t frame[2] = {0, expected.return_address};
      memcpy(reinterpret_cast<char*>(expected.second_frame), frame, sizeof(frame));
    }
    const void* frames[8];
    EXPECT_EQ(WalkFramePointers(start, expected.stack_end, 0, frames), expected.frames)
        << std::hex << expected.second_frame - start;
  }
}

}  // namespace
}  // namespace base
