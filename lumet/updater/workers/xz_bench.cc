// Measures how long a worker takes to decode an xz file with 100 MB of content, compared with the
// program `xz`. The time includes the worker's start.

#include <fcntl.h>

#include <random>

#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/task/bind_post_task.h"
#include "lumet/updater/workers/factories.h"
#include "lumet/updater/workers/testing/worker_program.h"
#include "testing/bench.h"

namespace updater {
namespace {

constexpr size_t kSize = 100'000'000;

// Returns random words, some of which are more frequent than others. They can be compressed about
// as well as a program.
std::string MakeContent() {
  std::mt19937 random(1);
  std::vector<std::string> words(1 << 16);
  for (std::string& word : words)
    for (int length = 2 + random() % 12; length > 0; --length) word += static_cast<char>(random());
  std::string content;
  while (content.size() < kSize) content += words[random() % (words.size() >> random() % 12)];
  content.resize(kSize);
  return content;
}

void RunXz(std::vector<std::string> argv, const base::FilePath& output) {
  const base::File file(output, base::File::FLAG_CREATE | base::File::FLAG_WRITE);
  base::LaunchOptions options;
  options.fds_to_remap = {{file.GetPlatformFile(), STDOUT_FILENO}};
  int exit_code = 1;
  CHECK(base::LaunchProcess(argv, std::move(options)).WaitForExit(&exit_code) && exit_code == 0);
}

void Run() {
  const TestMachine machine;
  const WorkerProgram program(machine);
  const std::string content = MakeContent();
  const base::FilePath encoded = machine.Path("encoded.xz");
  const base::FilePath ours = machine.Path("ours"), theirs = machine.Path("theirs");
  RunXz({"xz", "-1", "-T0", "-c", TestMachine::Put(machine.Path("plain"), content).value()},
        encoded);

  const auto unzipper = MakeUnzipperFactory(TestMachine::scope())->Create();
  testing::CompareWith(
      "xz -d -T1",
      [&] {
        CHECK(base::DeleteFile(ours));
        CHECK(TestMachine::AwaitValue<bool>([&](auto done) {
          unzipper->DecodeXz(encoded, ours, base::BindPostTaskToCurrentDefault(std::move(done)));
        }));
      },
      [&] {
        CHECK(base::DeleteFile(theirs));
        RunXz({"xz", "-d", "-T1", "-c", encoded.value()}, theirs);
      });
  CHECK(TestMachine::Read(ours) == content);
}

}  // namespace
}  // namespace updater

int main() { updater::Run(); }
