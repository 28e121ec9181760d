/*
 * Supplies random bytes from the kernel and a generator that all threads share. `Next` takes the
 * global lock, seeds the generator on the first call and then advances it. `Step` itself takes no
 * lock, so concurrent calls on one generator need one outside.
 */
#include "base/allocator/partition_arena/random.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <atomic>

#include "base/allocator/partition_arena/layout.h"

namespace partition_arena {
namespace {

constinit PartitionLock g_lock;
constinit PartitionRandom g_generator;
constinit bool g_seeded = false;

int RandomDevice() {
  static constinit std::atomic<int> device = -1;
  int known = device.load();
  if (known >= 0) return known;
  const int opened = TEMP_FAILURE_RETRY(open("/dev/urandom", O_RDONLY | O_CLOEXEC));
  Require(opened >= 0);
  // If two threads open the device at once, the loser closes its own descriptor and returns the
  // winner's, which the failed exchange has put into `known`.
  if (device.compare_exchange_strong(known, opened)) return opened;
  close(opened);
  return known;
}

}  // namespace

void GetRandomBytes(void* buffer, size_t length) {
  if (getentropy(buffer, length) == 0) return;
  // `getentropy` refuses more than 256 bytes, so larger requests arrive here.
  for (size_t done = 0; done < length;) {
    const ssize_t count =
        TEMP_FAILURE_RETRY(read(RandomDevice(), static_cast<char*>(buffer) + done, length - done));
    Require(count > 0);
    done += static_cast<size_t>(count);
  }
}

uint32_t PartitionRandom::Next() {
  const ScopedLock hold(g_lock);
  if (!g_seeded) g_generator.Seed();
  g_seeded = true;
  return g_generator.Step();
}

PartitionLock& PartitionRandom::lock() { return g_lock; }

uint32_t PartitionRandom::Step() {
  uint64_t mixed = state_[0];
  const uint64_t kept = state_[0] = state_[1];
  mixed ^= mixed << 23;
  state_[1] = mixed ^ kept ^ (mixed >> 17) ^ (kept >> 26);
  return static_cast<uint32_t>((state_[1] + kept) >> 32);
}

}  // namespace partition_arena
