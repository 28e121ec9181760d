#ifndef BASE_CORE_DESCRIPTOR_TABLE_H_
#define BASE_CORE_DESCRIPTOR_TABLE_H_

#include <vector>

namespace base {

// Gives the calling thread a table of descriptors of its own, with only 0 to 2 and `kept` in it,
// for as long as it lives. False, with errno set, if the system has no room for it.
//
// It is for work that a file system of somebody else's can stop for ever, where not even SIGKILL
// helps: looks at that user's paths, and closing what they have sent. Then only this thread hangs.
// The locks and names of the process, which are descriptors, are free as soon as its other threads
// have ended.
//
// Numbers now mean something else than on other threads. Such a thread touches no descriptor that
// it hasn't opened itself or kept. It may log. It looks up no user who may be a domain's: the C
// library can keep one connection for that, which all threads use by its number. Signals are left
// to the others, since their handlers use descriptors too.
[[nodiscard]] bool LeaveDescriptorTable(std::vector<int> kept = {});

// Whether the calling thread has done that.
bool HasOwnDescriptorTable();

}  // namespace base

#endif  // BASE_CORE_DESCRIPTOR_TABLE_H_
