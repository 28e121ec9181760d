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
  // The peer is gone, sending or receiving has failed, or the IO thread is ending.
  kDisconnected,
  // The connection couldn't be established.
  kHandshakeFailed,
  // The peer has sent something invalid.
  kMalformedData,
};

class ChannelDelegate {
 public:
  // Called on the IO thread. `payload` is valid until the function returns.
  virtual void OnChannelMessage(std::span<const uint8_t> payload,
                                std::vector<PlatformHandle> handles) = 0;

  // Called on the IO thread, at most once. No message follows. The delegate should then shut down
  // the channel.
  virtual void OnChannelError(ChannelError error) = 0;

  // Called last, on any thread. The channel has already closed its rights to ports.
  virtual void OnChannelDestroyed() = 0;

 protected:
  virtual ~ChannelDelegate() = default;
};

struct ConnectionParams {
  // Must be a right to a port. Otherwise, the connection fails with `kHandshakeFailed`.
  PlatformChannelEndpoint endpoint;
  // Set if the peer is an untrusted process that has connected to a named port of this process.
  // `endpoint` must then be the `answer_to` that `BootstrapAccept` has returned. Such a peer can
  // only send small frames, and no handles except shared memory. If it doesn't read, the frames
  // that wait for it count toward this budget.
  base::scoped_refptr<ipc_core::UntrustedPeerBudget> untrusted_peer;
  // Leaves the rights to the ports open after the shutdown. The peer then learns of the shutdown
  // only when this process ends.
  bool leak_port_rights = false;
};

// A connection between two processes. It carries frames, which consist of bytes and handles, in
// both directions. Frames arrive whole and in order. All functions may be called on any thread, and
// only `ShutDownAllOfCurrentThread` blocks.
class Channel : public base::RefCountedThreadSafe<Channel> {
 public:
  // The usual time for which a channel keeps its unsent frames after a shutdown. Without a limit, a
  // hostile peer that never reads could keep them in memory for ever. An IO thread that ends also
  // waits this long for its channels.
  static constexpr base::TimeDelta kShutDownGrace = base::Seconds(1);

  // `delegate` must exist until `OnChannelDestroyed` has been called. The IO thread must have a
  // message pump of type kIO.
  static base::scoped_refptr<Channel> Create(
      ChannelDelegate* delegate, ConnectionParams params,
      base::scoped_refptr<base::SingleThreadTaskRunner> io_task_runner);

  // Shuts down all channels whose IO thread is the calling thread, and reports kDisconnected to
  // their delegates. Blocks until all unsent frames are sent, at most until `deadline`.
  //
  // The channels are also shut down when the thread's message loop is destroyed. But a loop that
  // has to run until it is idle may never end, because a peer can keep sending. So call this
  // function before running such a loop.
  static void ShutDownAllOfCurrentThread(base::TimeTicks deadline);

  // Must be called once. From then on, the channel exists at least until it is shut down. If the IO
  // thread has already ended, the delegate gets kHandshakeFailed during this call.
  virtual void Start() = 0;

  // Shuts down the channel. The delegate gets no further message or error, except one that another
  // thread is just delivering. If the connection was established, unsent frames wait until the peer
  // has room for them, at most for `grace`, which can be infinite.
  virtual void ShutDown(base::TimeDelta grace) = 0;

  // Sends a frame. The frame waits until the connection is established and the peer has room. After
  // an error or a shutdown, frames are dropped. Errors are reported to the delegate later.
  void Write(std::span<const uint8_t> payload, std::vector<PlatformHandle> handles = {});

 protected:
  enum class FrameParseResult { kDispatched, kNeedMoreData, kInvalid };

  explicit Channel(ChannelDelegate* delegate) : delegate_(delegate) {}
  virtual ~Channel();

  // Passes the frame at the start of `buffer` to the delegate. `handles` came together with
  // `buffer`, and are passed on if the frame's header announces them. `*size_hint` receives the
  // size of the frame, or with `kNeedMoreData`, the number of bytes that are missing.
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
