#ifndef PLATFORM_HTTP_TRANSFER_THREAD_H_
#define PLATFORM_HTTP_TRANSFER_THREAD_H_

#include <curl/curl.h>
#include <stdint.h>

#include <map>
#include <memory>
#include <vector>

#include "base/core/lock.h"
#include "base/threading/platform_thread.h"
#include "platform/http/exchange.h"

namespace platform {

// The thread on which all exchanges of a process take place. May be used on any other.
class TransferThread : private base::PlatformThread::Delegate {
 public:
  using Id = uint64_t;

  // The thread runs from the first exchange until the process exits.
  static TransferThread& Get();

  Id Start(std::unique_ptr<Exchange> exchange);

  // Drops the exchange without finishing it, unless it is over.
  void Abandon(Id id);

 private:
  using Exchanges = std::map<Id, std::unique_ptr<Exchange>>;

  TransferThread() = default;
  ~TransferThread() override = default;

  bool EnsureRunning();
  void Stop();

  void ThreadMain() override;
  // False when the thread has to end.
  bool TakeOrders();
  void FinishThoseThatAreDone();
  void SuperviseAll();
  std::unique_ptr<Exchange> Remove(Id id);

  base::Lock lock_;
  Id last_id_ = 0;
  Exchanges to_start_;
  std::vector<Id> to_abandon_;
  bool has_to_end_ = false;
  // Set before the thread starts.
  CURLM* multi_ = nullptr;
  pid_t process_ = 0;
  base::PlatformThreadHandle thread_;

  Exchanges running_;  // The thread's own.
};

}  // namespace platform

#endif  // PLATFORM_HTTP_TRANSFER_THREAD_H_
