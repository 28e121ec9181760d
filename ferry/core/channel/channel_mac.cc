#include "ferry/core/channel/channel_mac.h"

#include <poll.h>

#include <algorithm>
#include <map>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/scheduler/executor/current_thread.h"
#include "ipc_core/untrusted_peer_limits.h"
#include "platform/ports/untrusted_peer_port.h"

namespace ferry::core {
namespace {

using platform::MachHandle;
using platform::MachResult;

// The error that sending returns if this user has too many file descriptors in messages that
// haven't been received yet.
constexpr auto kTooManyInFlight = static_cast<MachResult>(ETOOMANYREFS);
constexpr base::TimeDelta kPause = base::Milliseconds(10);

}  // namespace

// Keeps the channels of an IO thread alive until their shutdown is finished.
class ChannelMac::RunningChannels
    : private base::sequence_manager::SequenceManager::DestructionObserver {
 public:
  static RunningChannels& OfCurrentThread() {
    if (!current_) current_ = new RunningChannels;
    return *current_;
  }

  void Add(ChannelMac* channel) { channels_.emplace(channel, channel); }
  void Remove(ChannelMac* channel) { channels_.extract(channel); }

  void ShutDownAll(base::TimeTicks deadline) {
    const Channels channels = channels_;
    for (const auto& [channel, reference] : channels) channel->BeginShutDown(kShutDownGrace);
    while (!channels_.empty() && base::TimeTicks::Now() < deadline) {
      WaitForRoom();
      for (const auto& [channel, reference] : channels) channel->RetrySending();
    }
    for (const auto& [channel, reference] : channels) channel->FinishShutDown();
    // Tell the delegates, or they would keep their channels for ever. Do so only after all channels
    // are closed. Otherwise, the core would use the channels that are still open to report that
    // other connections have ended.
    for (const auto& [channel, reference] : channels) channel->Fail(ChannelError::kDisconnected);
  }

 private:
  using Channels = std::map<ChannelMac*, base::scoped_refptr<ChannelMac>>;

  RunningChannels() { base::CurrentThread::Get()->AddDestructionObserver(this); }

  void WillDestroyCurrentMessageLoop() override {
    ShutDownAll(base::TimeTicks::Now() + kShutDownGrace);
    base::CurrentThread::Get()->RemoveDestructionObserver(this);
    delete std::exchange(current_, nullptr);
  }

  void WaitForRoom() const {
    std::vector<pollfd> ports;
    for (const auto& [channel, reference] : channels_) {
      if (!channel->must_pause_)
        ports.push_back({.fd = channel->send_right_.get(), .events = POLLOUT});
    }
    (void)poll(ports.data(), ports.size(), kPause.InMilliseconds());
  }

  static inline thread_local RunningChannels* current_ = nullptr;
  Channels channels_;
};

base::scoped_refptr<Channel> Channel::Create(
    ChannelDelegate* delegate, ConnectionParams params,
    base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner) {
  return base::MakeRefCounted<ChannelMac>(delegate, std::move(params), std::move(io_task_runner));
}

void Channel::ShutDownAllOfCurrentThread(base::TimeTicks deadline) {
  ChannelMac::RunningChannels::OfCurrentThread().ShutDownAll(deadline);
}

ChannelMac::ChannelMac(ChannelDelegate* delegate, ConnectionParams params,
                       base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner)
    : Channel(delegate),
      io_task_runner_(std::move(io_task_runner)),
      untrusted_peer_(std::move(params.untrusted_peer)),
      leak_port_rights_(params.leak_port_rights) {
  PlatformHandle handle = params.endpoint.TakePlatformHandle();
  send_right_ = handle.TakeMachSendRight();
  receive_right_ = handle.TakeMachReceiveRight();
}

ChannelMac::~ChannelMac() = default;

// ---- Starting ----

void ChannelMac::Start() {
  base::ScopedClosureRunner when_task_goes(base::BindOnce(&ChannelMac::FailIfNotStarted, this));
  io_task_runner_->PostTask(
      FROM_HERE, base::BindOnce(&ChannelMac::StartOnIoThread, this, std::move(when_task_goes)));
}

void ChannelMac::FailIfNotStarted() {
  if (state_ == State::kCreated) Fail(ChannelError::kHandshakeFailed);
}

void ChannelMac::StartOnIoThread(base::ScopedClosureRunner) {
  if (state_ != State::kCreated) return;
  state_ = State::kRunning;
  RunningChannels::OfCurrentThread().Add(this);
  const bool begins = send_right_.is_valid();
  if (begins ? !BeginHandshake() : untrusted_peer_ != nullptr)
    return Fail(ChannelError::kHandshakeFailed);
  if (!receive_right_.is_valid() ||
      !base::CurrentIOThread::Get()->WatchMachReceivePort(receive_right_, &receive_watch_, this)) {
    Fail(ChannelError::kHandshakeFailed);
  }
}

bool ChannelMac::BeginHandshake() {
  base::ScopedMachSendRight for_peer;
  const bool has_port = untrusted_peer_ ? platform::CreateMachPortForUntrustedPeer(
                                              send_right_, &receive_right_, &for_peer)
                                        : platform::CreateMachPort(&receive_right_, &for_peer);
  if (!has_port) {
    PLOG_IF(ERROR, base::IsWithinLogLimit()) << "Cannot make a port for a channel";
    return false;
  }
  const base::AutoLock lock(write_lock_);
  unsent_handshake_ = std::move(for_peer);
  handshake_done_ = true;
  FlushLocked();
  return !reject_writes_;
}

// ---- Writing ----

void ChannelMac::WriteMessage(ChannelMessage message) {
  const base::AutoLock lock(write_lock_);
  if (reject_writes_) return;
  // While the handshake isn't done, or a retry is scheduled, older messages may be waiting. A new
  // message must not overtake them, so it has to wait as well.
  const bool must_wait = !handshake_done_ || retry_scheduled_;
  if (!must_wait && SendLocked(kFrameId, message.bytes(), message.handles())) return;
  if (!reject_writes_) QueueLocked(std::move(message));
}

void ChannelMac::QueueLocked(ChannelMessage message) {
  std::optional<ipc_core::UntrustedPeerCharge> charge(std::in_place);
  if (untrusted_peer_)
    charge = untrusted_peer_->Hold(message.bytes().size(), message.handles().size());
  if (!charge) return OnWriteErrorLocked(ChannelError::kDisconnected);
  pending_.push_back({std::move(message), std::move(*charge)});
}

void ChannelMac::FlushLocked() {
  if (!handshake_done_) return;
  if (unsent_handshake_) {
    if (!SendLocked(kHandshakeId, {}, {&*unsent_handshake_, 1})) return;
    unsent_handshake_.reset();
  }
  while (!pending_.empty()) {
    ChannelMessage& message = pending_.front().message;
    if (!SendLocked(kFrameId, message.bytes(), message.handles())) return;
    pending_.pop_front();
  }
}

bool ChannelMac::SendLocked(uint32_t id, std::span<const uint8_t> bytes,
                            std::span<MachHandle> handles) {
  if (untrusted_peer_ && !HasRoomForUntrustedPeerLocked(bytes.size())) {
    PauseSendingLocked();
    return false;
  }
  const MachResult result =
      platform::SendMachMessage(send_right_, id, bytes, handles, base::TimeDelta(), sender_);
  if (result == MachResult::kSuccess) {
    unread_bytes_ += bytes.size();
    return true;
  }

  if (result == MachResult::kTimedOut) {
    must_pause_ = false;
    retry_scheduled_ = true;
    io_task_runner_->PostTask(FROM_HERE, base::BindOnce(&ChannelMac::WatchForRoom, this));
  } else if (result == kTooManyInFlight) {
    PauseSendingLocked();
  } else if (id == kHandshakeId) {
    LOG_IF(ERROR, result != MachResult::kPeerGone && base::IsWithinLogLimit())
        << "mach_msg send handshake: " << result;
    OnWriteErrorLocked(ChannelError::kHandshakeFailed);
  } else if (result == MachResult::kPeerGone) {
    StopWritingLocked();
    io_task_runner_->PostTask(FROM_HERE,
                              base::BindOnce(&ChannelMac::ReceiveRestAndDisconnect, this));
  } else {
    LOG_IF(ERROR, base::IsWithinLogLimit()) << "mach_msg send: " << result;
    OnWriteErrorLocked(ChannelError::kDisconnected);
  }
  return false;
}

// Returns whether a message of `size` bytes can be sent to an untrusted peer now. This limits how
// much memory unread messages use. The port's own limit isn't enough: the bytes of a large message
// are in a memory file, of which the port counts only the descriptor. So the port has room for
// thousands of large messages.
bool ChannelMac::HasRoomForUntrustedPeerLocked(size_t size) {
  if (!platform::HasUnreadMessages(send_right_)) unread_bytes_ = 0;
  return unread_bytes_ == 0 || unread_bytes_ + size <= ipc_core::kUntrustedPeerLimits.held_bytes;
}

void ChannelMac::PauseSendingLocked() {
  must_pause_ = true;
  retry_scheduled_ = true;
  io_task_runner_->PostDelayedTask(FROM_HERE, base::BindOnce(&ChannelMac::RetrySending, this),
                                   kPause);
}

void ChannelMac::WatchForRoom() {
  if (state_ == State::kShutDown ||
      base::CurrentIOThread::Get()->WatchFileDescriptor(
          send_right_.get(), /*persistent=*/false, base::FdWatchMode::kWrite, &room_watch_, this)) {
    return;
  }
  const base::AutoLock lock(write_lock_);
  OnWriteErrorLocked(ChannelError::kDisconnected);
}

void ChannelMac::RetrySending() {
  {
    const base::AutoLock lock(write_lock_);
    retry_scheduled_ = false;
    FlushLocked();
  }
  if (state_ == State::kShuttingDown && !HasUnsentFrames()) FinishShutDown();
}

void ChannelMac::StopWritingLocked() {
  reject_writes_ = true;
  unsent_handshake_.reset();
  pending_ = {};
}

void ChannelMac::OnWriteErrorLocked(ChannelError error) {
  StopWritingLocked();
  io_task_runner_->PostTask(FROM_HERE, base::BindOnce(&ChannelMac::Fail, this, error));
}

bool ChannelMac::HasUnsentFrames() {
  const base::AutoLock lock(write_lock_);
  return handshake_done_ && !pending_.empty();
}

// ---- Receiving ----

void ChannelMac::OnMachMessageReceived(int port) {
  for (int i = 0; i < kMessagesPerTurn; ++i) {
    if (!ReceiveMessage()) return;
  }
}

bool ChannelMac::ReceiveMessage() {
  const base::ScopedTraceSlice slice("disabled-by-default-toplevel.ipc", "Ferry read message");
  platform::MachMessage message;
  const MachResult result =
      untrusted_peer_
          ? platform::ReceiveMachMessage(receive_right_, &message, base::TimeDelta(),
                                         ipc_core::kUntrustedPeerLimits.frame_bytes,
                                         ipc_core::kUntrustedPeerLimits.held_descriptors)
          : platform::ReceiveMachMessage(receive_right_, &message, base::TimeDelta());
  if (result != MachResult::kSuccess) {
    if (result != MachResult::kTimedOut) OnReceiveFailed(result);
    return false;
  }

  if (silent_) {
    // Drop the message, because the delegate doesn't want any more. The message was received only
    // to make room in this side's port. The peer may be blocked until there is room, and can't read
    // the frames that this side still has to send.
  } else if (message.id == kHandshakeId) {
    AcceptHandshake(message);
  } else if (peer_ && message.sender != *peer_) {
    LOG_IF(ERROR, base::IsWithinLogLimit()) << "Rejecting message from unauthorized peer";
  } else {
    AcceptFrame(message);
  }
  return true;
}

void ChannelMac::ReceiveRestAndDisconnect() {
  // All messages of an untrusted peer go through another thread first (see untrusted_peer_port.h).
  // So more of them may follow even if the port is empty now. After the last message, receiving
  // fails with `kPeerGone`, and `OnReceiveFailed` reports the disconnection.
  if (untrusted_peer_ || silent_) return;
  if (!ReceiveMessage()) return Fail(ChannelError::kDisconnected);
  io_task_runner_->PostTask(FROM_HERE, base::BindOnce(&ChannelMac::ReceiveRestAndDisconnect, this));
}

void ChannelMac::OnReceiveFailed(MachResult result) {
  // This side is shutting down and can't receive any more, so it closes its port at once.
  // Otherwise, messages that the peer still sends would stay in the port. One of them could contain
  // the receive right of the peer's own port. That port would then stay open after the peer has
  // ended, and this side could wait for ever for room in it.
  if (silent_) return FinishShutDown();
  if (result == MachResult::kPeerGone)
    return Fail(handshake_done_ ? ChannelError::kDisconnected : ChannelError::kHandshakeFailed);
  LOG_IF(ERROR, base::IsWithinLogLimit()) << "mach_msg receive: " << result;
  const bool malformed = result == MachResult::kMalformed || result == MachResult::kTooLarge;
  Fail(malformed ? ChannelError::kMalformedData : ChannelError::kDisconnected);
}

void ChannelMac::AcceptHandshake(platform::MachMessage& message) {
  if (handshake_done_) return Fail(ChannelError::kMalformedData);
  auto* right = message.handles.size() == 1
                    ? std::get_if<base::ScopedMachSendRight>(&message.handles.front())
                    : nullptr;
  if (!right) return Fail(ChannelError::kHandshakeFailed);
  peer_ = message.sender;
  const base::AutoLock lock(write_lock_);
  send_right_ = std::move(*right);
  handshake_done_ = true;
  FlushLocked();
}

void ChannelMac::AcceptFrame(platform::MachMessage& message) {
  // All handles of an untrusted peer are memory files, but the peer may pretend that they are
  // rights to ports.
  const auto is_file = [](const MachHandle& handle) {
    return std::holds_alternative<base::ScopedFD>(handle);
  };
  if (untrusted_peer_ && !std::ranges::all_of(message.handles, is_file))
    return Fail(ChannelError::kMalformedData);
  // `size_hint` isn't used, because every message contains a whole frame.
  uint64_t size_hint;
  if (message.id != kFrameId || !handshake_done_ ||
      TryDispatchMessage(message.bytes, &message.handles, &size_hint) !=
          FrameParseResult::kDispatched) {
    Fail(ChannelError::kMalformedData);
  }
}

void ChannelMac::Fail(ChannelError error) {
  // A port without senders is always readable, so watching it would keep this thread busy.
  receive_watch_.StopWatchingMachPort();
  if (!silent_.exchange(true)) OnError(error);
}

// ---- Shutting down ----

void ChannelMac::ShutDown(base::TimeDelta grace) {
  silent_ = true;
  io_task_runner_->PostTask(FROM_HERE, base::BindOnce(&ChannelMac::BeginShutDown, this, grace));
}

void ChannelMac::BeginShutDown(base::TimeDelta grace) {
  if (state_ >= State::kShuttingDown) return;
  state_ = State::kShuttingDown;
  {
    const base::AutoLock lock(write_lock_);
    reject_writes_ = true;
  }
  if (!HasUnsentFrames()) return FinishShutDown();
  if (grace.is_max()) return;
  io_task_runner_->PostDelayedTask(
      FROM_HERE, base::BindOnce(&ChannelMac::FinishShutDown, grace_period_.GetWeakPtr()), grace);
}

void ChannelMac::FinishShutDown() {
  if (std::exchange(state_, State::kShutDown) == State::kShutDown) return;
  const base::scoped_refptr<ChannelMac> self(this);
  RunningChannels::OfCurrentThread().Remove(this);
  grace_period_.InvalidateWeakPtrs();
  receive_watch_.StopWatchingMachPort();
  room_watch_.StopWatchingFileDescriptor();
  const base::AutoLock lock(write_lock_);
  StopWritingLocked();
  if (leak_port_rights_) {
    (void)send_right_.release();
    (void)receive_right_.release();
  }
  receive_right_.reset();
  send_right_.reset();
}

}  // namespace ferry::core
