#ifndef BASE_DIAGNOSTICS_CRASH_REPORTER_H_
#define BASE_DIAGNOSTICS_CRASH_REPORTER_H_

#include <span>

#include "base/core/scoped_fd.h"

// Crash reports of this process. A report is a text. Each line has a name and a value:
//
//   crash-report 1                            the version of the format; always the first line
//   signal 4                                  the signal that ended the process, or 0 if it goes on
//   address 0x55d0c1a2b3c4                    the address that caused the fault
//   process 1234
//   thread 1236
//   time 1767225600                           seconds since 1970
//   key LOG_FATAL run_loop.cc:12: No loop     each crash key that has a value
//   key heap-slotsize 64                      each number that the heap has noted about the failure
//   map 55d0c1a00000-55d0c1b00000 r-xp ...    each executable mapping, as in /proc/PID/maps
//   posted-from 0x55d0c1a2b3c4                the code that posted the thread's current task
//   frame 0x55d0c1a2b3c4                      the thread's stack, innermost frame first
//   end                                       missing if the report couldn't be finished
//
// There are up to five lines "posted-from". If task A has posted task B, and B has posted the
// current task, the first line is a place in B and the second one a place in A.
//
// In the values of keys, backslashes and control characters are written as "\xHH".
namespace base {

// From now on, writes a report to `fd` if a failed check, an abort or a fault ends this process,
// and for each call of `DumpWithoutCrashing`. Also initialises the crash keys. `fd` should be
// close-on-exec. If the process that reads from it stops reading, this process is delayed by a few
// seconds at most. Must be called only once.
void InstallCrashReporter(ScopedFD fd);

// Tells crash reports which code posted the task that this thread is running. While the object
// lives, reports of this thread contain a line "posted-from" for each address in `places` that
// isn't null. `places` isn't copied. Of several objects on one thread, only the newest counts.
class [[nodiscard]] ScopedPostedFrom {
 public:
  static constexpr size_t kPlaces = 5;

  explicit ScopedPostedFrom(std::span<const void* const, kPlaces> places);
  ~ScopedPostedFrom();
  ScopedPostedFrom(const ScopedPostedFrom&) = delete;
  ScopedPostedFrom& operator=(const ScopedPostedFrom&) = delete;

 private:
  const void* const* const previous_;
};

}  // namespace base

#endif  // BASE_DIAGNOSTICS_CRASH_REPORTER_H_
