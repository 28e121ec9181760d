#ifndef BASE_PROFILER_NATIVE_MODULE_H_
#define BASE_PROFILER_NATIVE_MODULE_H_

#include <memory>
#include <span>
#include <string>
#include <utility>

#include "base/profiler/module_cache.h"

namespace base {

// The program or a shared library. It covers the memory from its lowest segment to the end of its
// highest one.
class NativeModule final : public ModuleCache::Module {
 public:
  NativeModule(uintptr_t base_address, std::string id, FilePath debug_basename, size_t size)
      : base_address_(base_address),
        id_(std::move(id)),
        debug_basename_(std::move(debug_basename)),
        size_(size) {}

  uintptr_t GetBaseAddress() const override { return base_address_; }
  std::string GetId() const override { return id_; }
  FilePath GetDebugBasename() const override { return debug_basename_; }
  size_t GetSize() const override { return size_; }
  bool IsNative() const override { return true; }

 private:
  const uintptr_t base_address_;
  const std::string id_;
  const FilePath debug_basename_;
  const size_t size_;
};

// Returns null if the address is neither in the program nor in a shared library.
std::unique_ptr<NativeModule> CreateModuleForAddress(uintptr_t address);

// Finds the build id in the notes of an ELF file. Returns its first 16 bytes as upper-case
// hexadecimal digits, with a "0" at the end. A shorter build id is padded with zeros. Returns an
// empty string if there is no build id, or if the notes before it are malformed.
std::string ReadModuleId(std::span<const uint8_t> notes, size_t alignment);

}  // namespace base

#endif  // BASE_PROFILER_NATIVE_MODULE_H_
