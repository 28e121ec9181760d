#ifndef BASE_CORE_DESCRIPTOR_TABLE_H_
#define BASE_CORE_DESCRIPTOR_TABLE_H_

#include <vector>

namespace base {

// Gives the calling thread its own table of file descriptors, until the thread ends. The table
// contains copies of the descriptors 0 to 2 and `kept`, and no others. Returns false and sets errno
// on failure.
//
// This is for threads that open or close files of untrusted users. An untrusted user can mount a
// file system that blocks such a thread for ever, even against SIGKILL. The thread then hangs, and
// so the process never ends completely. But as soon as all other threads have ended, the process's
// file locks and port names are released, because the hanging thread has no copies of their
// descriptors.
//
// After the call, the same descriptor number stands for different files in this thread and in
// others. So follow these rules in this thread:
//
// - Only use descriptors that the thread has opened itself, and those in `kept`. Logging works.
// - Don't look up user names or ids with the C library. If users come from a directory service, the
//   library keeps a connection to it, whose descriptor number is only right in the other threads.
// - Don't unblock signals. `LeaveDescriptorTable` blocks them all, because signal handlers use
//   descriptors too.
[[nodiscard]] bool LeaveDescriptorTable(std::vector<int> kept = {});

// Returns whether the calling thread has its own table of file descriptors.
bool HasOwnDescriptorTable();

}  // namespace base

#endif  // BASE_CORE_DESCRIPTOR_TABLE_H_
