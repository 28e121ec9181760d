/*
 * Checks that a copied stack is usable at its new address, and that a thread can be stopped and
 * resumed without disturbing it. The fixture is both the simulated thread's state and the copier's
 * delegate, so its flags decide whether a copy succeeds and record whether the thread counts as
 * stopped. Another test rewrites pointers directly, in a stack that starts between two aligned
 * words. The last two tests stop real threads: one that answers too late and one that waits in a
 * system call.
 */
#include "base/profiler/stack_copier.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <string.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <thread>

#include "base/core/scoped_fd.h"
#include "testing/eventually.h"

namespace base {
namespace {

// Simulates a thread with a stack of six words. Its stack pointer refers to the second word.
class StackCopierTest : public ::testing::Test, public StackCopier::Delegate {
 protected:
  struct FakeThread : SuspendableThreadDelegate {
    struct Suspension : ScopedSuspendThread {
      // Set even if `can_suspend_` is false, so `CopyTo` also checks that a failed suspension is
      // destroyed.
      explicit Suspension(StackCopierTest& test) : test(test) { test.is_suspended_ = true; }
      ~Suspension() override { test.is_suspended_ = false; }
      bool WasSuccessful() const override { return test.can_suspend_; }
      StackCopierTest& test;
    };
    explicit FakeThread(StackCopierTest& test) : test(test) {}
    PlatformThreadId GetThreadId() const override { return 1; }
    uintptr_t GetStackBaseAddress() const override { return test.At(6); }
    std::unique_ptr<ScopedSuspendThread> CreateScopedSuspendThread() override {
      return std::make_unique<Suspension>(test);
    }
    bool GetThreadContext(RegisterContext* context) override {
      context->*kRewritableRegisters[0] = 7;
      context->stack_pointer() = test.At(1);
      context->frame_pointer() = test.At(3);
      // This address lies within the copied words, yet `ExpectCopyIn` wants it unchanged: an
      // instruction pointer refers to code, not to the stack.
      context->instruction_pointer() = test.At(2);
      return true;
    }
    bool CanCopyStack(uintptr_t) override { return test.is_on_own_stack_; }
    StackCopierTest& test;
  };

  void OnStackCopy() override { EXPECT_TRUE(is_suspended_); }
  uintptr_t At(size_t index) const { return reinterpret_cast<uintptr_t>(stack_) + 8 * index; }
  bool CopyTo(StackBuffer& buffer) {
    TimeTicks time;
    const bool copied = StackCopierSuspend(std::make_unique<FakeThread>(*this))
                            .CopyStack(&buffer, &top_, &time, &context_, this);
    EXPECT_FALSE(is_suspended_);
    return copied;
  }
  // The stack pointer is 8 bytes past a multiple of 16, so the copy starts 8 bytes into the buffer
  // and word n lands at `start` + 8n. At(1) and At(5) become `start` + 8 and `start` + 40. At(6)
  // is the end of the stack and At(0) lies below the stack pointer, so both stay as they are.
  void ExpectCopyIn(const StackBuffer& buffer) {
    const uintptr_t start = buffer.address();
    EXPECT_EQ(std::vector(buffer.buffer() + 1, buffer.buffer() + 6),
              (std::vector<uintptr_t>{start + 8, start + 40, At(6), At(0), 42}));
    EXPECT_EQ(top_, start + 48);
    EXPECT_EQ(context_.stack_pointer(), start + 8);
    EXPECT_EQ(context_.frame_pointer(), start + 24);
    EXPECT_EQ(context_.*kRewritableRegisters[0], 7u);
    EXPECT_EQ(context_.instruction_pointer(), At(2));
  }

