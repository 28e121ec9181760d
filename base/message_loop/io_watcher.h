#ifndef BASE_MESSAGE_LOOP_IO_WATCHER_H_
#define BASE_MESSAGE_LOOP_IO_WATCHER_H_

#include <stdint.h>

#include "base/core/port_rights.h"
#include "base/core/raw_ptr.h"
#include "base/memory/weak_ptr.h"

namespace base {

class FdWatchController;
class MachPortWatchController;

// Told what has become possible on a descriptor. It may stop, restart or destroy any watch, its own
// too, or run a nested loop. It should not wait for data, which another watcher or a nested loop
// may have taken meanwhile.
class FdWatcher {
 public:
  virtual void OnFileReadable(int fd) = 0;
  virtual void OnFileWritable(int fd) = 0;

 protected:
  virtual ~FdWatcher() = default;
};

// The same for a message port. `port` is the descriptor of its receive right.
class MachPortWatcher {
 public:
  virtual void OnMachMessageReceived(int port) = 0;

 protected:
  virtual ~MachPortWatcher() = default;
};

enum class FdWatchMode : uint8_t { kRead = 1, kWrite = 2, kReadWrite = 3 };

// Watches descriptors and ports for the code of one thread, which is the only one that may use it
// and its controllers. Watchers are told again on every turn of the loop, as long as the descriptor
// stays ready. A descriptor that has hung up or failed counts as ready for all its watchers.
//
// A watch must be stopped before its descriptor is closed.
class IOWatcher {
 public:
  // Starts a watch that lasts until the controller stops it or goes or, if it is not `persistent`,
  // until the watcher is called for the first time. A watch of the same descriptor that the
  // controller already has ends in any case.
  //
  // False when the controller has a watch of another descriptor, when another controller watches
  // this one for the same, or when the system can't watch it: regular files are always ready.
  virtual bool WatchFileDescriptor(int fd, bool persistent, FdWatchMode mode,
                                   FdWatchController* controller, FdWatcher* watcher) = 0;

  // Calls the watcher while messages wait, and when no sender is left. False when the controller
  // already watches a port, or when the port can't be watched.
  bool WatchMachReceivePort(const ScopedMachReceiveRight& port, MachPortWatchController* controller,
                            MachPortWatcher* watcher);

 protected:
  friend class FdWatchController;

  virtual ~IOWatcher() = default;
  virtual bool StopWatching(FdWatchController* controller) = 0;
};

// Owns at most one watch of a descriptor. May outlive the loop, which ends the watch.
class FdWatchController {
 public:
  FdWatchController() = default;
  ~FdWatchController() { StopWatchingFileDescriptor(); }
  FdWatchController(const FdWatchController&) = delete;
  FdWatchController& operator=(const FdWatchController&) = delete;

  bool is_watching() const { return static_cast<bool>(io_watcher_); }

  // The watcher isn't called any more, not even for what has happened already. False when the
  // descriptor was closed before.
  bool StopWatchingFileDescriptor();

 private:
  friend class MessagePumpEpoll;

  // Null when there is no watch, and then the rest has no meaning.
  WeakPtr<IOWatcher> io_watcher_;
  raw_ptr<FdWatcher> watcher_;
  int fd_ = -1;
  bool persistent_ = false;
};

// The same for a port.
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
