#ifndef FERRY_CORE_CHANNEL_CHANNEL_MAC_H_
#define FERRY_CORE_CHANNEL_CHANNEL_MAC_H_

#include <stdint.h>

#include <atomic>
#include <optional>

#include "base/containers/circular_deque.h"
#include "base/core/lock.h"
#include "base/functional/callback_helpers.h"
#include "base/message_loop/io_watcher.h"
#include "ferry/core/channel/channel.h"

namespace ferry::core {

// A channel that uses two message ports, one for each direction. The endpoints of a new channel are
// the two rights to a single port. So the side with the send right creates the second port, and
// sends a right to it in the first message, the handshake. From then on, the other side accepts
// messages only from the process that has sent the handshake. Every further message contains one
// frame.
//
// A frame is sent on the thread that calls `Write`, unless it has to wait. Everything else happens
// on the IO thread.
class ChannelMac : public Channel, private base::MachPortWatcher, private base::FdWatcher {
 public:
  static constexpr uint32_t kHandshakeId = 0x6D6A6873;
  static constexpr uint32_t kFrameId = 0x4D4F4A4F;
  // The largest number of messages that are read in a row. Then other channels and tasks get their
  // turn.
  static constexpr int kMessagesPerTurn = 16;

  ChannelMac(ChannelDelegate* delegate, ConnectionParams params,
             base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner);

  void Start() override;
  void ShutDown(base::TimeDelta grace) override;

 private:
  friend class Channel;
  class RunningChannels;

  struct PendingMessage {
    ChannelMessage message;
    // Counts the message toward the limits of an untrusted peer.
    ipc_core::UntrustedPeerCharge charge;
  };

  ~ChannelMac() override;

  // Reports an error if the IO thread has ended without running the task that starts the channel.
  void FailIfNotStarted();
  void StartOnIoThread(base::ScopedClosureRunner when_task_goes);
  bool BeginHandshake();

  void WriteMessage(ChannelMessage message) override;
  void QueueLocked(ChannelMessage message);
  void FlushLocked();
  // Returns false if the message wasn't sent. The caller then has to try again later, unless
  // `reject_writes_` was set because writing has failed.
  bool SendLocked(uint32_t id, std::span<const uint8_t> bytes,
                  std::span<platform::MachHandle> handles);
  bool HasRoomForUntrustedPeerLocked(size_t size);
  void PauseSendingLocked();
  void WatchForRoom();
  void OnFileWritable(int fd) override { RetrySending(); }
  void OnFileReadable(int fd) override {}
  void RetrySending();
  void StopWritingLocked();
  void OnWriteErrorLocked(ChannelError error);
  bool HasUnsentFrames();

  void OnMachMessageReceived(int port) override;
  // Returns false if no message was received.
  bool ReceiveMessage();
  void ReceiveRestAndDisconnect();
  void OnReceiveFailed(platform::MachResult result);
  void AcceptHandshake(platform::MachMessage& message);
  void AcceptFrame(platform::MachMessage& message);
  void Fail(ChannelError error);

  void BeginShutDown(base::TimeDelta grace);
  void FinishShutDown();

  const base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner_;
  const base::scoped_refptr<ipc_core::UntrustedPeerBudget> untrusted_peer_;
  const bool leak_port_rights_;
  // The identity with which all messages are sent. The peer only accepts messages from the sender
  // of the handshake. So this identity stays the same if the process uses another effective user
  // for a while. But if the process gives up its first user for good, the peer gets no more
  // messages (see `MachSender`).
  const platform::MachSender sender_;
  // Set by the first error and by `ShutDown`. From then on, the delegate gets no messages or
  // errors.
  std::atomic<bool> silent_ = false;

  // These members are only used on the IO thread.
  enum class State { kCreated, kRunning, kShuttingDown, kShutDown } state_ = State::kCreated;
  base::ScopedMachReceiveRight receive_right_;
  std::optional<platform::AuditToken> peer_;
  base::MachPortWatchController receive_watch_;
  base::FdWatchController room_watch_;

  base::Lock write_lock_;
  // Only the IO thread changes `send_right_` and `handshake_done_`, so it can read them without the
  // lock.
  base::ScopedMachSendRight send_right_;
  bool handshake_done_ = false;
  // The right to this side's port, until the handshake that carries the right has been sent.
  std::optional<platform::MachHandle> unsent_handshake_;
  bool reject_writes_ = false;
  // Set while messages have to wait. `RetrySending` will then be called.
  bool retry_scheduled_ = false;
  base::CircularDeque<PendingMessage> pending_;
  // Set if sending has to be tried again after a pause: an untrusted peer hasn't read enough yet,
  // or this user has too many file descriptors in unread messages. Not set if the messages wait for
  // room in the port, because the port can be watched for that. Can be read without the lock.
  std::atomic<bool> must_pause_ = false;
  // The number of bytes that were sent to an untrusted peer since the port was last found empty.
  size_t unread_bytes_ = 0;

  // Creates a weak pointer for the task that ends the grace period, so that the task doesn't keep
  // the channel alive.
  base::WeakPtrFactory<ChannelMac> grace_period_{this};
};

}  // namespace ferry::core

#endif  // FERRY_CORE_CHANNEL_CHANNEL_MAC_H_
