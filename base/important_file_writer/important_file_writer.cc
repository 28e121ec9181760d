#include "base/important_file_writer/important_file_writer.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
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

// Returns the names of the two histograms in which a value is recorded: one for this kind of file,
// whose name ends with `suffix`, and one for all files.
std::array<std::string, 2> HistogramNames(const std::string& name, std::string_view suffix) {
  return {suffix.empty() ? name : JoinString({name, suffix}, "."), name + ".All"};
}

void RecordTime(const char* name, std::string_view suffix, const ElapsedTimer& timer) {
  const TimeDelta time = timer.Elapsed();
  for (const std::string& full_name : HistogramNames(name, suffix))
    UmaHistogramTimes(full_name, time);
}

bool KeepReaders(const FilePath& old_file, const File& new_file) {
  struct stat old_info;
  if (File::Stat(old_file, &old_info) != 0) return true;
  const int fd = new_file.GetPlatformFile();
  // The new file should belong to the same group as the old one. If this process may not change the
  // group, the file keeps the group with which it was created. The members of that group must not
  // get access.
  const mode_t group_rights = fchown(fd, -1, old_info.st_gid) == 0 ? 0040 : 0;
  return fchmod(fd, 0600 | (old_info.st_mode & (group_rights | 0004))) == 0;
}

bool WriteInChunks(File& file, std::string_view data) {
  while (!data.empty()) {
    const std::string_view chunk = data.substr(0, kMaxChunk);
    if (!file.WriteAtCurrentPosAndCheck(AsByteSpan(chunk))) return false;
    data.remove_prefix(chunk.size());
  }
  return true;
}

void ReportFailure(const FilePath& path) { PLOG(ERROR) << "Cannot write " << path; }

// Renames a complete temporary file to `path`.
bool MoveIntoPlace(const FilePath& temporary_path, const FilePath& path) {
  if (!ReplaceFile(temporary_path, path, nullptr)) {
    ReportFailure(path);
    DeleteTemporaryFileWithRetry(temporary_path);
    return false;
  }
  // Flushes the directory, since it contains the new name.
  const bool is_flushed = File(path.DirName(), File::FLAG_OPEN | File::FLAG_READ).Flush();
  PLOG_IF(ERROR, !is_flushed) << "Cannot flush the directory of " << path;
  return is_flushed;
}

}  // namespace

// Holds everything that is needed to write the file once. `Run` is called on the sequence that
// writes the file.
struct ImportantFileWriter::Write {
  void Run() {
    const std::optional<std::string> data = std::move(producer).Run();
    if (!data) return;
    if (before) std::move(before).Run();
    const bool success = WriteFileAtomically(path, *data, histogram_suffix);
    *failed = !success;
    if (after) std::move(after).Run(success);
  }

  FilePath path;
  std::string histogram_suffix;
  DataProducer producer;
  OnceClosure before;
  OnceCallback<void(bool)> after;
  std::shared_ptr<std::atomic<bool>> failed;
};

bool ImportantFileWriter::WriteFileAtomically(const FilePath& path, std::string_view data,
                                              std::string_view histogram_suffix) {
  const ElapsedTimer timer;
  FilePath temporary_path;
  File file = CreateAndOpenTemporaryFileInDir(path.DirName(), &temporary_path);
  if (!file.IsValid() || !KeepReaders(path, file) || !WriteInChunks(file, data) || !file.Flush()) {
    ReportFailure(path);
    if (file.IsValid()) DeleteTemporaryFileWithRetry(temporary_path);
    return false;
  }
  const bool success = MoveIntoPlace(temporary_path, path);
  RecordTime("ImportantFile.WriteDuration", histogram_suffix, timer);
  return success;
}

ImportantFileWriter::ImportantFileWriter(FilePath path,
                                         scoped_refptr<SequencedTaskRunner> task_runner,
                                         Snapshot take_snapshot, TimeDelta commit_interval,
                                         std::string histogram_suffix)
    : path_(std::move(path)),
      task_runner_(std::move(task_runner)),
      take_snapshot_(std::move(take_snapshot)),
      commit_interval_(commit_interval),
      histogram_suffix_(std::move(histogram_suffix)) {}

void ImportantFileWriter::ScheduleWrite(DataSerializer serializer) {
  serializer_ = std::move(serializer);
  scheduled_ = true;
  if (!timer_.IsRunning())
    timer_.Start(FROM_HERE, commit_interval_,
                 BindOnce(&ImportantFileWriter::WriteNow, Unretained(this)));
}

void ImportantFileWriter::RegisterOnNextWriteCallbacks(OnceClosure before_next_write,
                                                       OnceCallback<void(bool)> after_next_write) {
  before_next_write_ = std::move(before_next_write);
  after_next_write_ = std::move(after_next_write);
}

void ImportantFileWriter::WriteNow() {
  const ElapsedTimer timer;
  DataProducer producer = GetProducer();
  CancelScheduledWrite();
  if (!producer) return;
  RecordTime("ImportantFile.SerializationDuration", histogram_suffix_, timer);
  WriteNowWithBackgroundDataProducer(std::move(producer));
}

void ImportantFileWriter::WriteNowWithBackgroundDataProducer(DataProducer producer) {
  CancelScheduledWrite();

  auto write = std::make_unique<Write>(Write{path_, histogram_suffix_, std::move(producer),
                                             std::move(before_next_write_),
                                             std::move(after_next_write_), last_write_failed_});
  // `PostTask` gets a copy of `task`. If the task runner accepts no more tasks, this copy is lost,
  // but `task` itself can still run here.
  const RepeatingClosure task = BarrierClosure(1, BindOnce(&Write::Run, std::move(write)));
  if (!task_runner_->PostTask(FROM_HERE, task)) task.Run();
}

void ImportantFileWriter::CancelScheduledWrite() {
  timer_.Stop();
  scheduled_ = false;
  serializer_ = nullptr;
}

ImportantFileWriter::DataProducer ImportantFileWriter::GetProducer() {
  if (!serializer_) return take_snapshot_.Run();
  std::optional<std::string> data = serializer_.Run();
  if (!data) return nullptr;
  const auto size = static_cast<int32_t>(std::min<size_t>(data->size(), INT32_MAX));
  for (const std::string& name :
       HistogramNames("ImportantFile.SerializationSize", histogram_suffix_))
    UmaHistogramCounts10M(name, size);
  return BindOnce([](std::optional<std::string> data) { return data; }, std::move(data));
}

void DeleteTemporaryFileWithRetry(const FilePath& path, int failed_attempts) {
  if (DeleteFile(path) || ++failed_attempts == kMaxDeleteAttempts ||
      !SequencedTaskRunner::HasCurrentDefault())
    return;
  SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
      FROM_HERE, BindOnce(&DeleteTemporaryFileWithRetry, path, failed_attempts), kDeleteRetryDelay);
}

}  // namespace base
