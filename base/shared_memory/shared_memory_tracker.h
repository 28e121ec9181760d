#ifndef BASE_SHARED_MEMORY_SHARED_MEMORY_TRACKER_H_
#define BASE_SHARED_MEMORY_SHARED_MEMORY_TRACKER_H_

#include <stddef.h>

#include <map>

#include "base/core/lock.h"
#include "base/shared_memory/shared_memory.h"
#include "base/trace_event/memory_dump/memory_dump_manager.h"

namespace base {

// Knows the live mappings of shared memory, for memory dumps. Any thread may call anything.
class SharedMemoryTracker final : public trace_event::MemoryDumpProvider {
 public:
  // The first call registers it as a provider.
  static SharedMemoryTracker* GetInstance();

  // A valid mapping reports itself after it is mapped, and before it is unmapped.
  void Add(const SharedMemoryMapping& mapping);
  void Remove(const SharedMemoryMapping& mapping);

  // Each mapped region gets a dump "shared_memory/GUID" with the "size" that is resident and the
  // "virtual_size" of its first mapping. That dump owns a global one, the same in every process.
  bool OnMemoryDump(trace_event::ProcessMemoryDump* dump) override;

 private:
  struct Usage {
    size_t mapped_size;
    UnguessableToken guid;
  };

  SharedMemoryTracker();

  Lock lock_;
  std::map<const void*, Usage> usages_;
};

}  // namespace base

#endif  // BASE_SHARED_MEMORY_SHARED_MEMORY_TRACKER_H_
