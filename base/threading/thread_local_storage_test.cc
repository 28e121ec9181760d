#include "base/threading/thread_local_storage.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "base/threading/sequence_checker.h"

namespace base {
namespace {

constinit ThreadLocalStorage::Slot g_first;
constinit ThreadLocalStorage::Slot g_second;

// A value that adds its name to the log when it is destroyed. If `successors` isn't 0, the
// destructor also sets a new value in the second slot.
struct Value {
  static void Destroy(void* pointer) {
    auto* value = static_cast<Value*>(pointer);
    EXPECT_TRUE(ThreadLocalStorage::HasBeenDestroyed());
    EXPECT_TRUE(value->checker.CalledOnValidSequence());
    value->log += value->name;
    if (value->successors > 0)
      g_second.Set(
          new Value{value->log, static_cast<char>(value->name + 1), value->successors - 1});
    delete value;
  }

  std::string& log;
  char name;
  int successors = 0;
  SequenceCheckerImpl checker = {};
};

TEST(ThreadLocalStorageTest, EmptiesTheSlotsAtTheThreadsEnd) {
  g_first.Initialize(&Value::Destroy);
  g_second.Initialize(&Value::Destroy);
  std::string log;
  std::thread([&] {
    EXPECT_EQ(g_first.Get(), nullptr);
    {
      // The values are made in a task, but destroyed when the thread no longer runs this task.
      // Their sequence checkers must still accept the thread then.
      const TaskScope task(SequenceToken::Create());
      g_first.Set(new Value{log, 'a'});
      g_second.Set(new Value{log, 'p', 3});
    }
    EXPECT_FALSE(ThreadLocalStorage::HasBeenDestroyed());
    std::thread([] { EXPECT_EQ(g_first.Get(), nullptr); }).join();
  }).join();
  EXPECT_EQ(log, "paqrs");
}

}  // namespace
}  // namespace base
