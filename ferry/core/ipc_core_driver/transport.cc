/*
 * Carries the core's messages through a channel, and turns driver objects into bytes with a handle
 * and back. Messages wait in `pending_` until `Activate` makes a channel from the endpoint; later
 * ones go straight to the channel, and what arrives there goes to the core's handler. `lock_`
 * guards the endpoint, the queue, the channel and the self-reference. `listener_` and `handler_`
 * are read without it, because they are set before the channel starts. Objects that arrive are
 * judged by the settings of the transport that carried them.
 */
#include "ferry/core/ipc_core_driver/transport.h"

#include "ferry/core/ipc_core_driver/data_pipe.h"
#include "ferry/core/ipc_core_driver/node.h"
#include "ferry/core/ipc_core_driver/platform_handles.h"
#include "ferry/core/ipc_core_driver/shared_buffer.h"
#include "ferry/platform/platform_channel.h"
#include "ipc_core/untrusted_peer_limits.h"

namespace ferry::core {
namespace {

using ipc_core::Result;

// Precedes an object's body. The reader skips `size` bytes, not `sizeof(ObjectHeader)`, so it
// still finds the body behind a longer header.
struct ObjectHeader {
  uint32_t size = sizeof(ObjectHeader);
  DriverObjectType type;
};

// The flags are bytes and not `bool`, because a peer can send other values than 0 and 1. `padding`
// fills the struct up to 8 bytes, so no uninitialized byte gets into a message.
struct TransportBody {
  EndpointType destination;
  uint8_t knows_remote_process;
  uint8_t peer_trusted;
  uint8_t trusted_by_peer;
  uint8_t padding = 0;
};

constinit base::Lock g_io_task_runner_lock;
// This pointer owns a reference to the task runner.
base::SingleThreadTaskRunner* g_io_task_runner = nullptr;

// The new reference must be added under the lock. Otherwise, `SetIpcIoTaskRunner` could release
// the last reference between the read and the increment. Returns null if no runner is set.
base::scoped_refptr<base::SingleThreadTaskRunner> GetIoTaskRunner() {
  const base::AutoLock lock(g_io_task_runner_lock);
  return g_io_task_runner;
}

// `DeserializeObject` refuses these types early, so they never reach the `NOTREACHED` in
// `DeserializeBody`.
bool CanTravel(DriverObjectType type) {
  using enum DriverObjectType;
  return type != kSharedBufferMapping && type != kTrap && type != kInvitation &&
         type != kMessageEnvelope;
}

}  // namespace

void SetIpcIoTaskRunner(base::scoped_refptr<base::SingleThreadTaskRunner> runner) {
  const base::AutoLock lock(g_io_task_runner_lock);
  // The reference of `runner` moves into the global pointer, so only the previous runner's
  // reference has to be released by hand. Transports that already exist keep their own reference
  // to the old runner.
  if (auto* previous = std::exchange(g_io_task_runner, runner.release())) previous->Release();
}

Transport::Transport(PlatformChannelEndpoint endpoint, Settings settings)
    : settings_(std::move(settings)),
      io_task_runner_(GetIoTaskRunner()),
      inactive_endpoint_(std::move(endpoint)) {}

// While a channel exists, `self_` holds a reference, so this report can't come before the channel
// has gone. A transport that was never activated sends it too.
Transport::~Transport() {
  constexpr ProcessErrorDetails kGone = {.flags = kProcessErrorDisconnected};
  if (settings_.error_handler) settings_.error_handler(settings_.error_context, &kGone);
}

Transport::Pair Transport::CreatePair(const Transport& a, const Transport& b) {
  // Builds the transport that the peer of `from` will use to reach the peer of `to`. If `a` leads
  // to a non-broker and `b` to a broker, the first transport has the source `kNonBroker` and the
  // destination `kBroker`.
  const auto create = [](PlatformChannelEndpoint endpoint, const Settings& from,
                         const Settings& to) -> base::scoped_refptr<Transport> {
    if (!endpoint.is_valid()) return nullptr;
    // Only a broker gets a transport with a known process. For other peers, the process is
    // invalid, and `Serialize` writes 0 for `knows_remote_process`.
    const bool for_broker = from.destination == EndpointType::kBroker;
    return base::MakeRefCounted<Transport>(
        std::move(endpoint),
        Settings{.source = from.destination,
                 .destination = to.destination,
                 .remote_process = for_broker ? to.remote_process.Duplicate() : base::Process(),
                 .peer_trusted = to.peer_trusted,
                 .trusted_by_peer = from.trusted_by_peer});
  };
  PlatformChannel channel;
  // The local end is the send right, whose holder has to send the first message. Here, that is the
  // peer of `a`.
  return {create(channel.TakeLocalEndpoint(), a.settings_, b.settings_),
          create(channel.TakeRemoteEndpoint(), b.settings_, a.settings_)};
}

bool Transport::Activate(ipc_core::Handle listener, ipc_core::TransportActivityHandler handler) {
  base::scoped_refptr<Channel> channel;
  {
    const base::AutoLock lock(lock_);
    // The endpoint also serves as the state: it is valid until it moves into a channel here, or
    // into a message in `Serialize`. After either, activation fails.
    if (!inactive_endpoint_.is_valid() || !io_task_runner_) return false;
    listener_ = listener;
    handler_ = handler;
    // The channel calls this object as its delegate, so the object must survive even if the core
    // drops its last reference. `OnChannelDestroyed` gives this reference up.
    self_ = this;
    // The local reference is for `Start`, which runs without the lock: by then, another thread may
    // have emptied `channel_` in `Deactivate`.
    channel = channel_ = Channel::Create(
        this, {std::move(inactive_endpoint_), settings_.untrusted_peer, settings_.leak_on_shutdown},
        io_task_runner_);
    // Keep the lock while the pending messages are written. Otherwise, a message that another
    // thread sends could overtake them. `Write` doesn't block: before the channel has started, it
    // only queues messages.
    for (auto& [bytes, handles] : std::exchange(pending_, {}))
      channel_->Write(bytes, std::move(handles));
  }
  // Don't hold the lock here: if `Start` fails at once, it calls this object, which needs the lock.
  channel->Start();
  return true;
}

void Transport::Deactivate(base::TimeDelta grace) {
  base::scoped_refptr<Channel> channel;
  {
    const base::AutoLock lock(lock_);
    // Emptying `channel_` makes a second call do nothing, and makes `Transmit` drop later
    // messages. Before the activation there is no channel, so the endpoint stays usable.
    channel = std::move(channel_);
  }
  if (channel) channel->ShutDown(grace);
}

void Transport::Transmit(std::span<const uint8_t> bytes, std::vector<PlatformHandle> handles) {
  base::scoped_refptr<Channel> channel;
  {
    const base::AutoLock lock(lock_);
    // The bytes are copied, because the span belongs to the caller and the message may wait for
    // long.
    if (inactive_endpoint_.is_valid())
      return pending_.push_back({{bytes.begin(), bytes.end()}, std::move(handles)});
    // Null after the deactivation, or if the endpoint was sent to another process. Otherwise, this
    // reference keeps the channel alive during the write, even if another thread deactivates the
    // transport.
    channel = channel_;
  }
  if (channel) channel->Write(bytes, std::move(handles));
}

void Transport::ReportBadActivity(std::string_view text) const {
  if (!settings_.error_handler) return ReportToDefaultProcessErrorHandler(text);
  // The text needs no terminating null, since its length goes along. It still belongs to the
  // caller, so the handler may only use it during the call.
  const ProcessErrorDetails details = {.text_length = static_cast<uint32_t>(text.size()),
                                       .text = text.data()};
  settings_.error_handler(settings_.error_context, &details);
}

// ---- Driver objects in messages ----

size_t Transport::GetSerializedObjectSize(const DriverObjectBase& object) {
  return sizeof(ObjectHeader) + object.GetSerializedSize();
}

PlatformHandle Transport::SerializeObject(DriverObjectBase& object, std::span<uint8_t> bytes) {
  WriteRecord(ObjectHeader{.type = object.type()}, bytes);
  return object.Serialize(bytes.subspan(sizeof(ObjectHeader)));
}

Result Transport::DeserializeObject(std::span<const uint8_t> bytes,
                                    std::vector<PlatformHandle> handles,
                                    base::scoped_refptr<DriverObjectBase>* object) const {
  const auto header = ReadRecord<ObjectHeader>(bytes);
  // The lower bound keeps the body from overlapping the header, and the upper bound keeps
  // `subspan` in range. A header that is as long as `bytes` is allowed, and leaves an empty body.
  if (!header || header->size < sizeof(ObjectHeader) || header->size > bytes.size() ||
      header->type > DriverObjectType::kMessageEnvelope) {
    return Result::kInvalidArgument;
  }
  if (!CanTravel(header->type)) return Result::kUnimplemented;
  // Each object travels with exactly one handle. If there are none or two, the object is refused,
  // and the vector closes what it holds.
  if (handles.size() != 1 || !handles.front().is_valid()) return Result::kInvalidArgument;
  *object = DeserializeBody(header->type, bytes.subspan(header->size), std::move(handles.front()));
  return *object ? Result::kOk : Result::kInvalidArgument;
}

base::scoped_refptr<DriverObjectBase> Transport::DeserializeBody(DriverObjectType type,
                                                                 std::span<const uint8_t> body,
                                                                 PlatformHandle handle) const {
  switch (type) {
    case DriverObjectType::kTransport:
      return DeserializeTransport(body, std::move(handle));
    case DriverObjectType::kSharedBuffer:
      return SharedBuffer::Deserialize(body, std::move(handle));
    case DriverObjectType::kTransmissiblePlatformHandle:
      return base::MakeRefCounted<TransmissiblePlatformHandle>(std::move(handle));
    case DriverObjectType::kWrappedPlatformHandle:
      return WrappedPlatformHandle::Deserialize(body, std::move(handle));
    case DriverObjectType::kDataPipe:
      // The whole ring is mapped at once. Without a limit, a few huge rings of an untrusted peer
      // could use up the shared memory that this process may map.
      return DataPipeEnd::Deserialize(body, std::move(handle),
                                      settings_.untrusted_peer
                                          ? ipc_core::kUntrustedPeerLimits.shared_memory_bytes
                                          : SharedBuffer::Region::kMaxSize);
    default:
      NOTREACHED();
  }
}

base::scoped_refptr<Transport> Transport::DeserializeTransport(std::span<const uint8_t> body,
                                                               PlatformHandle handle) const {
  const auto record = ReadRecord<TransportBody>(body);
  // To introduce other processes, a broker sends transports that lead to them. An untrusted peer
  // may not do so, even if it is connected as a broker.
  if (!record || record->destination > EndpointType::kNonBroker || settings_.untrusted_peer)
    return nullptr;
  // A peer that is neither trusted nor a broker may still introduce ordinary peers: a record with
  // `kNonBroker` and `peer_trusted` 0 passes, but `kBroker` or `peer_trusted` 1 gives null.
  const bool sender_trusted =
      settings_.peer_trusted || settings_.destination == EndpointType::kBroker;
  if (!sender_trusted && (record->destination == EndpointType::kBroker || record->peer_trusted))
    return nullptr;
  // `source` is this process's own type and doesn't come from the message. No error handler is
  // set, so bad activity on the new transport goes to the default handler.
  return base::MakeRefCounted<Transport>(
      PlatformChannelEndpoint(std::move(handle)),
      Settings{.source = settings_.source,
               .destination = record->destination,
               .remote_process = record->knows_remote_process ? settings_.remote_process.Duplicate()
                                                              : base::Process(),
               .peer_trusted = record->peer_trusted != 0,
               .trusted_by_peer = record->trusted_by_peer != 0});
}

bool Transport::IsSerializable() const {
  const base::AutoLock lock(lock_);
  return inactive_endpoint_.is_valid();
}

size_t Transport::GetSerializedSize() const { return sizeof(TransportBody); }

PlatformHandle Transport::Serialize(std::span<uint8_t> body) {
  WriteRecord(TransportBody{settings_.destination, settings_.remote_process.IsValid(),
                            settings_.peer_trusted, settings_.trusted_by_peer},
              body);
  // The settings are constant, so only the endpoint needs the lock. Once its handle is taken, this
  // transport can't be activated any more.
  const base::AutoLock lock(lock_);
  return inactive_endpoint_.TakePlatformHandle();
}

// ---- Calls from the channel ----

void Transport::OnChannelMessage(std::span<const uint8_t> payload,
                                 std::vector<PlatformHandle> handles) {
  std::vector<ipc_core::DriverHandle> driver_handles;
  driver_handles.reserve(handles.size());
  for (PlatformHandle& handle : handles)
    driver_handles.push_back(TransmissiblePlatformHandle::Wrap(std::move(handle)));
  constexpr ipc_core::TransportActivityOptions kNoEnvelope;
  const Result result = handler_(listener_, payload.data(), payload.size(), driver_handles.data(),
                                 driver_handles.size(), 0, &kNoEnvelope);
  // `kUnimplemented` is tolerated, so a message that the core doesn't support isn't reported as a
  // transport error.
  if (result != Result::kOk && result != Result::kUnimplemented)
    ReportActivity(ipc_core::kTransportActivityError);
}

// The core only learns that the transport failed, not why. The channel stays in place until
// `Deactivate`.
void Transport::OnChannelError(ChannelError error) {
  ReportActivity(ipc_core::kTransportActivityError);
}

void Transport::OnChannelDestroyed() {
  ReportActivity(ipc_core::kTransportActivityDeactivated);
  base::scoped_refptr<Transport> self;
  // `self` may hold the last reference. It is declared before the lock, so it is destroyed after
  // the unlocking; in the other order, the lock would be destroyed while it is held.
  const base::AutoLock lock(lock_);
  self = std::move(self_);
}

void Transport::ReportActivity(uint32_t flags) const {
  handler_(listener_, nullptr, 0, nullptr, 0, flags, nullptr);
}

}  // namespace ferry::core
