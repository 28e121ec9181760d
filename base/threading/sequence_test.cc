/*
 * Tests how sequences are told apart, and that state follows them instead of threads. Task scopes
 * stand in for a task runner, and short-lived threads play the other side. Misuse that must end
 * the process is checked with death tests, which run the statement in a child process, so the test
 * itself goes on.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "base/threading/associated_thread_id.h"
#include "base/threading/sequence_checker.h"
#include "base/threading/sequence_local_storage.h"
#include "base/threading/sequence_token.h"

namespace base {
namespace {

// Waits for the thread, so the function may capture local variables by reference.
void OnAnotherThread(auto function) { std::thread(function).join(); }

TEST(SequenceTokenTest, BelongsToTheRunningTaskOrElseToTheThread) {
  const SequenceToken here = SequenceToken::GetForCurrentThread();
  EXPECT_EQ(SequenceToken::GetForCurrentThread(), here);
  const SequenceToken sequence = SequenceToken::Create();
  {
    const TaskScope task(sequence);
    EXPECT_FALSE(CurrentTaskIsRunningSynchronously());
    {
      const TaskScope inner(SequenceToken::Create(), /*running_synchronously=*/true);
      EXPECT_TRUE(CurrentTaskIsRunningSynchronously());
      EXPECT_NE(SequenceToken::GetForCurrentThread(), sequence);
    }
    EXPECT_FALSE(CurrentTaskIsRunningSynchronously());
    EXPECT_EQ(SequenceToken::GetForCurrentThread(), sequence);
  }
  EXPECT_EQ(SequenceToken::GetForCurrentThread(), here);
  OnAnotherThread([&] { EXPECT_NE(SequenceToken::GetForCurrentThread(), here); });
}

TEST(SequenceCheckerTest, KnowsItsSequenceOnAnyThread) {
  const SequenceToken sequence = SequenceToken::Create();
  SequenceCheckerImpl of_thread;
  // The checker is made inside the task but outlives it, so it is bound to `sequence` and not to
  // this thread. It is returned without a copy, as the class can't be copied.
  const auto of_task = [&] {
    const TaskScope task(sequence);
    return SequenceCheckerImpl();
  }();
  EXPECT_TRUE(of_thread.CalledOnValidSequence());
  EXPECT_FALSE(of_task.CalledOnValidSequence());
  OnAnotherThread([&] {
    EXPECT_FALSE(of_thread.CalledOnValidSequence());
    const TaskScope task(sequence);
    EXPECT_TRUE(of_task.CalledOnValidSequence());
    // The next check binds the checker to the task's sequence, so the last check on the first
    // thread fails.
    of_thread.DetachFromSequence();
    EXPECT_TRUE(of_thread.CalledOnValidSequence());
  });
  EXPECT_FALSE(of_thread.CalledOnValidSequence());
}

TEST(AssociatedThreadIdTest, LendsItsSequenceToOneThreadAtATime) {
  const auto associated = MakeRefCounted<AssociatedThreadId>();
  EXPECT_FALSE(associated->IsBoundToCurrentThread());
  EXPECT_FALSE(associated->sequence_token().IsValid());
  associated->BindToCurrentThread();
  EXPECT_TRUE(associated->IsBoundToCurrentThread());
  EXPECT_EQ(associated->sequence_token(), SequenceToken::GetForCurrentThread());
  OnAnotherThread([&] {
    EXPECT_FALSE(associated->IsBoundToCurrentThread());
    associated->StartInSequenceWithCurrentThread();
    associated->AssertInSequenceWithCurrentThread();
  });
  // The other thread has ended without giving the sequence back, so even asking ends the process
  // here.
  EXPECT_DEATH(associated->IsBoundToCurrentThread(), "");
  EXPECT_DEATH(associated->AssertInSequenceWithCurrentThread(), "");
  EXPECT_DEATH(associated->StartInSequenceWithCurrentThread(), "");
  EXPECT_DEATH(associated->StopInSequenceWithCurrentThread(), "");
}

TEST(SequenceLocalStorageTest, KeepsOneValuePerSequence) {
  struct Value {
    explicit Value(std::string* log = nullptr, char name = 0) : log(log), name(name) {}
    ~Value() {
      if (log) *log += name;
    }
    std::string* log;
    char name;
  };
  std::string log;
  SequenceLocalStorageSlot<Value> first, second, third;
  {
    SequenceLocalStorageMap map, other_map;
    const ScopedSetSequenceLocalStorageMapForCurrentThread use_map(&map);
    // Slots are numbered in the order of their declaration. So the second value goes in front of
    // the first one, and the third between them.
    third.emplace(&log, '3');
    first.emplace(&log, '1');
    second.emplace(&log, '2');
    {
      const ScopedSetSequenceLocalStorageMapForCurrentThread use_other_map(&other_map);
      EXPECT_EQ(first.GetValuePointer(), nullptr);
      const Value* const made = &first.GetOrCreateValue();
      EXPECT_EQ(first.GetValuePointer(), made);
    }
    EXPECT_EQ(first.GetOrCreateValue().name, '1');
    second.emplace(&log, 'b');
    EXPECT_EQ(log, "2");
    first.reset();
    first.reset();
    EXPECT_EQ(first.GetValuePointer(), nullptr);
    EXPECT_EQ(log, "21");
    // A map is still set here, so it is the synchronous task alone that makes the access fail.
    const TaskScope synchronous(SequenceToken::Create(), /*running_synchronously=*/true);
    EXPECT_DEATH(first.GetValuePointer(), "");
  }
  // The end of `map` adds '3' and then 'b' to "21", from the highest slot down. The value in
  // `other_map` has no log and adds nothing.
  EXPECT_EQ(log, "213b");
  EXPECT_DEATH(first.GetValuePointer(), "");
}

}  // namespace
}  // namespace base
