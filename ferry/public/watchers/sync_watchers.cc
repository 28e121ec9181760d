#include "ferry/public/watchers/sync_watchers.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/functional/bind.h"
#include "base/threading/sequence_local_storage.h"

namespace ferry {

SyncHandleWatcher::SyncHandleWatcher(FerryHandle handle, Signals signals,
                                     SyncHandleRegistry::HandleCallback callback)
    : handle_(handle), signals_(signals), callback_(std::move(callback)) {}

SyncHandleWatcher::~SyncHandleWatcher() {
  if (registered_) registry_->UnregisterHandle(handle_);
}

void SyncHandleWatcher::AllowWokenUpBySyncWatchOnSameThread() {
  if (!registered_) registered_ = registry_->RegisterHandle(handle_, signals_, callback_);
}

SyncEventWatcher::SyncEventWatcher(base::WaitableEvent* event, base::RepeatingClosure callback)
    : event_(event), callback_(std::move(callback)) {}

SyncEventWatcher::~SyncEventWatcher() { destroyed_->value = true; }

void SyncEventWatcher::AllowWokenUpBySyncWatchOnSameThread() { AddRegisterRequest(); }

bool SyncEventWatcher::SyncWatch(std::initializer_list<const bool*> should_stop) {
  AddRegisterRequest();
  const auto destroyed = destroyed_;
  std::vector<const bool*> flags = should_stop;
  flags.push_back(&destroyed->value);
  registry_->Wait(flags);
  if (destroyed->value) return false;
  if (--register_request_count_ == 0) registration_.RunAndReset();
  return true;
}

void SyncEventWatcher::AddRegisterRequest() {
  if (register_request_count_++ == 0) registration_ = registry_->RegisterEvent(event_, callback_);
}

// The state of one watcher. If the watcher is destroyed during its own `SyncWatch`, the state lives
// until that call returns.
struct SequenceLocalSyncEventWatcher::State : base::RefCounted<State> {
  explicit State(base::RepeatingClosure callback) : callback(std::move(callback)) {}

  const base::RepeatingClosure callback;
  bool can_wake_up_during_any_wait = false;
  bool destroyed = false;
};

// What all watchers of a sequence share. Lives until the last watcher is destroyed and all calls of
// `SyncWatch` have returned.
class SequenceLocalSyncEventWatcher::Shared : public base::RefCounted<Shared> {
 public:
  static base::scoped_refptr<Shared> ForCurrentSequence() {
    if (!base::SequenceLocalStorageMap::IsSetForCurrentThread()) return new Shared;
    static auto& slot = *new base::SequenceLocalStorageSlot<base::WeakPtr<Shared>>;
    base::WeakPtr<Shared>& existing = slot.GetOrCreateValue();
    if (existing) return existing.get();
    base::scoped_refptr<Shared> shared = new Shared;
    existing = shared->weak_factory_.GetWeakPtr();
    return shared;
  }

  void Signal(State* state) {
    const base::AutoLock lock(lock_);
    if (std::ranges::count(signalled_, state)) return;
    signalled_.push_back(state);
    event_.Signal();
  }

  void Reset(State* state) {
    const base::AutoLock lock(lock_);
    if (std::erase(signalled_, state) && signalled_.empty()) event_.Reset();
  }

  // `TakeRunnable` resets the event if no callback may run, even if some watchers are still
  // signalled. This function signals the event again for these watchers. It must be called when
  // their callbacks may have become runnable, which happens when a nested wait begins or ends.
  void LookAgain() {
    const base::AutoLock lock(lock_);
    if (!signalled_.empty()) event_.Signal();
  }

  bool SyncWatch(base::scoped_refptr<State> state, const bool* should_stop) {
    const base::scoped_refptr<Shared> self(this);
    State* const outer = std::exchange(innermost_, state.get());
    LookAgain();
    event_watcher_.SyncWatch({should_stop, &state->destroyed});
    innermost_ = outer;
    LookAgain();
    return !state->destroyed;
  }

 private:
  friend class base::RefCounted<Shared>;

  Shared() { event_watcher_.AllowWokenUpBySyncWatchOnSameThread(); }
  ~Shared() = default;

  // Runs only one callback. That callback may start a nested wait, which must find the other
  // watchers in `signalled_`.
  void OnEventSignaled() {
    if (State* const state = TakeRunnable()) state->callback.Run();
  }

  State* TakeRunnable() {
    const base::AutoLock lock(lock_);
    const auto found = std::ranges::find_if(signalled_, [this](const State* state) {
      return state == innermost_ || state->can_wake_up_during_any_wait;
    });
    if (found == signalled_.end()) {
      event_.Reset();
      return nullptr;
    }
    State* const state = *found;
    signalled_.erase(found);
    return state;
  }

  base::WaitableEvent event_;
  SyncEventWatcher event_watcher_{
      &event_, base::BindRepeating(&Shared::OnEventSignaled, base::Unretained(this))};
  // The state of the watcher whose `SyncWatch` is the innermost wait, or null. `SyncWatch` holds a
  // reference to this state until it returns.
  State* innermost_ = nullptr;
  base::Lock lock_;
  // The watchers that are signalled and whose callback hasn't run yet. The oldest signal comes
  // first. Watchers that are destroyed leave the list.
  std::vector<State*> signalled_;
  base::WeakPtrFactory<Shared> weak_factory_{this};
};

SequenceLocalSyncEventWatcher::SequenceLocalSyncEventWatcher(base::RepeatingClosure callback)
    : shared_(Shared::ForCurrentSequence()),
      state_(base::MakeRefCounted<State>(std::move(callback))) {}

SequenceLocalSyncEventWatcher::~SequenceLocalSyncEventWatcher() {
  state_->destroyed = true;
  ResetEvent();
}

void SequenceLocalSyncEventWatcher::SetCanWakeUpDuringAnySyncWait(bool can_wake_up) {
  state_->can_wake_up_during_any_wait = can_wake_up;
  shared_->LookAgain();
}

void SequenceLocalSyncEventWatcher::SignalEvent() { shared_->Signal(state_.get()); }

void SequenceLocalSyncEventWatcher::ResetEvent() { shared_->Reset(state_.get()); }

bool SequenceLocalSyncEventWatcher::SyncWatch(const bool* should_stop) {
  return shared_->SyncWatch(state_, should_stop);
}

}  // namespace ferry
