// The demonstration that `tools/run` shows. It installs, updates and removes the updater and one
// application. The processes are real, but they use a temporary folder instead of the machine's
// file system. The printed results are real as well: the demonstration has read or checked each of
// them in this folder.

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <iostream>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_util.h"
#include "base/strings/string_util.h"
#include "base/values/json_writer.h"
#include "components/puff/testing/patch_maker.h"
#include "lumet/updater/testing/scratch_machine.h"
#include "lumet/updater/util/paths.h"
#include "tools/demo/notes.h"

namespace demo {
namespace {

using updater::ScratchMachine;
using updater::UpdaterScope;
using Dict = base::Value::Dict;
using Texts = std::vector<std::string>;

constexpr char kFirstUpdater[] = "10.0";
constexpr char kNextUpdater[] = "11.0";
// The hourly job has to run up to four times: to install the new version, to qualify it, to make it
// the active one, and to remove the old version.
constexpr int kMaxWakesToReplaceUpdater = 4;
constexpr int kLogLinesOfAFailure = 20;

constexpr char kAdminProgram[] =
    "Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle/Contents/Helpers/vdadmin";
constexpr char kPolicyFile[] = "Library/Managed Preferences/com.tarvel.Vordell.plist";
constexpr char kNoUpdatesPolicy[] = R"(<plist version="1.0"><dict>
  <key>updatePolicies</key>
  <dict><key>update_default</key><integer>0</integer></dict>
</dict></plist>)";

std::atomic<bool> g_interrupted = false;

template <typename... Parts>
void Say(const Parts&... parts) {
  ((std::cout << "   ") << ... << parts) << std::endl;
}

std::string_view LastLines(std::string_view text, int count) {
  size_t start = text.size();
  for (int line = 0; line <= count; ++line) {
    if (start == 0 || (start = text.rfind('\n', start - 1)) == text.npos) return text;
  }
  return text.substr(start + 1);
}

// Finds `beginning` in `text`, and returns the text from there to the end of the line. Returns an
// empty text if `beginning` isn't found.
std::string_view LineFrom(std::string_view beginning, std::string_view text) {
  const size_t start = text.find(beginning);
  return start == text.npos ? "" : text.substr(start, text.find('\n', start) - start);
}

class Story {
 public:
  explicit Story(UpdaterScope scope) : machine_(scope) {}

  // Runs all steps. Stops at the first one that fails, and prints the reason.
  bool Tell();

 private:
  // The steps, in the order in which they run.
  bool Install();
  bool UpdateByTheHourlyJob();
  bool UpdateByPatch();
  bool RefuseChangedPackage();
  bool ObeyPolicy();
  bool ReplaceUpdater();
  bool Leave();

  // If one of these functions returns false, `failure_` has the reason.
  bool Expect(bool holds, std::string_view otherwise);
  bool Succeeded(std::string_view what, const ScratchMachine::Outcome& outcome);
  bool Wake() { return Succeeded("the hourly job", machine_.Wake()); }
  bool RegisterNotes(const std::string& version);
  bool RunNotes(const std::string& expected_version);
  bool SetUpdatesForbidden(bool forbidden);

  bool is_system() const { return machine_.scope() == UpdaterScope::kSystem; }
  testing::UpdateServer& server() { return machine_.server(); }
  testing::Package Notes(const std::string& version) const {
    return MakeNotesPackage(version, machine_.AppPath(kNotes));
  }

