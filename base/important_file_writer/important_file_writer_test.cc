/*
 * Checks atomic replacement on files in the fixture's directory, and scheduling with two fake task
 * runners. Timers and deletion retries run on `owner_`, writes on `files_`, and both wait until a
 * test runs their tasks. So a test can change `content_` or look at the file between the moment
 * the content is taken and the moment it is written.
 */
#include "base/important_file_writer/important_file_writer.h"

#include <gmock/gmock.h>

#include <optional>
#include <string>

#include "base/functional/bind.h"
#include "base/task/fake_task_runner.h"
#include "testing/file_fixture.h"
#include "testing/flush_watcher.h"
#include "testing/output.h"

namespace base {
namespace {

class ImportantFileWriterTest : public testing::FileFixture {
 protected:
  // Returns a writer that writes `content_` to "file", on the sequence `files_`.
  ImportantFileWriter MakeWriter() {
    return ImportantFileWriter(
        Path("file"), files_, BindRepeating([this] {
          // `content_` is read when the snapshot is taken, and bound by value. Later changes don't
          // affect a write that is already posted.
          return BindOnce([](std::optional<std::string> text) { return text; }, content_);
        }));
  }
  // Lets `duration` pass, and runs the tasks that are due on both sequences.
  void Wait(TimeDelta duration) {
    // The owner goes first: a timer that fires here posts its write to `files_`, which then runs
    // it in the same call.
    owner_->RunTasks(duration);
    files_->RunTasks();
  }

