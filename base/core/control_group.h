#ifndef BASE_CORE_CONTROL_GROUP_H_
#define BASE_CORE_CONTROL_GROUP_H_

namespace base {

// Moves this process out of its control group, into the topmost one. If the old group belongs to
// another user, that user could set limits for it, and so slow this process down. If the old group
// belongs to a systemd service, systemd could regard the service as running until this process has
// ended.
//
// Children that already exist stay in their group. Only root can change the group, and some
// containers forbid it even to root. Then the function does nothing.
void JoinTopmostControlGroup();

}  // namespace base

#endif  // BASE_CORE_CONTROL_GROUP_H_
