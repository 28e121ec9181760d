#ifndef LUMET_UPDATER_UTIL_SCOPE_H_
#define LUMET_UPDATER_UTIL_SCOPE_H_

#include <ostream>

namespace updater {

// Whom an installation of the updater serves. Each scope has its own files, service names and jobs.
enum class UpdaterScope {
  kUser = 1,    // One user, as whom it runs.
  kSystem = 2,  // Everybody on the machine. Runs as root.
};

constexpr const char* ToString(UpdaterScope scope) {
  return scope == UpdaterScope::kSystem ? "System" : "User";
}

inline std::ostream& operator<<(std::ostream& out, UpdaterScope scope) {
  return out << ToString(scope);
}

// The System scope if this process's command line has this switch, else the User scope.
inline constexpr char kSystemSwitch[] = "system";
UpdaterScope GetUpdaterScope();

// Whether this process's user must not serve the scope: root the User scope, and anybody else the
// System scope.
bool WrongUser(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_SCOPE_H_
