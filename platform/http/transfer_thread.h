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

// The thread that runs all exchanges of a process. The public functions may be called on any other
// thread.
class TransferThread : private base::PlatformThread::Delegate {
 public:
  using Id = uint64_t;

  // Returns the only instance. Its thread starts with the first exchange and runs until the process
  // exits.
  static TransferThread& Get();

  Id Start(std::unique_ptr<Exchange> exchange);

  // Aborts the exchange soon. Until then, its listener may still be called. Does nothing if the
  // exchange has already ended.
  void Abandon(Id id);

 private:
  using Exchanges = std::map<Id, std::unique_ptr<Exchange>>;

  TransferThread() = default;
  ~TransferThread() override = default;

  bool EnsureRunning();
  void Stop();

  void ThreadMain() override;
  // Starts and aborts the exchanges for which `Start` and `Abandon` were called. Returns false if
  // the thread has to end.
  bool TakeOrders();
  void FinishThoseThatAreDone();
  void SuperviseAll();
  std::unique_ptr<Exchange> Remove(Id id);

  base::Lock lock_;
  Id last_id_ = 0;
  Exchanges to_start_;
  std::vector<Id> to_abandon_;
  bool has_to_end_ = false;
  // These members are set before the thread starts, so the thread reads them without holding the
  // lock.
  CURLM* multi_ = nullptr;
  pid_t process_ = 0;
  base::PlatformThreadHandle thread_;

  Exchanges running_;  // Used only on the transfer thread.
};

}  // namespace platform

#endif  // PLATFORM_HTTP_TRANSFER_THREAD_H_
