#ifndef LUMET_UPDATER_TAG_TAG_H_
#define LUMET_UPDATER_TAG_TAG_H_

#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The tag tells an installation of the updater which application to install, and how:
//
//   --install='appguid=com.example.notes&ap=beta&installerdata=%7B%7D&brand=ACME'
//
// It consists of "name=value" pairs. Names may be in any case. Values are percent-escaped, never
// empty, and without control characters, except for escaped ones in "installerdata". "appguid"
// begins an application, or goes on with one that was named before. Of a name that is repeated the
// last value counts.
//
// A tag can hold a secret, so neither its text nor what it says of install data is ever logged. The
// history shows the rest, as the update server hears it.
namespace updater {

struct AppArgs {
  std::string app_id;              // "appguid", as it was first written.
  std::string ap;                  // "ap", the channel tag.
  std::string install_data_index;  // "installdataindex"
  std::string installer_data;      // "installerdata"
};

struct TagArgs {
  std::vector<AppArgs> apps;
  std::string brand_code;       // "brand"
  std::string installation_id;  // "iid"
  std::string language;         // "lang"
};

// The numbers are those of all makers of tags. Only 1, 2, 3, 4, 6 and 10 come from here: the others
// are about values that the updater accepts and doesn't use.
enum class ErrorCode {
  kSuccess = 0,
  kUnrecognizedName = 1,
  kTagIsInvalid = 2,
  kAttributeMustHaveValue = 3,
  kApp_AppIdNotSpecified = 4,
  kApp_ExperimentLabelsCannotBeWhitespace = 5,
  kApp_AppIdIsNotValid = 6,
  kApp_AppNameCannotBeWhitespace = 7,
  kApp_NeedsAdminValueIsInvalid = 8,
  kAppInstallerData_AppIdNotFound = 9,
  kAppInstallerData_InstallerDataCannotBeSpecifiedBeforeAppId = 10,
  kGlobal_BundleNameCannotBeWhitespace = 11,
  kGlobal_ExperimentLabelsCannotBeWhitespace = 12,
  kGlobal_BrowserTypeIsInvalid = 13,
  kGlobal_FlightingValueIsNotABoolean = 14,
  kGlobal_UsageStatsValueIsInvalid = 15,
  kGlobal_RuntimeModeValueIsInvalid = 16,
  kRuntimeMode_NeedsAdminValueIsInvalid = 17,
  kGlobal_EnrollmentTokenValueIsInvalid = 18,
  kTagNotFound = 19,
};

// Writes the name, such as "ErrorCode::kSuccess".
std::ostream& operator<<(std::ostream& out, ErrorCode error);

struct TagParsingResult {
  std::optional<TagArgs> tag_args;  // Nothing after an error, and for an empty tag.
  ErrorCode error = ErrorCode::kSuccess;
};

TagParsingResult ParseTag(std::string_view tag);

// The tag of this process: the value of its switch "install" if it has that, else of "handoff".
TagParsingResult GetTagArgs();

// What that tag says about one application, whose id may be in any case. Nothing, or empty texts,
// if it doesn't name it.
std::optional<AppArgs> GetAppArgs(std::string_view app_id);
std::string GetDecodedInstallDataFromAppArgs(std::string_view app_id);
std::string GetInstallDataIndexFromAppArgs(std::string_view app_id);

// The other way to name an application: the value of this process's switch `name`, empty if it has
// none. Nothing if that is no valid id.
std::optional<std::string> GetAppIdFromSwitch(std::string_view name);

}  // namespace updater

#endif  // LUMET_UPDATER_TAG_TAG_H_
