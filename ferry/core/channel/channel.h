#ifndef FERRY_CORE_CHANNEL_CHANNEL_H_
#define FERRY_CORE_CHANNEL_CHANNEL_H_

#include <stdint.h>

#include <span>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/memory/ref_counted.h"
#include "base/task/single_thread_task_runner.h"
#include "ferry/core/channel/channel_message.h"
#include "ferry/platform/platform_channel_endpoint.h"
#include "ipc_core/node/untrusted_peer_budget.h"

namespace ferry::core {

enum class ChannelError {
  // The peer is gone, sending or receiving has failed, or the IO thread ends.
  kDisconnected,
  // The connection never came about.
  kHandshakeFailed,
  // The peer has sent what it must not.
  kMalformedData,
};

class ChannelDelegate {
 public:
  // On the IO thread. `payload` is valid during the call.
  virtual void OnChannelMessage(std::span<const uint8_t> payload,
                                std::vector<PlatformHandle> handles) = 0;

  // On the IO thread, once at most. No message follows; the delegate should shut the channel down.
  virtual void OnChannelError(ChannelError error) = 0;

  // The last call, on any thread. The channel's rights are closed by now.
  virtual void OnChannelDestroyed() = 0;

 protected:
  virtual ~ChannelDelegate() = default;
};

struct ConnectionParams {
  // Anything but a right to a port is kHandshakeFailed.
  PlatformChannelEndpoint endpoint;
  // Set if the peer is an untrusted peer who has called us, so that the endpoint is the right to
  // answer. Such a peer may send only small frames and no handles but shared memory, and the frames
  // that wait for it count against this budget.
  base::scoped_refptr<ipc_core::UntrustedPeerBudget> untrusted_peer;
  // The rights stay open after the shutdown, so the peer learns of it only when this process ends.
  bool leak_port_rights = false;
};

// Carries frames, which are bytes with handles, between two processes: whole, in order and in both
// directions. Everything here may be called on any thread, and nothing waits.
class Channel : public base::RefCountedThreadSafe<Channel> {
 public:
  // For a peer that isn't to be trusted with more, and for a thread that ends.
  static constexpr base::TimeDelta kShutDownGrace = base::Seconds(1);

  // `delegate` lives until it hears that the channel is destroyed. The IO thread has a message pump
  // of type kIO.
  static base::scoped_refptr<Channel> Create(
      ChannelDelegate* delegate, ConnectionParams params,
      base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner);

  // Shuts down all channels of the calling IO thread and tells their delegates kDisconnected. Waits
  // for their unsent frames until `deadline` at most. Happens by itself when the loop ends; but a
  // loop that is to end when it is idle needs this first, or a peer could keep it busy.
  static void ShutDownAllOfCurrentThread(base::TimeTicks deadline);

  // Once. From then on the channel lives at least until it is shut down. If the IO thread has ended
  // already, the delegate hears kHandshakeFailed during this call.
  virtual void Start() = 0;

  // The delegate hears of no further message or error, but for one under way on another thread.
  // Frames that the peer hasn't taken yet wait for it during `grace`, which may be without end.
  virtual void ShutDown(base::TimeDelta grace) = 0;

  // Frames wait until the connection is made and the peer has room. After a failure, which is
  // reported later, and after the shutdown they are dropped.
  void Write(std::span<const uint8_t> payload, std::vector<PlatformHandle> handles = {});

 protected:
  enum class FrameParseResult { kDispatched, kNeedMoreData, kInvalid };

  explicit Channel(ChannelDelegate* delegate) : delegate_(delegate) {}
  virtual ~Channel();

  // Hands the frame at the start of `buffer` to the delegate. Takes `handles`, which came with it,
  // if it announces them. `*size_hint` becomes the size of a frame that was dispatched, or the
  // number of bytes that are missing.
  FrameParseResult TryDispatchMessage(std::span<const uint8_t> buffer,
                                      std::vector<platform::MachHandle>* handles,
                                      uint64_t* size_hint);
  void OnError(ChannelError error) { delegate_->OnChannelError(error); }

 private:
  friend class base::RefCountedThreadSafe<Channel>;

  virtual void WriteMessage(ChannelMessage message) = 0;

  ChannelDelegate* const delegate_;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_CHANNEL_CHANNEL_H_
