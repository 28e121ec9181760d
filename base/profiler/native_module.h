#ifndef BASE_PROFILER_NATIVE_MODULE_H_
#define BASE_PROFILER_NATIVE_MODULE_H_

#include <memory>
#include <span>
#include <string>
#include <utility>

#include "base/profiler/module_cache.h"

namespace base {

// A loaded image, from its lowest segment to the end of its highest.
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

// Null when no loaded image holds the address.
std::unique_ptr<NativeModule> CreateModuleForAddress(uintptr_t address);

// The first 16 bytes of the build id in a segment of notes, in upper-case digits, and "0". A
// shorter one is filled with zeroes. Empty when there is none, and when the notes before it are
// malformed.
std::string ReadModuleId(std::span<const uint8_t> notes, size_t alignment);

}  // namespace base

#endif  // BASE_PROFILER_NATIVE_MODULE_H_
