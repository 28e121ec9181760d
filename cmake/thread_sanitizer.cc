// Options for the thread sanitizer, which are part of every program that is built with it. An
// environment variable wouldn't reach the updater's background processes, because they start with
// an empty environment.

// These reports are false, for two reasons. The sanitizer can't see the C library's own locks, so
// it takes two simultaneous calls of mktime() for a race, for example. And some threads have their
// own table of file descriptors. The sanitizer confuses such a descriptor with those that have the
// same number in other threads.
extern "C" const char* __tsan_default_suppressions() {
  return "called_from_lib:libc.so.6\n"
         "race_top:close\n"
         "race:DoWorkApart\n"
         "race:lumet/updater/bundle/with_timeout.cc\n";
}
