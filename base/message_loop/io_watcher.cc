/*
 * Watches a message port through the descriptor of its receive right, with the controller as the
 * watcher in between.
 */
#include "base/message_loop/io_watcher.h"

namespace base {

bool IOWatcher::WatchMachReceivePort(const ScopedMachReceiveRight& port,
                                     MachPortWatchController* controller,
                                     MachPortWatcher* watcher) {
  // `WatchFileDescriptor` would accept the same descriptor again and replace the running watch.
  if (controller->watch_.is_watching()) return false;
  controller->watcher_ = watcher;
  return WatchFileDescriptor(port.get(), /*persistent=*/true, FdWatchMode::kRead,
                             &controller->watch_, controller);
}

bool FdWatchController::StopWatchingFileDescriptor() {
  IOWatcher* const io_watcher = io_watcher_.get();
  io_watcher_ = nullptr;
  return !io_watcher || io_watcher->StopWatching(this);
}

}  // namespace base
