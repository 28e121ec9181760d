// Measures a whole update with a package of 200 MB, from the start of "--update-apps" until the
// files are installed on the disk. No background process runs at the beginning. For comparison,
// `curl`, `openssl dgst`, `unzip`, `mv` and `sync` do the same work one after the other.

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <string>

#include "base/diagnostics/check_error.h"
#include "base/files/file_util.h"
#include "lumet/updater/testing/scratch_machine.h"
#include "lumet/updater/util/paths.h"
#include "testing/bench.h"

namespace updater {
namespace {

using base::FilePath;

constexpr char kAdminTool[] =
    "Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle/Contents/Helpers/vdadmin";

constexpr size_t kPackageSize = 200'000'000;
constexpr size_t kFileSize = 300'000;
constexpr int kCodeFiles = 400;

FilePath NthFile(const FilePath& application, int number) {
  return application.Append(std::to_string(number % 20)).Append(std::to_string(number));
}

void WriteNthFile(const FilePath& application, int number, std::string_view content) {
  const FilePath path = NthFile(application, number);
  CHECK(base::CreateDirectory(path.DirName()) && base::WriteFile(path, content));
}

// Returns the archive of an application with some 1,000 files. 120 MB of them are pieces of the
// updater's own code. The others are random data, which can't be compressed, like pictures and
// sounds.
std::string MakeArchive(const FilePath& directory, const FilePath& program) {
  const FilePath application = directory.Append("files");
  std::mt19937_64 random;
  std::string code;
  CHECK(base::ReadFileToString(program, &code));
  code.resize(std::min<size_t>(code.size(), 10 * kFileSize));
  int number = 0;
  while (number < kCodeFiles)
    WriteNthFile(application, number++,
                 code.substr(random() % (code.size() - kFileSize), kFileSize));

  std::vector<uint64_t> noise(kFileSize / sizeof(uint64_t));
  for (size_t size = testing::ZipDirectory(directory).size(); size < kPackageSize;
       size += kFileSize) {
    std::ranges::generate(noise, std::ref(random));
    WriteNthFile(application, number++, {reinterpret_cast<char*>(noise.data()), kFileSize});
  }
  CHECK(base::WriteFile(directory.Append(".install"), "#!/bin/sh\nexec mv \"$1/files\" \"$2\"\n") &&
        base::SetPosixFilePermissions(directory.Append(".install"), 0755));
  return testing::ZipDirectory(directory);
}

void Run() {
  ScratchMachine machine(geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser);
  const auto run = [&](const std::vector<std::string>& argv) {
    const ScratchMachine::Outcome outcome = machine.Run(argv);
    CHECK_LOGGED(outcome.exit_code == 0) << argv.front() << ": " << outcome.errors;
    return outcome.output;
  };
  machine.settings().Remove("startup_delay_ms");
  CHECK(machine.RunUpdater(machine.MakeBundle("10.0"), {"--install"}).exit_code == 0);
  const FilePath place = machine.AppPath("notes");
  CHECK(base::CreateDirectory(place));
  std::vector<std::string> registration = {machine.LibraryPath(kAdminTool).value(),
                                           "--register",
                                           "--productid",
                                           "notes",
                                           "--version",
                                           "1",
                                           "--xcpath",
                                           place.value()};
  if (machine.scope() == UpdaterScope::kSystem) registration.push_back("--system-store");
  run(registration);

  const std::string archive = MakeArchive(machine.Path("work/source"),
                                          machine.Current().Append(GetExecutableRelativePath()));
  const std::string archive_url = machine.server().Host("notes.zip", archive).urls.front();
  // Offers two packages in turn. The updater keeps the last package, and wouldn't download the same
  // one again.
  const testing::Pipeline pipelines[] = {
      machine.server().FullPipeline(testing::SignArchive(archive)),
      machine.server().FullPipeline(testing::SignArchive(
          archive, {.signers = {testing::PublisherKey(), testing::DeveloperKey()}}))};
  std::printf("package: %zu MB\n", archive.size() / 1'000'000);

  int version = 1;
  const auto ours = [&] {
    ++version;
    machine.server().Publish("notes", {std::to_string(version), {pipelines[version % 2]}});
    const size_t downloads = machine.server().downloads().size();
    const std::string output = run(machine.UpdaterCommand(machine.Current(), {"--update-apps"}));
    CHECK_LOGGED(base::PathExists(NthFile(place.Append("files"), kCodeFiles)) &&
                 machine.server().downloads().size() == downloads + 1)
        << output;
  };
  const FilePath scratch = machine.Path("work/tools");
  const auto tools = [&] {
    const std::string download = scratch.Append("notes.zip").value();
    run({"curl", "--silent", "--fail", "--output", download, archive_url});
    run({"openssl", "dgst", "-sha256", download});
    run({"unzip", "-q", download, "-d", scratch.value()});
    run({"mv", scratch.Append("files").value(), place.value()});
    run({"sync", "--file-system", place.value()});
  };
  const auto clear = [&] {
    CHECK(machine.WaitUntilQuiet());
    CHECK(base::DeletePathRecursively(place.Append("files")) &&
          base::DeletePathRecursively(scratch) && base::CreateDirectory(scratch));
  };
  testing::CompareWith("curl, openssl dgst, unzip, mv and sync", ours, tools, /*rounds=*/9, clear);
}

}  // namespace
}  // namespace updater

int main() { updater::Run(); }
