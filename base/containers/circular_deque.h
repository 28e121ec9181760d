#ifndef BASE_CONTAINERS_CIRCULAR_DEQUE_H_
#define BASE_CONTAINERS_CIRCULAR_DEQUE_H_

#include <stddef.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "base/core/check.h"

namespace base {

// A double-ended queue in a ring buffer. The buffer grows by a quarter when it is full, and shrinks
// when it is half empty. Each push and pop makes references to elements invalid. Access to an
// element that doesn't exist ends the process.
template <typename T>
class CircularDeque {
 public:
  CircularDeque() = default;
  CircularDeque(CircularDeque&& other) noexcept { swap(other); }
  CircularDeque& operator=(CircularDeque&& other) noexcept {
    CircularDeque(std::move(other)).swap(*this);
    return *this;
  }
  ~CircularDeque() {
    for (size_t i = 0; i < size(); ++i) std::destroy_at(&(*this)[i]);
    if (slots_) std::allocator<T>().deallocate(slots_, slot_count_);
  }

  bool empty() const { return begin_ == end_; }
  size_t size() const { return begin_ <= end_ ? end_ - begin_ : slot_count_ - begin_ + end_; }
  // Returns how many elements fit into the present buffer.
  size_t capacity() const { return slot_count_ ? slot_count_ - 1 : 0; }

  T& operator[](size_t index) { return slots_[SlotOf(index)]; }
  const T& operator[](size_t index) const { return slots_[SlotOf(index)]; }
  T& front() { return (*this)[0]; }
  const T& front() const { return (*this)[0]; }
  T& back() { return (*this)[size() - 1]; }
  const T& back() const { return (*this)[size() - 1]; }

  void push_back(T value) {
    MakeRoomForOne();
    std::construct_at(slots_ + end_, std::move(value));
    end_ = end_ + 1 == slot_count_ ? 0 : end_ + 1;
  }
  void push_front(T value) {
    MakeRoomForOne();
    const size_t slot = (begin_ ? begin_ : slot_count_) - 1;
    std::construct_at(slots_ + slot, std::move(value));
    begin_ = slot;
  }

  // Remove an element and return it.
  T pop_front() {
    T value = std::move(front());
    std::destroy_at(slots_ + begin_);
    begin_ = begin_ + 1 == slot_count_ ? 0 : begin_ + 1;
    ReturnUnusedRoom();
    return value;
  }
  T pop_back() {
    T value = std::move(back());
    end_ = (end_ ? end_ : slot_count_) - 1;
    std::destroy_at(slots_ + end_);
    ReturnUnusedRoom();
    return value;
  }

  // Destroys all elements, from the first to the last.
  void clear() { *this = CircularDeque(); }

  void swap(CircularDeque& other) noexcept {
    std::swap(slots_, other.slots_);
    std::swap(slot_count_, other.slot_count_);
    std::swap(begin_, other.begin_);
    std::swap(end_, other.end_);
  }

 private:
  size_t SlotOf(size_t index) const {
    CHECK(index < size());
    const size_t slots_before_wrap = slot_count_ - begin_;
    return index < slots_before_wrap ? begin_ + index : index - slots_before_wrap;
  }

  void MakeRoomForOne() {
    const size_t needed = size() + 1;
    if (needed > capacity()) Reallocate(std::max(needed, capacity() + capacity() / 4));
  }

  void ReturnUnusedRoom() {
    if (slot_count_ < 5 || capacity() - size() < size()) return;
    const size_t enough = std::max<size_t>(size() + size() / 4, 3);
    if (enough < capacity()) Reallocate(enough);
  }

  void Reallocate(size_t capacity) {
    CircularDeque larger;
    // One slot always stays free. If the buffer could be full, `begin_ == end_` would be ambiguous.
    larger.slot_count_ = std::max<size_t>(capacity + 1, 4);
    larger.slots_ = std::allocator<T>().allocate(larger.slot_count_);
    for (size_t i = 0; i < size(); ++i)
      std::construct_at(larger.slots_ + larger.end_++, std::move((*this)[i]));
    swap(larger);
  }

  T* slots_ = nullptr;
  size_t slot_count_ = 0;
  size_t begin_ = 0;
  size_t end_ = 0;
};

}  // namespace base

#endif  // BASE_CONTAINERS_CIRCULAR_DEQUE_H_
