/*
 * Turns a JSON file into process-wide overrides, so that a test variant runs with its own root,
 * server, keys, durations and date. `ApplyTestSettings` reads the file and sets the machine root,
 * then applies what is looked up below that root: the place for sanitizer reports and the date.
 * The Choose functions fill one ExternalConstants object, which is installed at the end. Optional
 * settings that are absent leave the existing values alone.
 */
#include "lumet/updater/testing/test_settings.h"

#include <dlfcn.h>
#include <unistd.h>

#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_number_conversions.h"
#include "base/time/time.h"
#include "base/values/json_reader.h"
#include "base/values/version.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/settings/deployment.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

constexpr char kFileName[] = "test_settings.json";

// Maps a key to the field it sets, in milliseconds. "connection_timeout_ms" has two rows, so one
// setting changes both connection timeouts.
constexpr struct {
  const char* key;
  base::TimeDelta ExternalConstants::*member;
} kDurations[] = {
    {"startup_delay_ms", &ExternalConstants::startup_delay},
    {"task_completion_delay_ms", &ExternalConstants::server_task_completion_delay},
    {"idle_timeout_ms", &ExternalConstants::server_idle_timeout},
    {"connection_timeout_ms", &ExternalConstants::connection_timeout},
    {"connection_timeout_ms", &ExternalConstants::install_server_connection_timeout},
};

base::FilePath FindSettings() {
  const base::FilePath own_directory = base::GetExecutablePath().DirName();
  const base::FilePath beside_program = own_directory.Append(kFileName);
  if (base::PathExists(beside_program)) return beside_program;
  // Climbs from the program's directory to the root, which is its own parent and ends the loop.
  // For a program in "/x/A.app/Contents/Helpers", the third step reaches "/x/A.app" and tries
  // "/x/A.app/Contents/MacOS/test_settings.json".
  for (base::FilePath above = own_directory; above != above.DirName(); above = above.DirName()) {
    const base::FilePath beside_updater = above.Append("Contents/MacOS").Append(kFileName);
    if (above.value().ends_with(".app") && base::PathExists(beside_updater)) return beside_updater;
  }
  // Nothing was found. The caller fails to read this path and names it in its error message.
  return beside_program;
}

base::Value::Dict ReadSettings() {
  const base::FilePath path = FindSettings();
  std::string text;
  const bool is_read = base::ReadFileToString(path, &text);
  // A crash handler can start while the updater deletes itself. Then the program is gone, too.
  if (!is_read && base::GetExecutablePath().empty()) _exit(0);
  CHECK_LOGGED(is_read) << path;
  std::optional<base::Value::Dict> settings =
      base::JSONReader::ReadDict(text, base::kJsonParseStrict);
  CHECK_LOGGED(settings && settings->FindString("root")) << path;
  return std::move(*settings);
}

void SendSanitizerReportsBelowRoot() {
#ifdef TARVEL_SANITIZE
  base::FilePath directory = base::GetMachineRoot().Append("tmp");
  if (!base::DirectoryExists(directory))
    directory = geteuid() == 0 ? base::GetMachineRoot() : base::GetHomeDir();
  const std::string path = directory.Append("sanitizer_report").value();
  // With g++, the undefined behaviour sanitizer is a separate library, which has a report path of
  // its own.
  for (void* const library : {RTLD_DEFAULT, dlopen("libubsan.so.1", RTLD_NOW | RTLD_NOLOAD)}) {
    // RTLD_NOLOAD only yields a handle if the library is already in the process. Otherwise the
    // handle is null, which glibc treats like RTLD_DEFAULT, so the first lookup is merely
    // repeated.
    if (void* const set_path = dlsym(library, "__sanitizer_set_report_path"))
      reinterpret_cast<void (*)(const char*)>(set_path)(path.c_str());
  }
#endif
}

void PutDateForward() {
  // Static, because the lambda below must convert to a plain function pointer and so can't capture
  // anything.
  static int days = 0;
  std::string text;
  if (!base::ReadFileToString(base::GetMachineRoot().Append("days_passed"), &text)) return;
  CHECK_LOGGED(base::StringToInt(text, &days)) << text;
  // Saves the real clock before it is replaced. If the lambda called `g_time_now_function`
  // instead, it would call itself without end.
  static const base::TimeNowFunction true_now = base::g_time_now_function;
  base::g_time_now_function =
      base::g_time_now_from_system_time_function = [] { return true_now() + base::Days(days); };
}

void ChooseServer(const base::Value::Dict& settings, ExternalConstants& constants) {
  if (const std::string* server = settings.FindString("update_server")) {
    // One server takes over every role: update checks, each kind of server in `server_kind_urls`,
    // and event logging.
    const std::vector<GURL> urls = {GURL(*server)};
    constants.update_server_urls = urls;
    constants.server_kind_urls.fill(urls);
    constants.event_logging_url = urls.front();
  }
  if (const std::string* file = settings.FindString("tls_authority"))
    CHECK_LOGGED(base::ReadFileToString(base::FilePath(*file), &constants.tls_authority_pem))
        << *file;
}

void ChooseKeys(const base::Value::Dict& settings, ExternalConstants& constants) {
  const std::string* const proof_key = settings.FindString("proof_key");
  // Keeps the version numbers of the build's keys. If "proof_key" is set, each version gets that
  // same key; otherwise each gets the key of the build.
  for (const auto& [version, key_of_build] : kDeployment.proof_keys) {
    ProofKey& key = constants.proof_keys.emplace_back(ProofKey{.version = version});
    CHECK_LOGGED(base::HexStringToBytes(proof_key ? proof_key->c_str() : key_of_build, &key.der));
  }
  if (const std::string* hash = settings.FindString("publisher_key_hash")) {
    // Replaces the whole list with a single entry, which the next line fills in place. The text
    // must therefore have exactly the length of a KeyHash.
    constants.publisher_key_hashes = {KeyHash()};
    CHECK_LOGGED(base::HexStringToSpan(*hash, constants.publisher_key_hashes.front())) << *hash;
  }
}

void ChooseDurations(const base::Value::Dict& settings, ExternalConstants& constants) {
  if (const std::optional<int> timeout = settings.FindInt("network_timeout_ms"))
    constants.network_timeout = base::Milliseconds(*timeout);
  // This timeout isn't part of ExternalConstants, so it takes effect at once and not with the
  // other constants.
  if (const std::optional<int> timeout = settings.FindInt("look_timeout_ms"))
    SetInspectionTimeoutForTests(base::Milliseconds(*timeout));
  for (const auto& [key, member] : kDurations)
    if (const std::optional<int> duration = settings.FindInt(key))
      constants.*member = base::Milliseconds(*duration);
}

}  // namespace

void ApplyTestSettings() {
  const base::Value::Dict settings = ReadSettings();
  // Must come before the next two calls, which look for their directory and file below this root.
  base::SetMachineRootForTests(base::FilePath(*settings.FindString("root")));
  SendSanitizerReportsBelowRoot();
  PutDateForward();
  if (const std::string* version = settings.FindString("version")) {
    CHECK_LOGGED(base::Version(*version).IsValid()) << *version;
    SetUpdaterVersionForTests(*version);
  }

  ExternalConstants constants;  // Doesn't contain the servers and keys of this build.
  ChooseServer(settings, constants);
  ChooseKeys(settings, constants);
  ChooseDurations(settings, constants);
  if (const base::Value::Dict* policies = settings.FindDict("policies"))
    constants.policies = policies->Clone();
  SetExternalConstantsForTests(std::move(constants));
}

}  // namespace updater
