/*
 * Checks that weak pointers become null when their object goes or its factory invalidates them.
 * Pointers that lost their object are told apart from those that are merely empty. The entries of
 * observer lists build on this difference to notice an observer that was destroyed while
 * registered.
 */
#include "base/memory/weak_ptr.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

namespace base {
namespace {

struct Animal {
  virtual ~Animal() = default;
  int legs = 4;
};
struct Sound {
  int volume = 1;
};
struct Dog : Sound, Animal {
  WeakPtrFactory<Dog> factory{this};
};

TEST(WeakPtrTest, IsNullOnceItsObjectIsGone) {
  auto dog = std::make_unique<Dog>();
  const WeakPtr<Dog> weak = dog->factory.GetWeakPtr();
  const WeakPtr<const Animal> animal = weak;
  EXPECT_EQ(animal.get(), dog.get());
  EXPECT_EQ(animal->legs, 4);
  EXPECT_TRUE(weak.MaybeValid());
  dog.reset();
  EXPECT_EQ(weak.get(), nullptr);
  EXPECT_FALSE(animal);
  EXPECT_FALSE(animal.MaybeValid());
  EXPECT_TRUE(animal.WasInvalidated());
  EXPECT_DEATH((void)animal->legs, "");
}

TEST(WeakPtrTest, InvalidationEndsOnlyEarlierPointers) {
  Dog dog;
  EXPECT_FALSE(dog.factory.HasWeakPtrs());
  const WeakPtr<Dog> before = dog.factory.GetWeakPtr();
  EXPECT_TRUE(dog.factory.HasWeakPtrs());
  dog.factory.InvalidateWeakPtrs();
  // `before` still exists, but it holds the old flag, and the factory only looks for references to
  // its new one.
  EXPECT_FALSE(dog.factory.HasWeakPtrs());
  const WeakPtr<Dog> after = dog.factory.GetWeakPtr();
  EXPECT_FALSE(before);
  EXPECT_TRUE(after);
}

TEST(WeakPtrTest, NullAndMovedFromPointersWereNeverInvalidated) {
  Dog dog;
  WeakPtr<Dog> weak = dog.factory.GetWeakPtr();
  const WeakPtr<Dog> target = std::move(weak);
  EXPECT_TRUE(target);
  // The move took the flag out of `weak`. Without a flag, a pointer is null but doesn't count as
  // invalidated.
  for (const WeakPtr<Dog>& empty : {WeakPtr<Dog>(), weak}) {  // NOLINT(bugprone-use-after-move)
    EXPECT_FALSE(empty);
    EXPECT_FALSE(empty.MaybeValid());
    EXPECT_FALSE(empty.WasInvalidated());
  }
}

TEST(WeakPtrTest, MayBeCopiedAndDroppedOnAnyThreadWhileTheObjectGoes) {
  auto dog = std::make_unique<Dog>();
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([weak = dog->factory.GetWeakPtr()] {
      while (weak.MaybeValid()) auto copy = weak;
    });
  }
  // Ends the loops in the threads, so it must come before the joins, which would otherwise wait
  // forever.
  dog.reset();
  for (std::thread& thread : threads) thread.join();
}

struct Observer : CheckedObserver {};

TEST(CheckedObserverTest, EntryNoticesAnObserverDestroyedWhileRegistered) {
  auto observer = std::make_unique<Observer>();
  CheckedObserverAdapter forgotten(observer.get());
  CheckedObserverAdapter removed(observer.get());
  EXPECT_EQ(removed.Get(), observer.get());
  EXPECT_FALSE(removed.IsMarkedForRemoval());
  // Leaves the entry with a weak pointer that has no flag, so the observer's end no longer matters
  // to it.
  removed.MarkForRemoval();
  observer.reset();
  EXPECT_TRUE(removed.IsMarkedForRemoval());
  EXPECT_DEATH((void)forgotten.IsMarkedForRemoval(), "");
}

}  // namespace
}  // namespace base
