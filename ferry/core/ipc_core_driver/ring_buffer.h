#ifndef FERRY_CORE_IPC_CORE_DRIVER_RING_BUFFER_H_
#define FERRY_CORE_IPC_CORE_DRIVER_RING_BUFFER_H_

#include <stddef.h>
#include <stdint.h>

#include <algorithm>
#include <span>

namespace ferry::core {

// Keeps track of which bytes of a memory region contain data. These are the `size` bytes from
// `offset` on. When they reach the end of the region, they continue at its start.
//
// `offset` and `size` aren't stored in the region. So if the region is shared memory, another
// process can't make this object access memory outside of it.
class RingBuffer {
 public:
  // `offset` must lie within `memory`, and `size` must not exceed the size of `memory`.
  explicit RingBuffer(std::span<uint8_t> memory, size_t offset = 0, size_t size = 0)
      : memory_(memory), offset_(offset), size_(size) {}

  size_t offset() const { return offset_; }
  size_t size() const { return size_; }
  size_t free_size() const { return memory_.size() - size_; }

  // `FirstFilled` returns the oldest data, and `FirstFree` the space where the next data belongs.
  // If the data or the space continues at the start of the region, the returned span contains only
  // the part before the region's end.
  std::span<uint8_t> FirstFilled() const { return Piece(offset_, size_); }
  std::span<uint8_t> FirstFree() const { return Piece(offset_ + size_, free_size()); }

  // `Extend` turns `count` bytes of free space into data, and `Discard` removes the oldest `count`
  // bytes of data. If there is less free space or data than that, the function returns false and
  // changes nothing.
  bool Extend(uint64_t count) {
    if (count > free_size()) return false;
    size_ += count;
    return true;
  }
  bool Discard(uint64_t count) {
    if (count > size_) return false;
    offset_ = (offset_ + count) % memory_.size();
    size_ -= count;
    return true;
  }

  // There must be enough free space for all `bytes`.
  void Write(std::span<const uint8_t> bytes) {
    const std::span<uint8_t> first = Piece(offset_ + size_, bytes.size());
    std::ranges::copy(bytes.first(first.size()), first.begin());
    std::ranges::copy(bytes.subspan(first.size()), memory_.begin());
    size_ += bytes.size();
  }

  // Fills `out` with the oldest data, without removing it. There must be enough data.
  void Peek(std::span<uint8_t> out) const {
    const std::span<uint8_t> first = Piece(offset_, out.size());
    std::ranges::copy(memory_.first(out.size() - first.size()),
                      std::ranges::copy(first, out.begin()).out);
  }

 private:
  std::span<uint8_t> Piece(size_t position, size_t most) const {
    const std::span<uint8_t> rest = memory_.subspan(position % memory_.size());
    return rest.first(std::min(rest.size(), most));
  }

  std::span<uint8_t> memory_;
  size_t offset_, size_;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_RING_BUFFER_H_