  alignas(16) uintptr_t stack_[6] = {0, At(1), At(5), At(6), At(0), 42};
  bool can_suspend_ = true, is_on_own_stack_ = true, is_suspended_ = false;
  uintptr_t top_ = 0;
  RegisterContext context_ = {};
};

TEST_F(StackCopierTest, WhatPointedIntoTheStackPointsIntoEachCopy) {
  StackBuffer buffer(48);
  ASSERT_TRUE(CopyTo(buffer));
  ExpectCopyIn(buffer);
  // The pointers now lead into the first copy, not into `stack_`, and must be moved once more.
  ExpectCopyIn(*CloneStack(buffer, &top_, &context_));
}

TEST_F(StackCopierTest, FailsAndLetsTheThreadRun) {
  // The five copied words take 40 bytes, but keeping their alignment needs 8 more in front of
  // them.
  StackBuffer without_room_for_alignment(40), buffer(48);
  EXPECT_FALSE(CopyTo(without_room_for_alignment));
  is_on_own_stack_ = false;
  EXPECT_FALSE(CopyTo(buffer));
  is_on_own_stack_ = true;
  can_suspend_ = false;
  EXPECT_FALSE(CopyTo(buffer));
}

TEST(StackCopyTest, OnlyAlignedWordsAreTakenForPointers) {
  alignas(16) uint32_t stack[4] = {};
  // `bottom` is the address of stack[1], 4 bytes past a multiple of 16. From there to `top` come 4
  // bytes that must be copied unchanged, then one aligned word that holds `bottom` and must become
  // the address of the copy.
  const auto top = reinterpret_cast<uintptr_t>(stack + 4), bottom = top - 12;
  memcpy(&stack[2], &bottom, sizeof(bottom));
  memcpy(&stack[1], &bottom, sizeof(stack[1]));
  StackBuffer buffer(16);
  const uintptr_t copy =
      CopyStackContentsAndRewritePointers(bottom, top, kPlatformStackAlignment, buffer.buffer());
  EXPECT_EQ(copy, buffer.address() + 4);
  EXPECT_EQ(memcmp(reinterpret_cast<void*>(copy), &stack[1], sizeof(stack[1])), 0);
  EXPECT_EQ(buffer.buffer()[1], copy);
}

TEST(ThreadSuspensionTest, AThreadThatAnswersTooLateGoesOnAndCanBeStoppedLater) {
  std::promise<SamplingProfilerThreadToken> token;
  std::atomic<bool> may_answer = false, done = false;
  std::atomic<uint64_t> steps = 0;
  std::thread thread([&] {
    sigset_t all, before;
    sigfillset(&all);
    // With its signals blocked the thread can't answer, so the first suspension below must fail.
    pthread_sigmask(SIG_BLOCK, &all, &before);
    token.set_value(SamplingProfilerThreadToken::ForCurrentThread());
    EXPECT_TRUE(testing::Eventually([&] { return may_answer.load(); }));
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    errno = EDOM;
    while (!done) ++steps;
    EXPECT_EQ(errno, EDOM);
  });
  SuspendableThreadDelegateMac delegate(token.get_future().get());
  EXPECT_FALSE(delegate.CreateScopedSuspendThread()->WasSuccessful());
  may_answer = true;
  EXPECT_TRUE(testing::Eventually([&] { return steps > 0; }));

  RegisterContext context = {};
  uint64_t steps_while_stopped = 0;
  // The result is computed before `suspension` is destroyed, so the context is read while the
  // thread is stopped. Each attempt overwrites the values, so the checks below see those of the
  // last one.
  EXPECT_TRUE(testing::Eventually([&] {
    const auto suspension = delegate.CreateScopedSuspendThread();
    const uint64_t before = steps.load(std::memory_order_relaxed);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    steps_while_stopped = steps.load(std::memory_order_relaxed) - before;
    return suspension->WasSuccessful() && delegate.GetThreadContext(&context);
  }));
  EXPECT_EQ(steps_while_stopped, 0u);
  EXPECT_TRUE(delegate.CanCopyStack(context.stack_pointer()));
  EXPECT_FALSE(delegate.CanCopyStack(reinterpret_cast<uintptr_t>(__builtin_frame_address(0))));
  EXPECT_FALSE(delegate.GetThreadContext(&context));
  done = true;
  thread.join();
}

TEST(ThreadSuspensionTest, ACallThatWasBlockedGoesOn) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const ScopedFD read_end(ends[0]), write_end(ends[1]);
  std::promise<SamplingProfilerThreadToken> token;
  // Declared after the descriptors and the promise, so that it is joined before they are
  // destroyed. The join needs the write at the end, without which `read` would not return.
  const std::jthread thread([&] {
    token.set_value(SamplingProfilerThreadToken::ForCurrentThread());
    char byte;
    EXPECT_EQ(read(read_end.get(), &byte, 1), 1);
  });
  SuspendableThreadDelegateMac delegate(token.get_future().get());
  for (int i = 0; i < 10; ++i) {
    // The suspension is a temporary, so the thread goes on at the end of this statement. The pause
    // gives it time to get back into `read`.
    delegate.CreateScopedSuspendThread();
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  EXPECT_EQ(write(write_end.get(), "x", 1), 1);
}

}  // namespace
}  // namespace base
