#include "base/important_file_writer/important_file_writer.h"

#include <sys/stat.h>

#include <utility>

#include "base/core/histogram_functions.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/strings/string_util.h"
#include "base/time/elapsed_timer.h"

namespace base {
namespace {

constexpr size_t kMaxChunk = 8 << 20;
constexpr int kMaxDeleteAttempts = 8;
constexpr TimeDelta kDeleteRetryDelay = Milliseconds(250);

void RecordTime(std::string_view name, const ElapsedTimer& timer) {
  const TimeDelta time = timer.Elapsed();
  UmaHistogramTimes(name, time);
  UmaHistogramTimes(std::string(name) + ".All", time);
}

bool KeepReaders(const FilePath& old_file, const File& new_file) {
  int mode;
  return !GetPosixFilePermissions(old_file, &mode) ||
         fchmod(new_file.GetPlatformFile(), 0600 | (mode & 0044)) == 0;
}

bool WriteInChunks(File& file, std::string_view data) {
  while (!data.empty()) {
    const std::string_view chunk = data.substr(0, kMaxChunk);
    if (!file.WriteAtCurrentPosAndCheck(AsByteSpan(chunk))) return false;
    data.remove_prefix(chunk.size());
  }
  return true;
}

void WriteProducedData(const FilePath& path, ImportantFileWriter::DataProducer producer,
                       const std::shared_ptr<std::atomic<bool>>& failed) {
  if (const std::optional<std::string> data = std::move(producer).Run())
    *failed = !ImportantFileWriter::WriteFileAtomically(path, *data);
}

}  // namespace

bool ImportantFileWriter::WriteFileAtomically(const FilePath& path, std::string_view data) {
  const ElapsedTimer timer;
  const FilePath directory = path.DirName();
  FilePath temporary_path;
  File file = CreateAndOpenTemporaryFileInDir(directory, &temporary_path);
  if (!file.IsValid() || !KeepReaders(path, file) || !WriteInChunks(file, data) || !file.Flush() ||
      !ReplaceFile(temporary_path, path, nullptr)) {
    PLOG(ERROR) << "Cannot write " << path;
    if (file.IsValid()) DeleteTemporaryFileWithRetry(temporary_path);
    return false;
  }
  // The new name has to reach the disk, too.
  if (!File(directory, File::FLAG_OPEN | File::FLAG_READ).Flush()) {
    PLOG(ERROR) << "Cannot flush the directory of " << path;
    return false;
  }
  RecordTime("ImportantFile.WriteDuration", timer);
  return true;
}

ImportantFileWriter::ImportantFileWriter(FilePath path,
                                         scoped_refptr<SequencedTaskRunner> task_runner,
                                         Snapshot take_snapshot, TimeDelta commit_interval)
    : path_(std::move(path)),
      task_runner_(std::move(task_runner)),
      take_snapshot_(std::move(take_snapshot)),
      commit_interval_(commit_interval) {}

void ImportantFileWriter::ScheduleWrite() {
  scheduled_ = true;
  if (!timer_.IsRunning())
    timer_.Start(FROM_HERE, commit_interval_,
                 BindOnce(&ImportantFileWriter::WriteNow, Unretained(this)));
}

void ImportantFileWriter::WriteNow() {
  timer_.Stop();
  scheduled_ = false;
  const ElapsedTimer timer;
  DataProducer producer = take_snapshot_.Run();
  RecordTime("ImportantFile.SerializationDuration", timer);

  // A refused task is lost, so a copy stays here.
  const RepeatingClosure write = BarrierClosure(
      1, BindOnce(&WriteProducedData, path_, std::move(producer), last_write_failed_));
  if (!task_runner_->PostTask(FROM_HERE, write)) write.Run();
}

void DeleteTemporaryFileWithRetry(const FilePath& path, int failed_attempts) {
  if (DeleteFile(path) || ++failed_attempts == kMaxDeleteAttempts ||
      !SequencedTaskRunner::HasCurrentDefault())
    return;
  SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
      FROM_HERE, BindOnce(&DeleteTemporaryFileWithRetry, path, failed_attempts), kDeleteRetryDelay);
}

}  // namespace base
