#ifndef PLATFORM_HTTP_DOWNLOAD_SESSION_H_
#define PLATFORM_HTTP_DOWNLOAD_SESSION_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/core/time_delta.h"
#include "base/files/file_path.h"

namespace platform {

// Downloads files. A download that is interrupted by the end of the process can continue in another
// process: the session keeps each task in a directory, as a record and a partial file. A later
// session with the same directory resumes these tasks, and requests only the missing bytes. Two
// sessions must not use the same directory at the same time.
//
// The session doesn't notice if a file on the server changes before its download is resumed. The
// caller has to check the content, for example by its hash.
//
// A session must be used on one sequence, which may block. Destroying the session interrupts its
// tasks, but keeps their files.
class DownloadSession {
 public:
  struct Outcome {
    std::string url;
    // A network error of http_transfer.h, or 0 if a complete response has arrived, whatever its
    // HTTP status.
    int error = 0;
    // The downloaded file, or empty after an error. The session deletes it after `OnTaskEnded`,
    // unless the delegate has moved it.
    base::FilePath file;
    int64_t received_bytes = 0;
    int64_t expected_bytes = -1;
    // The time since `StartTask`, which an earlier process may have called.
    base::TimeDelta duration;
  };

  // The session calls these functions on its own sequence. They may call functions of the session,
  // but must not destroy it.
  class Delegate {
   public:
    virtual void OnTaskProgress(const std::string& url) = 0;
    // The session has already forgotten the task, so this function may start a new one for the same
    // URL.
    virtual void OnTaskEnded(const Outcome& outcome) = 0;

   protected:
    ~Delegate() = default;
  };

  // Resumes the tasks that it finds in `directory`. `delegate` must outlive the session, and isn't
  // called before the constructor has returned. A task that was started more than
  // `resource_timeout` ago ends with `kHttpErrorTimedOut` when it next makes progress. If a server
  // sends nothing, the session waits for `resource_timeout`. Cancel the task if that is too long.
  DownloadSession(base::FilePath directory, base::TimeDelta resource_timeout, Delegate& delegate);
  DownloadSession(const DownloadSession&) = delete;
  DownloadSession& operator=(const DownloadSession&) = delete;
  ~DownloadSession();

  std::vector<std::string> TaskUrls() const;

  // Starts to download `url`, for which there must be no task yet. The task ends with an error if
  // the response's body has more than `max_size` bytes. Returns false if the task's files can't be
  // created.
  [[nodiscard]] bool StartTask(const std::string& url, int64_t max_size);

  // If there is a task for `url`, ends it with `kHttpErrorCancelled`. `OnTaskEnded` is called
  // before this function returns.
  void CancelTask(const std::string& url);

 private:
  struct Task;

  void LoadTasks();
  bool Launch(std::unique_ptr<Task> task);
  bool Transfer(Task& task);
  void OnResponseStarted(Task& task, int status, int64_t content_length);
  void OnProgress(Task& task, int64_t body_size);
  void End(Task& task, int error);

  const base::FilePath directory_;
  const base::TimeDelta resource_timeout_;
  Delegate& delegate_;
  std::map<std::string, std::unique_ptr<Task>> tasks_;  // The keys are URLs.
};

}  // namespace platform

#endif  // PLATFORM_HTTP_DOWNLOAD_SESSION_H_
