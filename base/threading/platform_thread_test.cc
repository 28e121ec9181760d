/*
 * Checks `PlatformThread` and the thread restrictions by looking at what the kernel and the name
 * manager report from inside real threads. Most tests pass a lambda to `RunOnThread`, which starts
 * a thread of the given type and joins it, so the lambda can use the locals of its test. The tests
 * of names and of failed starts also cover what is left when a thread has ended or never ran.
 */
#include "base/threading/platform_thread.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>

#include <functional>
#include <string>

#include "base/core/time_ticks.h"
#include "base/synchronization/waitable_event.h"
#include "base/threading/thread_id_name_manager.h"
#include "base/threading/thread_restrictions.h"

namespace base {
namespace {

struct FunctionDelegate : PlatformThread::Delegate {
  explicit FunctionDelegate(std::function<void()> function) : function(std::move(function)) {}
  void ThreadMain() override { function(); }
  const std::function<void()> function;
};

void RunOnThread(ThreadType type, std::function<void()> function) {
  FunctionDelegate delegate(std::move(function));
  PlatformThreadHandle handle;
  ASSERT_TRUE(PlatformThread::CreateWithType(0, &delegate, &handle, type));
  // The delegate lives on this stack, so the thread must have ended before this function returns.
  PlatformThread::Join(handle);
}

std::string SystemName() {
  char name[16];
  pthread_getname_np(pthread_self(), name, sizeof(name));
  return name;
}

TEST(PlatformThreadTest, KeepsNamesAsLongAsTheirThreads) {
  ThreadIdNameManager& names = ThreadIdNameManager::GetInstance();
  const std::string long_name(100, 'x');
  PlatformThreadId id = 0;
  const char* name = nullptr;
  RunOnThread(ThreadType::kDefault, [&] {
    id = PlatformThread::CurrentId();
    EXPECT_STREQ(names.GetName(id), "");
    PlatformThread::SetName(long_name);
    name = PlatformThread::GetName();
    // Compares pointers: both functions must return the same stored string.
    EXPECT_EQ(names.GetName(id), name);
    EXPECT_EQ(SystemName(), std::string(15, 'x'));
  });
  // The thread has ended, but the string must still be readable. Only the link from the id to the
  // name is gone, as the next line shows.
  EXPECT_EQ(name, long_name);
  EXPECT_STREQ(names.GetName(id), "");

  const std::string process_name = SystemName();
  PlatformThread::SetName("Main");
  EXPECT_STREQ(PlatformThread::GetName(), "Main");
  EXPECT_EQ(SystemName(), process_name);
}

// After a stack overflow, the signal handler that writes the crash report can't use the thread's
// normal stack. So each thread needs a second stack for signal handlers.
TEST(PlatformThreadTest, GivesEachThreadAStackForCrashReports) {
  RunOnThread(ThreadType::kDefault, [] {
    stack_t for_signals;
    // With null as its first argument, sigaltstack changes nothing and only reports the current
    // stack for signals.
    ASSERT_EQ(sigaltstack(nullptr, &for_signals), 0);
    EXPECT_FALSE(for_signals.ss_flags & SS_DISABLE);
  });
}

TEST(PlatformThreadTest, RunsThreadsOfEachType) {
  constexpr struct {
    ThreadType type;
    int policy;
  } kCases[] = {{ThreadType::kBackground, SCHED_BATCH},
                {ThreadType::kUtility, SCHED_BATCH},
                {ThreadType::kDefault, SCHED_OTHER},
                {ThreadType::kPresentation, SCHED_OTHER},
                {ThreadType::kAudio, SCHED_OTHER}};
  for (const auto& c : kCases) {
    RunOnThread(c.type, [&] {
      EXPECT_EQ(PlatformThread::GetCurrentThreadType(), c.type);
      EXPECT_EQ(sched_getscheduler(0), c.policy);
      // The way back from SCHED_BATCH must work without privileges, or a thread could never leave
      // a lower type.
      PlatformThread::SetCurrentThreadType(ThreadType::kDefault);
      EXPECT_EQ(sched_getscheduler(0), SCHED_OTHER);
    });
  }
  // Only a privileged process can have threads with the policy SCHED_RR.
  RunOnThread(ThreadType::kRealtime, [] {
    // If the kernel refuses SCHED_RR, the thread keeps the policy that it got from the test's
    // thread.
    EXPECT_TRUE(sched_getscheduler(0) == SCHED_RR || sched_getscheduler(0) == SCHED_OTHER);
  });
  EXPECT_DEATH(PlatformThread::SetCurrentThreadType(static_cast<ThreadType>(6)), "");
}

TEST(PlatformThreadTest, TasksAreNeverMoreImportantThanTheirThread) {
  RunOnThread(ThreadType::kUtility, [] {
    EXPECT_EQ(GetTaskThreadTypeForCurrentThread(), ThreadType::kUtility);
    {
      const ScopedSetTaskThreadType background(ThreadType::kBackground);
      EXPECT_EQ(GetTaskThreadTypeForCurrentThread(), ThreadType::kBackground);
      const ScopedSetTaskThreadType audio(ThreadType::kAudio);
      // The request for `kAudio` is cut down to the type of the thread. It also replaces the outer
      // scope, or the result would be `kBackground`.
      EXPECT_EQ(GetTaskThreadTypeForCurrentThread(), ThreadType::kUtility);
    }
    EXPECT_EQ(GetTaskThreadTypeForCurrentThread(), ThreadType::kUtility);
  });
}

TEST(PlatformThreadTest, RunsThreadsThatNobodyJoins) {
  WaitableEvent done;
  // This object is never destroyed, because the thread may still use it when the test has ended.
  static FunctionDelegate& delegate = *new FunctionDelegate([&] {
    EXPECT_TRUE(ThreadRestrictions::ForCurrentThread().singletons_disallowed);
    done.Signal();
  });
  ASSERT_TRUE(PlatformThread::CreateNonJoinableWithType(0, &delegate, ThreadType::kDefault));
  // Nobody can join this thread, so the event is the only sign that it has run.
  done.Wait();
}

TEST(PlatformThreadTest, ReportsWhenAThreadCannotStart) {
  FunctionDelegate delegate([] { FAIL(); });
  // Starts with a handle that isn't null, so that the last check proves that the failed call has
  // cleared it.
  PlatformThreadHandle handle = PlatformThread::CurrentHandle();
  // 2^60 bytes are more than the address space of a process can hold, so no stack of this size can
  // be mapped.
  const size_t too_large = size_t{1} << 60;
  EXPECT_FALSE(PlatformThread::CreateWithType(too_large, &delegate, &handle, ThreadType::kDefault));
  EXPECT_TRUE(handle.is_null());
}

TEST(ThreadRestrictionsTest, HoldForTheirScope) {
  const ThreadRestrictions& restrictions = ThreadRestrictions::ForCurrentThread();
  {
    const ScopedDisallowBlocking no_blocking;
    const ScopedDisallowBaseSyncPrimitives no_waiting;
    {
      // An inner scope overrides the outer one, and its end must bring back the outer state, not
      // simply lift or set the restriction.
      const ScopedAllowBlocking allow_blocking;
      const ScopedAllowBaseSyncPrimitivesOutsideBlockingScope allow_waiting;
      EXPECT_FALSE(restrictions.blocking_disallowed);
      EXPECT_FALSE(restrictions.base_sync_primitives_disallowed);
    }
    EXPECT_TRUE(restrictions.blocking_disallowed);
    EXPECT_TRUE(restrictions.base_sync_primitives_disallowed);
  }
  EXPECT_FALSE(restrictions.blocking_disallowed);
}

}  // namespace
}  // namespace base
