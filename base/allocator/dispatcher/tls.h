#ifndef BASE_ALLOCATOR_DISPATCHER_TLS_H_
#define BASE_ALLOCATOR_DISPATCHER_TLS_H_

#include <pthread.h>
#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <mutex>

namespace base {

// What the allocation sampler knows about a thread.
struct SamplerThreadState {
  // Towards the next sample.
  int64_t accumulated_bytes = 0;
  int64_t saved_accumulated_bytes = 0;
  bool muted = false;
};

// One `SamplerThreadState` for each thread, in memory that comes straight from the kernel, so that
// it can be asked for in the middle of an allocation. It lives as long as the process.
class TlsSystem {
 public:
  static constexpr size_t kSlotsPerChunk = 511;

  // The crash key `name`, a literal, tells the thread-specific key, by which a slot can be found.
  explicit TlsSystem(const char* name);
  TlsSystem(const TlsSystem&) = delete;

  // Cleared when the thread first asks. Another thread gets the slot after this one has ended.
  SamplerThreadState& GetThreadSlot();

 private:
  struct Slot {
    SamplerThreadState state;
    std::atomic_flag is_used;
  };
  struct Chunk {
    Slot slots[kSlotsPerChunk];
    Chunk* next = nullptr;
    std::once_flag next_once;
  };

  static Chunk* AllocateChunk();
  static void ReleaseSlot(void* slot);
  Slot& ClaimSlot();

  Chunk* const first_chunk_;
  pthread_key_t key_;
};

}  // namespace base

#endif  // BASE_ALLOCATOR_DISPATCHER_TLS_H_
