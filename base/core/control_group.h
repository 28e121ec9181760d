#ifndef BASE_CORE_CONTROL_GROUP_H_
#define BASE_CORE_CONTROL_GROUP_H_

namespace base {

// Moves this process out of the control group in which another user may have started it, into the
// topmost one. Otherwise that user could slow the process down by limits of the group, and systemd
// might wait until the process has ended before it regards the group's service as stopped.
//
// Children that already exist stay in their group. Only root may do this, and some containers
// forbid it; then nothing happens.
void JoinTopmostControlGroup();

}  // namespace base

#endif  // BASE_CORE_CONTROL_GROUP_H_
