#ifndef LUMET_UPDATER_UTIL_VERSION_H_
#define LUMET_UPDATER_UTIL_VERSION_H_

#include <string>

namespace updater {

// The version of a registered application that isn't installed yet, or whose version is unknown.
// Every version that the update server offers is newer.
inline constexpr char kNullVersion[] = "0.0.0.0";

// Returns the version of the running program, such as "1.2.3.4". Thread-safe.
const std::string& GetUpdaterVersion();

// Makes `GetUpdaterVersion` return `version`, so that a test can act as several versions with one
// build. Call this only while the process has a single thread.
void SetUpdaterVersionForTests(std::string version);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_VERSION_H_
