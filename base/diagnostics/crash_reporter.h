#ifndef BASE_DIAGNOSTICS_CRASH_REPORTER_H_
#define BASE_DIAGNOSTICS_CRASH_REPORTER_H_

#include <span>

#include "base/core/scoped_fd.h"

// Crash reports of this process. A report is text, one "name value" per line:
//
//   crash-report 1                            always first; the format's version
//   signal 4                                  what ended the process; 0 for a dump of a running one
//   address 0x55d0c1a2b3c4                    what a memory fault or bad instruction is about
//   process 1234
//   thread 1236
//   time 1767225600                           seconds since 1970
//   key LOG_FATAL run_loop.cc:12: No loop     each crash key that has a value
//   key heap-slotsize 64                      each number that a report of the heap has left
//   map 55d0c1a00000-55d0c1b00000 r-xp ...    the executable mappings, as in /proc/PID/maps
//   posted-from 0x55d0c1a2b3c4                this code posted the task that the thread is running,
//   posted-from 0x55d0c1a2d5e6                and was part of a task that this code had posted, and
//                                             so on: at most five lines
//   frame 0x55d0c1a2b3c4                      the reporting thread's stack, innermost first
//   end                                       missing when the writer died or was stuck
//
// In the values of keys, a backslash and bytes below 0x20 and at 0x7f are written as "\xHH".
namespace base {

// From now on, a report is written to `fd` when this process dies by a failed check, an abort or a
// fault, and for each `DumpWithoutCrashing`. Also initialises the crash keys. `fd` should be
// close-on-exec. A reader that stops reading delays the process by a few seconds at most. Call it
// once.
void InstallCrashReporter(ScopedFD fd);

// While an object of this class lives, reports of the thread that made it have a line "posted-from"
// for each address in `places` that isn't null. `places` isn't copied. If several objects live, the
// last one counts.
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
