#ifndef IPC_CORE_MEMORY_FRAGMENT_REF_H_
#define IPC_CORE_MEMORY_FRAGMENT_REF_H_

#include "base/memory/ref_counted.h"
#include "ipc_core/memory/fragment.h"

namespace ipc_core {

class NodeLinkMemory;

// A counted reference to a fragment whose first 32 bits are the count, shared by both nodes.
// Whichever node lets go last frees the block.
//
// To give the other node a reference, put `FragmentRef(ref).Release()` into a message; that node
// adopts it. The count of a pending fragment can't be reached, so copies and their ends leave it
// alone.
class FragmentRef {
 public:
  FragmentRef();
  // Adopts a reference that is already counted. Without `memory` the fragment is one that lasts
  // as long as its link, and nothing is counted.
  FragmentRef(base::scoped_refptr<NodeLinkMemory> memory, const Fragment& fragment);
  FragmentRef(const FragmentRef& other);
  FragmentRef(FragmentRef&& other) noexcept;
  FragmentRef& operator=(FragmentRef other) noexcept;
  ~FragmentRef();

  bool is_null() const { return fragment_.is_null(); }
  bool is_pending() const { return fragment_.is_pending(); }
  const Fragment& fragment() const { return fragment_; }
  const FragmentDescriptor& descriptor() const { return fragment_.descriptor(); }

  // Null unless resolved.
  template <typename T>
  T* As() const {
    return reinterpret_cast<T*>(fragment_.address());
  }

  void reset();

  // Becomes null and leaves its reference counted, for whoever adopts the descriptor.
  [[nodiscard]] FragmentDescriptor Release() &&;

 private:
  bool is_counted() const { return memory_ && fragment_.is_resolved(); }

  base::scoped_refptr<NodeLinkMemory> memory_;
  Fragment fragment_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_FRAGMENT_REF_H_
