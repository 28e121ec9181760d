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

// Finds the module that contains a code address. Each loaded file is examined only once, and its
// module lives as long as the cache. Only one thread at a time may look up addresses.
class ModuleCache {
 public:
  // The program, a shared library, or code that was generated at run time. A module covers
  // `GetSize` bytes from its base address on.
  class Module {
   public:
    virtual ~Module() = default;

    virtual uintptr_t GetBaseAddress() const = 0;
    // The id with which tools find the symbols of the module. Empty if it is unknown.
    virtual std::string GetId() const = 0;
    // The name of the module's file, without the directory.
    virtual FilePath GetDebugBasename() const = 0;
    virtual size_t GetSize() const = 0;
    // Whether the module is the program or a shared library.
    virtual bool IsNative() const = 0;
  };

  // Creates modules for addresses that are neither in the program nor in a shared library.
  class AuxiliaryModuleProvider {
   public:
    virtual ~AuxiliaryModuleProvider() = default;
    virtual std::unique_ptr<const Module> TryCreateModuleForAddress(uintptr_t address) = 0;
  };

  // Returns null if no module contains the address. This result isn't cached.
  const Module* GetModuleForAddress(uintptr_t address);

  // Adds a module for code that was generated at run time. These modules must not overlap. They are
  // found before a native module at the same address. Thread-safe.
  void AddNonNativeModule(std::unique_ptr<const Module> module);

  // `provider` may be null. Otherwise it must live until the last look-up.
  void set_auxiliary_module_provider(AuxiliaryModuleProvider* provider) { provider_ = provider; }

 private:
  // Maps the base address of each module to the module.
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
