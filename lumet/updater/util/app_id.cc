/*
 * Checks the form of application IDs and recognizes the few that belong to the updater itself.
 */
#include "lumet/updater/util/app_id.h"

#include <algorithm>

#include "base/strings/string_util.h"

namespace updater {

bool IsValidAppId(std::string_view app_id) {
  constexpr size_t kMaxLength = 256;
  // Dots are allowed after the first character, as in "com.example.app", but "." and ".." are
  // refused. Bytes of non-ASCII text fail the range check whether `char` is signed or not.
  return !app_id.empty() && app_id.size() <= kMaxLength && app_id.front() != '.' &&
         std::ranges::all_of(app_id,
                             [](char c) { return c >= ' ' && c <= '~' && c != '/' && c != '\\'; });
}

bool IsUpdaterOrCompanionApp(std::string_view app_id) {
  return base::EqualsCaseInsensitiveASCII(app_id, kUpdaterAppId) ||
         base::EqualsCaseInsensitiveASCII(app_id, kCompanionAppId) ||
         base::EqualsCaseInsensitiveASCII(app_id, kLegacyUpdaterAppId);
}

bool IsUpdaterOrCompanionOrHelperApp(std::string_view app_id) {
  return IsUpdaterOrCompanionApp(app_id) ||
         base::EqualsCaseInsensitiveASCII(app_id, kPlatformExperienceHelperAppId);
}

}  // namespace updater
