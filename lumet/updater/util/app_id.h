#ifndef LUMET_UPDATER_UTIL_APP_ID_H_
#define LUMET_UPDATER_UTIL_APP_ID_H_

#include <string_view>

// The ids by which applications are known to the updater and the update server. ASCII case makes
// no difference in them.
namespace updater {

inline constexpr char kUpdaterAppId[] = "{d1868ae9-f180-4c46-bbef-e20fd1affa67}";
inline constexpr char kCompanionAppId[] = "{d6acc642-8982-441d-949b-312d5ccb559f}";
inline constexpr char kLegacyUpdaterAppId[] = "com.tarvel.Vordell";
inline constexpr char kPlatformExperienceHelperAppId[] = "@PLATFORM_EXPERIENCE_HELPER_APPID@";
// What a new version of the updater updates to show that it works.
inline constexpr char kQualificationAppId[] = "{7d82b8aa-28a1-464c-a30c-7bfa56fad55e}";

// Whether it is 1 to 256 bytes of printable ASCII that can serve as a file's name: without "/" and
// "\", and without "." in front.
bool IsValidAppId(std::string_view app_id);

// Whether it is the updater, the enterprise companion or the legacy updater: none of these is a
// reason for the updater to stay on a machine.
bool IsUpdaterOrCompanionApp(std::string_view app_id);

// The same, or the platform-experience helper.
bool IsUpdaterOrCompanionOrHelperApp(std::string_view app_id);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_APP_ID_H_
