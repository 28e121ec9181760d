/*
 * Tests the factories with real worker processes and files on a test machine. `WorkerProgram`
 * installs a script in the updater's place, which records the process ID and switches of each
 * start and then runs the real program, or other commands after `ReplaceBy`. The fixture's helpers
 * run one patch or decoding and wait for its result. After each test, `TearDown` checks that none
 * of the recorded workers is left.
 */
#include "lumet/updater/workers/factories.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>

#include <random>

#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/strings/string_util.h"
#include "base/task/bind_post_task.h"
#include "base/task/thread_pool.h"
#include "components/exe_delta/testing/patch_maker.h"
#include "components/puff/testing/patch_maker.h"
#include "components/services/patch/file_patcher.h"
#include "ferry/public/bindings/remote.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/workers/testing/worker_program.h"
#include "lumet/updater/workers/worker_process.h"
#include "zip/testing/archive_builder.h"

namespace updater {
namespace {

using base::AsByteSpan;
using base::AsStringView;
using base::File;
using update_client::Patcher;

class WorkersTest : public testing::Test, public TestMachine {
 protected:
  // All workers must have exited. They must not be zombies either.
  void TearDown() override {
    // Lets pending tasks finish first, since they may still be closing a worker.
    base::TaskEnvironment::Flush();
    // Signal 0 is never delivered and only tests whether the process exists. A zombie still
    // exists, so -1 also proves that the worker was waited for.
    for (const auto& start : program_.starts()) EXPECT_EQ(kill(start.pid, 0), -1) << start.switches;
  }

  // Applies `patch` to the text "old text", and writes the result to the file "new".
  int32_t Patch(decltype(&Patcher::PatchPuff) method, bool is_foreground, std::string_view patch) {
    constexpr uint32_t kRead = File::FLAG_OPEN | File::FLAG_READ;
    // The patcher is called on a sequence that may block, and its result is posted back to the
    // test's own sequence, which waits here. The files are already written and opened while the
    // task is being bound. "new" is emptied each time, so a result can't be left over from an
    // earlier patch.
    return AwaitValue<int32_t>([&](Patcher::Callback done) {
      base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()})
          ->PostTask(FROM_HERE,
                     base::BindOnce(method, MakePatcherFactory(scope())->Create(), is_foreground,
                                    File(Put(Path("old"), "old text"), kRead),
                                    File(Put(Path("patch"), patch), kRead),
                                    File(Put(Path("new"), ""), kRead | File::FLAG_WRITE),
                                    base::BindPostTaskToCurrentDefault(std::move(done))));
    });
  }

  // Starts to decode the file "encoded" to "decoded". The unzipper object is destroyed immediately,
  // which must not matter.
  base::OnceClosure StartDecoding(base::TestFuture<bool>& result) {
    return MakeUnzipperFactory(scope())->Create()->DecodeXz(
        Path("encoded"), Path("decoded"), base::BindPostTaskToCurrentDefault(result.GetCallback()));
  }

  bool Decode() {
    base::TestFuture<bool> result;
    StartDecoding(result);
    return result.Get();
  }

  std::string Encode(std::string_view content) {
    std::string stream;
    EXPECT_TRUE(base::GetAppOutput({"xz", "-0c", Put(Path("plain"), content).value()}, &stream));
    return stream;
  }

  // Starts to decode a stream whose last 100 bytes never arrive. Returns when the worker has read
  // almost all other bytes.
  base::OnceClosure StartEndlessDecoding(base::TestFuture<bool>& result) {
    // Random bytes hardly compress, so the stream stays about 1 MiB long, far more than a pipe
    // holds.
    std::mt19937 random(1);
    std::string noise(1 << 20, '\0');
    for (char& byte : noise) byte = random();
    const std::string stream = Encode(noise);
    EXPECT_EQ(mkfifo(Path("encoded").value().c_str(), 0600), 0);
    // Opened for reading as well, because opening a FIFO only for writing would block until the
    // worker's side is opened. As `feed_` keeps the writing end open, the reader sees no end of
    // file and waits for the missing bytes. O_CLOEXEC keeps this descriptor out of the worker.
    feed_.reset(open(Path("encoded").value().c_str(), O_RDWR | O_CLOEXEC));
    base::OnceClosure cancel = StartDecoding(result);
    // Returns only when all but the last pipeful has been read, which proves that the worker is
    // busy.
    EXPECT_TRUE(base::WriteAll(feed_.get(), AsByteSpan(stream).first(stream.size() - 100)));
    return cancel;
  }

