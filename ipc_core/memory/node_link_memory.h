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

// One node's view of the memory that it shares with the other node of a link: the primary buffer
// from the handshake, and buffers of equal blocks that either node adds when blocks run out. In
// them lie the counters for ids, the states of routes' links, and payloads that are read in place.
//
// May be used on any thread. Nothing here waits for memory: an allocation that finds no block fails
// at once, and may start growth for the next one.
class NodeLinkMemory : public base::RefCountedThreadSafe<NodeLinkMemory> {
 public:
  static constexpr size_t kPrimaryBufferSize = 128 << 10;
  static constexpr size_t kMinBlockSize = 64;
  static constexpr size_t kMaxFragmentSize = 1 << 20;

  // A fresh primary buffer, or an empty result.
  static DriverMemory AllocateMemory(const IpcCoreDriver& driver);

  // Null if `primary_buffer` is empty or too small, or beyond `budget`, which only the link to a
  // untrusted peer has.
  static base::scoped_refptr<NodeLinkMemory> Create(
      base::scoped_refptr<Node> node, LinkSide side, Capabilities remote_capabilities,
      const DriverMemory& primary_buffer,
      base::scoped_refptr<UntrustedPeerBudget> budget = nullptr);

  // The link over which new buffers are announced. Growth waits until there is one. Null ends
  // growth for good: what waits for it, and every later request, fails.
  void SetNodeLink(base::scoped_refptr<NodeLink> link);

  // The first of `count` consecutive ids that neither node has used.
  SublinkId AllocateSublinkIds(size_t count);
  BufferId AllocateBufferId();

  // Pending if the buffer hasn't arrived, null if the range doesn't lie within it.
  Fragment GetFragment(const FragmentDescriptor& descriptor);

  // A block of at least `size` bytes, or null.
  Fragment AllocateFragment(size_t size);
  // The same, but less will do, down to 4096 bytes. Null for sizes up to 2048.
  Fragment AllocateFragmentBestEffort(size_t size);
  // Either node may free a block, whichever has allocated it.
  bool FreeFragment(const Fragment& fragment);

  // The state of the initial portals with this index, which is below `kMaxInitialPortals`.
  FragmentRef GetInitialRouterLinkState(size_t index);

  // A fresh `RouterLinkState`, or null. Call it without the lock of any router: growth sends a
  // message and answers those who wait for it.
  FragmentRef TryAllocateRouterLinkState();
  // The same, with the answer now or after growth. Null means that memory can't be had: asking
  // again is pointless.
  void AllocateRouterLinkState(base::OnceCallback<void(FragmentRef)> callback);

  // Takes over the reference that came in a message. It may be pending. Null if the descriptor
  // can't be that of a `RouterLinkState`.
  FragmentRef AdoptRouterLinkState(const FragmentDescriptor& descriptor);

  // Adds a buffer that the other node has made, as one region of blocks. False if it is unusable.
  bool AddBlockBuffer(BufferId id, size_t block_size, const DriverMemory& memory);

  // Adds a buffer of such blocks, unless one is already on its way, and tells whether it came.
  void RequestBlockCapacity(size_t block_size, base::OnceCallback<void(bool)> callback);

  // See `BufferPool`.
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

  // Growth, in the order in which it runs.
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
  // By block size.
  std::map<size_t, std::vector<base::OnceCallback<void(bool)>>> capacity_requests_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_NODE_LINK_MEMORY_H_