  const scoped_refptr<FakeTaskRunner> owner_ = MakeRefCounted<FakeTaskRunner>();
  const scoped_refptr<FakeTaskRunner> files_ = MakeRefCounted<FakeTaskRunner>();
  // Must be declared after `owner_`, which its initializer reads. Without a default task runner, a
  // failed deletion wouldn't be retried.
  const SequencedTaskRunner::CurrentDefaultHandle default_{owner_};
  std::optional<std::string> content_;
};

TEST_F(ImportantFileWriterTest, ReplacesTheWholeFile) {
  // 20 MiB are written in chunks of 8, 8 and 4 MiB. The shorter content after that shows that no
  // tail of the old file remains.
  for (const std::string& content :
       {std::string("first"), std::string(20 << 20, 'x'), std::string("last"), std::string()}) {
    EXPECT_TRUE(ImportantFileWriter::WriteFileAtomically(Path("file"), content));
    EXPECT_TRUE(Read("file") == content) << content.size();
  }
}

TEST_F(ImportantFileWriterTest, FlushesTheContentBeforeItGetsItsNameAndThenTheName) {
  Write("file", "old");
  std::vector<std::string> flushes;
  const testing::FlushWatcher watcher([&](const std::string& path) {
    const bool is_directory = DirectoryExists(FilePath(path));
    // During the first flush the new bytes still have a temporary name, so "file" reads as "old".
    flushes.push_back((is_directory ? "directory while " : "content while ") + Read("file"));
    return true;
  });
  EXPECT_TRUE(ImportantFileWriter::WriteFileAtomically(Path("file"), "new"));
  EXPECT_THAT(flushes, testing::ElementsAre("content while old", "directory while new"));
}

TEST_F(ImportantFileWriterTest, FailsWhenTheNameDoesNotReachTheDisk) {
  // Only the directory's flush fails. By then the file has been renamed, so the result is false
  // although the new content is in place.
  const testing::FlushWatcher watcher(
      [](const std::string& path) { return !DirectoryExists(FilePath(path)); });
  const std::string log = testing::StderrOf(
      [&] { EXPECT_FALSE(ImportantFileWriter::WriteFileAtomically(Path("file"), "new")); });
  EXPECT_THAT(log, testing::HasSubstr("Cannot flush"));
}

TEST_F(ImportantFileWriterTest, KeepsWhoMayReadTheFile) {
  constexpr struct {
    // The new mode is 0600 | (old & 0044) if the group can be kept. So 0777 loses its write and
    // execute bits for others and becomes 0644, while 0400 gains the owner's write bit.
    int old_mode;
    int new_mode;
  } kCases[] = {{0644, 0644}, {0640, 0640}, {0600, 0600}, {0777, 0644}, {0400, 0600}};
  int mode;
  ASSERT_TRUE(ImportantFileWriter::WriteFileAtomically(Path("file"), "new"));
  ASSERT_TRUE(GetPosixFilePermissions(Path("file"), &mode));
  // There was no old file to copy rights from, so the temporary file's own mode remains.
  EXPECT_EQ(mode, 0600);
  for (const auto& [old_mode, new_mode] : kCases) {
    ASSERT_TRUE(SetPosixFilePermissions(Path("file"), old_mode));
    ASSERT_TRUE(ImportantFileWriter::WriteFileAtomically(Path("file"), "newer"));
    ASSERT_TRUE(GetPosixFilePermissions(Path("file"), &mode));
    EXPECT_EQ(mode, new_mode) << std::oct << old_mode;
  }
}

TEST_F(ImportantFileWriterTest, KeepsTheGroupOfTheFile) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root has other groups for sure.";
  constexpr gid_t kOtherGroup = 1234;
  Write("file", "old");
  ASSERT_EQ(chown(Path("file").value().c_str(), -1, kOtherGroup), 0);
  ASSERT_TRUE(ImportantFileWriter::WriteFileAtomically(Path("file"), "new"));
  struct stat info;
  ASSERT_EQ(File::Stat(Path("file"), &info), 0);
  EXPECT_EQ(info.st_gid, kOtherGroup);
}

TEST_F(ImportantFileWriterTest, LeavesNothingBehindWhenItFails) {
  ASSERT_TRUE(CreateDirectory(Path("directory/full")));
  // The first path fails before a temporary file exists, as its directory is missing. The second
  // fails at the rename, since a file can't replace a directory, and the temporary file must then
  // be deleted.
  for (const char* name : {"missing/file", "directory"}) {
    const std::string log = testing::StderrOf(
        [&] { EXPECT_FALSE(ImportantFileWriter::WriteFileAtomically(Path(name), "new")); });
    EXPECT_THAT(log, testing::HasSubstr("Cannot write " + Path(name).value()));
  }
  EXPECT_TRUE(DeleteFile(Path("directory/full")) && DeleteFile(Path("directory")));
  EXPECT_TRUE(IsDirectoryEmpty(Path("")));
}

TEST_F(ImportantFileWriterTest, WritesOnceForAllChangesWithinTheInterval) {
  ImportantFileWriter writer = MakeWriter();
  content_ = "first";
  writer.ScheduleWrite();
  Wait(Seconds(9));
  content_ = "second";
  // Doesn't restart the timer, so the write is due 10 seconds after the first call, one second
  // from here.
  writer.ScheduleWrite();
  EXPECT_FALSE(PathExists(Path("file")));
  Wait(Seconds(1));
  EXPECT_EQ(Read("file"), "second");
  EXPECT_FALSE(writer.HasPendingWrite());

  content_ = "third";
  writer.ScheduleWrite();
  writer.WriteNow();
  EXPECT_FALSE(writer.HasPendingWrite());
  // "third" was already taken by `WriteNow`, which also stopped the timer. So nothing picks up
  // "fourth" during the wait.
  content_ = "fourth";
  Wait(Seconds(20));
  EXPECT_EQ(Read("file"), "third");

  writer.ScheduleWrite(BindRepeating([] { return std::optional<std::string>("serialized"); }));
  writer.WriteNow();
  // The first call used up the serializer, so this one falls back to the snapshot, "fourth". Both
  // writes are posted, and the later one wins.
  writer.WriteNow();
  files_->RunTasks();
  EXPECT_EQ(Read("file"), "fourth");

  content_.reset();
  writer.WriteNow();
  // This writer is destroyed at the end of the statement, and its timer with it.
  MakeWriter().ScheduleWrite();
  Wait(Seconds(20));
  EXPECT_EQ(Read("file"), "fourth");
}

TEST_F(ImportantFileWriterTest, CallsBackAroundTheNextWriteOnly) {
  Write("file", "old");
  ImportantFileWriter writer = MakeWriter();
  std::string log;
  writer.RegisterOnNextWriteCallbacks(
      BindOnce([&] { log += Read("file"); }),
      BindOnce([&](bool success) { log += success ? " " + Read("file") : " failed"; }));
  // Without content, `WriteNow` returns before it hands over the callbacks, so they stay
  // registered for "first". That write consumes them, and "second" leaves no trace in the log.
  for (const std::optional<std::string>& text :
       {std::optional<std::string>(), {"first"}, {"second"}}) {
    writer.ScheduleWrite(BindRepeating([&] {
      EXPECT_FALSE(files_->RunsTasksInCurrentSequence());
      return text;
    }));
    Wait(Seconds(10));
    EXPECT_FALSE(writer.HasPendingWrite());
    EXPECT_EQ(Read("file"), text.value_or("old"));
  }
  EXPECT_EQ(log, "old first");
}

TEST_F(ImportantFileWriterTest, OtherContentTakesThePlaceOfAScheduledWrite) {
  ImportantFileWriter writer = MakeWriter();
  content_ = "scheduled";
  writer.ScheduleWrite();
  writer.WriteNowWithBackgroundDataProducer(
      BindOnce([] { return std::optional<std::string>("other"); }));
  EXPECT_FALSE(writer.HasPendingWrite());
  Wait(Minutes(1));
  EXPECT_EQ(Read("file"), "other");
}

TEST_F(ImportantFileWriterTest, KeepsAFailedWritePending) {
  ImportantFileWriter writer = MakeWriter();
  content_ = "text";
  // A directory that isn't empty takes the file's place, so the rename fails.
  ASSERT_TRUE(CreateDirectory(Path("file/full")));
  writer.ScheduleWrite();
  Wait(Seconds(10));
  // Nothing is scheduled any more. Only the failure flag keeps the write pending, and the next
  // successful write clears it.
  EXPECT_TRUE(writer.HasPendingWrite());
  ASSERT_TRUE(DeletePathRecursively(Path("file")));
  writer.WriteNow();
  files_->RunTasks();
  EXPECT_FALSE(writer.HasPendingWrite());
  EXPECT_EQ(Read("file"), "text");
}

TEST_F(ImportantFileWriterTest, WritesItselfWhenTheSequenceOfTheFileHasEnded) {
  ImportantFileWriter writer = MakeWriter();
  content_ = "text";
  files_->End();
  // `files_` refuses the task, so the write runs inside this call and no tasks need to be run
  // before the check.
  writer.WriteNow();
  EXPECT_EQ(Read("file"), "text");
}

TEST_F(ImportantFileWriterTest, TriesToDeleteTemporaryFilesForTwoSeconds) {
  for (const bool in_time : {true, false}) {
    ASSERT_TRUE(CreateDirectory(Path("busy/full")));
    DeleteTemporaryFileWithRetry(Path("busy"));
    // The eight attempts happen at 0, 250, ..., 1750 ms. If the directory is emptied at 1700 ms,
    // the last attempt succeeds. At 1800 ms it is too late, and "busy" stays.
    owner_->RunTasks(Milliseconds(in_time ? 1700 : 1800));
    ASSERT_TRUE(DeleteFile(Path("busy/full")));
    owner_->RunTasks(Seconds(10));
    EXPECT_EQ(PathExists(Path("busy")), !in_time);
  }
}

}  // namespace
}  // namespace base
