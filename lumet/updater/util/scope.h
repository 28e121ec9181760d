#ifndef LUMET_UPDATER_UTIL_SCOPE_H_
#define LUMET_UPDATER_UTIL_SCOPE_H_

#include <ostream>

namespace updater {

// Whether the updater is installed for one user or for the whole machine. Each scope has its own
// files, service names and hourly job.
enum class UpdaterScope {
  kUser = 1,    // For one user. Runs as that user.
  kSystem = 2,  // For all users of the machine. Runs as root.
};

constexpr const char* ToString(UpdaterScope scope) {
  return scope == UpdaterScope::kSystem ? "System" : "User";
}

inline std::ostream& operator<<(std::ostream& out, UpdaterScope scope) {
  return out << ToString(scope);
}

inline constexpr char kSystemSwitch[] = "system";
// Returns the System scope if this process was started with "--system", otherwise the User scope.
UpdaterScope GetUpdaterScope();

// Returns whether this process runs as the wrong user for `scope`. Only root may run the updater of
// the System scope, and root may not run one of the User scope.
bool WrongUser(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_SCOPE_H_
