#ifndef BASE_ALLOCATOR_DISPATCHER_TLS_H_
#define BASE_ALLOCATOR_DISPATCHER_TLS_H_

#include <pthread.h>
#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <mutex>

namespace base {

// The allocation sampler's data about one thread.
struct SamplerThreadState {
  // The bytes that the thread has allocated since its last sample.
  int64_t accumulated_bytes = 0;
  int64_t saved_accumulated_bytes = 0;
  bool muted = false;
};

// Provides one `SamplerThreadState` for each thread. Its memory comes directly from the kernel and
// not from `malloc`, so it can be used in the middle of an allocation. The memory is never given
// back.
class TlsSystem {
 public:
  static constexpr size_t kSlotsPerChunk = 511;

  // Creates a `pthread_key_t`, and writes its number to crash reports, as the crash key `name`.
  // With this number, the state of each thread can be found in a core dump. `name` must be a string
  // literal.
  explicit TlsSystem(const char* name);
  TlsSystem(const TlsSystem&) = delete;

  // Returns the calling thread's state. A new thread begins with a cleared state, whose memory may
  // have belonged to a thread that has ended.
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
