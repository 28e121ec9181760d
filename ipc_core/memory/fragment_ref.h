#ifndef IPC_CORE_MEMORY_FRAGMENT_REF_H_
#define IPC_CORE_MEMORY_FRAGMENT_REF_H_

#include "base/memory/ref_counted.h"
#include "ipc_core/memory/fragment.h"

namespace ipc_core {

class NodeLinkMemory;

// A reference to a reference-counted fragment. Both nodes of a link can have references to the same
// fragment. The first 32 bits of the fragment are its reference count. The node that releases the
// last reference frees the fragment.
//
// To give the other node a reference, put `FragmentRef(ref).Release()` into a message. The other
// node then creates its `FragmentRef` from the descriptor.
//
// A fragment is pending as long as its memory hasn't arrived on this node. During that time, this
// node can't access the reference count, so copying or destroying a `FragmentRef` doesn't change
// the count.
class FragmentRef {
 public:
  FragmentRef();
  // Takes ownership of a reference that is already counted. If `memory` is null, the fragment
  // exists as long as its node link, and references to it aren't counted.
  FragmentRef(base::scoped_refptr<NodeLinkMemory> memory, const Fragment& fragment);
  FragmentRef(const FragmentRef& other);
  FragmentRef(FragmentRef&& other) noexcept;
  FragmentRef& operator=(FragmentRef other) noexcept;
  ~FragmentRef();

  bool is_null() const { return fragment_.is_null(); }
  bool is_pending() const { return fragment_.is_pending(); }
  const Fragment& fragment() const { return fragment_; }
  const FragmentDescriptor& descriptor() const { return fragment_.descriptor(); }

  // Returns the fragment's address as a `T*`, or null if the fragment is null or pending.
  template <typename T>
  T* As() const {
    return reinterpret_cast<T*>(fragment_.address());
  }

  void reset();

  // Makes this object null without decreasing the reference count. The returned descriptor then
  // stands for the reference, and its receiver has to take ownership.
  [[nodiscard]] FragmentDescriptor Release() &&;

 private:
  bool is_counted() const { return memory_ && fragment_.is_resolved(); }

  base::scoped_refptr<NodeLinkMemory> memory_;
  Fragment fragment_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_FRAGMENT_REF_H_
