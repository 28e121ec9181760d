#ifndef BASE_ALLOCATOR_PARTITION_ARENA_INTERNAL_VECTOR_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_INTERNAL_VECTOR_H_

#include <stddef.h>

#include <algorithm>

#include "base/allocator/partition_arena/layout.h"

namespace partition_arena {

// Allocate and free memory for the heap's own data. The memory comes from `InternalPartition`.
// `malloc` can't be used, because it calls the heap itself.
void* InternalAlloc(size_t size);
void InternalFree(void* memory);

// A growing array of plain records. Its memory comes from `InternalAlloc`. It has no destructor, so
// that it can be a global variable: call `Reset` to free the memory.
template <typename T>
class InternalVector {
 public:
  T* begin() { return entries_; }
  T* end() { return entries_ + size_; }
  size_t size() const { return size_; }

  void Insert(T* position, const T& entry) {
    const size_t index = static_cast<size_t>(position - entries_);
    if (size_ == capacity_) Grow();
    std::copy_backward(begin() + index, end(), end() + 1);
    entries_[index] = entry;
    ++size_;
  }
  void Erase(T* position) {
    std::copy(position + 1, end(), position);
    --size_;
  }
  T TakeLast() { return entries_[--size_]; }

  // Removes all entries and frees the memory.
  void Reset() {
    InternalFree(entries_);
    *this = {};
  }

 private:
  void Grow() {
    capacity_ = std::max(size_ + 1, 2 * capacity_);
    Require(capacity_ < size_t{1} << 60);
    T* const grown = static_cast<T*>(InternalAlloc(capacity_ * sizeof(T)));
    std::copy(begin(), end(), grown);
    InternalFree(entries_);
    entries_ = grown;
  }

  T* entries_ = nullptr;
  size_t size_ = 0;
  size_t capacity_ = 0;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_INTERNAL_VECTOR_H_
