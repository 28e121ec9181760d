#ifndef IPC_CORE_NODE_UNTRUSTED_PEER_BUDGET_H_
#define IPC_CORE_NODE_UNTRUSTED_PEER_BUDGET_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <optional>

#include "base/memory/ref_counted.h"

namespace ipc_core {

class UntrustedPeerBudget;

// Stands for something that is held for an untrusted peer, and gives the room back when it is
// destroyed.
class UntrustedPeerCharge {
 public:
  UntrustedPeerCharge();
  UntrustedPeerCharge(UntrustedPeerCharge&& other) noexcept;
  UntrustedPeerCharge& operator=(UntrustedPeerCharge&& other) noexcept;
  ~UntrustedPeerCharge();

 private:
  friend class UntrustedPeerBudget;

  base::scoped_refptr<UntrustedPeerBudget> budget_;
  size_t bytes_ = 0;
  size_t descriptors_ = 0;
};

// Counts what one untrusted peer costs us against `kUntrustedPeerLimits`. The first refusal is
// logged, and the budget is exceeded from then on: the link sees that and ends. May be used on any
// thread, also under locks.
class UntrustedPeerBudget : public base::RefCountedThreadSafe<UntrustedPeerBudget> {
 public:
  // Something that is kept for the untrusted peer, however small. Nothing if that is too much.
  std::optional<UntrustedPeerCharge> Hold(size_t bytes, size_t descriptors);
  // One more buffer of shared memory. Buffers are never given back.
  [[nodiscard]] bool AddBuffer(size_t bytes);
  [[nodiscard]] bool AllowsRoutes(size_t count);

  bool is_exceeded() const { return exceeded_.load(std::memory_order_relaxed); }

 private:
  friend class UntrustedPeerCharge;

  bool IsWithin(size_t amount, size_t limit, const char* what);

  std::atomic<size_t> held_bytes_ = 0;
  std::atomic<size_t> held_descriptors_ = 0;
  std::atomic<size_t> buffers_ = 0;
  std::atomic<size_t> buffer_bytes_ = 0;
  std::atomic<bool> exceeded_ = false;
};

// Optional, for `ConnectNode` with `kConnectNodeToUntrustedPeer`.
struct ConnectNodeOptions {
  uint64_t size = sizeof(ConnectNodeOptions);
  // The budget to which the driver charges the frames that the untrusted peer hasn't read. The core
  // takes a reference, and charges the untrusted peer's parcels to the same one.
  UntrustedPeerBudget* untrusted_peer_budget = nullptr;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_UNTRUSTED_PEER_BUDGET_H_
