#ifndef PLATFORM_PORTS_AUDIT_TOKEN_H_
#define PLATFORM_PORTS_AUDIT_TOKEN_H_

#include <sys/types.h>

namespace platform {

// Identifies the process that has sent a message: its process id, and its effective user and group
// (see `MachSender`). The kernel has checked all three. By now the process may have ended, and
// another process may have its id. The default value stands for no process.
class AuditToken {
 public:
  constexpr AuditToken() = default;
  constexpr AuditToken(pid_t pid, uid_t effective_uid, gid_t effective_gid)
      : pid_(pid), effective_uid_(effective_uid), effective_gid_(effective_gid) {}

  constexpr pid_t pid() const { return pid_; }
  constexpr uid_t effective_uid() const { return effective_uid_; }
  constexpr gid_t effective_gid() const { return effective_gid_; }

  friend constexpr bool operator==(const AuditToken&, const AuditToken&) = default;

 private:
  pid_t pid_ = 0;
  uid_t effective_uid_ = static_cast<uid_t>(-1);
  gid_t effective_gid_ = static_cast<gid_t>(-1);
};

}  // namespace platform

#endif  // PLATFORM_PORTS_AUDIT_TOKEN_H_
