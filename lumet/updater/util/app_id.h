#ifndef LUMET_UPDATER_UTIL_APP_ID_H_
#define LUMET_UPDATER_UTIL_APP_ID_H_

#include <string_view>

// The IDs by which the updater and the update server know applications. Comparisons ignore ASCII
// case.
namespace updater {

inline constexpr char kUpdaterAppId[] = "{d1868ae9-f180-4c46-bbef-e20fd1affa67}";
inline constexpr char kCompanionAppId[] = "{d6acc642-8982-441d-949b-312d5ccb559f}";
inline constexpr char kLegacyUpdaterAppId[] = "com.tarvel.Vordell";
inline constexpr char kPlatformExperienceHelperAppId[] = "@PLATFORM_EXPERIENCE_HELPER_APPID@";
// An application that exists only for a self-test: a new version of the updater registers it and
// then updates it, to show that updates work on this machine.
inline constexpr char kQualificationAppId[] = "{7d82b8aa-28a1-464c-a30c-7bfa56fad55e}";

// Returns whether `app_id` has 1 to 256 characters of printable ASCII and can be a file name: it
// must not contain "/" or "\", or begin with ".".
bool IsValidAppId(std::string_view app_id);

// Returns whether `app_id` is the updater itself, the enterprise companion or the legacy updater.
// If no other applications are registered, the updater isn't needed any more and uninstalls itself.
bool IsUpdaterOrCompanionApp(std::string_view app_id);

// Like `IsUpdaterOrCompanionApp`, but also returns true for the platform experience helper.
bool IsUpdaterOrCompanionOrHelperApp(std::string_view app_id);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_APP_ID_H_
