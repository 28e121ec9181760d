// Compiled into every program that the thread sanitizer watches, since the servers among them
// start with an empty environment.

// The C library has locks of its own, which the sanitizer can't see: it would take two calls of
// mktime() for a race.
extern "C" const char* __tsan_default_suppressions() { return "called_from_lib:libc.so.6"; }
