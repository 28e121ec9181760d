#ifndef BASE_IMPORTANT_FILE_WRITER_IMPORTANT_FILE_WRITER_H_
#define BASE_IMPORTANT_FILE_WRITER_IMPORTANT_FILE_WRITER_H_

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/core/time_delta.h"
#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/task/sequenced_task_runner.h"
#include "base/timer/timer.h"

namespace base {

// Replaces a file atomically: other processes, and programs that start after a crash or a power
// failure, find either all of the old content or all of the new content.
//
// An object of this class saves data that is kept in memory and changes often. It writes the file
// once for all changes within the commit interval, on another sequence:
//
//   writer_.ScheduleWrite();                            // after each change
//   if (writer_.HasPendingWrite()) writer_.WriteNow();  // before the data is destroyed
//
// The destructor doesn't write, even if a write is pending.
class ImportantFileWriter {
 public:
  // Returns the new content of the file, or std::nullopt to leave the file as it is.
  using DataProducer = OnceCallback<std::optional<std::string>()>;
  // Called when it is time to write, on the sequence that uses the `ImportantFileWriter`. Returns a
  // function that creates the new content later, on the sequence that writes the file. The returned
  // function must therefore own a copy of all data that it needs. Returns null if there is nothing
  // to write any more.
  using Snapshot = RepeatingCallback<DataProducer()>;
  // Called when it is time to write, on the sequence that uses the `ImportantFileWriter`. Returns
  // the new content, or std::nullopt to leave the file as it is.
  using DataSerializer = RepeatingCallback<std::optional<std::string>()>;

  static constexpr TimeDelta kCommitInterval = Seconds(10);

  // Replaces the content of the file by `data`. Returns true once the file and its directory have
  // been flushed to the disk. Otherwise logs the reason and returns false. Then the file has either
  // its old content, or the new content, which a power failure could still undo. Blocks.
  //
  // The new file belongs to this user. If the old file belonged to another user, that user can lose
  // access. The old file's group and everybody else can read the new file if they could read the
  // old one. But the group loses access if this process may not give files to that group. A file
  // that didn't exist before can be read by this user only.
  //
  // `histogram_suffix` is added to the names of the histograms.
  static bool WriteFileAtomically(const FilePath& path, std::string_view data,
                                  std::string_view histogram_suffix = {});

  // The file is written on `task_runner`, which must allow blocking, and must run all tasks that it
  // accepts, even at shutdown. Once it accepts no more tasks, the file is written on the calling
  // sequence.
  ImportantFileWriter(FilePath path, scoped_refptr<SequencedTaskRunner> task_runner,
                      Snapshot take_snapshot, TimeDelta commit_interval = kCommitInterval,
                      std::string histogram_suffix = {});

  // Schedules a write, unless one is scheduled already. The write happens when the commit interval
  // has passed. Then `serializer` returns the content, or `take_snapshot` if `serializer` is null.
  // If `ScheduleWrite` has been called several times, only the last `serializer` counts.
  void ScheduleWrite(DataSerializer serializer = nullptr);

  // Sets functions that are called before and after the next write, on the sequence that writes the
  // file. They replace those of an earlier call, and may be null. They aren't called if there is no
  // content to write.
  void RegisterOnNextWriteCallbacks(OnceClosure before_next_write,
                                    OnceCallback<void(bool success)> after_next_write);

  // Returns whether a write is scheduled or the last write has failed.
  bool HasPendingWrite() const { return scheduled_ || HasLastWriteFailed(); }
  bool HasLastWriteFailed() const { return *last_write_failed_; }

  // Takes the current content, as a scheduled write would do, and posts a task that writes it to
  // the file. So the file may still have its old content when this function returns. Cancels the
  // scheduled write.
  void WriteNow();
  // Posts a task that calls `producer` and writes its result to the file. Cancels the scheduled
  // write.
  void WriteNowWithBackgroundDataProducer(DataProducer producer);

 private:
  struct Write;

  void CancelScheduledWrite();
  // Returns a function that returns the content to write, or null if there is nothing to write.
  DataProducer GetProducer();

  const FilePath path_;
  const scoped_refptr<SequencedTaskRunner> task_runner_;
  const Snapshot take_snapshot_;
  const TimeDelta commit_interval_;
  const std::string histogram_suffix_;
  DataSerializer serializer_;
  OnceClosure before_next_write_;
  OnceCallback<void(bool)> after_next_write_;
  bool scheduled_ = false;
  // This flag is set on the sequence that writes the file, and read on the sequence that uses this
  // object.
  const std::shared_ptr<std::atomic<bool>> last_write_failed_ =
      std::make_shared<std::atomic<bool>>(false);
  OneShotTimer timer_;
};

// Deletes a temporary file. If that fails, tries again up to seven times, every 250 ms, in tasks on
// the current sequence. Tries only once if the calling thread has no default task runner.
void DeleteTemporaryFileWithRetry(const FilePath& path, int failed_attempts = 0);

}  // namespace base

#endif  // BASE_IMPORTANT_FILE_WRITER_IMPORTANT_FILE_WRITER_H_
