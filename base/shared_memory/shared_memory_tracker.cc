/*
 * Keeps a locked table of the live mappings, keyed by the address of their requested memory, and
 * turns it into allocator dumps on demand. `Add` and `Remove` must see a mapping in the same
 * state, since the address is the only link between them.
 */
#include "base/shared_memory/shared_memory_tracker.h"

#include <string>

#include "base/core/check.h"
#include "base/hash/hash.h"
#include "base/trace_event/memory_dump/process_memory_dump.h"

namespace base {

using trace_event::MemoryAllocatorDump;
using trace_event::ProcessMemoryDump;

SharedMemoryTracker* SharedMemoryTracker::GetInstance() {
  // The tracker is never deleted, so mappings that are destroyed during process exit can still
  // call `Remove`.
  static auto* const instance = new SharedMemoryTracker;
  return instance;
}

SharedMemoryTracker::SharedMemoryTracker() {
  trace_event::MemoryDumpManager::GetInstance()->RegisterDumpProvider(this, "SharedMemoryTracker",
                                                                      nullptr, /*options=*/1);
}

void SharedMemoryTracker::Add(const SharedMemoryMapping& mapping) {
  const AutoLock hold(lock_);
  usages_.emplace(mapping.memory().data(), Usage{mapping.memory().size(), mapping.guid()});
}

void SharedMemoryTracker::Remove(const SharedMemoryMapping& mapping) {
  const AutoLock hold(lock_);
  CHECK(usages_.erase(mapping.memory().data()) == 1);
}

bool SharedMemoryTracker::OnMemoryDump(ProcessMemoryDump* dump) {
  // `Remove` waits for this lock, so no listed mapping is unmapped while its resident pages are
  // counted.
  const AutoLock hold(lock_);
  for (const auto& [address, usage] : usages_) {
    const std::string name = "shared_memory/" + usage.guid.ToString();
    // The table is sorted by address, so the mapping at the lowest address describes the region.
    if (dump->GetAllocatorDump(name)) continue;
    const size_t size =
        ProcessMemoryDump::CountResidentBytesInSharedMemory(address, usage.mapped_size)
            .value_or(usage.mapped_size);

    MemoryAllocatorDump* const local = dump->CreateAllocatorDump(name);
    local->AddScalar("size", "bytes", size);
    local->AddScalar("virtual_size", "bytes", usage.mapped_size);
    MemoryAllocatorDump* const global =
        dump->CreateSharedGlobalAllocatorDump(HashStringToUint64(name));
    global->AddScalar("size", "bytes", size);
    dump->AddOverridableOwnershipEdge(local->id(), global->id(), /*importance=*/0);
  }
  return true;
}

}  // namespace base
