#include "platform/http/download_session.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <set>
#include <utility>

#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/strings/string_number_conversions.h"
#include "base/system/identifiers.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"
#include "platform/http/http_transfer.h"

namespace platform {
namespace {

constexpr char kRecordExtension[] = ".task";
constexpr int kHttpPartialContent = 206;

}  // namespace

struct DownloadSession::Task {
  // Reads a task from its record. Returns null if the file isn't a valid record, for example
  // because a process crashed while it wrote the file.
  static std::unique_ptr<Task> Read(const base::FilePath& record) {
    std::string text;
    if (!base::ReadFileToString(record, &text)) return nullptr;
    const std::optional<base::Value::Dict> fields = base::JSONReader::ReadDict(text, 0);
    if (!fields) return nullptr;
    const std::string* url = fields->FindString("url");
    const std::optional<int64_t> max_size = base::ValueToInt64(fields->Find("max_size"));
    const std::optional<int64_t> created = base::ValueToInt64(fields->Find("created"));
    if (!url || !max_size || *max_size < 0 || !created) return nullptr;
    return std::make_unique<Task>(
        Task{record, *url, *max_size, base::Time::FromInternalValue(*created)});
  }

  bool Write() const {
    const std::optional<std::string> text =
        base::WriteJson(base::Value::Dict()
                            .Set("url", url)
                            .Set("max_size", base::Int64ToValue(max_size))
                            .Set("created", base::Int64ToValue(created.ToInternalValue())));
    return text && base::WriteFile(record, *text);
  }

  void DeleteFiles() const {
    base::DeleteFile(record);
    base::DeleteFile(partial_file());
  }

  base::FilePath partial_file() const { return record.ReplaceExtension("partial"); }
  base::TimeDelta age() const { return base::Time::Now() - created; }

  base::FilePath record;
  std::string url;
  int64_t max_size = 0;
  base::Time created;

  std::unique_ptr<HttpTransfer> transfer;
  int64_t offset = 0;  // The size of the partial file when `transfer` began.
  int64_t received_bytes = 0;
  int64_t expected_bytes = -1;
};

DownloadSession::DownloadSession(base::FilePath directory, base::TimeDelta resource_timeout,
                                 Delegate& delegate)
    : directory_(std::move(directory)), resource_timeout_(resource_timeout), delegate_(delegate) {
  LoadTasks();
}

DownloadSession::~DownloadSession() = default;

void DownloadSession::LoadTasks() {
  std::set<base::FilePath> strays;
  base::FileEnumerator(directory_, /*recursive=*/false, base::FileEnumerator::FILES)
      .ForEach([&](const base::FilePath& file) { strays.insert(file); });
  for (const base::FilePath& file : std::set(strays)) {
    std::unique_ptr<Task> task =
        file.FinalExtension() == kRecordExtension ? Task::Read(file) : nullptr;
    if (!task || tasks_.contains(task->url)) continue;
    strays.erase(task->record);
    strays.erase(task->partial_file());
    Launch(std::move(task));
  }
  for (const base::FilePath& file : strays) base::DeleteFile(file);
}

std::vector<std::string> DownloadSession::TaskUrls() const {
  std::vector<std::string> urls;
  for (const auto& [url, task] : tasks_) urls.push_back(url);
  return urls;
}

bool DownloadSession::StartTask(const std::string& url, int64_t max_size) {
  CHECK(!tasks_.contains(url));
  const base::FilePath record =
      directory_.Append(base::Token::CreateRandom().ToString() + kRecordExtension);
  auto task = std::make_unique<Task>(Task{record, url, max_size, base::Time::Now()});
  return base::CreateDirectory(directory_) && task->Write() && Launch(std::move(task));
}

void DownloadSession::CancelTask(const std::string& url) {
  if (const auto found = tasks_.find(url); found != tasks_.end())
    End(*found->second, kHttpErrorCancelled);
}

bool DownloadSession::Launch(std::unique_ptr<Task> task) {
  if (!Transfer(*task)) {
    task->DeleteFiles();
    return false;
  }
  const std::string url = task->url;
  tasks_.emplace(url, std::move(task));
  return true;
}

bool DownloadSession::Transfer(Task& task) {
  base::File file(task.partial_file(), base::File::FLAG_OPEN_ALWAYS | base::File::FLAG_WRITE);
  if (!file.IsValid()) return false;
  task.received_bytes = task.offset = file.Seek(base::File::FROM_END, 0);
  if (task.offset < 0) return false;

  HttpRequest request = {.url = task.url,
                         .max_body_size = task.max_size,
                         .destination = base::ScopedFD(file.TakePlatformFile()),
                         .settings = {.timeouts = {.slow_transfer = resource_timeout_}}};
  if (task.offset) request.headers["Range"] = "bytes=" + base::NumberToString(task.offset) + "-";
  // The callbacks can't run after `task` is destroyed: `task` owns the transfer, and destroying the
  // transfer cancels its callbacks.
  task.transfer = StartHttpTransfer(
      std::move(request),
      {.response_started = base::BindOnce(&DownloadSession::OnResponseStarted,
                                          base::Unretained(this), std::ref(task)),
       .progress = base::BindRepeating(&DownloadSession::OnProgress, base::Unretained(this),
                                       std::ref(task)),
       .complete = base::BindOnce([this, &task](HttpResult result) { End(task, result.error); })});
  return true;
}

void DownloadSession::OnResponseStarted(Task& task, int status, int64_t content_length) {
  if (task.offset && status != kHttpPartialContent) {
    // The server sends the whole file instead of only the missing bytes. Start again with a new
    // partial file, since the transfer thread may still write to the old one.
    task.transfer.reset();
    if (!base::DeleteFile(task.partial_file()) || !Transfer(task)) End(task, kHttpErrorCannotWrite);
    return;
  }
  if (content_length > task.max_size - task.offset) return End(task, kHttpErrorTooLarge);
  task.expected_bytes = content_length < 0 ? -1 : task.offset + content_length;
}

void DownloadSession::OnProgress(Task& task, int64_t body_size) {
  task.received_bytes = task.offset + body_size;
  if (task.received_bytes > task.max_size) return End(task, kHttpErrorTooLarge);
  if (task.age() > resource_timeout_) return End(task, kHttpErrorTimedOut);
  // Passes a copy of the URL: the delegate may cancel the task, which destroys `task`.
  if (body_size) delegate_.OnTaskProgress(std::string(task.url));
}

void DownloadSession::End(Task& task, int error) {
  const auto owner = tasks_.extract(task.url);
  task.transfer.reset();
  delegate_.OnTaskEnded({.url = task.url,
                         .error = error,
                         .file = error ? base::FilePath() : task.partial_file(),
                         .received_bytes = task.received_bytes,
                         .expected_bytes = task.expected_bytes,
                         .duration = std::max(task.age(), base::TimeDelta())});
  task.DeleteFiles();
}

}  // namespace platform
