/*
 * Looks an address up in the generated modules, then in the native ones, and creates a module only
 * if both fail. Only the generated modules need a lock, since other threads may add to them during
 * a look-up.
 */
#include "base/profiler/module_cache.h"

#include <utility>

#include "base/profiler/native_module.h"

namespace base {

const ModuleCache::Module* ModuleCache::GetModuleForAddress(uintptr_t address) {
  {
    const AutoLock hold(non_native_modules_lock_);
    if (const Module* module = Find(non_native_modules_, address)) return module;
  }
  if (const Module* module = Find(native_modules_, address)) return module;
  std::unique_ptr<const Module> module = CreateModuleForAddress(address);
  if (!module && provider_) module = provider_->TryCreateModuleForAddress(address);
  return module ? Insert(native_modules_, std::move(module)) : nullptr;
}

void ModuleCache::AddNonNativeModule(std::unique_ptr<const Module> module) {
  const AutoLock hold(non_native_modules_lock_);
  Insert(non_native_modules_, std::move(module));
}

const ModuleCache::Module* ModuleCache::Find(const Modules& modules, uintptr_t address) {
  const auto above = modules.upper_bound(address);
  if (above == modules.begin()) return nullptr;
  // The last module that begins at or below the address is the only candidate. With base 100 and
  // size 100, address 199 gives 99 and is inside, while 200 gives 100 and isn't.
  const auto& [base_address, module] = *std::prev(above);
  return address - base_address < module->GetSize() ? module.get() : nullptr;
}

const ModuleCache::Module* ModuleCache::Insert(Modules& modules,
                                               std::unique_ptr<const Module> module) {
  const uintptr_t base_address = module->GetBaseAddress();
  // If the base address is already present, the old module stays and is returned, so pointers
  // handed out earlier remain valid.
  return modules.try_emplace(base_address, std::move(module)).first->second.get();
}

}  // namespace base
