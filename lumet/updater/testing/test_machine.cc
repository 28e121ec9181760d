#include "lumet/updater/testing/test_machine.h"

#include <unistd.h>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/strings/string_split.h"
#include "base/values/json_reader.h"
#include "lumet/updater/history/history.h"
#include "lumet/updater/util/paths.h"

namespace updater {

TestMachine::TestMachine() {
  CHECK(root_.CreateUniqueTempDir() && base::SetPosixFilePermissions(root_.GetPath(), 0755));
  base::SetMachineRootForTests(root_.GetPath());
  CHECK(base::CreateDirectory(base::GetHomeDir()) && CreateInstallDirectory(scope()));
  InitHistoryLogging(scope());
  base::ThreadPoolInstance::Set(std::make_unique<base::ThreadPoolImpl>("test"));
  base::ThreadPoolInstance::Get()->Start(base::ThreadPoolInstance::InitParams(3));
  executor_.emplace();
}

TestMachine::~TestMachine() {
  Settle();
  executor_.reset();
  base::ThreadPoolInstance::Set(nullptr);
}

void TestMachine::Settle() {
  for (int round = 0; round < 3; ++round) {
    base::ThreadPoolInstance::Get()->FlushForTesting();
    base::RunLoop loop;
    loop.QuitWhenIdle();
    loop.Run();
  }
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
  base::ThreadPoolInstance::Get()->FlushForTesting();
  std::vector<base::Value::Dict> records;
  for (const std::string& line :
       base::SplitString(Read(InstallPath("updater_history.jsonl")), "\n",
                         base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty)) {
    base::Value::Dict record = base::JSONReader::ReadDict(line, base::kJsonParseStrict).value();
    if (*record.FindString("eventType") == type && *record.FindString("bound") == bound)
      records.push_back(std::move(record));
  }
  return records;
}

}  // namespace updater
