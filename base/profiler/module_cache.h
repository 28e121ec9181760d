#ifndef BASE_PROFILER_MODULE_CACHE_H_
#define BASE_PROFILER_MODULE_CACHE_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <memory>
#include <string>

#include "base/core/lock.h"
#include "base/core/raw_ptr.h"
#include "base/files/file_path.h"

namespace base {

// Says which module holds a code address. Each loaded image is examined once, and its module lives
// as long as the cache. Look-ups come from one thread at a time.
class ModuleCache {
 public:
  // Covers `GetSize` bytes from its base address on.
  class Module {
   public:
    virtual ~Module() = default;

    virtual uintptr_t GetBaseAddress() const = 0;
    // Finds the module's symbols. Empty when unknown.
    virtual std::string GetId() const = 0;
    // The last component of its file's path.
    virtual FilePath GetDebugBasename() const = 0;
    virtual size_t GetSize() const = 0;
    // Whether it is a loaded image: the program or a shared library.
    virtual bool IsNative() const = 0;
  };

  // Is asked about addresses that lie in no loaded image.
  class AuxiliaryModuleProvider {
   public:
    virtual ~AuxiliaryModuleProvider() = default;
    virtual std::unique_ptr<const Module> TryCreateModuleForAddress(uintptr_t address) = 0;
  };

  // Null when there is none, which isn't remembered.
  const Module* GetModuleForAddress(uintptr_t address);

  // For code that is made at run time. These modules don't overlap, and hide the native ones. Any
  // thread may add them.
  void AddNonNativeModule(std::unique_ptr<const Module> module);

  // The provider, or null for none, lives as long as there are look-ups.
  void set_auxiliary_module_provider(AuxiliaryModuleProvider* provider) { provider_ = provider; }

 private:
  // By their base addresses.
  using Modules = std::map<uintptr_t, std::unique_ptr<const Module>>;

  static const Module* Find(const Modules& modules, uintptr_t address);
  static const Module* Insert(Modules& modules, std::unique_ptr<const Module> module);

  Modules native_modules_;
  Lock non_native_modules_lock_;
  Modules non_native_modules_;
  raw_ptr<AuxiliaryModuleProvider> provider_;
};

}  // namespace base

#endif  // BASE_PROFILER_MODULE_CACHE_H_
