#ifndef BASE_DIAGNOSTICS_CRASH_KEY_H_
#define BASE_DIAGNOSTICS_CRASH_KEY_H_

#include <stdint.h>

#include <atomic>
#include <string_view>

#include "base/core/raw_ptr.h"

// Small named texts that every crash report of the process contains. They are set before risky
// operations and cleared afterwards:
//
//   static CrashKeyString* const key = AllocateCrashKeyString("archive-name", CrashKeySize::k256);
//   ScopedCrashKeyString scope(key, name);
//
// Setting and clearing never allocates, locks or fails. One thread at a time may set a key. Until
// `InitializeCrashKeys` there are no keys, and all operations do nothing.
namespace base {

enum class CrashKeySize : uint32_t { k32 = 32, k64 = 64, k256 = 256, k1024 = 1024 };

class CrashKeyString {
 public:
  // `name` and `buffer` must live for ever.
  constexpr CrashKeyString(const char* name, std::atomic<char>* buffer, CrashKeySize size)
      : name_(name), buffer_(buffer), capacity_(static_cast<uint32_t>(size)) {}

  // An empty value isn't reported, and one that is too long is cut.
  void Set(std::string_view value);

  // For crash reports: all keys that ever had a value, in no particular order. Safe in signal
  // handlers. A value that another thread is just setting may be seen half written.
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

// A key with its buffer, for globals that must work while the process is dying.
template <CrashKeySize size>
class StaticCrashKey : public CrashKeyString {
 public:
  explicit constexpr StaticCrashKey(const char* name) : CrashKeyString(name, bytes_, size) {}

 private:
  std::atomic<char> bytes_[static_cast<uint32_t>(size)] = {};
};

// From now on keys work.
void InitializeCrashKeys();

// A new key that lives as long as the process. `name` isn't copied. Null for sizes that
// `CrashKeySize` doesn't name, and before `InitializeCrashKeys`.
CrashKeyString* AllocateCrashKeyString(const char* name, CrashKeySize size);

// These ignore a null key.
void SetCrashKeyString(CrashKeyString* key, std::string_view value);
void ClearCrashKeyString(CrashKeyString* key);

// Sets `key` for a scope.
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
