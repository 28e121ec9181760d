#ifndef LUMET_UPDATER_UTIL_VERSION_H_
#define LUMET_UPDATER_UTIL_VERSION_H_

namespace updater {

// The version of this build, "1.2.3.4".
extern const char kUpdaterVersion[];

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_VERSION_H_
