#ifndef BASE_DIAGNOSTICS_CRASH_KEY_H_
#define BASE_DIAGNOSTICS_CRASH_KEY_H_

#include <stdint.h>

#include <atomic>
#include <string_view>

#include "base/core/raw_ptr.h"

// Small named texts that are part of every crash report of this process. Code sets them before a
// risky operation, and clears them afterwards:
//
//   static CrashKeyString* const key = AllocateCrashKeyString("archive-name", CrashKeySize::k256);
//   ScopedCrashKeyString scope(key, name);
//
// Setting and clearing a key never allocates memory, takes a lock or fails. Only one thread at a
// time may set a key. Before `InitializeCrashKeys` is called, there are no keys, and all operations
// do nothing.
namespace base {

enum class CrashKeySize : uint32_t { k32 = 32, k64 = 64, k256 = 256, k1024 = 1024 };

class CrashKeyString {
 public:
  // `name` and `buffer` must live as long as the process.
  constexpr CrashKeyString(const char* name, std::atomic<char>* buffer, CrashKeySize size)
      : name_(name), buffer_(buffer), capacity_(static_cast<uint32_t>(size)) {}

  // Cuts a value that is too long. An empty value isn't reported.
  void Set(std::string_view value);

  // Returns the first key of a linked list. The list contains all keys that ever had a value, in no
  // particular order. Crash reports are made from it, so reading it is safe in signal handlers.
  // While another thread is setting a value, only a part of the value may be visible.
  static const CrashKeyString* First();
  const CrashKeyString* next() const { return next_; }
  const char* name() const { return name_; }
  uint32_t length() const { return length_.load(std::memory_order_acquire); }
  char at(uint32_t index) const { return buffer_[index].load(std::memory_order_relaxed); }

 private:
  const char* const name_;
  std::atomic<char>* const buffer_;
  const uint32_t capacity_;
  std::atomic<uint32_t> length_ = 0;
  std::atomic<bool> listed_ = false;
  CrashKeyString* next_ = nullptr;
};

// A key with its own buffer, for global variables that must work while the process is crashing.
template <CrashKeySize size>
class StaticCrashKey : public CrashKeyString {
 public:
  explicit constexpr StaticCrashKey(const char* name) : CrashKeyString(name, bytes_, size) {}

 private:
  std::atomic<char> bytes_[static_cast<uint32_t>(size)] = {};
};

// After this call, crash keys can be allocated and set.
void InitializeCrashKeys();

// Creates a key that lives as long as the process. `name` isn't copied. Returns null if `size` is
// none of the values of `CrashKeySize`, and before `InitializeCrashKeys`.
CrashKeyString* AllocateCrashKeyString(const char* name, CrashKeySize size);

// Do nothing if `key` is null.
void SetCrashKeyString(CrashKeyString* key, std::string_view value);
void ClearCrashKeyString(CrashKeyString* key);

// Sets `key`, and clears it when the object is destroyed.
class [[nodiscard]] ScopedCrashKeyString {
 public:
  ScopedCrashKeyString(CrashKeyString* key, std::string_view value) : key_(key) {
    SetCrashKeyString(key_, value);
  }
  ~ScopedCrashKeyString() { ClearCrashKeyString(key_); }
  ScopedCrashKeyString(const ScopedCrashKeyString&) = delete;
  ScopedCrashKeyString& operator=(const ScopedCrashKeyString&) = delete;

 private:
  const raw_ptr<CrashKeyString> key_;
};

}  // namespace base

#endif  // BASE_DIAGNOSTICS_CRASH_KEY_H_
