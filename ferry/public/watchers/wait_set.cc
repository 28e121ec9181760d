#include "ferry/public/watchers/wait_set.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/core/lock.h"
#include "ferry/public/system/trap.h"

namespace ferry {

// The handles in the set. The trap's handler, which runs on any thread, uses this object as well.
//
// `lock_` must not be held while a function of the trap is called. That function may run the
// handler, or wait until it has returned, and the handler needs the lock.
class WaitSet::Handles : public base::RefCountedThreadSafe<Handles> {
 public:
  // Tells the trap's handler to which handle an event belongs. The trap holds a reference to this
  // object until the last event for the handle, which is kCancelled.
  struct Trigger : base::RefCountedThreadSafe<Trigger> {
    Trigger(Handles* owner, FerryHandle handle) : owner(owner), handle(handle) {}
    uintptr_t context() const { return reinterpret_cast<uintptr_t>(this); }

    const base::scoped_refptr<Handles> owner;
    const FerryHandle handle;
  };

  static void OnTrapEvent(const TrapEvent* event) {
    const auto* trigger = reinterpret_cast<const Trigger*>(event->trigger_context);
    trigger->owner->Record(*event);
    if (event->result == FerryResult::kCancelled) trigger->Release();
  }

  // Returns null if the handle is already in the set.
  base::scoped_refptr<Trigger> Add(FerryHandle handle) {
    const base::AutoLock lock(lock_);
    auto& trigger = triggers_[handle];
    if (trigger) return nullptr;
    return trigger = base::MakeRefCounted<Trigger>(this, handle);
  }

  // Returns null if the handle isn't in the set.
  base::scoped_refptr<Trigger> Remove(FerryHandle handle) {
    const base::AutoLock lock(lock_);
    ready_.erase(handle);
    auto entry = triggers_.extract(handle);
    return entry ? std::move(entry.mapped()) : nullptr;
  }

  // Returns references to all triggers. `FerryArmTrap` returns events that point to triggers, and
  // these references keep the triggers alive until the events were handled.
  std::vector<base::scoped_refptr<Trigger>> Snapshot() {
    const base::AutoLock lock(lock_);
    std::vector<base::scoped_refptr<Trigger>> triggers;
    for (const auto& [handle, trigger] : triggers_) triggers.push_back(trigger);
    return triggers;
  }

  void Record(const TrapEvent& event) {
    const auto* trigger = reinterpret_cast<const Trigger*>(event.trigger_context);
    const base::AutoLock lock(lock_);
    const auto entry = triggers_.find(trigger->handle);
    if (entry == triggers_.end() || entry->second != trigger) return;
    ready_[trigger->handle] = {trigger->handle, event.result, event.signals_state};
    if (event.result == FerryResult::kCancelled) triggers_.erase(entry);
    has_ready_.Signal();
  }

  // If no handle is known to be ready, resets `has_ready_` and returns true.
  bool ResetIfNoneIsReady() {
    const base::AutoLock lock(lock_);
    if (ready_.empty()) has_ready_.Reset();
    return ready_.empty();
  }

  std::vector<ReadyHandle> TakeReady(size_t max_count) {
    const base::AutoLock lock(lock_);
    std::vector<ReadyHandle> taken;
    while (taken.size() < max_count && !ready_.empty())
      taken.push_back(ready_.extract(ready_.begin()).mapped());
    return taken;
  }

  base::WaitableEvent* has_ready() { return &has_ready_; }

 private:
  friend class base::RefCountedThreadSafe<Handles>;
  ~Handles() = default;

  base::Lock lock_;
  std::map<FerryHandle, base::scoped_refptr<Trigger>> triggers_;
  std::map<FerryHandle, ReadyHandle> ready_;
  base::WaitableEvent has_ready_;
};

WaitSet::WaitSet()
    : handles_(base::MakeRefCounted<Handles>()), trap_(CreateTrap(&Handles::OnTrapEvent)) {}

WaitSet::~WaitSet() = default;

FerryResult WaitSet::AddEvent(base::WaitableEvent* event) {
  if (std::ranges::count(events_, event)) return FerryResult::kAlreadyExists;
  events_.push_back(event);
  return FerryResult::kOk;
}

FerryResult WaitSet::RemoveEvent(base::WaitableEvent* event) {
  return std::erase(events_, event) ? FerryResult::kOk : FerryResult::kNotFound;
}

FerryResult WaitSet::AddHandle(FerryHandle handle, Signals signals) {
  const auto trigger = handles_->Add(handle);
  if (!trigger) return FerryResult::kAlreadyExists;
  trigger->AddRef();
  const FerryResult result =
      FerryAddTrigger(trap_.get(), handle, signals, TriggerCondition::kSignalsSatisfied,
                      trigger->context(), nullptr);
  if (result != FerryResult::kOk) {
    handles_->Remove(handle);
    trigger->Release();
  }
  return result;
}

FerryResult WaitSet::RemoveHandle(FerryHandle handle) {
  const auto trigger = handles_->Remove(handle);
  if (!trigger) return FerryResult::kNotFound;
  return FerryRemoveTrigger(trap_.get(), trigger->context(), nullptr);
}

WaitSet::Ready WaitSet::Wait(size_t max_handles) {
  if (handles_->ResetIfNoneIsReady()) {
    const auto triggers = handles_->Snapshot();
    if (triggers.empty() && events_.empty()) handles_->has_ready()->Signal();
    uint32_t count = std::max<size_t>(std::min(max_handles, triggers.size()), 1);
    std::vector<TrapEvent> blocking(count);
    if (FerryArmTrap(trap_.get(), nullptr, &count, blocking.data()) ==
        FerryResult::kFailedPrecondition) {
      for (uint32_t i = 0; i < count; ++i) handles_->Record(blocking[i]);
    }
  }

  // `WaitMany` returns the first event in the list that is signalled. So the list is rotated:
  // otherwise an event that stays signalled would hide the events behind it.
  std::vector<base::WaitableEvent*> events = {handles_->has_ready()};
  events.insert(events.end(), events_.begin(), events_.end());
  if (rotation_ >= events.size()) rotation_ = 0;
  std::rotate(events.begin(), events.end() - rotation_++, events.end());

  base::WaitableEvent* const signalled = events[base::WaitableEvent::WaitMany(events)];
  return {signalled == handles_->has_ready() ? nullptr : signalled,
          handles_->TakeReady(max_handles)};
}

}  // namespace ferry
