#ifndef FERRY_PUBLIC_WATCHERS_SYNC_WATCHERS_H_
#define FERRY_PUBLIC_WATCHERS_SYNC_WATCHERS_H_

#include <stddef.h>

#include <initializer_list>

#include "base/functional/callback_helpers.h"
#include "ferry/public/watchers/sync_handle_registry.h"

// Watchers whose callbacks run inside the synchronous waits of the sequence that made them. A
// callback may destroy its watcher.
namespace ferry {

class SyncHandleWatcher {
 public:
  // `handle` stays open while the watcher lives.
  SyncHandleWatcher(FerryHandle handle, Signals signals,
                    SyncHandleRegistry::HandleCallback callback);
  SyncHandleWatcher(const SyncHandleWatcher&) = delete;
  SyncHandleWatcher& operator=(const SyncHandleWatcher&) = delete;
  ~SyncHandleWatcher();

  // From now on every wait of the sequence runs the callback while the handle is ready.
  void AllowWokenUpBySyncWatchOnSameThread();

 private:
  const FerryHandle handle_;
  const Signals signals_;
  const SyncHandleRegistry::HandleCallback callback_;
  const base::scoped_refptr<SyncHandleRegistry> registry_ = SyncHandleRegistry::current();
  bool registered_ = false;
};

class SyncEventWatcher {
 public:
  // `event` outlives the watcher.
  SyncEventWatcher(base::WaitableEvent* event, base::RepeatingClosure callback);
  SyncEventWatcher(const SyncEventWatcher&) = delete;
  SyncEventWatcher& operator=(const SyncEventWatcher&) = delete;
  ~SyncEventWatcher();

  // From now on every wait of the sequence runs the callback while the event is signalled, not only
  // this watcher's own.
  void AllowWokenUpBySyncWatchOnSameThread();

  // Waits until one of the flags is true. False when the watcher was destroyed instead.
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

// A `SyncEventWatcher` with an event of its own, as it seems. All those of a sequence really share
// one, and so one descriptor.
class SequenceLocalSyncEventWatcher {
 public:
  // `callback` runs once after each signal, as soon as this watcher's wait is the innermost one.
  explicit SequenceLocalSyncEventWatcher(base::RepeatingClosure callback);
  SequenceLocalSyncEventWatcher(const SequenceLocalSyncEventWatcher&) = delete;
  SequenceLocalSyncEventWatcher& operator=(const SequenceLocalSyncEventWatcher&) = delete;
  ~SequenceLocalSyncEventWatcher();

  // Or in any wait of the sequence.
  void SetCanWakeUpDuringAnySyncWait(bool can_wake_up);

  // From any thread. Signals that have had no effect yet count as one, and a reset takes them back.
  void SignalEvent();
  void ResetEvent();

  // Waits until `*should_stop` is true. False when the watcher was destroyed meanwhile.
  bool SyncWatch(const bool* should_stop);

 private:
  struct State;
  class Shared;

  const base::scoped_refptr<Shared> shared_;
  const base::scoped_refptr<State> state_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_SYNC_WATCHERS_H_
