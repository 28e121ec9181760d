#ifndef LUMET_UPDATER_APP_THREAD_POOL_H_
#define LUMET_UPDATER_APP_THREAD_POOL_H_

#include <stddef.h>

#include <string>

namespace updater {

// Creates and starts the thread pool of this process. It has one thread less than the machine has
// processors, but at least three.
void InitializeThreadPool(const std::string& name);

// Creates and starts the thread pool. The destructor waits for the tasks that must not be skipped,
// and deletes the pool.
class [[nodiscard]] ScopedThreadPool {
 public:
  explicit ScopedThreadPool(const std::string& name) { InitializeThreadPool(name); }
  ScopedThreadPool(const std::string& name, size_t threads);
  ScopedThreadPool(const ScopedThreadPool&) = delete;
  ScopedThreadPool& operator=(const ScopedThreadPool&) = delete;
  ~ScopedThreadPool();
};

}  // namespace updater

#endif  // LUMET_UPDATER_APP_THREAD_POOL_H_
