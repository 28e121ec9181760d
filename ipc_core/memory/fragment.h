#ifndef IPC_CORE_MEMORY_FRAGMENT_H_
#define IPC_CORE_MEMORY_FRAGMENT_H_

#include <stdint.h>

#include <span>

#include "ipc_core/ids.h"

namespace ipc_core {

// Names a range of a link's shared memory so that both nodes understand it. Part of messages.
struct FragmentDescriptor {
  BufferId buffer_id = kNullBufferId;
  uint32_t offset = 0;
  uint32_t size = 0;

  bool is_null() const { return buffer_id == kNullBufferId; }

  friend bool operator==(const FragmentDescriptor&, const FragmentDescriptor&) = default;
};
static_assert(sizeof(FragmentDescriptor) == 16);

// A descriptor and where its range lies in this process. It owns nothing. A fragment is null, or
// pending while its buffer hasn't arrived, or resolved.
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

  // The other node can write there at any time. Null or empty unless resolved.
  uint8_t* address() const { return address_; }
  std::span<uint8_t> bytes() const { return {address_, address_ ? size() : 0}; }

 private:
  FragmentDescriptor descriptor_;
  uint8_t* address_ = nullptr;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_FRAGMENT_H_
