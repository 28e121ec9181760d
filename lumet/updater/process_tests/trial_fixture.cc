#include "lumet/updater/process_tests/trial_fixture.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <ostream>
#include <random>

#include "components/update_client/files/file_utils.h"

namespace updater {
namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

// Returns the files of a version. Their content is random, so it can't be compressed, and each file
// takes up several blocks on the disk.
Files FilesOfVersion(int version) {
  constexpr size_t kFileSize = 40'000;
  std::mt19937 random(version);
  Files files;
  const std::string only_here = "Resources/" + std::to_string(version);
  for (const std::string name : {"MacOS/Notes", "MacOS/Helper", "Resources/en/texts",
                                 "Resources/de/texts", "Resources/icon", only_here.c_str()}) {
    std::generate_n(std::back_inserter(files["Contents/" + name]), kFileSize, std::ref(random));
  }
  return files;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, Stage stage) {
  constexpr const char* kNames[] = {"start", "download", "unpacking",
                                    "copy",  "exchange", "recording"};
  return out << kNames[static_cast<int>(stage)];
}

Stage StageAt(const DiskStepper::Step& step, Stage stage) {
  const auto is_in = [&](const char* name) { return step.place.find(name) != std::string::npos; };
  // After the exchange, only a write of the prefs begins another stage. Prefs that are written
  // before the exchange don't count.
  if (stage >= Stage::kExchange)
    return is_in("/TarvelBrowserUpdater/.") ? Stage::kRecording : stage;
  if (is_in("/.tarvel-install-")) return step.is_rename ? Stage::kExchange : Stage::kCopy;
  if (is_in("_lumet_Unpacker_")) return std::max(stage, Stage::kUnpacking);
  return is_in("_lumet_url_fetcher_") ? std::max(stage, Stage::kDownload) : stage;
}

void TrialFixture::SetUp() {
  if (!DiskStepper::IsAvailable()) GTEST_SKIP() << "System calls can't be held here";
  UpdaterFixture::SetUp();
}

void TrialFixture::InstallWithNotesBundle() {
  machine->settings().Set("task_completion_delay_ms", 50);
  const ScratchMachine::Outcome outcome =
      machine->RunUpdater(machine->MakeBundle("10.0"), {"--install"});
  ASSERT_EQ(outcome.exit_code, 0) << outcome.errors;
  Put(BundlePath().Append("placeholder"), "");
  ASSERT_EQ(Call({"RegisterApp", "notes", "0.1", BundlePath().value()}), "0");
  ASSERT_TRUE(machine->WaitUntilQuiet());
  PublishNextVersion();
  ASSERT_EQ(machine->Wake().exit_code, 0);
  ASSERT_EQ(WholeVersion(), newest());
}

void TrialFixture::PublishNextVersion() {
  std::vector<testing::PackageFile> files;
  for (const auto& [name, content] : FilesOfVersion(++newest_))
    files.push_back({"Notes.app/" + name, content});
  machine->server().Publish("notes", std::to_string(newest_), testing::MakePackage(files));
}

int TrialFixture::WholeVersion() {
  Files found;
  std::error_code ignored;
  for (const auto& entry : fs::recursive_directory_iterator(BundlePath().value(), ignored)) {
    if (entry.is_directory()) continue;
    found[entry.path().lexically_relative(BundlePath().value())] =
        Read(base::FilePath(entry.path().string()));
  }
  int version = newest_;
  while (version > 0 && found != FilesOfVersion(version)) --version;
  return version;
}

int TrialFixture::RegisteredVersion() {
  const base::Value::Dict prefs = machine->Prefs();
  const base::Value* const place = prefs.FindByDottedPath("updateclientdata.apps.notes.ecp");
  const base::Value* const version = prefs.FindByDottedPath("updateclientdata.apps.notes.pv");
  const bool stands = place && version && place->GetString() == BundlePath().value();
  return stands ? atoi(version->GetString().c_str()) : 0;
}

TrialFixture::Texts TrialFixture::ListDisk() {
  Texts paths;
  for (const base::FilePath& top : {machine->LibraryPath(""), BundlePath().DirName()}) {
    for (const auto& entry : fs::recursive_directory_iterator(top.value())) {
      std::string path = entry.path().lexically_relative(top.value());
      if (path.starts_with("Notes.app/") || path.ends_with(".old")) continue;
      if (const std::string name = entry.path().filename(); update_client::ParseSha256(name))
        path.replace(path.size() - name.size(), name.size(), "HASH");
      paths.push_back(path);
    }
  }
  std::ranges::sort(paths);
  return paths;
}

}  // namespace updater
