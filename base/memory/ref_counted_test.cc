/*
 * Checks when reference-counted objects are destroyed, and that a count at its limit ends the
 * process. `Node` and `Owner` record their destruction in local variables of the test, which must
 * therefore outlive them. One helper runs the same steps for the plain and the thread-safe base.
 */
#include "base/memory/ref_counted.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace base {
namespace {

template <template <typename> typename Base>
class Node : public Base<Node<Base>> {
 public:
  explicit Node(int& destroyed) : destroyed_(destroyed) {}

 private:
  // The destructor is private, so the base must be a friend to delete the node.
  friend Base<Node>;
  ~Node() { ++destroyed_; }
  int& destroyed_;
};

// `RefCountedThreadSafe` also takes traits, but `Node` expects a template with one parameter.
template <typename T>
using ThreadSafe = RefCountedThreadSafe<T>;

template <typename T>
void ExpectDeletedWithLastReference() {
  int destroyed = 0;
  auto first = MakeRefCounted<T>(destroyed);
  EXPECT_TRUE(first->HasOneRef());
  scoped_refptr<const T> second = first;
  EXPECT_FALSE(first->HasOneRef());
  // Calls the operator by its name, since the compiler warns about `first = std::move(first)`.
  first.operator=(std::move(first));
  EXPECT_TRUE(first && first == second);
  // `second` gives up its own reference and takes over that of `first`, so the count falls from 2
  // to 1.
  second = std::move(first);
  EXPECT_TRUE(second->HasOneRef());
  EXPECT_EQ(first, nullptr);  // NOLINT(bugprone-use-after-move)
  EXPECT_EQ(destroyed, 0);
  second = nullptr;
  EXPECT_EQ(destroyed, 1);
}

TEST(RefCountedTest, DeletesTheObjectWithItsLastReference) {
  ExpectDeletedWithLastReference<Node<RefCounted>>();
  ExpectDeletedWithLastReference<Node<ThreadSafe>>();
}

struct Owner : RefCounted<Owner> {
  scoped_refptr<Owner>* place = nullptr;
  bool* saw_null = nullptr;
  // Sees null only if `reset` clears the pointer before it drops the reference.
  ~Owner() { *saw_null = !*place; }
};

TEST(RefCountedTest, PointerIsNullBeforeItsObjectGoes) {
  bool saw_null = false;
  auto owner = MakeRefCounted<Owner>();
  owner->place = &owner;
  owner->saw_null = &saw_null;
  owner.reset();
  EXPECT_TRUE(saw_null);
}

TEST(RefCountedTest, LastReferenceMayGoOnAnyThread) {
  int destroyed = 0;
  std::vector<std::thread> threads;
  {
    auto shared = MakeRefCounted<Node<ThreadSafe>>(destroyed);
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([shared] {
        for (int round = 0; round < 10000; ++round) auto copy = shared;
      });
    }
  }
  for (std::thread& thread : threads) thread.join();
  // `destroyed` is a plain int, so it is read only after the joins.
  EXPECT_EQ(destroyed, 1);
}

struct Runner;
struct KeepInsteadOfDeleting {
  static void Destruct(const Runner* runner);
};
struct Runner : RefCountedThreadSafe<Runner, KeepInsteadOfDeleting> {
  mutable bool let_go = false;
};
void KeepInsteadOfDeleting::Destruct(const Runner* runner) { runner->let_go = true; }

TEST(RefCountedTest, TraitsDecideWhatBecomesOfTheObject) {
  // Lives on the stack, so the traits must not delete it.
  Runner runner;
  scoped_refptr<Runner>(&runner).reset();
  EXPECT_TRUE(runner.let_go);
}

template <typename Base>
struct Counted : Base {
  explicit Counted(uint32_t count) : Base(count) {}
  using Base::AddRef;
  using Base::Release;
};

TEST(RefCountedDeathTest, CountsNeverWrap) {
  // 4294967294 + 1 still fits, but one more reference must end the process.
  Counted<RefCountedBase>(UINT32_MAX - 1).AddRef();
  EXPECT_DEATH(Counted<RefCountedBase>(UINT32_MAX).AddRef(), "");
  EXPECT_DEATH((void)Counted<RefCountedBase>(0).Release(), "");
  Counted<RefCountedThreadSafeBase>(INT32_MAX - 1).AddRef();
  EXPECT_DEATH(Counted<RefCountedThreadSafeBase>(INT32_MAX).AddRef(), "");
}

}  // namespace
}  // namespace base
