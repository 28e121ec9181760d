/*
 * Turns the text of a tag into arguments for the whole tag and for single applications, and looks
 * up those of this process. `ParseTag` splits the text into pairs and hands them in order to a
 * `TagReader`, which finds each name in `kAttributes` and begins an application or stores the
 * value in the member given there. The order matters, since the reader remembers the application
 * named last. The first error ends the parsing and discards what was read before it. The lookups
 * parse the command line anew on each call, so they share no state.
 */
#include "lumet/updater/tag/tag.h"

#include <algorithm>
#include <ostream>
#include <utility>

#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/strings/escape.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/command_line.h"

namespace updater {
namespace {

constexpr std::string_view kAppId = "appguid";
constexpr std::string_view kInstallerData = "installerdata";

// A name that a tag may contain, and the member in which `TagReader::Store` stores its value. If
// both pointers are null, `Store` ignores the value.
struct Attribute {
  // Must be in lower case, since `ReadPair` lowers the tag's name and then compares exactly.
  std::string_view name;
  std::string TagArgs::*of_tag = nullptr;
  std::string AppArgs::*of_app = nullptr;
  // What `Store` returns if the value belongs to an application but no "appguid" came before it.
  ErrorCode without_app = ErrorCode::kApp_AppIdNotSpecified;
};

// A name without a member is still checked: its value must not be empty or contain control
// characters. A name that is missing here makes the whole tag fail.
constexpr Attribute kAttributes[] = {
    {.name = kAppId},
    {.name = "ap", .of_app = &AppArgs::ap},
    {.name = "installdataindex", .of_app = &AppArgs::install_data_index},
    {.name = kInstallerData,
     .of_app = &AppArgs::installer_data,
     .without_app = ErrorCode::kAppInstallerData_InstallerDataCannotBeSpecifiedBeforeAppId},
    {.name = "brand", .of_tag = &TagArgs::brand_code},
    {.name = "iid", .of_tag = &TagArgs::installation_id},
    {.name = "lang", .of_tag = &TagArgs::language},
    {.name = "appname"},
    {.name = "needsadmin"},
    {.name = "experimentlabels"},
    {.name = "bundlename"},
    {.name = "browsertype"},
    {.name = "flighting"},
    {.name = "usagestats"},
    {.name = "runtimemode"},
    {.name = "enrollmenttoken"},
};

// The error's number is the index, so the order must be that of `ErrorCode`.
constexpr const char* kErrorNames[] = {
    "kSuccess",
    "kUnrecognizedName",
    "kTagIsInvalid",
    "kAttributeMustHaveValue",
    "kApp_AppIdNotSpecified",
    "kApp_ExperimentLabelsCannotBeWhitespace",
    "kApp_AppIdIsNotValid",
    "kApp_AppNameCannotBeWhitespace",
    "kApp_NeedsAdminValueIsInvalid",
    "kAppInstallerData_AppIdNotFound",
    "kAppInstallerData_InstallerDataCannotBeSpecifiedBeforeAppId",
    "kGlobal_BundleNameCannotBeWhitespace",
    "kGlobal_ExperimentLabelsCannotBeWhitespace",
    "kGlobal_BrowserTypeIsInvalid",
    "kGlobal_FlightingValueIsNotABoolean",
    "kGlobal_UsageStatsValueIsInvalid",
    "kGlobal_RuntimeModeValueIsInvalid",
    "kRuntimeMode_NeedsAdminValueIsInvalid",
    "kGlobal_EnrollmentTokenValueIsInvalid",
    "kTagNotFound",
};
// Catches a missing or surplus name, but not two that are swapped.
static_assert(std::size(kErrorNames) == static_cast<size_t>(ErrorCode::kTagNotFound) + 1);

bool HasControlCharacter(std::string_view text) {
  // With a signed `char`, the bytes of non-ASCII UTF-8 text would be negative and count as control
  // characters.
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

// The pointer leads into `args.apps` and is valid only until that vector grows or is moved from.
AppArgs* FindApp(TagArgs& args, std::string_view app_id) {
  const auto app = std::ranges::find_if(args.apps, [&](const AppArgs& candidate) {
    return base::EqualsCaseInsensitiveASCII(candidate.app_id, app_id);
  });
  return app == args.apps.end() ? nullptr : &*app;
}

class TagReader {
 public:
  ErrorCode ReadPair(std::string_view pair) {
    // Only the first "=" separates, so "ap=k=v%" has the value "k=v%". A pair without "=" is a
    // name with an empty value, which is refused below.
    const auto [name, escaped] =
        base::SplitStringOnce(pair, "=").value_or(std::pair(pair, std::string_view()));
    const auto attribute =
        std::ranges::find(kAttributes, base::ToLowerASCII(name), &Attribute::name);
    if (attribute == std::end(kAttributes)) return ErrorCode::kUnrecognizedName;
    if (escaped.empty()) return ErrorCode::kAttributeMustHaveValue;
    std::string value = base::UnescapeBinaryURLComponent(escaped);
    // This check needs the decoded value: "%0A" contains no control character until it is
    // unescaped.
    if (attribute->name != kInstallerData && HasControlCharacter(value))
      return ErrorCode::kTagIsInvalid;
    return attribute->name == kAppId ? BeginApp(std::move(value))
                                     : Store(*attribute, std::move(value));
  }

  TagArgs Take() { return std::move(args_); }

 private:
  ErrorCode BeginApp(std::string app_id) {
    if (!IsValidAppId(app_id)) return ErrorCode::kApp_AppIdIsNotValid;
    // For "appguid=a&appguid=b&appguid=A", the third pair finds the first entry again, which keeps
    // the spelling "a" and the values it has.
    app_ = FindApp(args_, app_id);
    // Growing the vector can move its elements, but the only pointer kept to one is `app_`, which
    // is set anew here.
    if (!app_) app_ = &args_.apps.emplace_back(AppArgs{.app_id = std::move(app_id)});
    return ErrorCode::kSuccess;
  }

  ErrorCode Store(const Attribute& attribute, std::string value) {
    // Values of the whole tag don't need `app_`, so they may stand before the first "appguid" or
    // after any.
    if (attribute.of_tag) {
      args_.*attribute.of_tag = std::move(value);
    } else if (attribute.of_app) {
      if (!app_) return attribute.without_app;
      app_->*attribute.of_app = std::move(value);
    }
    return ErrorCode::kSuccess;
  }

  TagArgs args_;
  AppArgs* app_ = nullptr;  // The application that the last "appguid" named.
};

}  // namespace

std::ostream& operator<<(std::ostream& out, ErrorCode error) {
  const size_t index = static_cast<size_t>(error);
  CHECK(index < std::size(kErrorNames));
  return out << "ErrorCode::" << kErrorNames[index];
}

TagParsingResult ParseTag(std::string_view tag) {
  if (tag.empty()) return {};
  // Looks at the raw text, so it covers install data too: there, "%7F" is accepted but the byte
  // itself is not.
  if (HasControlCharacter(tag)) return {.error = ErrorCode::kTagIsInvalid};
  TagReader reader;
  // The split comes before the unescaping, so "%26" in a value doesn't end it. Empty pieces are
  // skipped, so stray "&" are harmless.
  for (const std::string_view pair : base::SplitStringToViews(
           tag, "&", base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty)) {
    if (const ErrorCode error = reader.ReadPair(pair); error != ErrorCode::kSuccess)
      return {.error = error};
  }
  return {.tag_args = reader.Take()};
}

TagParsingResult GetTagArgs() {
  const base::CommandLine& command_line = *base::CommandLine::ForCurrentProcess();
  // The presence of the install switch decides, not its value: an empty "--install" hides a filled
  // "--handoff".
  TagParsingResult result = ParseTag(command_line.GetSwitchValueNative(
      command_line.HasSwitch(kInstallSwitch) ? kInstallSwitch : kHandoffSwitch));
  if (result.error != ErrorCode::kSuccess)
    VLOG(1) << "Tag parsing returned " << result.error << ".";
  return result;
}

std::optional<AppArgs> GetAppArgs(std::string_view app_id) {
  std::optional<TagArgs> args = GetTagArgs().tag_args;
  AppArgs* const app = args ? FindApp(*args, app_id) : nullptr;
  if (!app) return std::nullopt;
  // `args` is a local copy that ends here, so its strings can be moved out.
  return std::move(*app);
}

std::string GetDecodedInstallDataFromAppArgs(std::string_view app_id) {
  return GetAppArgs(app_id).value_or(AppArgs()).installer_data;
}

std::string GetInstallDataIndexFromAppArgs(std::string_view app_id) {
  return GetAppArgs(app_id).value_or(AppArgs()).install_data_index;
}

std::optional<std::string> GetAppIdFromSwitch(std::string_view name) {
  std::string value = base::CommandLine::ForCurrentProcess()->GetSwitchValueNative(name);
  // An empty value isn't an error, so "--app-id=" gives the same result as no switch.
  if (value.empty() || IsValidAppId(value)) return value;
  LOG(ERROR) << "The value of \"" << name << "\" is no valid id.";
  return std::nullopt;
}

}  // namespace updater
