#ifndef FERRY_PUBLIC_WATCHERS_SYNC_WATCHERS_H_
#define FERRY_PUBLIC_WATCHERS_SYNC_WATCHERS_H_

#include <stddef.h>

#include <initializer_list>

#include "base/functional/callback_helpers.h"
#include "ferry/public/watchers/sync_handle_registry.h"

// While a sequence waits for the reply to a synchronous call, it runs no tasks. But it still runs
// the callbacks of the watchers in this header. A watcher belongs to the sequence on which it was
// created. The callback may destroy the watcher.
namespace ferry {

// Runs a callback when a handle has certain signals.
class SyncHandleWatcher {
 public:
  // `handle` must stay open as long as the watcher exists.
  SyncHandleWatcher(FerryHandle handle, Signals signals,
                    SyncHandleRegistry::HandleCallback callback);
  SyncHandleWatcher(const SyncHandleWatcher&) = delete;
  SyncHandleWatcher& operator=(const SyncHandleWatcher&) = delete;
  ~SyncHandleWatcher();

  // From now on, every synchronous wait of the sequence runs the callback as long as the handle has
  // the signals.
  void AllowWokenUpBySyncWatchOnSameThread();

 private:
  const FerryHandle handle_;
  const Signals signals_;
  const SyncHandleRegistry::HandleCallback callback_;
  const base::scoped_refptr<SyncHandleRegistry> registry_ = SyncHandleRegistry::current();
  bool registered_ = false;
};

// Runs a callback when an event is signalled.
class SyncEventWatcher {
 public:
  // `event` must outlive the watcher.
  SyncEventWatcher(base::WaitableEvent* event, base::RepeatingClosure callback);
  SyncEventWatcher(const SyncEventWatcher&) = delete;
  SyncEventWatcher& operator=(const SyncEventWatcher&) = delete;
  ~SyncEventWatcher();

  // From now on, every synchronous wait of the sequence runs the callback as long as the event is
  // signalled. Without this call, only `SyncWatch` runs it.
  void AllowWokenUpBySyncWatchOnSameThread();

  // Blocks until one of the flags is true. Returns false if the watcher was destroyed meanwhile.
  bool SyncWatch(std::initializer_list<const bool*> should_stop);

 private:
  struct Destroyed : base::RefCounted<Destroyed> {
    bool value = false;
  };

  void AddRegisterRequest();

  base::WaitableEvent* const event_;
  const base::RepeatingClosure callback_;
  const base::scoped_refptr<SyncHandleRegistry> registry_ = SyncHandleRegistry::current();
  const base::scoped_refptr<Destroyed> destroyed_ = base::MakeRefCounted<Destroyed>();
  base::ScopedClosureRunner registration_;
  size_t register_request_count_ = 0;
};

// Runs a callback when `SignalEvent` was called. Resembles a `SyncEventWatcher` with an event of
// its own. But all watchers of a sequence share one event, and so they need only one file
// descriptor.
class SequenceLocalSyncEventWatcher {
 public:
  // `callback` runs once for each signal, while the sequence is blocked in `SyncWatch` of this
  // watcher. If waits are nested, the callback runs only while this watcher's wait is the innermost
  // one.
  explicit SequenceLocalSyncEventWatcher(base::RepeatingClosure callback);
  SequenceLocalSyncEventWatcher(const SequenceLocalSyncEventWatcher&) = delete;
  SequenceLocalSyncEventWatcher& operator=(const SequenceLocalSyncEventWatcher&) = delete;
  ~SequenceLocalSyncEventWatcher();

  // Sets whether the callback also runs during all other synchronous waits of the sequence.
  void SetCanWakeUpDuringAnySyncWait(bool can_wake_up);

  // Signals the watcher. If it is signalled again before its callback has run, that counts as one
  // signal. May be called on any thread.
  void SignalEvent();
  // Takes the signal back, unless the callback has already run. May be called on any thread.
  void ResetEvent();

  // Blocks until `*should_stop` is true. Returns false if the watcher was destroyed meanwhile.
  bool SyncWatch(const bool* should_stop);

 private:
  struct State;
  class Shared;

  const base::scoped_refptr<Shared> shared_;
  const base::scoped_refptr<State> state_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_SYNC_WATCHERS_H_
