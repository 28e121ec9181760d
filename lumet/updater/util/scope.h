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

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_SCOPE_H_
