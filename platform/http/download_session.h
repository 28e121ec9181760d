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

// Downloads that outlive their process. Each task is a record and a partial file in a directory. A
// later session on that directory takes the tasks up again, asking for the missing range; nothing
// moves while there is no session. The directory belongs to one session at a time.
//
// Nothing notices when a file changes on the server in between: check what arrives.
//
// Belongs to one sequence, which may block. Destroying it interrupts its tasks and keeps them.
class DownloadSession {
 public:
  struct Outcome {
    std::string url;
    // A network error of http_transfer.h, or 0 when a response has come whole, whatever its status.
    int error = 0;
    base::FilePath file;  // Empty after an error. Deleted unless the delegate moves it away.
    int64_t received_bytes = 0;
    int64_t expected_bytes = -1;
    base::TimeDelta duration;  // Since the task was made, in whichever process.
  };

  // Told on the session's sequence. It may call the session, but not destroy it.
  class Delegate {
   public:
    virtual void OnTaskProgress(const std::string& url) = 0;
    // The task is gone by now.
    virtual void OnTaskEnded(const Outcome& outcome) = 0;

   protected:
    ~Delegate() = default;
  };

  // Resumes the tasks that it finds; the delegate, which lives longer, hears of them later. A task
  // that is older than `resource_timeout` ends with `kHttpErrorTimedOut` when it next moves.
  DownloadSession(base::FilePath directory, base::TimeDelta resource_timeout, Delegate& delegate);
  DownloadSession(const DownloadSession&) = delete;
  DownloadSession& operator=(const DownloadSession&) = delete;
  ~DownloadSession();

  std::vector<std::string> TaskUrls() const;

  // There must be no task for the URL yet. A body of more than `max_size` bytes is an error. False
  // when the task's files can't be made.
  [[nodiscard]] bool StartTask(const std::string& url, int64_t max_size);

  // Ends the task, if there is one, with `kHttpErrorCancelled` before it returns.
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
  std::map<std::string, std::unique_ptr<Task>> tasks_;  // By URL.
};

}  // namespace platform

#endif  // PLATFORM_HTTP_DOWNLOAD_SESSION_H_
