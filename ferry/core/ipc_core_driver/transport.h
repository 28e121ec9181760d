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

// Sets the IO thread for all transports that are created from now on. Transports without an IO
// thread can't be activated.
void SetIpcIoTaskRunner(base::scoped_refptr<base::SingleThreadTaskRunner> runner);

// The numbers appear in messages, so they must not change.
enum class EndpointType : uint32_t { kBroker = 0, kNonBroker = 1 };

// Carries the core's messages to one other node. At first, a transport only has an endpoint, and
// can still be sent to another process. When the core activates the transport, it creates a channel
// from the endpoint. May be used on any thread.
class Transport : public DriverObject<Transport, DriverObjectType::kTransport>,
                  private ChannelDelegate {
 public:
  struct Settings {
    // The types of this process and of the peer.
    EndpointType source, destination;
    // The peer's process. Invalid if it isn't known.
    base::Process remote_process;
    // Gets reports of bad messages, and finally the report that the connection has ended. May be
    // null.
    ProcessErrorHandler error_handler = nullptr;
    uintptr_t error_context = 0;
    // Allows the peer to send transports that lead to brokers or to other trusted peers. A peer
    // that is a broker can always do so, unless `untrusted_peer` is set.
    bool peer_trusted = false;
    bool trusted_by_peer = false;
    // See `ConnectionParams`, where `leak_on_shutdown` is called `leak_port_rights`.
    base::scoped_refptr<ipc_core::UntrustedPeerBudget> untrusted_peer;
    bool leak_on_shutdown = false;
  };

  using Pair = std::pair<base::scoped_refptr<Transport>, base::scoped_refptr<Transport>>;

  Transport(PlatformChannelEndpoint endpoint, Settings settings);

  // Creates two transports that are connected to each other: one for the peer of `a`, and one for
  // the peer of `b`. Both are null if no port can be created.
  static Pair CreatePair(const Transport& a, const Transport& b);

  // Returns null if the peer is trusted.
  ipc_core::UntrustedPeerBudget* untrusted_peer_budget() const {
    return settings_.untrusted_peer.get();
  }

  // Starts the connection. From now on, `handler` gets the messages that arrive. The last call of
  // `handler` reports that the transport is deactivated. Returns false if the transport has no IO
  // thread, or no endpoint because it was activated before.
  [[nodiscard]] bool Activate(ipc_core::Handle listener,
                              ipc_core::TransportActivityHandler handler);
  // Shuts down the channel (see `Channel::ShutDown`).
  void Deactivate(base::TimeDelta grace);

  // Sends a message. The message waits until the transport is activated, and is dropped if the
  // transport was deactivated.
  void Transmit(std::span<const uint8_t> bytes, std::vector<PlatformHandle> handles);

  void ReportBadActivity(std::string_view text) const;

  // An object in a message consists of a header with the object's type, the object's body, and its
  // platform handle. `bytes` must have the size that `GetSerializedObjectSize` returns.
  static size_t GetSerializedObjectSize(const DriverObjectBase& object);
  static PlatformHandle SerializeObject(DriverObjectBase& object, std::span<uint8_t> bytes);
  // Creates an object from the bytes and handles that came over this transport. Returns
  // kUnimplemented if objects of that type can't be sent.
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
  // Used until the transport is activated.
  PlatformChannelEndpoint inactive_endpoint_;
  std::vector<PendingTransmission> pending_;
  // Set between the activation and the deactivation.
  base::scoped_refptr<Channel> channel_;
  // Keeps this object alive as long as the channel exists.
  base::scoped_refptr<Transport> self_;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_TRANSPORT_H_
