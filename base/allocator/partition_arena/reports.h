#ifndef BASE_ALLOCATOR_PARTITION_ARENA_REPORTS_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_REPORTS_H_

#include <stddef.h>
#include <stdint.h>

#include <span>

// The functions with which the heap ends the process. Each records some numbers for the crash
// report, from which one can tell an exhausted heap from a corrupted one, and then traps. Each
// function has its own stack frame, so the stack of the crash shows which one was called. None of
// them allocates or takes a lock.
namespace partition_arena {

struct ReportedValue {
  const char* name;
  uint64_t value;
};

// Returns the values that the functions below have recorded in this process. Safe in signal
// handlers. If another thread is just writing an entry, the name of that entry is null.
std::span<const ReportedValue> ReportedValues();

// Records a number for the person who examines the crash. Create this object only when the process
// is about to end, because `ReportedValues` keeps the number for ever. Create it on the stack, so
// that a core dump shows the number beside its name.
class DebugKeyValue {
 public:
  // `name` is a string literal of at most 8 characters.
  DebugKeyValue(const char* name, uint64_t value);

 private:
  char name_[8];
  uint64_t value_;
};

// How much memory a partition uses, in bytes.
struct PartitionUsage {
  size_t reserved;
  size_t allocated;
  size_t committed;
};

// These two functions record `size` in the crash report as "oom_size".
[[noreturn]] void TerminateOutOfMemory(size_t size);
[[noreturn]] void ReportExcessiveSize(size_t size);

// The next three functions record the members of `usage` in the crash report as "va_size", "alloc"
// and "commit", and `size` as "size".
[[noreturn]] void ReportPartitionOutOfMemory(const PartitionUsage& usage, size_t size);
[[noreturn]] void ReportCommitFailure(const PartitionUsage& usage, size_t size);
[[noreturn]] void ReportMappingFailure(const PartitionUsage& usage, size_t size);

// Records `slot_size` in the crash report as "slotsize", and the two words of the damaged
// `FreeSlotLink` as "first" and "second".
[[noreturn]] void ReportFreelistCorruption(size_t slot_size, uint64_t first, uint64_t second);
// Records `slot_size` in the crash report as "slotsize", and `position` as "entrypos". This is the
// position in a freelist, counted from 0, of the slot that was freed twice.
[[noreturn]] void ReportDoubleFree(size_t slot_size, size_t position);
[[noreturn]] void ReportUnspecifiedCorruption(size_t slot_size);

// The next two functions record `error` in the crash report as "error".
// `ReportPoolReservationFailure` also writes to standard error why the program can't run.
[[noreturn]] void ReportPoolReservationFailure(int error);
[[noreturn]] void ReportSystemCallFailure(int error);

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_REPORTS_H_
