#ifndef LUMET_UPDATER_APP_THREAD_POOL_H_
#define LUMET_UPDATER_APP_THREAD_POOL_H_

#include <stddef.h>

#include <string>

namespace updater {

// Creates and starts the thread pool of this process. The number of its foreground threads is the
// number of processors minus one, but at least three.
void InitializeThreadPool(const std::string& name);

// Creates and starts the thread pool of this process, and deletes it at the end of the scope. The
// destructor waits until the running tasks have finished. Tasks that haven't started yet are
// dropped, unless they were posted with `kBlockShutdown` and without a delay (see
// `base::TaskShutdownBehavior`).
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
