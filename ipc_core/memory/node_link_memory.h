#ifndef IPC_CORE_MEMORY_NODE_LINK_MEMORY_H_
#define IPC_CORE_MEMORY_NODE_LINK_MEMORY_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <map>
#include <vector>

#include "base/core/lock.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_memory.h"
#include "ipc_core/ids.h"
#include "ipc_core/link_side.h"
#include "ipc_core/memory/buffer_pool.h"
#include "ipc_core/memory/fragment.h"
#include "ipc_core/memory/fragment_ref.h"

namespace ipc_core {

class Node;
class NodeLink;
class UntrustedPeerBudget;

// The memory that the two nodes of a link share, as one of them sees it. It contains counters for
// ids, the states of links between routers, and the bytes of parcels, which the receiver reads in
// place.
//
// The memory consists of buffers. The first is the primary buffer, which one node sends to the
// other during the handshake. When blocks run out, either node may add further buffers, each with
// blocks of one size.
//
// May be used on any thread. No function blocks: if there is no free block, an allocation fails at
// once. A failed allocation may also request another buffer, so that later allocations succeed.
class NodeLinkMemory : public base::RefCountedThreadSafe<NodeLinkMemory> {
 public:
  static constexpr size_t kPrimaryBufferSize = 128 << 10;
  static constexpr size_t kMinBlockSize = 64;
  static constexpr size_t kMaxFragmentSize = 1 << 20;

  // Allocates and initializes a primary buffer. Returns an empty object if that fails.
  static DriverMemory AllocateMemory(const IpcCoreDriver& driver);

  // Returns null if `primary_buffer` is empty, too small, or too large for `budget`. Only a link to
  // an untrusted peer has a budget.
  static base::scoped_refptr<NodeLinkMemory> Create(
      base::scoped_refptr<Node> node, LinkSide side, Capabilities remote_capabilities,
      const DriverMemory& primary_buffer,
      base::scoped_refptr<UntrustedPeerBudget> budget = nullptr);

  // Sets the link over which the other node is told about new buffers. Before the first call, no
  // buffer is added. After a call with null, no buffer is ever added again, and all current and
  // later requests for a buffer fail.
  void SetNodeLink(base::scoped_refptr<NodeLink> link);

  // Reserves `count` consecutive ids that neither node has used yet, and returns the first of them.
  SublinkId AllocateSublinkIds(size_t count);
  BufferId AllocateBufferId();

  // Returns the fragment that `descriptor` names. Returns a pending fragment if its buffer hasn't
  // arrived from the other node yet, and a null fragment if the range isn't within the buffer.
  Fragment GetFragment(const FragmentDescriptor& descriptor);

  // Allocates one of the smallest blocks that have at least `size` bytes. Returns null if none of
  // these is free.
  Fragment AllocateFragment(size_t size);
  // Like `AllocateFragment`, but if that fails, allocates the largest free block that is smaller.
  // Uses only blocks of 4096 bytes or more. Returns null if none of them is free, or if `size` is
  // 2048 or less.
  Fragment AllocateFragmentBestEffort(size_t size);
  // Frees a block, whichever of the two nodes has allocated it.
  bool FreeFragment(const Fragment& fragment);

  // Returns the state of the link between the initial portals with this index, which must be below
  // `kMaxInitialPortals`.
  FragmentRef GetInitialRouterLinkState(size_t index);

  // Returns a new `RouterLinkState`, or null if no block is free. The caller must not hold the lock
  // of any router, because this function may send a message and run callbacks.
  FragmentRef TryAllocateRouterLinkState();
  // Passes a new `RouterLinkState` to `callback`. If no block is free, adds a buffer first. Passes
  // null if no buffer can be added. Another attempt would then fail as well.
  void AllocateRouterLinkState(base::OnceCallback<void(FragmentRef)> callback);

  // Takes ownership of a reference that came in a message. The returned reference is pending if its
  // buffer hasn't arrived. Returns null if `descriptor` can't belong to a `RouterLinkState`.
  FragmentRef AdoptRouterLinkState(const FragmentDescriptor& descriptor);

  // Adds a buffer that the other node has created. All its blocks have the size `block_size`.
  // Returns false if the buffer can't be used.
  bool AddBlockBuffer(BufferId id, size_t block_size, const DriverMemory& memory);

  // Adds a buffer with blocks of the size `block_size`, unless such a buffer is already being
  // added. Afterwards, calls `callback` with true, or with false if no buffer could be added.
  void RequestBlockCapacity(size_t block_size, base::OnceCallback<void(bool)> callback);

  // These functions call those of `BufferPool` with the same names.
  void WaitForBufferAsync(BufferId id, base::OnceClosure callback);
  void CancelBufferWaits();

 private:
  friend class base::RefCountedThreadSafe<NodeLinkMemory>;

  NodeLinkMemory(base::scoped_refptr<Node> node, LinkSide side, Capabilities remote_capabilities,
                 uint8_t* primary_buffer, base::scoped_refptr<UntrustedPeerBudget> budget);
  ~NodeLinkMemory();

  uint64_t AllocateIds(std::atomic<uint64_t>& local_counter, size_t shared_counter_offset,
                       uint64_t count);
  FragmentRef NewRouterLinkStateIfRoom();
  DriverMemoryMapping MapBlockBuffer(size_t block_size, const DriverMemory& memory);

  // The steps of adding a buffer, in the order in which they run.
  void StartGrowth(base::scoped_refptr<NodeLink> link, size_t block_size);
  void OnMemoryAllocated(base::scoped_refptr<NodeLink> link, size_t block_size,
                         DriverMemory memory);
  void FinishGrowth(size_t block_size, bool success);

  const base::scoped_refptr<Node> node_;
  const LinkSide side_;
  const bool counts_ids_locally_;
  const bool grows_for_payloads_;
  uint8_t* const primary_buffer_;
  const base::scoped_refptr<UntrustedPeerBudget> budget_;

  std::atomic<uint64_t> next_local_buffer_id_;
  std::atomic<uint64_t> next_local_sublink_id_;
  BufferPool pool_;

  base::Lock lock_;
  base::scoped_refptr<NodeLink> link_;
  bool link_ended_ = false;
  // The callbacks that wait for another buffer, by the size of its blocks.
  std::map<size_t, std::vector<base::OnceCallback<void(bool)>>> capacity_requests_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_NODE_LINK_MEMORY_H_
