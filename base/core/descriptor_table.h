#ifndef BASE_CORE_DESCRIPTOR_TABLE_H_
#define BASE_CORE_DESCRIPTOR_TABLE_H_

#include <vector>

namespace base {

// Gives the calling thread its own table of file descriptors, until the thread ends. The table
// contains copies of the descriptors 0 to 2 and `kept`, and no others. Returns false and sets errno
// on failure.
//
// This is for threads that use files of untrusted users. Such a user's file system can block a
// thread for ever, even against SIGKILL, when it looks at a path or only closes a file. Then this
// thread hangs, but the process's file locks and port names are released as soon as its other
// threads have ended: the hanging thread has no copies of their descriptors.
//
// From now on, a descriptor's number stands for different files in this thread and in others. So in
// this thread:
//
// - Only use descriptors that the thread has opened itself, and those in `kept`. Logging works.
// - Don't look up users who may come from a domain. The C library can keep a connection for that,
//   which all threads use by its number.
// - Signals stay blocked, because signal handlers use descriptors too.
[[nodiscard]] bool LeaveDescriptorTable(std::vector<int> kept = {});

// Returns whether the calling thread has its own table of file descriptors.
bool HasOwnDescriptorTable();

}  // namespace base

#endif  // BASE_CORE_DESCRIPTOR_TABLE_H_
