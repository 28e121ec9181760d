/*
 * Starts real programs and checks what they see and what comes back. Some children are ordinary
 * tools such as `sh`; others are functions of this test program, declared with `TEST_CHILD` and
 * started by name. They report by exit code, through a pipe, or in files that are read after the
 * child has ended. Some tests first alter this process's environment or signal handling, because
 * what matters is what a child inherits.
 */
#include "base/process/launch.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "base/core/scoped_fd.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/threading/platform_thread.h"
#include "testing/child.h"
#include "testing/file_fixture.h"

namespace base {
namespace {

using Remaps = std::vector<std::pair<int, int>>;
using Variables = std::map<std::string, std::string>;

// Returns the names of the open files, each with its descriptor: "0=file 1=file 5=other".
std::string DescribeDescriptors() {
  std::map<int, std::string> files;
  FileEnumerator descriptors(FilePath("/proc/self/fd"), /*recursive=*/false,
                             FileEnumerator::NAMES_ONLY);
  descriptors.ForEach([&](const FilePath& path) {
    // `readlink` fails for the descriptor with which the directory was listed, because that is
    // closed by now.
    char target[4096];
    const ssize_t length = readlink(path.value().c_str(), target, sizeof(target));
    if (length < 0) return;
    const std::string file(target, static_cast<size_t>(length));
    files[atoi(path.BaseName().value().c_str())] = FilePath(file).BaseName().value();
  });
  std::string text;
  for (const auto& [number, file] : files)
    text += (text.empty() ? "" : " ") + std::to_string(number) + "=" + file;
  return text;
}

TEST_CHILD(ReportDescriptors) {
  // The descriptors are listed before `WriteFile` is called, so the report itself isn't among
  // them.
  return WriteFile(FilePath(argv.at(0)), DescribeDescriptors()) ? 0 : 1;
}

class LaunchTest : public testing::FileFixture {
 protected:
  // Creates a file and opens it under the given descriptor number.
  ScopedFD Open(const char* name, int number) {
    const File file(Path(name), File::FLAG_CREATE | File::FLAG_WRITE);
    return ScopedFD(fcntl(file.GetPlatformFile(), F_DUPFD_CLOEXEC, number));
  }

  std::string WriteScript(std::string_view text) {
    Write("script", text);
    EXPECT_TRUE(SetPosixFilePermissions(Path("script"), 0700));
    return Path("script").value();
  }
};

// Redirects this process's standard output and standard error to a file.
class ScopedRedirection {
 public:
  explicit ScopedRedirection(const ScopedFD& file) {
    dup2(file.get(), STDOUT_FILENO);
    dup2(file.get(), STDERR_FILENO);
  }
  ~ScopedRedirection() {
    dup2(output_.get(), STDOUT_FILENO);
    dup2(error_.get(), STDERR_FILENO);
  }

