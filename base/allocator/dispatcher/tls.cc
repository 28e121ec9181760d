/*
 * Hands each thread a slot and remembers it as the thread's value of a pthread key, so that only a
 * thread's first call has to search. The search walks a linked list of chunks, which grows at its
 * end when all slots are taken. When a thread ends, the key's destructor marks its slot as unused,
 * and a later thread can claim it.
 */
#include "base/allocator/dispatcher/tls.h"

#include <sys/mman.h>

#include <charconv>
#include <new>
#include <string_view>

#include "base/core/check.h"
#include "base/diagnostics/crash_key.h"
#include "base/diagnostics/logging.h"

namespace base {
namespace {

void CheckRaw(bool condition, const char* message) {
  if (!condition) RawLog(log_severity::FATAL, message);
}

CrashKeySize SizeClassOf(std::string_view name) {
  using enum CrashKeySize;
  for (const CrashKeySize size : {k32, k64, k256, k1024})
    if (name.size() <= static_cast<size_t>(size)) return size;
  NOTREACHED();
}

}  // namespace

TlsSystem::TlsSystem(const char* name) : first_chunk_(AllocateChunk()) {
  CHECK(pthread_key_create(&key_, &ReleaseSlot) == 0);
  char digits[16];
  SetCrashKeyString(AllocateCrashKeyString(name, SizeClassOf(name)),
                    {digits, std::to_chars(digits, std::end(digits), key_).ptr});
}

SamplerThreadState& TlsSystem::GetThreadSlot() {
  if (void* const known = pthread_getspecific(key_)) return static_cast<Slot*>(known)->state;
  Slot& slot = ClaimSlot();
  CheckRaw(pthread_setspecific(key_, &slot) == 0,
           "TLS System: Failed to set thread specific data. Failed condition "
           "'tls_system.SetThreadSpecificData(slot)' in "
           "(../../base/allocator/dispatcher/tls@260).\n");
  // Clears the state here because `ReleaseSlot` leaves the previous thread's values in it.
  return slot.state = {};
}

TlsSystem::Slot& TlsSystem::ClaimSlot() {
  for (Chunk* chunk = first_chunk_;; chunk = chunk->next) {
    // `test_and_set` returns the old value, so of several threads that try the same slot, only the
    // one that sees false gets it.
    for (Slot& slot : chunk->slots)
      if (!slot.is_used.test_and_set()) return slot;
    // Threads that find the chunk full at the same time wait here for a single allocation, then
    // all continue in the same new chunk.
    std::call_once(chunk->next_once, [chunk] { chunk->next = AllocateChunk(); });
  }
}

TlsSystem::Chunk* TlsSystem::AllocateChunk() {
  // 511 slots of 32 bytes take 0x3FE0 bytes, and the other two members 16 more with padding. This
  // stays just below 16 KiB.
  static_assert(sizeof(Chunk) == 0x3FF0);
  void* const memory =
      mmap(nullptr, sizeof(Chunk), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  CheckRaw(memory != MAP_FAILED,
           "TLS System: Failed to allocate memory for new chunk. Failed condition "
           "'uninitialized_memory != nullptr' in (../../base/allocator/dispatcher/tls@387).\n");
  return new (memory) Chunk;
}

void TlsSystem::ReleaseSlot(void* value) {
  Slot* const slot = static_cast<Slot*>(value);
  // The flag must still be set from `ClaimSlot`.
  CheckRaw(slot && slot->is_used.test_and_set(),
           "TLS System: Received an invalid slot. Failed condition "
           "'slot && slot->is_used.test_and_set()' in "
           "(../../base/allocator/dispatcher/tls@364).\n");
  slot->is_used.clear();
}

}  // namespace base
