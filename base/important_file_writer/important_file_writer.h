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

// Replaces a file in one step: readers, and whoever starts after a crash or a power failure, find
// either all of the old content or all of the new.
//
// An object does that for data in memory which changes often. All changes within the commit
// interval cost one write, and the file work happens on another sequence:
//
//   writer_.ScheduleWrite();                            // after each change
//   if (writer_.HasPendingWrite()) writer_.WriteNow();  // before the data goes
//
// An object that goes with a write pending doesn't write.
class ImportantFileWriter {
 public:
  // Makes the file's new content, or nothing if that is impossible: the file then stays as it is.
  using DataProducer = OnceCallback<std::optional<std::string>()>;
  // Called on the owner's sequence when it is time to write. The producer runs on the sequence of
  // the file, so it owns a copy of all that it needs. Null when nothing is to be written any more.
  using Snapshot = RepeatingCallback<DataProducer()>;
  // The other way: makes the content on the owner's sequence, or nothing.
  using DataSerializer = RepeatingCallback<std::optional<std::string>()>;

  static constexpr TimeDelta kCommitInterval = Seconds(10);

  // Returns true once the file holds `data` and this has reached the disk. Otherwise the reason is
  // logged, and the file has its old content, or the new one until the next power failure. Whoever
  // else may read the old file may read the new one, unless through a group that this user can't
  // give it; a file that didn't exist is for this user alone. Blocks. The suffix ends the names of
  // metrics.
  static bool WriteFileAtomically(const FilePath& path, std::string_view data,
                                  std::string_view histogram_suffix = {});

  // `task_runner` may block. It runs all tasks that it accepts, also at shutdown; once it refuses
  // them, writes happen on the owner's sequence.
  ImportantFileWriter(FilePath path, scoped_refptr<SequencedTaskRunner> task_runner,
                      Snapshot take_snapshot, TimeDelta commit_interval = kCommitInterval,
                      std::string histogram_suffix = {});

  // Writes when the commit interval has passed since the first call after the last write.
  // What the last call says counts: with a serializer no snapshot is taken for this write.
  void ScheduleWrite(DataSerializer serializer = nullptr);

  // For the next write only, in place of earlier ones; either may be null. They run on the sequence
  // of the file, and not at all if its producer makes nothing.
  void RegisterOnNextWriteCallbacks(OnceClosure before_next_write,
                                    OnceCallback<void(bool success)> after_next_write);

  // Whether a write is scheduled, or the last one failed.
  bool HasPendingWrite() const { return scheduled_ || HasLastWriteFailed(); }
  bool HasLastWriteFailed() const { return *last_write_failed_; }

  // Takes the snapshot now, in place of a scheduled write, and has it written.
  void WriteNow();
  // The same with other content.
  void WriteNowWithBackgroundDataProducer(DataProducer producer);

 private:
  struct Write;

  void CancelScheduledWrite();
  // Null when the serializer has made nothing.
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
  // Set on the sequence of the file.
  const std::shared_ptr<std::atomic<bool>> last_write_failed_ =
      std::make_shared<std::atomic<bool>>(false);
  OneShotTimer timer_;
};

// Deletes a temporary file. If that fails, tries again up to seven times on the current sequence,
// every 250 ms, provided that it has a default runner.
void DeleteTemporaryFileWithRetry(const FilePath& path, int failed_attempts = 0);

}  // namespace base

#endif  // BASE_IMPORTANT_FILE_WRITER_IMPORTANT_FILE_WRITER_H_
