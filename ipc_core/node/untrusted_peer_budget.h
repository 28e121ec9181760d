#ifndef IPC_CORE_NODE_UNTRUSTED_PEER_BUDGET_H_
#define IPC_CORE_NODE_UNTRUSTED_PEER_BUDGET_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <optional>

#include "base/memory/ref_counted.h"

namespace ipc_core {

class UntrustedPeerBudget;

// Stands for memory and file descriptors that this process holds for an untrusted peer. They count
// toward the untrusted peer's limits until this object is destroyed.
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

// Counts what one untrusted peer costs this process, and compares it with `kUntrustedPeerLimits`.
// When the first limit is exceeded, writes a line to the log. From then on, `is_exceeded` returns
// true, and the link to the untrusted peer ends. May be used on any thread, even while locks are
// held.
class UntrustedPeerBudget : public base::RefCountedThreadSafe<UntrustedPeerBudget> {
 public:
  // Counts memory and file descriptors that this process holds for the untrusted peer, until the
  // returned object is destroyed. Returns std::nullopt if a limit is exceeded.
  std::optional<UntrustedPeerCharge> Hold(size_t bytes, size_t descriptors);
  // Counts one more buffer of shared memory. Buffers are never removed. Returns false if a limit is
  // exceeded.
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

// Optional settings for `IpcCoreApi::ConnectNode` with `kConnectNodeToUntrustedPeer`.
struct ConnectNodeOptions {
  uint64_t size = sizeof(ConnectNodeOptions);
  // The budget of the untrusted peer. The driver charges this budget for messages that wait because
  // the untrusted peer doesn't read them. The core charges it for the untrusted peer's parcels, and
  // keeps a reference to it.
  UntrustedPeerBudget* untrusted_peer_budget = nullptr;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_UNTRUSTED_PEER_BUDGET_H_
