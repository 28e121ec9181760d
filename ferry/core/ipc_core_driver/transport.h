#ifndef FERRY_CORE_IPC_CORE_DRIVER_TRANSPORT_H_
#define FERRY_CORE_IPC_CORE_DRIVER_TRANSPORT_H_

#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/process/process.h"
#include "ferry/core/channel/channel.h"
#include "ferry/core/ipc_core_driver/driver_object.h"

namespace ferry::core {

// The IO thread of all transports made from now on. Without one they can't be activated.
void SetIpcIoTaskRunner(base::scoped_refptr<base::SingleThreadTaskRunner> runner);

// The numbers appear in messages.
enum class EndpointType : uint32_t { kBroker = 0, kNonBroker = 1 };

// Carries the core's messages to one other node. It begins as an unused endpoint, which can still
// be sent to another process, and gets its channel when the core activates it. May be used on any
// thread.
class Transport : public DriverObject<Transport, DriverObjectType::kTransport>,
                  private ChannelDelegate {
 public:
  struct Settings {
    // This side and the other.
    EndpointType source, destination;
    // Invalid when unknown.
    base::Process remote_process;
    // Hears of bad messages, and in the end that the connection is gone. May be null.
    ProcessErrorHandler error_handler = nullptr;
    uintptr_t error_context = 0;
    // The peer may hand us transports to brokers and to further trusted peers. A broker always may.
    bool peer_trusted = false;
    bool trusted_by_peer = false;
    // As in `ConnectionParams`.
    base::scoped_refptr<ipc_core::UntrustedPeerBudget> untrusted_peer;
    bool leak_on_shutdown = false;
  };

  using Pair = std::pair<base::scoped_refptr<Transport>, base::scoped_refptr<Transport>>;

  Transport(PlatformChannelEndpoint endpoint, Settings settings);

  // Two transports that lead to each other, for the peers of `a` and of `b`. Both are null when the
  // system has no room for a port.
  static Pair CreatePair(const Transport& a, const Transport& b);

  // Null unless the peer is an untrusted peer.
  ipc_core::UntrustedPeerBudget* untrusted_peer_budget() const {
    return settings_.untrusted_peer.get();
  }

  // From now on `handler` gets what arrives, and as its last call the news that the transport is
  // deactivated. False if there is no endpoint, as after the first time, or no IO thread.
  [[nodiscard]] bool Activate(ipc_core::Handle listener,
                              ipc_core::TransportActivityHandler handler);
  // As `Channel::ShutDown`.
  void Deactivate(base::TimeDelta grace);

  // Waits for the activation, and is dropped after the deactivation.
  void Transmit(std::span<const uint8_t> bytes, std::vector<PlatformHandle> handles);

  void ReportBadActivity(std::string_view text) const;

  // An object in a message is a header with its type, its body, and its platform handle. `bytes`
  // has the size that the first of these gives.
  static size_t GetSerializedObjectSize(const DriverObjectBase& object);
  static PlatformHandle SerializeObject(DriverObjectBase& object, std::span<uint8_t> bytes);
  // For what came over this transport. kUnimplemented for a type that never travels.
  ipc_core::Result DeserializeObject(std::span<const uint8_t> bytes,
                                     std::vector<PlatformHandle> handles,
                                     base::scoped_refptr<DriverObjectBase>* object) const;

  void Close() override { Deactivate(Channel::kShutDownGrace); }
  bool IsSerializable() const override;
  size_t GetSerializedSize() const override;
  PlatformHandle Serialize(std::span<uint8_t> body) override;

 private:
  struct PendingTransmission {
    std::vector<uint8_t> bytes;
    std::vector<PlatformHandle> handles;
  };

  ~Transport() override;

  base::scoped_refptr<DriverObjectBase> DeserializeBody(DriverObjectType type,
                                                        std::span<const uint8_t> body,
                                                        PlatformHandle handle) const;
  base::scoped_refptr<Transport> DeserializeTransport(std::span<const uint8_t> body,
                                                      PlatformHandle handle) const;

  void OnChannelMessage(std::span<const uint8_t> payload,
                        std::vector<PlatformHandle> handles) override;
  void OnChannelError(ChannelError error) override;
  void OnChannelDestroyed() override;
  void ReportActivity(uint32_t flags) const;

  const Settings settings_;
  const base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner_;

  // Set once, before the channel starts.
  ipc_core::Handle listener_ = ipc_core::kInvalidHandle;
  ipc_core::TransportActivityHandler handler_ = nullptr;

  mutable base::Lock lock_;
  // Before the activation.
  PlatformChannelEndpoint inactive_endpoint_;
  std::vector<PendingTransmission> pending_;
  // Between activation and deactivation.
  base::scoped_refptr<Channel> channel_;
  // As long as the channel exists.
  base::scoped_refptr<Transport> self_;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_TRANSPORT_H_