 private:
  // Copied before the constructor's body redirects anything. These copies stay open across an
  // exec, so they would show up in a child that inherited more than it should.
  const ScopedFD output_{dup(STDOUT_FILENO)};
  const ScopedFD error_{dup(STDERR_FILENO)};
};

TEST_F(LaunchTest, GivesTheChildItsDescriptorsAndNoOthers) {
  const ScopedFD parent = Open("parent", 3);
  const ScopedFD a = Open("a", 50);
  const ScopedFD b = Open("b", 51);
  const ScopedFD c = Open("c", 52);
  // One check is enough for all three: if 50, 51 or 52 had been taken, `c` would have got a higher
  // number.
  ASSERT_EQ(c.get(), 52);
  // In the fourth case, 3 gets the old descriptor 1, `parent`, although 1 itself becomes `b`. In
  // the fifth, the later pair wins for 4. The last passes 50, 51 and 52 round in a circle, so
  // setting them one by one without prior copies would overwrite a source that is still needed.
  const struct {
    Remaps remaps;
    const char* descriptors;
  } kCases[] = {
      {{}, "0=null 1=parent 2=parent"},
      {{{50, 1}}, "0=null 1=a 2=parent"},
      {{{50, 50}}, "0=null 1=parent 2=parent 50=a"},
      {{{50, 0}, {51, 1}, {52, 2}, {1, 3}}, "0=a 1=b 2=c 3=parent"},
      {{{50, 1}, {50, 2}, {51, 4}, {52, 4}}, "0=null 1=a 2=a 4=c"},
      {{{50, 51}, {51, 52}, {52, 50}, {50, 54}}, "0=null 1=parent 2=parent 50=c 51=a 52=b 54=a"},
  };
  for (const auto& [remaps, descriptors] : kCases) {
    LaunchOptions options;
    options.fds_to_remap = remaps;
    options.wait_for_exit = true;
    {
      const ScopedRedirection redirection(parent);
      LaunchProcess(testing::ChildCommandLine("ReportDescriptors", {Path("report").value()}),
                    std::move(options));
    }
    EXPECT_EQ(Read("report"), descriptors);
  }
}

TEST_F(LaunchTest, ChangesTheEnvironment) {
  setenv("LAUNCH_TEST_KEPT", "1", 1);
  setenv("LAUNCH_TEST_CHANGED", "2", 1);
  setenv("LAUNCH_TEST_REMOVED", "3", 1);
  const Variables changes = {
      {"LAUNCH_TEST_CHANGED", "x=y"}, {"LAUNCH_TEST_REMOVED", ""}, {"LAUNCH_TEST_NEW", "5"}};
  const struct {
    bool clear;
    std::string variables;
  } kCases[] = {
      {false, "LAUNCH_TEST_KEPT=1\nLAUNCH_TEST_CHANGED=x=y\nLAUNCH_TEST_NEW=5\n"},
      {true, "LAUNCH_TEST_CHANGED=x=y\nLAUNCH_TEST_NEW=5\n"},
  };
  for (const auto& [clear, variables] : kCases) {
    LaunchOptions options;
    options.environment_changes = changes;
    options.clear_environment = clear;
    options.wait_for_exit = true;
    const ScopedFD output = Open("output", 50);
    options.fds_to_remap = {{output.get(), STDOUT_FILENO}};
    // `grep` reads its own environment, where a null character ends each variable, and `-z` keeps
    // that format. Inherited variables come first, then the new ones sorted by name. Without a
    // PATH of its own, the second child is still found through this process's PATH.
    EXPECT_TRUE(
        LaunchProcess({"grep", "LAUNCH_TEST", "/proc/self/environ", "-z"}, std::move(options))
            .IsValid());
    std::string expected = variables;
    std::replace(expected.begin(), expected.end(), '\n', '\0');
    EXPECT_EQ(Read("output"), expected);
    EXPECT_TRUE(DeleteFile(Path("output")));
  }
}

TEST_F(LaunchTest, StartsTheProgramAsAsked) {
  LaunchOptions options;
  options.working_directory = Path("");
  options.executable_path = FilePath("/bin/sh");
  options.new_process_group = true;
  options.wait_for_exit = true;
  // The relative path `report` works only if the working directory was set. The fifth field of
  // `stat` is the process group, which equals the shell's id `$$` if the shell leads the group.
  const char script[] =
      "read -r pid name state parent group rest < /proc/$$/stat; echo $0 $$ $group > report";
  const Process child = LaunchProcess({"other name", "-c", script}, std::move(options));
  const std::string pid = std::to_string(child.Pid());
  EXPECT_EQ(Read("report"), "other name " + pid + " " + pid + "\n");
}

TEST_F(LaunchTest, FailsWithoutAProgramOrItsSurroundings) {
  EXPECT_FALSE(LaunchProcess({"/no/such/program", ""}).IsValid());
  LaunchOptions nowhere;
  nowhere.working_directory = Path("missing");
  EXPECT_FALSE(LaunchProcess({"true", ""}, std::move(nowhere)).IsValid());
  LaunchOptions closed;
  closed.fds_to_remap = {{-1, 1}};
  EXPECT_FALSE(LaunchProcess({"true", ""}, std::move(closed)).IsValid());

  std::string output;
  int exit_code = 5;
  EXPECT_FALSE(GetAppOutputWithExitCode(CommandLine("/no/such/program"), &output, &exit_code));
  EXPECT_EQ(exit_code, 0);
}

TEST_F(LaunchTest, CollectsLongOutputWhateverTheExitCode) {
  // 1 MiB is more than a pipe holds by default, so the script would block for ever if its end were
  // awaited before its output is read.
  const std::string script =
      WriteScript("#!/bin/sh\nhead -c 1048576 /dev/zero\necho error >&2\nexit 3\n");
  std::string output;
  int exit_code = 0;
  EXPECT_TRUE(GetAppOutputWithExitCode(CommandLine(script), &output, &exit_code));
  EXPECT_EQ(exit_code, 3);
  EXPECT_EQ(output, std::string(1 << 20, '\0'));

  EXPECT_FALSE(GetAppOutput(CommandLine(script), &output));
  EXPECT_EQ(output.size(), 1u << 20);
  EXPECT_TRUE(GetAppOutputAndError({"sh", "-c", "echo a; echo b >&2"}, &output));
  EXPECT_EQ(output, "a\nb\n");
}

TEST_F(LaunchTest, RunsScriptsThatDontNameTheirShell) {
  std::string output;
  // The space and the star show that the fallback to the shell neither splits nor expands the
  // arguments.
  EXPECT_TRUE(GetAppOutput({WriteScript("echo \"$1|$2\""), "a b", "*"}, &output));
  EXPECT_EQ(output, "a b|*\n");
}

TEST_F(LaunchTest, WaitsForAProgramThatIsStillBeingWritten) {
  const std::string script = WriteScript("#!/bin/sh\necho done\n");
  File file(FilePath(script), File::FLAG_OPEN | File::FLAG_WRITE);
  // Running a file that is open for writing fails with ETXTBSY. The launch tries up to 1000 times,
  // 1 ms apart, so 20 ms are well covered.
  std::thread writer([&] {
    PlatformThread::Sleep(Milliseconds(20));
    file.Close();
  });
  std::string output;
  EXPECT_TRUE(GetAppOutput(CommandLine(script), &output));
  writer.join();
}

TEST_F(LaunchTest, KnowsExitCodesEvenIfStartedToIgnoreThem) {
  signal(SIGCHLD, SIG_IGN);
  std::string output;
  EXPECT_FALSE(GetAppOutput(CommandLine("false"), &output));
}

TEST_F(LaunchTest, ChildrenDieOfBrokenPipes) {
  // This test program ignores SIGPIPE. Its children must not inherit that.
  int exit_code = 0;
  EXPECT_TRUE(LaunchProcess({"sh", "-c", "kill -PIPE $$"}).WaitForExit(&exit_code));
  // A shell that ignored the signal would go on and exit with 0.
  EXPECT_EQ(exit_code, -1);
}

TEST_F(LaunchTest, ChildrenOfAThreadThatBlocksSignalsHearThem) {
  std::thread([] {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, nullptr);
    std::string output;
    // `kill` sends SIGTERM. If the shell blocked it, the signal would stay pending and `deaf`
    // would be printed.
    EXPECT_FALSE(GetAppOutput({"sh", "-c", "kill $$; echo deaf"}, &output));
    EXPECT_EQ(output, "");
  }).join();
}

int GetSpeculation() { return prctl(PR_GET_SPECULATION_CTRL, PR_SPEC_STORE_BYPASS, 0L, 0L, 0L); }

TEST_CHILD(ReportSpeculation) { return GetSpeculation(); }

TEST_F(LaunchTest, MitigationsAreForTheChildAlone) {
  const int before = GetSpeculation();
  const Process child = LaunchProcess(testing::ChildCommandLine("ReportSpeculation", {}),
                                      {.enable_cpu_security_mitigations = true});
  int exit_code = -1;
  ASSERT_TRUE(child.IsValid() && child.WaitForExit(&exit_code));
  // With this bit, a thread may choose for itself, and the child then reports 1 | 8 = 9. Otherwise
  // the child reports the value from before. An exit code has only eight bits, so a failed query,
  // -1, arrives as 255.
  const bool has_choice = before >= 0 && (before & PR_SPEC_PRCTL);
  EXPECT_EQ(exit_code, has_choice ? PR_SPEC_PRCTL | PR_SPEC_FORCE_DISABLE : before & 0xFF);
  // Turning it off by force can't be undone, so this holds only because another thread did it.
  EXPECT_EQ(GetSpeculation(), before);
}

}  // namespace
}  // namespace base
