/*
 * Turns the arguments of `vdadmin` into `AdminOptions` in three steps. `ReadValues` sorts them
 * into a map by means of the table `kOptions`, `CheckValues` rejects what is missing or invalid,
 * and `Parse` then fills the fields. The first error ends the work, so the last step can count on
 * the required values being there.
 */
#include "lumet/updater/admin/admin_options.h"

#include <algorithm>
#include <map>
#include <string_view>

#include "base/files/file_util.h"
#include "base/values/version.h"

namespace updater {
namespace {

constexpr struct Option {
  std::string_view name;
  bool has_value = true;
  bool is_required = false;
} kOptions[] = {
    {.name = "--register", .has_value = false, .is_required = true},
    {.name = "--productid", .is_required = true},
    {.name = "--version", .is_required = true},
    {.name = "--xcpath"},
    {.name = "--tag-path"},
    {.name = "--tag-key"},
    {.name = "--version-path"},
    {.name = "--version-key"},
    {.name = "--brand-path"},
    {.name = "--brand-key"},
    {.name = "--system-store", .has_value = false},
    {.name = "--keep-place", .has_value = false},
};

using Values = std::map<std::string_view, std::string>;

// Keeps an option that is absent (std::nullopt) apart from one that was given an empty value ("").
std::optional<std::string> Text(const Values& values, std::string_view name) {
  const auto found = values.find(name);
  return found == values.end() ? std::nullopt : std::optional(found->second);
}

std::optional<base::FilePath> Path(const Values& values, std::string_view name) {
  const std::optional<std::string> text = Text(values, name);
  if (!text) return std::nullopt;
  const base::FilePath path(*text);
  // An empty path stays empty, and doesn't turn into the working directory.
  if (path.empty() || path.IsAbsolute()) return path;
  return base::MakeAbsoluteFilePathLexically(path).value_or(path);
}

// Reads the arguments into `values`. Returns an error message, or an empty string.
std::string ReadValues(std::span<const char* const> arguments, Values& values) {
  for (auto next = arguments.begin(); next != arguments.end();) {
    const std::string name = *next++;
    const Option* const option = std::ranges::find(kOptions, name, &Option::name);
    if (option == std::end(kOptions)) return "unknown option " + name;
    if (option->has_value && next == arguments.end()) return name + " needs a value";
    // The key must be the table's `option->name`, because the map holds only a view, and `name`
    // dies with this pass of the loop. Options without a value are stored as "", so their presence
    // is what counts. If an option is repeated, the last value wins.
    values[option->name] = option->has_value ? *next++ : "";
  }
  return "";
}

// Returns an error message if a required option is missing or a value is invalid, and otherwise an
// empty string.
std::string CheckValues(const Values& values) {
  // This has to come before the calls of `at` below and in `Parse`, which need the required keys
  // to exist.
  for (const Option& option : kOptions) {
    if (option.is_required && !values.contains(option.name))
      return std::string(option.name) + " is missing";
  }
  // A missing key passes, as the accepted one takes its place, but an explicitly empty key is an
  // error.
  if (Text(values, "--brand-key").value_or("VDBrandID") != "VDBrandID")
    return "--brand-key must be VDBrandID";
  // The service would ignore an invalid version, and still report success.
  const std::string& version = values.at("--version");
  if (!version.empty() && !base::Version(version).IsValid()) return "invalid version " + version;
  return "";
}

}  // namespace

std::optional<AdminOptions> AdminOptions::Parse(std::span<const char* const> arguments,
                                                std::string* error) {
  Values values;
  *error = ReadValues(arguments, values);
  if (error->empty()) *error = CheckValues(values);
  if (!error->empty()) return std::nullopt;

  AdminOptions options;
  if (values.contains("--system-store")) options.scope = UpdaterScope::kSystem;
  RegistrationRequest& request = options.registration;
  request.app_id = values.at("--productid");
  request.version = values.at("--version");
  // Here an absent option and an empty value both give an empty path, unlike for the tag and
  // version paths, which keep the difference.
  request.existence_checker_path = Path(values, "--xcpath").value_or(base::FilePath());
  request.ap_path = Path(values, "--tag-path");
  request.ap_key = Text(values, "--tag-key");
  request.version_path = Path(values, "--version-path");
  request.version_key = Text(values, "--version-key");
  request.brand_path = Path(values, "--brand-path").value_or(base::FilePath());
  request.keeps_place = values.contains("--keep-place");
  return options;
}

}  // namespace updater
