#ifndef IPC_CORE_MEMORY_FRAGMENT_H_
#define IPC_CORE_MEMORY_FRAGMENT_H_

#include <stdint.h>

#include <span>

#include "ipc_core/ids.h"

namespace ipc_core {

// Identifies a range in the shared memory of a node link. A descriptor means the same range on both
// nodes, so messages can contain it.
struct FragmentDescriptor {
  BufferId buffer_id = kNullBufferId;
  uint32_t offset = 0;
  uint32_t size = 0;

  bool is_null() const { return buffer_id == kNullBufferId; }

  friend bool operator==(const FragmentDescriptor&, const FragmentDescriptor&) = default;
};
static_assert(sizeof(FragmentDescriptor) == 16);

// A descriptor together with the address of its range in this process. A fragment is in one of
// three states: null, pending (the buffer that contains it hasn't arrived yet) or resolved. A
// fragment doesn't own its memory.
class Fragment {
 public:
  Fragment() = default;
  Fragment(const FragmentDescriptor& descriptor, uint8_t* address)
      : descriptor_(descriptor), address_(address) {}

  bool is_null() const { return descriptor_.is_null(); }
  bool is_pending() const { return !is_null() && !address_; }
  bool is_resolved() const { return address_ != nullptr; }

  const FragmentDescriptor& descriptor() const { return descriptor_; }
  BufferId buffer_id() const { return descriptor_.buffer_id; }
  uint32_t offset() const { return descriptor_.offset; }
  uint32_t size() const { return descriptor_.size; }

  // If the fragment is resolved, these functions return its address and its bytes. Otherwise, they
  // return null and an empty span. The other node can change the bytes at any time.
  uint8_t* address() const { return address_; }
  std::span<uint8_t> bytes() const { return {address_, address_ ? size() : 0}; }

 private:
  FragmentDescriptor descriptor_;
  uint8_t* address_ = nullptr;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_FRAGMENT_H_
