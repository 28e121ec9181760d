/*
 * Both ways to set up the process-wide thread pool end in `StartThreadPool`, which creates the
 * instance and only then starts it.
 */
#include "lumet/updater/app/thread_pool.h"

#include <algorithm>

#include "base/system/sys_info.h"
#include "base/task/thread_pool_instance.h"

namespace updater {
namespace {

void StartThreadPool(const std::string& name, size_t threads) {
  base::ThreadPoolInstance::Create(name);
  base::ThreadPoolInstance::Get()->Start(base::ThreadPoolInstance::InitParams(threads));
}

}  // namespace

void InitializeThreadPool(const std::string& name) {
  // With one processor this is 0, which is raised to 3 below; with eight, it stays 7.
  const auto others = static_cast<size_t>(base::NumberOfProcessors() - 1);
  StartThreadPool(name, std::max<size_t>(others, 3));
}

ScopedThreadPool::ScopedThreadPool(const std::string& name, size_t threads) {
  StartThreadPool(name, threads);
}

ScopedThreadPool::~ScopedThreadPool() { base::ThreadPoolInstance::Set(nullptr); }

}  // namespace updater
