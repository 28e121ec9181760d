#ifndef LUMET_UPDATER_UTIL_VERSION_H_
#define LUMET_UPDATER_UTIL_VERSION_H_

#include <string>

namespace updater {

// The version of an application that isn't installed yet, or of which nobody knows: every update
// is newer.
inline constexpr char kNullVersion[] = "0.0.0.0";

// The version of this program, "1.2.3.4". May be called on any thread.
const std::string& GetUpdaterVersion();

// Lets one build play several versions. Only test programs do that, while no other thread runs.
void SetUpdaterVersionForTests(std::string version);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_VERSION_H_
