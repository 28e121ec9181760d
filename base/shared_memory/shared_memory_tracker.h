#ifndef BASE_SHARED_MEMORY_SHARED_MEMORY_TRACKER_H_
#define BASE_SHARED_MEMORY_SHARED_MEMORY_TRACKER_H_

#include <stddef.h>

#include <map>

#include "base/core/lock.h"
#include "base/shared_memory/shared_memory.h"
#include "base/trace_event/memory_dump/memory_dump_manager.h"

namespace base {

// Lists all mappings of shared memory in the memory dumps of this process. Thread-safe.
class SharedMemoryTracker final : public trace_event::MemoryDumpProvider {
 public:
  // The first call creates the tracker and registers it as a provider of memory dumps.
  static SharedMemoryTracker* GetInstance();

  // Each valid `SharedMemoryMapping` calls `Add` after the memory was mapped, and `Remove` before
  // it is unmapped.
  void Add(const SharedMemoryMapping& mapping);
  void Remove(const SharedMemoryMapping& mapping);

  // Adds a dump "shared_memory/GUID" for each mapped region. If a region has several mappings, the
  // dump describes the first: "size" is the number of resident bytes, and "virtual_size" the size
  // of the mapping.
  //
  // Each of these dumps owns a global dump, whose id is the same in all processes that map the
  // region. So readers of the dumps can see that these processes share the memory.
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
