/*
 * Gives out ids and blocks from the buffers that two nodes share, and adds a buffer when blocks of
 * some size run out. Allocations ask `pool_` and return at once. Requests for more room wait in
 * `capacity_requests_`, and the first one for a block size starts the growth: memory is allocated,
 * initialized, announced to the other node and added to `pool_`, and then the waiting callbacks
 * run. `lock_` guards the link and the requests. It is released before growth steps or callbacks
 * run, since these can call back into this object.
 */
#include "ipc_core/memory/node_link_memory.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/core/check.h"
#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "ipc_core/node/node.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/node/untrusted_peer_budget.h"
#include "ipc_core/route/router_link_state.h"

namespace ipc_core {
namespace {

// The layout of the primary buffer. Both nodes must use the same layout.
constexpr size_t kNextBufferIdOffset = 0;
constexpr size_t kNextSublinkIdOffset = 8;
constexpr size_t kInitialLinkStatesOffset = 256;
// The regions follow each other without gaps: 1024 + 94976 = 96000, and so on up to 114688 + 16384
// = 131072, which is `kPrimaryBufferSize`. A change to one region moves all later ones.
constexpr struct {
  size_t offset;
  size_t size;
  uint32_t block_size;
} kPrimaryRegions[] = {
    {1024, 94976, 64},    {96000, 2304, 256},   {98304, 4096, 512},
    {102400, 4096, 1024}, {106496, 8192, 2048}, {114688, 16384, 4096},
};

constexpr uint64_t kFirstBufferId = 1;
constexpr uint64_t kFirstSublinkId = kMaxInitialPortals;

// Every buffer except the primary buffer must have at least this many blocks.
constexpr size_t kMinBlocksPerBuffer = 8;
// The size of each buffer that this node adds is a multiple of this number of bytes.
constexpr size_t kBufferGranularity = 64 << 10;
// If all blocks of one size together have this many bytes, no further buffer with blocks of this
// size is added for the bytes of parcels.
constexpr size_t kPayloadCapacityPerBlockSize = 2 << 20;
constexpr size_t kMinBestEffortSize = 4096;

// This size is also passed to `RequestBlockCapacity` as a block size, and `MapBlockBuffer` accepts
// only powers of two from `kMinBlockSize` up.
static_assert(sizeof(RouterLinkState) == NodeLinkMemory::kMinBlockSize);

std::vector<BlockAllocator> PrimaryAllocators(std::span<uint8_t> buffer) {
  std::vector<BlockAllocator> allocators;
  for (const auto& [offset, size, block_size] : kPrimaryRegions) {
    allocators.emplace_back(buffer.subspan(offset, size), block_size);
  }
  return allocators;
}

// Both nodes may change a counter at the same time, so each access has to be atomic. `offset` must
// be a multiple of 8 to align the counter.
std::atomic_ref<uint64_t> CounterAt(uint8_t* buffer, size_t offset) {
  return std::atomic_ref(*reinterpret_cast<uint64_t*>(buffer + offset));
}

// Rounds up to a power of two from 64 bytes to 1 MiB: 1 becomes 64, 100 becomes 128 and 2000
// becomes 2048. Clamping comes first, because `bit_ceil` is undefined if its result doesn't fit
// the type.
size_t BlockSizeFor(size_t size) {
  return std::bit_ceil(
      std::clamp(size, NodeLinkMemory::kMinBlockSize, NodeLinkMemory::kMaxFragmentSize));
}

}  // namespace

DriverMemory NodeLinkMemory::AllocateMemory(const IpcCoreDriver& driver) {
  DriverMemory memory = DriverMemory::Allocate(driver, kPrimaryBufferSize);
  const DriverMemoryMapping mapping = memory.Map();
  const std::span<uint8_t> buffer = mapping.bytes();
  // An empty mapping ends here too, before anything is written through it.
  if (buffer.size() < kPrimaryBufferSize) return {};

  CounterAt(buffer.data(), kNextBufferIdOffset).store(kFirstBufferId);
  CounterAt(buffer.data(), kNextSublinkIdOffset).store(kFirstSublinkId);
  for (const BlockAllocator& allocator : PrimaryAllocators(buffer)) allocator.InitializeRegion();
  return memory;
}

base::scoped_refptr<NodeLinkMemory> NodeLinkMemory::Create(
    base::scoped_refptr<Node> node, LinkSide side, Capabilities remote_capabilities,
    const DriverMemory& primary_buffer, base::scoped_refptr<UntrustedPeerBudget> budget) {
  if (primary_buffer.size() < kPrimaryBufferSize) return nullptr;
  // The budget is charged before the mapping, so a buffer beyond the limits is never mapped.
  if (budget && !budget->AddBuffer(primary_buffer.size())) return nullptr;
  DriverMemoryMapping mapping = primary_buffer.Map();
  if (!mapping.is_valid()) return nullptr;

  const std::span<uint8_t> buffer = mapping.bytes();
  base::scoped_refptr<NodeLinkMemory> memory = new NodeLinkMemory(
      std::move(node), side, remote_capabilities, buffer.data(), std::move(budget));
  // The regions aren't initialized here, because `AllocateMemory` has done that and the other node
  // may already use blocks in them. As the pool never removes a buffer, `primary_buffer_` stays
  // valid as long as this object.
  if (!memory->pool_.AddBlockBuffer(kPrimaryBufferId, std::move(mapping),
                                    PrimaryAllocators(buffer))) {
    return nullptr;
  }
  return memory;
}

NodeLinkMemory::NodeLinkMemory(base::scoped_refptr<Node> node, LinkSide side,
                               Capabilities remote_capabilities, uint8_t* primary_buffer,
                               base::scoped_refptr<UntrustedPeerBudget> budget)
    : node_(std::move(node)),
      side_(side),
      counts_ids_locally_(node_->capabilities() & remote_capabilities & kCapabilityLocalIds),
      // On a link to an untrusted peer, this node adds no buffers for the bytes of parcels, because
      // they would count toward the peer's limits. If there is no free block, the bytes are sent in
      // the message instead.
      grows_for_payloads_(!(node_->memory_flags() & kMemoryFixedParcelCapacity) && !budget),
      primary_buffer_(primary_buffer),
      budget_(std::move(budget)),
      next_local_buffer_id_(kFirstBufferId),
      next_local_sublink_id_(kFirstSublinkId) {}

NodeLinkMemory::~NodeLinkMemory() = default;

void NodeLinkMemory::SetNodeLink(base::scoped_refptr<NodeLink> link) {
  // Declared outside the scope of the lock, so that dropping the old link, which may destroy it,
  // happens after the lock is released.
  base::scoped_refptr<NodeLink> previous;
  std::vector<size_t> wanted_sizes;
  {
    base::AutoLock lock(lock_);
    if (link_ended_) return;
    link_ended_ = !link;
    previous = std::exchange(link_, link);
    // The sizes are copied because the loop below must run without the lock: `FinishGrowth` takes
    // it and removes entries from this map.
    for (const auto& [block_size, callbacks] : capacity_requests_) {
      wanted_sizes.push_back(block_size);
    }
  }
  for (const size_t block_size : wanted_sizes) {
    // Requests made before the first link was set have only been queued, so their growth starts
    // here.
    if (link) {
      StartGrowth(link, block_size);
    } else {
      FinishGrowth(block_size, false);
    }
  }
}

SublinkId NodeLinkMemory::AllocateSublinkIds(size_t count) {
  return SublinkId{AllocateIds(next_local_sublink_id_, kNextSublinkIdOffset, count)};
}

BufferId NodeLinkMemory::AllocateBufferId() {
  return BufferId{AllocateIds(next_local_buffer_id_, kNextBufferIdOffset, 1)};
}

// Without local counting, both nodes advance one counter in the primary buffer. With it, each node
// has its own counter, and `kSideBIdBit` keeps equal numbers apart: the first sublink id is 12 on
// side A and `12 | kSideBIdBit` on side B. Relaxed order is enough, because only the uniqueness of
// the ids matters.
uint64_t NodeLinkMemory::AllocateIds(std::atomic<uint64_t>& local_counter,
                                     size_t shared_counter_offset, uint64_t count) {
  if (!counts_ids_locally_) {
    return CounterAt(primary_buffer_, shared_counter_offset)
        .fetch_add(count, std::memory_order_relaxed);
  }
  return local_counter.fetch_add(count, std::memory_order_relaxed) |
         (side_ == LinkSide::kB ? kSideBIdBit : 0);
}

Fragment NodeLinkMemory::GetFragment(const FragmentDescriptor& descriptor) {
  return pool_.GetFragment(descriptor);
}

Fragment NodeLinkMemory::AllocateFragment(size_t size) {
  if (size == 0 || size > kMaxFragmentSize) return {};
  const size_t block_size = BlockSizeFor(size);
  const Fragment fragment = pool_.AllocateBlock(block_size);
  // This call returns null even if the buffer is added at once; only later calls profit. Capacity
  // is counted for exactly `block_size`. For 100 bytes that is 128, so blocks of 128 bytes are
  // requested even though the primary buffer serves such sizes with blocks of 256.
  if (fragment.is_null() && grows_for_payloads_ &&
      pool_.GetTotalBlockCapacity(block_size) < kPayloadCapacityPerBlockSize) {
    RequestBlockCapacity(block_size, base::DoNothing());
  }
  return fragment;
}

Fragment NodeLinkMemory::AllocateFragmentBestEffort(size_t size) {
  // A size of `SIZE_MAX` starts at 1 MiB and is halved down to 4096. A size of 2048 stays below
  // the minimum, so the loop doesn't run, while 2049 is rounded up to 4096 and gets one try. Each
  // size that fails may also request a buffer of its own.
  for (size_t block_size = BlockSizeFor(size); block_size >= kMinBestEffortSize; block_size /= 2) {
    const Fragment fragment = AllocateFragment(block_size);
    if (!fragment.is_null()) return fragment;
  }
  return {};
}

bool NodeLinkMemory::FreeFragment(const Fragment& fragment) {
  return fragment.is_resolved() && fragment.size() <= kMaxFragmentSize && pool_.FreeBlock(fragment);
}

FragmentRef NodeLinkMemory::GetInitialRouterLinkState(size_t index) {
  CHECK(index < kMaxInitialPortals);
  const auto offset =
      static_cast<uint32_t>(kInitialLinkStatesOffset + index * sizeof(RouterLinkState));
  // A null memory turns counting off, so these states are never freed. They lie before the block
  // regions, where no allocator could take them back. Index 1, for example, is at offset 256 + 64
  // = 320.
  return FragmentRef(
      nullptr, {{kPrimaryBufferId, offset, sizeof(RouterLinkState)}, primary_buffer_ + offset});
}

FragmentRef NodeLinkMemory::TryAllocateRouterLinkState() {
  FragmentRef state = NewRouterLinkStateIfRoom();
  if (state.is_null()) RequestBlockCapacity(sizeof(RouterLinkState), base::DoNothing());
  return state;
}

void NodeLinkMemory::AllocateRouterLinkState(base::OnceCallback<void(FragmentRef)> callback) {
  if (FragmentRef state = NewRouterLinkStateIfRoom(); !state.is_null()) {
    std::move(callback).Run(std::move(state));
    return;
  }
  auto retry = [](base::scoped_refptr<NodeLinkMemory> self,
                  base::OnceCallback<void(FragmentRef)> callback, bool has_grown) {
    if (has_grown) {
      // Other threads may have taken all the new blocks by now, so the whole function runs again
      // and may request yet another buffer.
      self->AllocateRouterLinkState(std::move(callback));
    } else {
      std::move(callback).Run(FragmentRef());
    }
  };
  RequestBlockCapacity(sizeof(RouterLinkState),
                       base::BindOnce(retry, base::scoped_refptr(this), std::move(callback)));
}

FragmentRef NodeLinkMemory::NewRouterLinkStateIfRoom() {
  const Fragment block = pool_.AllocateBlock(sizeof(RouterLinkState));
  if (block.is_null()) return {};
  RouterLinkState::Initialize(block.address());
  // The constructor doesn't increase the count, so the state that `Initialize` writes must already
  // count this reference.
  return FragmentRef(this, block);
}

FragmentRef NodeLinkMemory::AdoptRouterLinkState(const FragmentDescriptor& descriptor) {
  // These checks need only the descriptor, so they also cover a fragment whose buffer hasn't
  // arrived.
  if (descriptor.size < sizeof(RouterLinkState) || descriptor.offset % 8 != 0) return {};
  const Fragment fragment = GetFragment(descriptor);
  return fragment.is_null() ? FragmentRef() : FragmentRef(this, fragment);
}

bool NodeLinkMemory::AddBlockBuffer(BufferId id, size_t block_size, const DriverMemory& memory) {
  if (id == kNullBufferId) return false;
  DriverMemoryMapping mapping = MapBlockBuffer(block_size, memory);
  if (!mapping.is_valid()) return false;
  // The region isn't initialized, because the node that created the buffer did so before it shared
  // it, and may have allocated blocks since.
  const BlockAllocator allocator(mapping.bytes(), static_cast<uint32_t>(block_size));
  return pool_.AddBlockBuffer(id, std::move(mapping), {&allocator, 1});
}

DriverMemoryMapping NodeLinkMemory::MapBlockBuffer(size_t block_size, const DriverMemory& memory) {
  if (block_size < kMinBlockSize || !std::has_single_bit(block_size)) return {};
  // The check above also keeps a block size of 0 out of this division. With blocks of 64 bytes,
  // 448 bytes are rejected as 7 blocks, and 512 bytes are enough.
  const size_t num_blocks = memory.size() / block_size;
  if (num_blocks < kMinBlocksPerBuffer || num_blocks > BlockAllocator::kMaxBlocks) return {};
  if (budget_ && !budget_->AddBuffer(memory.size())) return {};
  return memory.Map();
}

void NodeLinkMemory::WaitForBufferAsync(BufferId id, base::OnceClosure callback) {
  pool_.WaitForBufferAsync(id, std::move(callback));
}

void NodeLinkMemory::CancelBufferWaits() { pool_.CancelBufferWaits(); }

void NodeLinkMemory::RequestBlockCapacity(size_t block_size,
                                          base::OnceCallback<void(bool)> callback) {
  base::scoped_refptr<NodeLink> link;
  {
    base::AutoLock lock(lock_);
    if (!link_ended_) {
      auto& callbacks = capacity_requests_[block_size];
      callbacks.push_back(std::move(callback));
      // Only the first request for a size starts growth, and later ones share its result. Without
      // a link, the request stays queued until `SetNodeLink` is called.
      if (callbacks.size() > 1 || !link_) return;
      link = link_;
    }
  }
  // The link is null here only if it has ended. In that case `callback` wasn't moved into the
  // queue and can still run.
  if (link) {
    StartGrowth(std::move(link), block_size);
  } else {
    std::move(callback).Run(false);
  }
}

void NodeLinkMemory::StartGrowth(base::scoped_refptr<NodeLink> link, size_t block_size) {
  // Rounds the space for 8 blocks up to whole granules. Blocks of 64 bytes need 512 bytes and get
  // one granule, which holds 1024 blocks. Blocks of 64 KiB need exactly 8 granules.
  const size_t granules =
      (kMinBlocksPerBuffer * block_size + kBufferGranularity - 1) / kBufferGranularity;
  node_->AllocateSharedMemory(
      granules * kBufferGranularity,
      base::BindOnce(&NodeLinkMemory::OnMemoryAllocated, this, std::move(link), block_size));
}

void NodeLinkMemory::OnMemoryAllocated(base::scoped_refptr<NodeLink> link, size_t block_size,
                                       DriverMemory memory) {
  DriverMemoryMapping mapping = MapBlockBuffer(block_size, memory);
  if (!mapping.is_valid()) return FinishGrowth(block_size, false);

  const BlockAllocator allocator(mapping.bytes(), static_cast<uint32_t>(block_size));
  // Must come before sharing, because the other node may allocate blocks as soon as it knows the
  // buffer.
  allocator.InitializeRegion();
  // The other node is told about the buffer before any thread here can allocate a block in it.
  // Otherwise, a message could name a block in a buffer that the other node doesn't know.
  const BufferId id = AllocateBufferId();
  // The operands run from left to right, and a failure skips the rest, so a buffer that couldn't
  // be shared isn't added here either. The callbacks run last and find the new blocks in the pool.
  FinishGrowth(block_size,
               id != kNullBufferId &&
                   link->ShareBlockBuffer(id, allocator.block_size(), std::move(memory)) &&
                   pool_.AddBlockBuffer(id, std::move(mapping), {&allocator, 1}));
}

void NodeLinkMemory::FinishGrowth(size_t block_size, bool success) {
  decltype(capacity_requests_)::node_type request;
  {
    base::AutoLock lock(lock_);
    // The entry is removed before its callbacks run, so a callback that requests the same size
    // again starts new growth instead of joining a finished one.
    request = capacity_requests_.extract(block_size);
  }
  // Nothing is left if `SetNodeLink` ended the link and failed the requests while memory was still
  // being allocated.
  if (!request) return;
  for (auto& callback : request.mapped()) std::move(callback).Run(success);
}

}  // namespace ipc_core
