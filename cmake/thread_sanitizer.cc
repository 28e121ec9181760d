// Compiled into every program that the thread sanitizer watches, since the servers among them
// start with an empty environment.

// The C library has locks of its own, which the sanitizer can't see: it would take two calls of
// mktime() for a race. And it takes the descriptors of a thread that has a table of its own for
// those with the same numbers elsewhere.
extern "C" const char* __tsan_default_suppressions() {
  return "called_from_lib:libc.so.6\n"
         "race_top:close\n"
         "race:DoWorkApart\n"
         "race:lumet/updater/bundle/with_timeout.cc\n";
}
