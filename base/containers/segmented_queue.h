#ifndef BASE_CONTAINERS_SEGMENTED_QUEUE_H_
#define BASE_CONTAINERS_SEGMENTED_QUEUE_H_

#include <stddef.h>

#include <algorithm>
#include <list>
#include <utility>
#include <vector>

namespace base {

// A queue for large elements, of which there may be many. It stores them in segments. So it never
// copies its elements in order to grow or shrink, and takes hardly more memory than they need. When
// it becomes empty, it keeps one segment for later elements. A queue that was moved from is empty.
//
// `front`, `back`, `Peek` and `pop_front` must not be called on an empty queue.
template <typename T>
class SegmentedQueue {
 public:
  SegmentedQueue() = default;
  SegmentedQueue(SegmentedQueue&& other) noexcept { swap(other); }
  SegmentedQueue& operator=(SegmentedQueue&& other) noexcept {
    SegmentedQueue(std::move(other)).swap(*this);
    return *this;
  }

  bool empty() const { return size_ == 0; }
  size_t size() const { return size_; }
  const T& front() const { return segments_.front().items[segments_.front().taken]; }
  const T& back() const { return segments_.back().items.back(); }

  // Returns the element that is `distance` places behind the first one. Returns null if there is no
  // such element in the first segment.
  const T* Peek(size_t distance) const {
    const auto& [items, taken] = segments_.front();
    return distance < items.size() - taken ? &items[taken + distance] : nullptr;
  }

  // Calls `function` for each element, from the first to the last.
  template <typename Function>
  void ForEach(Function function) const {
    for (const auto& [items, taken] : segments_)
      std::for_each(items.begin() + taken, items.end(), function);
  }

  void push_back(T&& item) {
    if (segments_.empty() || segments_.back().is_full())
      segments_.emplace_back().items.reserve(std::clamp(size_, kLeastSegment, kLargestSegment));
    std::vector<T>& items = segments_.back().items;
    items.push_back(std::move(item));
    ++size_;
    if (const size_t later = items.size() + 1; later < items.capacity())
      PrepareToWrite(items.data() + later);
  }

  void push_front(T&& item) {
    if (empty()) return push_back(std::move(item));
    if (auto& [items, taken] = segments_.front(); taken > 0)
      items[--taken] = std::move(item);
    else
      segments_.emplace_front().items.push_back(std::move(item));
    ++size_;
  }

  T pop_front() {
    auto& [items, taken] = segments_.front();
    T item = std::move(items[taken++]);
    if (--size_ == 0) {
      items.clear();
      taken = 0;
    } else if (taken == items.size()) {
      segments_.pop_front();
    }
    return item;
  }

  void swap(SegmentedQueue& other) noexcept {
    segments_.swap(other.segments_);
    std::swap(size_, other.size_);
  }

 private:
  // The numbers of elements in the smallest and in the largest segment.
  static constexpr size_t kLeastSegment = 8, kLargestSegment = 128;

  struct Segment {
    bool is_full() const { return items.size() == items.capacity(); }

    std::vector<T> items;
    // The number of elements at the front that have been removed.
    size_t taken = 0;
  };

  // Loads the memory at `place` into this processor's cache, because an element will soon be stored
  // there. The memory may still be in the cache of another processor, which has removed an older
  // element from the same place.
  static void PrepareToWrite(const T* place) {
    constexpr size_t kCacheLine = 64;
    for (size_t offset = 0; offset < sizeof(T); offset += kCacheLine) {
      const char* const line = reinterpret_cast<const char*>(place) + offset;
#if defined(__x86_64__)
      // This instruction prepares the cache line for writing. On x86-64, `__builtin_prefetch` would
      // use one that only prepares it for reading.
      asm volatile("prefetchw (%0)" : : "r"(line));
#else
      __builtin_prefetch(line, /*write=*/1);
#endif
    }
  }

  // Every segment contains at least one element. The only exception is an empty queue, which may
  // keep one empty segment.
  std::list<Segment> segments_;
  size_t size_ = 0;
};

}  // namespace base

#endif  // BASE_CONTAINERS_SEGMENTED_QUEUE_H_