  ScratchMachine machine_;
  testing::Package installed_;  // The package from which the next patch is made.
  std::string notes_said_;      // What the application has printed when it last ran, in quotes.
  std::string failure_;
};

bool Story::Tell() {
  static constexpr struct {
    const char* title;
    bool (Story::*run)();
  } kSteps[] = {
      {"The updater installs itself and the application Notes", &Story::Install},
      {"Notes 2.0 is published", &Story::UpdateByTheHourlyJob},
      {"Notes 3.0 is published with a patch", &Story::UpdateByPatch},
      {"Notes 4.0 is published, but an attacker has changed the package",
       &Story::RefuseChangedPackage},
      {"The correct Notes 4.0 is published, but a policy forbids updates", &Story::ObeyPolicy},
      {"A new version of the updater is published", &Story::ReplaceUpdater},
      {"Notes is deleted", &Story::Leave},
  };
  std::cout << "== " << (is_system() ? "The machine's" : "A user's")
            << " updater at work, in the temporary folder " << machine_.root().value() << std::endl;
  int number = 0;
  for (const auto& [title, run] : kSteps) {
    std::cout << ++number << ". " << title << std::endl;
    const bool went_well = (this->*run)();
    if (g_interrupted) return false;
    if (!went_well) {
      std::cerr << "Step " << number << " failed: " << failure_ << "\nThe log's last lines:\n"
                << LastLines(machine_.Log(), kLogLinesOfAFailure);
      return false;
    }
  }
  return true;
}

bool Story::Install() {
  server().Publish(kNotes, "1.0", Notes("1.0"));
  const ScratchMachine::Outcome outcome = machine_.RunUpdater(
      machine_.MakeBundle(kFirstUpdater), {base::StrCat({"--install=appguid=", kNotes})});
  if (!Succeeded("the installation", outcome) || !RunNotes("1.0") || !RegisterNotes("1.0") ||
      !Expect(base::PathExists(machine_.WakeUnit(".timer")), "there is no hourly job")) {
    return false;
  }
  Say("Updater ", machine_.CurrentVersion(), " and its hourly job are installed. Notes prints ",
      notes_said_, ".");
  return true;
}

bool Story::UpdateByTheHourlyJob() {
  installed_ = Notes("2.0");
  server().Publish(kNotes, "2.0", installed_);
  if (!Wake() || !RunNotes("2.0")) return false;
  Say("The hourly job downloads a package of ", installed_.size(), " bytes and installs it.");
  Say("Notes prints ", notes_said_, ".");
  return true;
}

bool Story::UpdateByPatch() {
  static constexpr char kPatchName[] = "notes-3.0.puff";
  const testing::Package next = Notes("3.0");
  const puff::Bytes patch = puff::testing::MakePuffPatch(base::AsByteSpan(installed_.bytes),
                                                         base::AsByteSpan(next.bytes));
  const testing::Pipeline by_patch = {
      "patch",
      {server().Host(kPatchName, {patch.begin(), patch.end()}),
       {.type = "puff", .out = next.sha256(), .previous = installed_.sha256()},
       {.type = "znx3", .in = next.sha256()}}};
  server().AnswerIn(testing::Layout::kProtocol40);
  server().Publish(kNotes,
                   {.version = "3.0", .pipelines = {by_patch, server().FullPipeline(next)}});

  Texts expected_downloads = server().downloads();
  expected_downloads.push_back(kPatchName);
  if (!Wake() || !RunNotes("3.0") ||
      !Expect(server().downloads() == expected_downloads, "the patch wasn't the only download")) {
    return false;
  }
  Say("The hourly job downloads the patch of ", patch.size(), " bytes, not the package of ",
      next.size(), " bytes.");
  Say("Notes prints ", notes_said_, ".");
  return true;
}

bool Story::RefuseChangedPackage() {
  // The server announces the hash of the changed package. So only the signature can reveal the
  // change.
  testing::Package changed = Notes("4.0");
  changed.bytes[changed.bytes.size() / 2] ^= 1;
  server().Publish(kNotes, "4.0", changed);

  static constexpr char kBadSignature[] = "update failed, error code: 2, extra code: 7";
  const ScratchMachine::Outcome outcome =
      machine_.RunUpdater(machine_.Current(), {"--update-apps"});
  const std::string_view refusal = LineFrom(kBadSignature, outcome.output);
  if (!Succeeded("the update", outcome) ||
      !Expect(!refusal.empty(), "no bad signature was reported:\n" + outcome.output) ||
      !RunNotes("3.0")) {
    return false;
  }
  Say("The package's signature is wrong, so the updater refuses it: \"", refusal, "\".");
  Say("Notes still prints ", notes_said_, ".");
  return true;
}

bool Story::ObeyPolicy() {
  server().Publish(kNotes, "4.0", Notes("4.0"));
  const Texts downloads_before = server().downloads();
  if (!SetUpdatesForbidden(true) || !Wake() || !RunNotes("3.0") ||
      !Expect(server().downloads() == downloads_before, "something was downloaded")) {
    return false;
  }
  Say("The hourly job downloads nothing. Notes still prints ", notes_said_, ".");
  if (!SetUpdatesForbidden(false) || !Wake() || !RunNotes("4.0")) return false;
  Say("The policy is removed, and the next hourly job installs the update. Notes prints ",
      notes_said_, ".");
  return true;
}

bool Story::ReplaceUpdater() {
  machine_.PublishUpdater(kNextUpdater);
  int wakes = 0;
  for (; machine_.InstalledVersions() != Texts{kNextUpdater}; ++wakes) {
    if (!Expect(wakes < kMaxWakesToReplaceUpdater, "the old updater is still there") || !Wake())
      return false;
  }
  if (!Expect(machine_.CurrentVersion() == kNextUpdater, "the new updater hasn't taken over"))
    return false;
  Say("Updater ", machine_.CurrentVersion(), " is installed, tests itself and replaces updater ",
      kFirstUpdater, ".");
  Say("This takes ", wakes, " runs of the hourly job.");
  return true;
}

bool Story::Leave() {
  if (!Expect(base::DeletePathRecursively(machine_.AppPath(kNotes)), "Notes can't be deleted") ||
      !Wake()) {
    return false;
  }
  const Texts leftovers = machine_.Leftovers();
  if (!leftovers.empty()) return Expect(false, leftovers.front() + " is still there");
  Say("No application is left, so the updater removes itself, its data and its hourly job.");
  return true;
}

bool Story::Expect(bool holds, std::string_view otherwise) {
  if (!holds) failure_ = otherwise;
  return holds;
}

bool Story::Succeeded(std::string_view what, const ScratchMachine::Outcome& outcome) {
  return Expect(outcome.exit_code == 0,
                base::StrCat({what, " ended with ", std::to_string(outcome.exit_code), "\n",
                              LastLines(outcome.errors, kLogLinesOfAFailure)}));
}

// Registers the application, as it would do itself when it first starts. From then on, the updater
// notices when the application is deleted.
bool Story::RegisterNotes(const std::string& version) {
  Texts command = {machine_.LibraryPath(kAdminProgram).value(), "--register"};
  command.insert(command.end(), {"--productid", kNotes, "--version", version, "--xcpath",
                                 machine_.AppPath(kNotes).value()});
  if (is_system()) command.push_back("--system-store");
  return Succeeded("the registration", machine_.Run(command)) &&
         Expect(machine_.WaitUntilQuiet(), "the updater's background process doesn't end");
}

bool Story::RunNotes(const std::string& expected_version) {
  const ScratchMachine::Outcome outcome =
      machine_.Run({machine_.AppPath(kNotes).Append(kNotes).value()});
  notes_said_ = base::StrCat({"\"", base::TrimWhitespaceASCII(outcome.output), "\""});
  return Succeeded("Notes", outcome) &&
         Expect(outcome.output == "Notes " + expected_version + "\n",
                "the application prints " + notes_said_ + ", not version " + expected_version);
}

bool Story::SetUpdatesForbidden(bool forbidden) {
  static constexpr char kFailure[] = "the policy can't be changed";
  if (is_system()) {
    const base::FilePath file = machine_.Path(kPolicyFile);
    if (!forbidden) return Expect(base::DeleteFile(file), kFailure);
    return Expect(base::CreateReadableDirectory(file.DirName()) &&
                      base::WriteFile(file, kNoUpdatesPolicy) &&
                      base::SetPosixFilePermissions(file, 0644),
                  kFailure);
  }
  // A policy file of the administrator must belong to root, so an ordinary user can't create one.
  // But the test updater can also read policies from its own settings.
  const base::FilePath file = machine_.Current()
                                  .Append(updater::GetExecutableRelativePath())
                                  .DirName()
                                  .Append("test_settings.json");
  Dict settings = machine_.settings().Clone();
  settings.Set("version", machine_.CurrentVersion());
  if (forbidden) settings.Set("policies", Dict().Set("update_default", 0));
  return Expect(base::WriteFile(file, base::WriteJson(settings).value()), kFailure);
}

}  // namespace
}  // namespace demo

int main() {
  const auto scope = geteuid() == 0 ? updater::UpdaterScope::kSystem : updater::UpdaterScope::kUser;
  if (!updater::ScratchMachine::CanServe(scope)) {
    std::cerr << "This needs a build with the development certificates, made by the same user.\n";
    return 1;
  }
  // By default, temporary files would be in a private folder of this user, which would remain after
  // the demonstration. So use the usual folder, such as "/tmp".
  setenv("MAC_LUMORA_TMPDIR", std::filesystem::temp_directory_path().c_str(), /*overwrite=*/0);
  // After a signal, the demonstration first completes its current step. So it can still delete its
  // temporary files.
  for (const int signal_number : {SIGHUP, SIGINT, SIGPIPE, SIGTERM})
    signal(signal_number, [](int) { demo::g_interrupted = true; });
  return demo::Story(scope).Tell() ? 0 : 1;
}
