#ifndef BASE_MESSAGE_LOOP_IO_WATCHER_H_
#define BASE_MESSAGE_LOOP_IO_WATCHER_H_

#include <stdint.h>

#include "base/core/port_rights.h"
#include "base/core/raw_ptr.h"
#include "base/memory/weak_ptr.h"

namespace base {

class FdWatchController;
class MachPortWatchController;

// Gets called when a file descriptor is ready for reading or writing. The watcher may stop, restart
// or destroy any watch, including its own, and it may run a nested run loop. The watcher must not
// block on a read: another watcher or a nested loop may already have read the data.
class FdWatcher {
 public:
  virtual void OnFileReadable(int fd) = 0;
  virtual void OnFileWritable(int fd) = 0;

 protected:
  virtual ~FdWatcher() = default;
};

// Gets called when a message port has a message, or when the last sender of the port has closed its
// end. `port` is the file descriptor of the port's receive right. Like an `FdWatcher`, this watcher
// may change any watch and run a nested run loop.
class MachPortWatcher {
 public:
  virtual void OnMachMessageReceived(int port) = 0;

 protected:
  virtual ~MachPortWatcher() = default;
};

enum class FdWatchMode : uint8_t { kRead = 1, kWrite = 2, kReadWrite = 3 };

// Watches file descriptors and message ports for a thread. Only this thread may use the class and
// its controllers.
//
// As long as a descriptor is ready, its watcher is called in each turn of the run loop. If the peer
// has closed the connection, or if there is an error, the descriptor counts as ready for both
// reading and writing.
//
// A watch must be stopped before its descriptor is closed.
class IOWatcher {
 public:
  // Starts to watch `fd`. The watch ends when `controller` stops it or is destroyed. If
  // `persistent` is false, the watch also ends when `watcher` is called for the first time. If
  // `controller` already watches `fd`, that watch ends first.
  //
  // Returns false
  // - if `controller` watches another descriptor,
  // - if another controller already watches `fd`, and both want to read or both want to write, or
  // - if the kernel can't watch `fd`. This is the case for regular files, which are always ready.
  virtual bool WatchFileDescriptor(int fd, bool persistent, FdWatchMode mode,
                                   FdWatchController* controller, FdWatcher* watcher) = 0;

  // Starts to watch `port`. Each turn of the run loop calls `watcher` if a message waits in the
  // port, or if the port has no senders any more. Returns false if `controller` already watches a
  // port, or if the kernel can't watch `port`.
  bool WatchMachReceivePort(const ScopedMachReceiveRight& port, MachPortWatchController* controller,
                            MachPortWatcher* watcher);

 protected:
  friend class FdWatchController;

  virtual ~IOWatcher() = default;
  virtual bool StopWatching(FdWatchController* controller) = 0;
};

// Owns the watch that `IOWatcher::WatchFileDescriptor` has started: destroying the controller ends
// the watch. If the message pump is destroyed first, the watch ends then.
class FdWatchController {
 public:
  FdWatchController() = default;
  ~FdWatchController() { StopWatchingFileDescriptor(); }
  FdWatchController(const FdWatchController&) = delete;
  FdWatchController& operator=(const FdWatchController&) = delete;

  bool is_watching() const { return static_cast<bool>(io_watcher_); }

  // Stops the watch, if there is one. The watcher isn't called any more, not even for events that
  // have already happened. Returns false if the descriptor was closed before the watch was stopped.
  bool StopWatchingFileDescriptor();

 private:
  friend class MessagePumpEpoll;

  // Null if there is no watch. In that case, the other members have no meaning.
  WeakPtr<IOWatcher> io_watcher_;
  raw_ptr<FdWatcher> watcher_;
  int fd_ = -1;
  bool persistent_ = false;
};

// Owns the watch that `IOWatcher::WatchMachReceivePort` has started: destroying the controller ends
// the watch.
class MachPortWatchController : private FdWatcher {
 public:
  bool StopWatchingMachPort() { return watch_.StopWatchingFileDescriptor(); }

 private:
  friend class IOWatcher;

  void OnFileReadable(int fd) override { watcher_->OnMachMessageReceived(fd); }
  void OnFileWritable(int fd) override {}

  raw_ptr<MachPortWatcher> watcher_;
  FdWatchController watch_;
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_IO_WATCHER_H_
