#ifndef BASE_CORE_CONTROL_GROUP_H_
#define BASE_CORE_CONTROL_GROUP_H_

namespace base {

// Moves this process into the topmost control group. Another user may have started the process, in
// a control group of that user or of a systemd service. That user could set limits for the group,
// to slow the process down. And systemd might not regard the service as stopped before this process
// has ended.
//
// Children that already exist stay in their group. Only root can change the group, and some
// containers forbid it even to root. Then the function does nothing.
void JoinTopmostControlGroup();

}  // namespace base

#endif  // BASE_CORE_CONTROL_GROUP_H_
