// Options for the thread sanitizer, which are part of every program that is built with it. An
// environment variable wouldn't reach the updater's background processes, because they start with
// an empty environment.

// Suppresses reports of races that don't exist. They have two causes:
//
// - The sanitizer can't see the C library's own locks. So it reports two simultaneous calls of
//   mktime(), for example.
// - Some threads have their own table of file descriptors. The sanitizer takes such a descriptor
//   for another thread's descriptor that has the same number.
extern "C" const char* __tsan_default_suppressions() {
  return "called_from_lib:libc.so.6\n"
         "race_top:close\n"
         "race:RunWithOwnDescriptors\n"
         "race:lumet/updater/bundle/with_timeout.cc\n";
}
