#ifndef LUMET_UPDATER_APP_THREAD_POOL_H_
#define LUMET_UPDATER_APP_THREAD_POOL_H_

#include <stddef.h>

#include <string>

namespace updater {

// Makes and starts the process's thread pool, with a thread for each processor but one, and at
// least three.
void InitializeThreadPool(const std::string& name);

// The same for a scope, at whose end the pool finishes what it has to and goes.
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
