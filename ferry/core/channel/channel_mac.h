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

// The channel over message ports, one for each direction. The side whose endpoint is a send right
// makes the second port, and sends the right to it as the handshake; the other side afterwards
// listens only to the process that did so. Every further message is one frame.
//
// A frame leaves on the thread that writes it, unless it has to wait. All else happens on the IO
// thread.
class ChannelMac : public Channel, private base::MachPortWatcher, private base::FdWatcher {
 public:
  static constexpr uint32_t kHandshakeId = 0x6D6A6873;
  static constexpr uint32_t kFrameId = 0x4D4F4A4F;
  // So many are read in a row; then other channels and tasks have their turn.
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
    // What it costs an untrusted peer.
    ipc_core::UntrustedPeerCharge charge;
  };

  ~ChannelMac() override;

  // For an IO thread that ends without having run the task that starts the channel.
  void FailIfNotStarted();
  void StartOnIoThread(base::ScopedClosureRunner when_task_goes);
  bool BeginHandshake();

  void WriteMessage(ChannelMessage message) override;
  void QueueLocked(ChannelMessage message);
  void FlushLocked();
  // False when the message hasn't left: it is to be tried again, unless writing has failed.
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
  // False when there was none.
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
  // The same for all messages: the peer drops those of any other than the handshake's.
  const platform::MachSender sender_;
  // Set by the first error and by `ShutDown`: the delegate hears nothing more.
  std::atomic<bool> silent_ = false;

  // Of the IO thread.
  enum class State { kCreated, kRunning, kShuttingDown, kShutDown } state_ = State::kCreated;
  base::ScopedMachReceiveRight receive_right_;
  std::optional<platform::AuditToken> peer_;
  base::MachPortWatchController receive_watch_;
  base::FdWatchController room_watch_;

  base::Lock write_lock_;
  // Only the IO thread changes these two, so it may read them without the lock.
  base::ScopedMachSendRight send_right_;
  bool handshake_done_ = false;
  // The right to our port, while the handshake that carries it is still to be sent.
  std::optional<platform::MachHandle> unsent_handshake_;
  bool reject_writes_ = false;
  // Sending has to wait, and `RetrySending` will be called.
  bool retry_scheduled_ = false;
  base::CircularDeque<PendingMessage> pending_;
  // Why it has to wait: for something of which nothing tells when it is over. Read without the
  // lock.
  std::atomic<bool> must_pause_ = false;
  // What has been sent to an untrusted peer since they had last read everything.
  size_t unread_bytes_ = 0;

  // For the task that ends the grace period, which must not prolong the channel's life.
  base::WeakPtrFactory<ChannelMac> grace_period_{this};
};

}  // namespace ferry::core

#endif  // FERRY_CORE_CHANNEL_CHANNEL_MAC_H_
