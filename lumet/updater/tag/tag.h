#ifndef LUMET_UPDATER_TAG_TAG_H_
#define LUMET_UPDATER_TAG_TAG_H_

#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The tag is a text on the command line that tells the updater which application to install, and
// with which options:
//
//   --install='appguid=com.example.notes&ap=beta&installerdata=%7B%7D&brand=ACME'
//
// The tag consists of "name=value" pairs.
//
// - Names are case-insensitive.
// - Values are percent-encoded and must not be empty. Only the value of "installerdata" may contain
//   control characters, which must be encoded.
// - "appguid" gives the ID of an application. The pairs that follow describe this application, up
//   to the next "appguid". If an ID occurs again later, the pairs after it describe the same
//   application. Of several applications, only the first one is installed.
// - If a name is repeated, the last value is used.
//
// A tag can contain secrets, so the tag's text and its install data are never logged. The event
// history contains most other values, since the updater sends them to the update server.
namespace updater {

struct AppArgs {
  std::string app_id;              // The value of "appguid" where this ID first occurs.
  std::string ap;                  // "ap", the release channel.
  std::string install_data_index;  // "installdataindex"
  std::string installer_data;      // "installerdata"
};

struct TagArgs {
  std::vector<AppArgs> apps;
  std::string brand_code;       // "brand"
  std::string installation_id;  // "iid"
  std::string language;         // "lang"
};

// The errors that a tag can contain. The programs that create tags use the same numbers. `ParseTag`
// returns only 0, 1, 2, 3, 4, 6 and 10. Most of the other errors are about values that the updater
// ignores.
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

// Writes the error's name, such as "ErrorCode::kSuccess".
std::ostream& operator<<(std::ostream& out, ErrorCode error);

struct TagParsingResult {
  std::optional<TagArgs> tag_args;  // std::nullopt after an error, and for an empty tag.
  ErrorCode error = ErrorCode::kSuccess;
};

TagParsingResult ParseTag(std::string_view tag);

// Parses the tag with which this process was started: the value of "--install", or of "--handoff"
// if there is no "--install".
TagParsingResult GetTagArgs();

// These functions return what this process's tag says about the application `app_id`, ignoring
// case. If the tag doesn't mention the application, they return std::nullopt or an empty string.
std::optional<AppArgs> GetAppArgs(std::string_view app_id);
std::string GetDecodedInstallDataFromAppArgs(std::string_view app_id);
std::string GetInstallDataIndexFromAppArgs(std::string_view app_id);

// Returns the application ID that is the value of the command line switch `name`, such as "app-id".
// Returns an empty string if this process was started without the switch, and std::nullopt if the
// value isn't a valid ID.
std::optional<std::string> GetAppIdFromSwitch(std::string_view name);

}  // namespace updater

#endif  // LUMET_UPDATER_TAG_TAG_H_