  std::vector<int> ExitCodesInHistory() {
    std::vector<int> codes;
    for (const auto& record : History("UPDATER_PROCESS", "END"))
      codes.push_back(record.FindInt("exitCode").value());
    return codes;
  }

  // Tests run in the scope that fits their user, so root's workers get one more switch.
  const std::string scope_switch_ = IsRoot() ? " --system" : "";
  WorkerProgram program_{*this};
  base::ScopedFD feed_;
};

TEST_F(WorkersTest, EachPatchGetsAWorkerThatEndsByItself) {
  const auto from = AsByteSpan("old text"), to = AsByteSpan("the new text");
  const puff::Bytes puff_patch = puff::testing::MakePuffPatch(from, to);
  const puff::Bytes delta =
      exe_delta::testing::MakePatch(from, to, exe_delta::ExecutableType::kNoOp);
  EXPECT_EQ(Patch(&Patcher::PatchPuff, true, AsStringView(puff_patch)), 0);
  EXPECT_EQ(Read(Path("new")), "the new text");
  EXPECT_EQ(Patch(&Patcher::PatchExeDelta, false, AsStringView(delta)), 0);
  EXPECT_EQ(Read(Path("new")), "the new text");
  // Each patch is given to the wrong method. The codes 3 and 4 are the workers' own replies, and
  // such a worker still exits with 0, as the history below shows.
  EXPECT_EQ(Patch(&Patcher::PatchPuff, true, AsStringView(delta)), 3);
  EXPECT_EQ(Patch(&Patcher::PatchExeDelta, true, AsStringView(puff_patch)), 4);

  const std::vector<WorkerProgram::Start> starts = program_.starts();
  ASSERT_EQ(starts.size(), 4u);
  EXPECT_EQ(starts[0].switches, "--patch-worker" + scope_switch_);
  EXPECT_EQ(starts[1].switches,
            "--patch-worker --patch-worker-background-priority" + scope_switch_);
  // There can be more than four records, since crash handlers write some as well.
  EXPECT_THAT(ExitCodesInHistory(),
              testing::AllOf(testing::SizeIs(testing::Ge(4)), testing::Each(0)));
}

TEST_F(WorkersTest, ABackgroundWorkerHasTheLowestPriorityAndSurvivesInvalidFiles) {
  using patch::idl::FilePatcher;
  // Uses `WorkerProcess` directly, because a patcher would start a new worker for each call. Here
  // both calls go to one worker, so the second reply shows that the first invalid files didn't end
  // it.
  WorkerProcess process;
  auto pipe = process.Start(scope(), "test", {kPatchWorkerSwitch, kPatchWorkerBackgroundSwitch});
  ferry::Remote<FilePatcher> patcher(ferry::PendingRemote<FilePatcher>(std::move(pipe.value())));
  base::TestFuture<int32_t> puff, delta;
  patcher.Call<FilePatcher::PatchFilePuff>(File(), File(), File(), puff.GetCallback());
  patcher.Call<FilePatcher::PatchFileExeDelta>(File(), File(), File(), delta.GetCallback());
  EXPECT_NE(puff.Get(), 0);
  EXPECT_NE(delta.Get(), 0);
  // 19 is the weakest priority that a process can have.
  EXPECT_EQ(getpriority(PRIO_PROCESS, program_.starts().at(0).pid), 19);
}

TEST_F(WorkersTest, TellsWhyThereIsNoAnswer) {
  const base::FilePath program = *GetUpdaterExecutablePath(scope());
  Put(Path("encoded"), Encode("text"));
  // A patch reports the exact code, but a decoding only false. Neither may leave a decoded file.
  const auto expect_failure = [&](int32_t code) {
    EXPECT_EQ(Patch(&Patcher::PatchPuff, true, "patch"), code);
    EXPECT_FALSE(Decode()) << code;
    EXPECT_FALSE(base::PathExists(Path("decoded"))) << code;
  };
  // The worker starts, but dies before it can reply.
  program_.ReplaceBy("kill -9 $$");
  expect_failure(35);
  // The program exists, but may not be executed.
  ASSERT_TRUE(base::SetPosixFilePermissions(program, 0644));
  expect_failure(73);
  // Now there is no program at all.
  ASSERT_TRUE(base::DeleteFile(program));
  expect_failure(71);
}

