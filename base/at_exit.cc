#include "base/at_exit.h"

#include <atomic>

#include "base/functional/bind.h"

namespace base {
namespace {

std::atomic<AtExitManager*> g_current_manager = nullptr;

AtExitManager& CurrentManager() {
  AtExitManager* manager = g_current_manager.load(std::memory_order_acquire);
  CHECK(manager);
  return *manager;
}

}  // namespace

AtExitManager::AtExitManager() : next_manager_(g_current_manager.exchange(this)) {}

AtExitManager::~AtExitManager() {
  CHECK(&CurrentManager() == this);
  ProcessCallbacksNow();
  g_current_manager.store(next_manager_, std::memory_order_release);
}

void AtExitManager::RegisterCallback(void (*function)(void*), void* parameter) {
  AtExitManager& manager = CurrentManager();
  OnceClosure callback = BindOnce(function, parameter);
  AutoLock lock(manager.lock_);
  manager.callbacks_.push_back(std::move(callback));
}

void AtExitManager::ProcessCallbacksNow() {
  AtExitManager& manager = CurrentManager();
  CircularDeque<OnceClosure> callbacks;
  {
    AutoLock lock(manager.lock_);
    callbacks.swap(manager.callbacks_);
  }
  while (!callbacks.empty()) callbacks.pop_back().Run();
}

}  // namespace base
