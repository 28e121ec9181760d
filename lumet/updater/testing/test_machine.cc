/*
 * Sets up a throwaway machine for tests, with helpers to fill it and look into it. The constructor
 * prepares the command line, then redirects the machine root, and only then creates the home and
 * install directories and starts history logging, because their places depend on the root.
 * `InstallPath` and `History` find their files through this process-wide root, so they are only
 * useful once a TestMachine has been constructed.
 */
#include "lumet/updater/testing/test_machine.h"

#include <unistd.h>

#include "base/diagnostics/command_line.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_split.h"
#include "base/values/json_reader.h"
#include "lumet/updater/history/history.h"
#include "lumet/updater/util/paths.h"

namespace updater {

TestMachine::TestMachine() {
  base::CommandLine::Init(0, nullptr);
  base::CommandLine& command_line = *base::CommandLine::ForCurrentProcess();
  command_line = base::CommandLine("updater");
  // Keeps the command line consistent with `scope()`, which goes by the effective user ID.
  if (IsRoot()) command_line.AppendSwitch("system");
  CHECK(root_.CreateUniqueTempDir() && base::SetPosixFilePermissions(root_.GetPath(), 0755));
  base::SetMachineRootForTests(root_.GetPath());
  CHECK(base::CreateDirectory(base::GetHomeDir()) && CreateInstallDirectory(scope()));
  InitHistoryLogging(scope());
}

UpdaterScope TestMachine::scope() {
  return geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser;
}

base::FilePath TestMachine::InstallPath(std::string_view relative) {
  return GetInstallDirectory(scope())->Append(relative);
}

base::FilePath TestMachine::Put(const base::FilePath& path, std::string_view content, int mode) {
  CHECK(base::CreateReadableDirectory(path.DirName()) && base::WriteFile(path, content) &&
        base::SetPosixFilePermissions(path, mode));
  return path;
}

std::string TestMachine::Read(const base::FilePath& path) {
  std::string content;
  base::ReadFileToString(path, &content);
  return content;
}

std::string TestMachine::PropertyList(const std::string& key, const std::string& value) {
  return "<plist><dict><key>" + key + "</key><string>" + value + "</string></dict></plist>";
}

std::vector<base::Value::Dict> TestMachine::History(std::string_view type, std::string_view bound) {
  // Lets tasks in the thread pool finish first, so that events they are still writing are found
  // below.
  base::ThreadPoolInstance::Get()->FlushForTesting();
  std::vector<base::Value::Dict> records;
  // Any process that starts can rename a long history file to "updater_history.jsonl.old". If that
  // happens between reading the two files, read both again.
  const base::FilePath old = InstallPath("updater_history.jsonl.old");
  std::string old_lines;
  std::string lines;
  // A rename between the first two reads moves lines into the old file after it was read. The
  // third read then differs from `old_lines`, and the loop starts again. Without a rename, one
  // pass is enough.
  do {
    old_lines = Read(old);
    lines = old_lines + Read(InstallPath("updater_history.jsonl"));
  } while (Read(old) != old_lines);
  for (const std::string& line : base::SplitString(lines, "\n", base::WhitespaceHandling::kKeep,
                                                   base::SplitResult::kNonEmpty)) {
    // Every line must be a JSON object that has both strings, since neither result is checked
    // before use.
    base::Value::Dict record = base::JSONReader::ReadDict(line, base::kJsonParseStrict).value();
    if (*record.FindString("eventType") == type && *record.FindString("bound") == bound)
      records.push_back(std::move(record));
  }
  return records;
}

}  // namespace updater
