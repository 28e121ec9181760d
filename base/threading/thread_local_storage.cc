/*
 * Stores each thread's values in a fixed thread-local array and destroys them through one pthread
 * key. The first value that a thread sets arms this key, whose destructor then empties the slots
 * at the thread's end. The destructors of the slots are shared by all threads.
 */
#include "base/threading/thread_local_storage.h"

#include <pthread.h>

#include <array>
#include <atomic>
#include <utility>

#include "base/allocator/dispatcher/poisson_allocation_sampler.h"
#include "base/core/check.h"

namespace base {
namespace {

constexpr size_t kSlotCount = 256;
constexpr int kMaxDestructorPasses = 256;

// The order matters, as `HasBeenDestroyed` compares with `>=`.
enum class State { kUnused, kInUse, kDestroying, kDestroyed };

// These variables have no destructors. So they can be used until the thread has ended.
constinit thread_local std::array<void*, kSlotCount> t_values = {};
constinit thread_local State t_state = State::kUnused;

constinit std::atomic<size_t> g_used_slots = 0;
constinit std::array<std::atomic<ThreadLocalStorage::Destructor>, kSlotCount> g_destructors = {};

bool DestroyValuesOnce() {
  bool destroyed_any = false;
  for (size_t i = kSlotCount; i-- > 0;) {
    const ThreadLocalStorage::Destructor destructor = g_destructors[i];
    if (!destructor || !t_values[i]) continue;
    // Emptied first, so that a new value that the destructor sets in the same slot is kept for the
    // next pass.
    destructor(std::exchange(t_values[i], nullptr));
    destroyed_any = true;
  }
  return destroyed_any;
}

void OnThreadExit(void*) {
  t_state = State::kDestroying;
  // A pass that finds nothing ends the loop. Up to 256 passes may destroy values; if the 257th
  // does too, the process ends.
  for (int passes = 1; DestroyValuesOnce(); ++passes) CHECK(passes <= kMaxDestructorPasses);
  t_state = State::kDestroyed;
}

// Makes sure that `OnThreadExit` is called when this thread ends.
void WatchThreadExit() {
  static const pthread_key_t key = [] {
    pthread_key_t key;
    CHECK(pthread_key_create(&key, &OnThreadExit) == 0);
    return key;
  }();
  CHECK(t_state == State::kUnused);
  t_state = State::kInUse;
  // The key's destructor isn't called for null, so the thread needs some other pointer here.
  // `OnThreadExit` ignores it.
  CHECK(pthread_setspecific(key, &t_state) == 0);
}

}  // namespace

void ThreadLocalStorage::Slot::Initialize(Destructor destructor) {
  const PoissonAllocationSampler::ScopedMuteThreadSamples mute;
  CHECK(index_ == SIZE_MAX);
  index_ = g_used_slots.fetch_add(1);
  CHECK(index_ < kSlotCount);
  g_destructors[index_] = destructor;
}

void* ThreadLocalStorage::Slot::Get() const {
  CHECK(index_ < kSlotCount);
  return t_values[index_];
}

void ThreadLocalStorage::Slot::Set(void* value) const {
  CHECK(index_ < kSlotCount);
  // In the state `kDestroyed`, a value that isn't null ends the process in `WatchThreadExit`,
  // while null is accepted.
  if (value && t_state != State::kInUse && t_state != State::kDestroying) WatchThreadExit();
  t_values[index_] = value;
}

bool ThreadLocalStorage::HasBeenDestroyed() { return t_state >= State::kDestroying; }

}  // namespace base
