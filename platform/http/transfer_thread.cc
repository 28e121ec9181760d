#include "platform/http/transfer_thread.h"

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <limits>

namespace platform {
namespace {

constexpr int kSupervisionIntervalMs = 125;

// Writing to a connection that the server has closed can raise SIGPIPE, which would end the
// process. libcurl tries to prevent this signal, but can't in every case.
void BlockBrokenPipeSignal() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace

TransferThread& TransferThread::Get() {
  static TransferThread& thread = *new TransferThread;
  return thread;
}

TransferThread::Id TransferThread::Start(std::unique_ptr<Exchange> exchange) {
  const base::AutoLock lock(lock_);
  const Id id = ++last_id_;
  if (EnsureRunning()) {
    to_start_.emplace(id, std::move(exchange));
    curl_multi_wakeup(multi_);
  } else {
    exchange->Finish(CURLE_FAILED_INIT);
  }
  return id;
}

void TransferThread::Abandon(Id id) {
  const base::AutoLock lock(lock_);
  if (thread_.is_null() || to_start_.erase(id) > 0) return;
  to_abandon_.push_back(id);
  curl_multi_wakeup(multi_);
}

bool TransferThread::EnsureRunning() {
  if (!thread_.is_null()) return true;
  if (!multi_ && curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK) multi_ = curl_multi_init();
  process_ = getpid();
  if (!multi_ ||
      !base::PlatformThread::CreateWithType(0, this, &thread_, base::ThreadType::kDefault))
    return false;
  // Stops the thread when the process exits, before OpenSSL frees the tables that the thread may
  // still be using. OpenSSL frees them in an exit handler too. Exit handlers run in reverse order,
  // and this one is registered after OpenSSL's.
  atexit([] { Get().Stop(); });
  return true;
}

void TransferThread::Stop() {
  if (getpid() != process_) return;  // A forked child process doesn't have the thread.
  {
    const base::AutoLock lock(lock_);
    has_to_end_ = true;
    curl_multi_wakeup(multi_);
  }
  base::PlatformThread::Join(thread_);
}

void TransferThread::ThreadMain() {
  base::PlatformThread::SetName("Network");
  BlockBrokenPipeSignal();
  while (TakeOrders()) {
    int unfinished = 0;
    curl_multi_perform(multi_, &unfinished);
    FinishThoseThatAreDone();
    SuperviseAll();
    curl_multi_poll(multi_, nullptr, 0,
                    running_.empty() ? std::numeric_limits<int>::max() : kSupervisionIntervalMs,
                    nullptr);
  }
}

bool TransferThread::TakeOrders() {
  Exchanges to_start;
  std::vector<Id> to_abandon;
  {
    const base::AutoLock lock(lock_);
    if (has_to_end_) return false;
    to_start.swap(to_start_);
    to_abandon.swap(to_abandon_);
  }
  for (const Id id : to_abandon) Remove(id);
  for (auto& [id, exchange] : to_start) {
    if (const CURLcode code = exchange->Prepare(); code != CURLE_OK)
      exchange->Finish(code);
    else if (curl_multi_add_handle(multi_, exchange->handle()) != CURLM_OK)
      exchange->Finish(CURLE_FAILED_INIT);
    else
      running_.emplace(id, std::move(exchange));
  }
  return true;
}

void TransferThread::FinishThoseThatAreDone() {
  int left = 0;
  while (const CURLMsg* const message = curl_multi_info_read(multi_, &left)) {
    if (message->msg != CURLMSG_DONE) continue;
    const CURLcode code = message->data.result;
    const auto done = std::ranges::find(running_, message->easy_handle,
                                        [](const auto& entry) { return entry.second->handle(); });
    Remove(done->first)->Finish(code);
  }
}

void TransferThread::SuperviseAll() {
  const base::TimeTicks now = base::TimeTicks::Now();
  for (auto next = running_.begin(); next != running_.end();) {
    const auto& [id, exchange] = *next++;
    if (const CURLcode code = exchange->Supervise(now); code != CURLE_OK) Remove(id)->Finish(code);
  }
}

std::unique_ptr<Exchange> TransferThread::Remove(Id id) {
  Exchanges::node_type entry = running_.extract(id);
  if (!entry) return nullptr;
  curl_multi_remove_handle(multi_, entry.mapped()->handle());
  return std::move(entry.mapped());
}

}  // namespace platform
