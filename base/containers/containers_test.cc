#include <gtest/gtest.h>

#include <deque>
#include <memory>
#include <random>
#include <string>

#include "base/containers/circular_deque.h"
#include "base/containers/linked_list.h"
#include "base/containers/segmented_queue.h"

namespace base {
namespace {

TEST(CircularDequeTest, GrowsByAQuarterAndShrinksWhenHalfEmpty) {
  CircularDeque<int> deque;
  EXPECT_EQ(deque.capacity(), 0u);
  for (const size_t capacity : {3, 3, 3, 4, 5, 6, 7, 8, 10, 10}) {
    deque.push_back(0);
    EXPECT_EQ(deque.capacity(), capacity) << deque.size();
  }
  for (const size_t capacity : {10, 10, 10, 10, 6, 6, 3, 3, 3, 3}) {
    deque.pop_front();
    EXPECT_EQ(deque.capacity(), capacity) << deque.size();
  }
}

TEST(CircularDequeTest, BehavesLikeTheStandardOne) {
  CircularDeque<std::unique_ptr<int>> deque;
  std::deque<int> expected;
  std::minstd_rand random(1);
  for (int step = 0; step < 20000; ++step) {
    // The deque grows for 500 steps, shrinks for 500 steps, and so on.
    const bool push = random() % 10 < (step / 500 % 2 ? 3 : 7);
    const bool at_back = random() % 2;
    if (push && at_back) {
      deque.push_back(std::make_unique<int>(step));
      expected.push_back(step);
    } else if (push) {
      deque.push_front(std::make_unique<int>(step));
      expected.push_front(step);
    } else if (!expected.empty() && at_back) {
      EXPECT_EQ(*deque.pop_back(), expected.back());
      expected.pop_back();
    } else if (!expected.empty()) {
      EXPECT_EQ(*deque.pop_front(), expected.front());
      expected.pop_front();
    }
    ASSERT_EQ(deque.size(), expected.size());
    if (expected.empty()) continue;
    const size_t index = random() % expected.size();
    ASSERT_EQ(*deque[index], expected[index]);
  }
  CircularDeque<std::unique_ptr<int>> moved = std::move(deque);
  EXPECT_TRUE(deque.empty());  // NOLINT(bugprone-use-after-move)
  EXPECT_EQ(moved.size(), expected.size());
}

TEST(CircularDequeTest, MissingElementsAreFatal) {
  CircularDeque<int> deque;
  EXPECT_DEATH(deque.front(), "");
  EXPECT_DEATH(deque.back(), "");
  EXPECT_DEATH(deque.pop_back(), "");
  deque.push_back(1);
  EXPECT_DEATH(deque[1], "");
}

struct Item : LinkNode<Item> {
  explicit Item(char name) : name(name) {}
  char name;
};

std::string Names(const LinkedList<Item>& list) {
  std::string names;
  for (LinkNode<Item>* node = list.head(); node != list.end(); node = node->next())
    names += node->value()->name;
  return names;
}

TEST(LinkedListTest, ObjectsComeAndGoByThemselves) {
  Item a('a'), b('b');
  {
    LinkedList<Item> list;
    list.Append(&a);
    {
      Item c('c');
      list.Append(&c);
      b.InsertBefore(&c);
      EXPECT_EQ(Names(list), "abc");
      EXPECT_DEATH(b.InsertBefore(&a), "");
    }
    EXPECT_EQ(Names(list), "ab");
    a.RemoveFromList();
    EXPECT_EQ(Names(list), "b");
    EXPECT_DEATH(a.RemoveFromList(), "");
  }
  EXPECT_FALSE(b.IsInList());
}

TEST(SegmentedQueueTest, BehavesLikeTheStandardDeque) {
  SegmentedQueue<std::unique_ptr<int>> queue;
  std::deque<int> expected;
  std::minstd_rand random(1);
  for (int step = 0; step < 20'000; ++step) {
    // The queue grows to several segments in 1,000 steps, becomes empty in the next 1,000, and so
    // on.
    const bool grows = step / 1000 % 2 == 0;
    if (expected.empty() || random() % 10 < (grows ? 7 : 2)) {
      const bool at_front = random() % 4 == 0;
      at_front ? queue.push_front(std::make_unique<int>(step))
               : queue.push_back(std::make_unique<int>(step));
      at_front ? expected.push_front(step) : expected.push_back(step);
      ASSERT_EQ(*queue.back(), expected.back());
    } else {
      if (const auto* third = queue.Peek(2)) {
        ASSERT_EQ(**third, expected.at(2));
      }
      ASSERT_EQ(*queue.front(), expected.front());
      ASSERT_EQ(*queue.pop_front(), expected.front());
      expected.pop_front();
    }
    ASSERT_EQ(queue.size(), expected.size());
    if (step % 100 != 0) continue;
    std::deque<int> listed;
    queue.ForEach([&](const auto& item) { listed.push_back(*item); });
    ASSERT_EQ(listed, expected);
  }
}

}  // namespace
}  // namespace base