TEST_F(WorkersTest, AWorkerWithoutAParentEndsWith76) {
  for (const char* const role : {kPatchWorkerSwitch, kUnzipWorkerSwitch}) {
    // Started by hand with only its role, the worker gets no connection to a parent. It must exit
    // by itself instead of waiting for one.
    base::CommandLine command_line(GetUpdaterExecutablePath(scope())->value());
    command_line.AppendSwitch(role);
    int exit_code = 0;
    ASSERT_TRUE(base::LaunchProcess(command_line).WaitForExit(&exit_code));
    EXPECT_EQ(exit_code, 76) << role;
  }
}

TEST_F(WorkersTest, DecodesXzAndIgnoresALateCancel) {
  Put(Path("encoded"), Encode("text"));
  base::TestFuture<bool> result;
  base::OnceClosure cancel = StartDecoding(result);
  EXPECT_TRUE(result.Get());
  // The result is already there, so this must neither report another one nor delete the file.
  // `Flush` lets the posted cancellation run before the file is checked.
  std::move(cancel).Run();
  base::TaskEnvironment::Flush();
  EXPECT_EQ(Read(Path("decoded")), "text");
  EXPECT_EQ(program_.starts().at(0).switches, "--unzip-worker" + scope_switch_);
}

TEST_F(WorkersTest, UnzipsLinksTooAndWithoutAWorker) {
  Put(Path("archive"),
      zip::testing::BuildArchive({{"file", "text"}, zip::testing::Link("link", "file")}));
  ASSERT_TRUE(base::CreateDirectory(Path("unpacked")));
  // Needs no waiting, since `Unzip` runs its callback before it returns.
  MakeUnzipperFactory(scope())->Create()->Unzip(
      Path("archive"), Path("unpacked"),
      base::BindOnce([](bool succeeded, int) { EXPECT_TRUE(succeeded); }));
  // Reading through the link gives the content of "file".
  EXPECT_EQ(Read(Path("unpacked/link")), "text");
  EXPECT_TRUE(program_.starts().empty());
}

TEST_F(WorkersTest, AFailedDecodingDeletesOnlyItsOwnOutput) {
  // "encoded" doesn't exist yet, so this fails before an output file is created.
  EXPECT_FALSE(Decode());
  // The stream is valid up to its end, so the worker can have written the whole text before it
  // finds the garbage. The output must go all the same.
  Put(Path("encoded"), Encode("text") + "garbage");
  EXPECT_FALSE(Decode());
  EXPECT_FALSE(base::PathExists(Path("decoded")));
  Put(Path("encoded"), Encode("text"));
  // Now the output path is taken, so the decoding must fail and leave the old file as it was.
  Put(Path("decoded"), "was here");
  EXPECT_FALSE(Decode());
  EXPECT_EQ(Read(Path("decoded")), "was here");
}

TEST_F(WorkersTest, AWorkerThatIsKilledMidwayLeavesNothing) {
  base::TestFuture<bool> result;
  // The returned closure is dropped without being run, which cancels nothing.
  StartEndlessDecoding(result);
  // Some output has been written, so there really is a partial file to delete.
  ASSERT_GT(base::GetFileSize(Path("decoded")), 0);
  ASSERT_EQ(kill(program_.starts().at(0).pid, SIGKILL), 0);
  EXPECT_FALSE(result.Get());
  EXPECT_FALSE(base::PathExists(Path("decoded")));
}

TEST_F(WorkersTest, ACancelEndsABusyWorker) {
  base::TestFuture<bool> result;
  // The worker is waiting for bytes that never come, so only the cancellation can end it.
  // `TearDown` then checks that it is gone.
  StartEndlessDecoding(result).Run();
  EXPECT_FALSE(result.Get());
  EXPECT_FALSE(base::PathExists(Path("decoded")));
}

}  // namespace
}  // namespace updater
