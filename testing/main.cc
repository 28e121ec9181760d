// The main function of every test program, and the child processes that child.h declares.

#include <errno.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/core/check.h"
#include "base/core/scoped_fd.h"
#include "platform/ports/bootstrap.h"
#include "testing/child.h"
#include "testing/scoped_dir.h"

namespace testing {
namespace {

constexpr char kChildSwitch[] = "--test-child=";
// The name of an environment variable. It tells child processes in which folder the names of
// message ports are.
constexpr char kNamesVariable[] = "TARVEL_TEST_NAMES";

std::map<std::string, ChildMain>& ChildMains() {
  static auto& mains = *new std::map<std::string, ChildMain>;
  return mains;
}

// Copies the file descriptors that a child will get. The copies have higher numbers than all
// descriptors that the child will have. Otherwise `dup2` could overwrite a descriptor that hasn't
// been copied yet.
std::vector<base::ScopedFD> CopySources(const std::vector<std::pair<int, int>>& fds) {
  int above = 3;
  for (const auto& [source, target] : fds) above = std::max(above, target + 1);
  std::vector<base::ScopedFD> copies;
  for (const auto& [source, target] : fds)
    copies.emplace_back(fcntl(source, F_DUPFD_CLOEXEC, above));
  return copies;
}

// Returns this process's environment with `settings` added. Variables in `settings` replace those
// of the same name.
std::vector<std::string> MakeEnvironment(const std::vector<std::string>& settings) {
  const auto name_of = [](std::string_view setting) {
    return setting.substr(0, setting.find('='));
  };
  std::vector<std::string> variables = settings;
  for (char** variable = environ; *variable; ++variable)
    if (std::ranges::find(settings, name_of(*variable), name_of) == settings.end())
      variables.emplace_back(*variable);
  return variables;
}

// Returns the words in the form that `execve` needs. The result points into `words`.
std::vector<char*> ToArgv(const std::vector<std::string>& words) {
  std::vector<char*> argv;
  for (const std::string& word : words) argv.push_back(const_cast<char*>(word.c_str()));
  argv.push_back(nullptr);
  return argv;
}

TEST_CHILD(Exec) {
  execv(argv.front().c_str(), ToArgv(argv).data());
  return 127;
}

// Keeps the names of message ports in a folder of this test program. So it can't connect to ports
// of the machine or of other test programs, and leaves no names behind.
void KeepNamesOfPortsIn(const std::filesystem::path& root) {
  namespace fs = std::filesystem;
  fs::create_directories(root / "run/user");
  for (const fs::path& path : {root, root / "run"}) fs::permissions(path, fs::perms(0755));
  // Children can run as any user, and create their own folder here.
  fs::permissions(root / "run/user", fs::perms(01777));
  setenv(kNamesVariable, root.c_str(), /*overwrite=*/1);
  platform::MoveNamesForTests(root);
}

}  // namespace

bool RegisterChildMain(const char* name, ChildMain main) {
  return ChildMains().emplace(name, main).second;
}

std::vector<std::string> ChildCommandLine(const std::string& name,
                                          const std::vector<std::string>& arguments) {
  std::vector<std::string> words = {"/proc/self/exe", kChildSwitch + name};
  words.insert(words.end(), arguments.begin(), arguments.end());
  return words;
}

Child::Child(const std::string& name, const std::vector<std::string>& arguments,
             const Options& options) {
  const std::vector<std::string> words = ChildCommandLine(name, arguments);
  const std::vector<char*> argv = ToArgv(words);
  const std::vector<std::string> variables = MakeEnvironment(options.environment);
  const std::vector<char*> environment = ToArgv(variables);
  const std::vector<base::ScopedFD> sources = CopySources(options.fds);
  pid_ = fork();
  CHECK(pid_ >= 0);
  if (pid_ > 0) return;
  // Nothing may allocate memory from here on. Another thread may have held a lock of the heap
  // during the fork, and in the child nobody releases that lock.
  for (size_t i = 0; i < sources.size(); ++i)
    CHECK(dup2(sources[i].get(), options.fds[i].second) >= 0);
  if (options.uid) {
    const uid_t effective = options.effective_uid.value_or(*options.uid);
    const gid_t group = options.effective_gid.value_or(effective);
    CHECK(setresgid(*options.uid, group, group) == 0);
    CHECK(setresuid(*options.uid, effective, effective) == 0);
  }
  execve(argv.front(), argv.data(), environment.data());
  _exit(127);
}

Child::~Child() {
  if (pid_ < 0) return;
  Kill();
  Wait();
}

void Child::Kill(int signal) { CHECK(pid_ > 0 && kill(pid_, signal) == 0); }

int Child::Wait() {
  int status = 0;
  while (waitpid(pid_, &status, 0) < 0) CHECK(errno == EINTR);
  pid_ = -1;
  return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
}

}  // namespace testing

int main(int argc, char** argv) {
  signal(SIGPIPE, SIG_IGN);
  if (const char* const root = getenv(testing::kNamesVariable)) platform::MoveNamesForTests(root);
  constexpr size_t kSwitchLength = sizeof(testing::kChildSwitch) - 1;
  if (argc > 1 && strncmp(argv[1], testing::kChildSwitch, kSwitchLength) == 0) {
    const auto child = testing::ChildMains().find(argv[1] + kSwitchLength);
    CHECK(child != testing::ChildMains().end());
    return child->second(std::vector<std::string>(argv + 2, argv + argc));
  }
  testing::InitGoogleMock(&argc, argv);
  // Starts the child of a death test as a new process, not as a fork. A fork of a process with
  // several threads could deadlock.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  if (testing::internal::InDeathTestChild()) return RUN_ALL_TESTS();

  // This directory contains all temporary files of the test program and its children. So the files
  // of killed children are deleted too.
  const testing::ScopedDir scratch;
  std::filesystem::permissions(scratch.path(), std::filesystem::perms(01777));
  for (const char* const variable : {"TMPDIR", "MAC_LUMORA_TMPDIR"})
    setenv(variable, scratch.path().c_str(), /*overwrite=*/1);
  testing::KeepNamesOfPortsIn(scratch.path() / "names");
  return RUN_ALL_TESTS();
}
