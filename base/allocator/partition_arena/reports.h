#ifndef BASE_ALLOCATOR_PARTITION_ARENA_REPORTS_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_REPORTS_H_

#include <stddef.h>
#include <stdint.h>

#include <span>

// How the heap ends the process. Each report leaves the numbers that tell an exhausted heap from a
// corrupted one, and traps. Each has a frame of its own, so the stack says which it was. None
// allocates or locks.
namespace partition_arena {

struct ReportedValue {
  const char* name;
  uint64_t value;
};

// What the reports of this process have left, for its crash report. Safe in signal handlers. The
// name of an entry that another thread is just writing is null.
std::span<const ReportedValue> ReportedValues();

// A number for whoever looks at the crash: it stands in `ReportedValues` for good, so make one only
// on the way to a report, and on the stack, where a core dump shows it beside its name.
class DebugKeyValue {
 public:
  // `name` is a literal of at most 8 characters.
  DebugKeyValue(const char* name, uint64_t value);

 private:
  char name_[8];
  uint64_t value_;
};

// The bytes of a partition.
struct PartitionUsage {
  size_t reserved;
  size_t allocated;
  size_t committed;
};

// Leaves `size` as "oom_size".
[[noreturn]] void TerminateOutOfMemory(size_t size);
[[noreturn]] void ReportExcessiveSize(size_t size);

// These leave "va_size", "alloc", "commit" and "size".
[[noreturn]] void ReportPartitionOutOfMemory(const PartitionUsage& usage, size_t size);
[[noreturn]] void ReportCommitFailure(const PartitionUsage& usage, size_t size);
[[noreturn]] void ReportMappingFailure(const PartitionUsage& usage, size_t size);

// Leaves "slotsize", and the two words of the link as "first" and "second".
[[noreturn]] void ReportFreelistCorruption(size_t slot_size, uint64_t first, uint64_t second);
// Leaves "slotsize", and as "entrypos" where in a freelist the slot already is.
[[noreturn]] void ReportDoubleFree(size_t slot_size, size_t position);
[[noreturn]] void ReportUnspecifiedCorruption(size_t slot_size);

// These leave "error". The first also says on standard error why the program can't run.
[[noreturn]] void ReportPoolReservationFailure(int error);
[[noreturn]] void ReportSystemCallFailure(int error);

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_REPORTS_H_
