/*
 * Keeps one registration for each pair of provider and task runner in a sorted set behind a lock.
 * The order of the set does two jobs: it finds duplicates, and it groups the providers for
 * `GetDumpProviders`.
 */
#include "base/trace_event/memory_dump/memory_dump_manager.h"

#include <utility>

#include "base/trace_event/memory_dump/allow_lists.h"

namespace base::trace_event {

// The check reads the member `name`, since the parameter has been moved from. This relies on
// `name` being declared before `allowed_in_background_mode`.
MemoryDumpProviderInfo::MemoryDumpProviderInfo(MemoryDumpProvider* provider, std::string name,
                                               scoped_refptr<SequencedTaskRunner> task_runner,
                                               uint8_t options)
    : provider(provider),
      options(options),
      name(std::move(name)),
      task_runner(std::move(task_runner)),
      allowed_in_background_mode(IsMemoryDumpProviderInAllowList(this->name)) {}

MemoryDumpManager* MemoryDumpManager::GetInstance() {
  // Never deleted, so it can still be used while the process exits.
  static auto* const instance = new MemoryDumpManager;
  return instance;
}

void MemoryDumpManager::RegisterDumpProvider(MemoryDumpProvider* provider, std::string name,
                                             scoped_refptr<SequencedTaskRunner> task_runner,
                                             uint8_t options) {
  const auto info = MakeRefCounted<MemoryDumpProviderInfo>(provider, std::move(name),
                                                           std::move(task_runner), options);
  const AutoLock hold(lock_);
  // For a duplicate, the set keeps the first registration with its name and options.
  providers_.insert(info);
}

std::vector<scoped_refptr<MemoryDumpProviderInfo>> MemoryDumpManager::GetDumpProviders() const {
  const AutoLock hold(lock_);
  // Copies the references, so that callers can go through them without the lock.
  return {providers_.begin(), providers_.end()};
}

bool MemoryDumpManager::Order::operator()(const scoped_refptr<MemoryDumpProviderInfo>& a,
                                          const scoped_refptr<MemoryDumpProviderInfo>& b) const {
  const auto key = [](const MemoryDumpProviderInfo& info) {
    return std::pair(reinterpret_cast<uintptr_t>(info.task_runner.get()),
                     reinterpret_cast<uintptr_t>(info.provider.get()));
  };
  // Descending order puts null, which converts to 0, behind all other task runners.
  return key(*a) > key(*b);
}

}  // namespace base::trace_event
