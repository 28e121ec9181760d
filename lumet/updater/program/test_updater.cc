// The updater for tests and demonstrations, which is never installed on a real machine. It works
// below a directory that stands in for the machine's root, trusts other servers and keys, and has
// roles of its own. What it can do besides is what the installed program can.
//
// The file "test_settings.json" beside the program says where and with whom, so that the processes
// that the updater starts know it as well:
//
//   {
//     "root": "/var/lib/some/tree",
//     "update_server": "http://127.0.0.1:8080/",
//     "proof_key": "3059301306072a86...",
//     "publisher_key_hash": "9f86d081884c7d65...",
//     "tls_authority": "/var/lib/some/authority.pem",
//     "network_timeout_ms": 2000
//   }
//
// All but the root may be missing. The keys are in hexadecimal digits.

#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/diagnostics/command_line.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_number_conversions.h"
#include "base/values/json_reader.h"
#include "lumet/updater/roles/updater_main.h"
#include "lumet/updater/settings/deployment.h"
#include "lumet/updater/settings/external_constants.h"

namespace updater {
namespace {

base::Value::Dict ReadSettings() {
  const base::FilePath path = base::GetExecutablePath().DirName().Append("test_settings.json");
  std::string text;
  CHECK_LOGGED(base::ReadFileToString(path, &text)) << path;
  std::optional<base::Value::Dict> settings =
      base::JSONReader::ReadDict(text, base::kJsonParseStrict);
  CHECK_LOGGED(settings && settings->FindString("root")) << path;
  return std::move(*settings);
}

void TrustOthers(const base::Value::Dict& settings) {
  ExternalConstants constants;  // Without the servers and publishers of the build.
  if (const std::string* server = settings.FindString("update_server")) {
    const std::vector<GURL> urls = {GURL(*server)};
    constants.update_server_urls = urls;
    constants.server_kind_urls.fill(urls);
    constants.event_logging_url = urls.front();
  }
  if (const std::string* file = settings.FindString("tls_authority"))
    CHECK_LOGGED(base::ReadFileToString(base::FilePath(*file), &constants.tls_authority_pem))
        << *file;
  if (const std::optional<int> timeout = settings.FindInt("network_timeout_ms"))
    constants.network_timeout = base::Milliseconds(*timeout);
  const std::string* const proof_key = settings.FindString("proof_key");
  for (const auto& [version, key_of_build] : kDeployment.proof_keys) {
    ProofKey& key = constants.proof_keys.emplace_back(ProofKey{.version = version});
    CHECK_LOGGED(base::HexStringToBytes(proof_key ? proof_key->c_str() : key_of_build, &key.der));
  }
  if (const std::string* hash = settings.FindString("publisher_key_hash")) {
    constants.publisher_key_hashes = {KeyHash()};
    CHECK_LOGGED(base::HexStringToSpan(*hash, constants.publisher_key_hashes.front())) << *hash;
  }
  SetExternalConstantsForTests(std::move(constants));
}

// Ends at once with the exit code that its switch gives.
class AppTestExit : public App {
  ~AppTestExit() override = default;
  void FirstTaskRun() override {
    int exit_code = 0;
    base::StringToInt(base::CommandLine::ForCurrentProcess()->GetSwitchValueASCII("test-exit"),
                      &exit_code);
    Shutdown(exit_code);
  }
};

class AppTestCrash : public App {
  ~AppTestCrash() override = default;
  void FirstTaskRun() override {
    const bool works = false;
    CHECK_LOGGED(works) << "as asked for";
  }
};

constexpr Role kTestRoles[] = {
    {"test-exit", [] { return base::scoped_refptr<App>(new AppTestExit); }},
    {"test-crash", [] { return base::scoped_refptr<App>(new AppTestCrash); }},
};

}  // namespace
}  // namespace updater

int main(int argc, char** argv) {
  const base::Value::Dict settings = updater::ReadSettings();
  base::SetMachineRootForTests(base::FilePath(*settings.FindString("root")));
  updater::TrustOthers(settings);
  return updater::UpdaterMain(argc, argv, updater::kTestRoles);
}
