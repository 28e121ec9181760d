/*
 * Stores the values of crash keys in fixed buffers and links the keys into a list that a crash
 * report can walk. `InitializeCrashKeys` must run first; until then, `Set` returns at once. A key
 * joins the list with its first value that isn't empty, and stays there with a length of 0 when it
 * is cleared.
 */
#include "base/diagnostics/crash_key.h"

#include <algorithm>

namespace base {
namespace {

constinit std::atomic<bool> g_initialized = false;
constinit std::atomic<CrashKeyString*> g_first = nullptr;

}  // namespace

void CrashKeyString::Set(std::string_view value) {
  if (!g_initialized.load(std::memory_order_relaxed)) return;
  const uint32_t length = static_cast<uint32_t>(std::min<size_t>(value.size(), capacity_));
  length_.store(0, std::memory_order_release);
  for (uint32_t i = 0; i < length; ++i) buffer_[i].store(value[i], std::memory_order_relaxed);
  length_.store(length, std::memory_order_release);

  // Linking a key twice could make `next_` point back to the key itself, and a walk of the list
  // would never end.
  if (length == 0 || listed_.exchange(true)) return;
  next_ = g_first.load(std::memory_order_relaxed);
  // A failed exchange stores the current first key in `next_`, so the loop needs no body.
  while (!g_first.compare_exchange_weak(next_, this, std::memory_order_release,
                                        std::memory_order_relaxed)) {
  }
}

const CrashKeyString* CrashKeyString::First() { return g_first.load(std::memory_order_acquire); }

void InitializeCrashKeys() { g_initialized = true; }

CrashKeyString* AllocateCrashKeyString(const char* name, CrashKeySize size) {
  if (!g_initialized) return nullptr;
  switch (size) {
    case CrashKeySize::k32:
      return new StaticCrashKey<CrashKeySize::k32>(name);
    case CrashKeySize::k64:
      return new StaticCrashKey<CrashKeySize::k64>(name);
    case CrashKeySize::k256:
      return new StaticCrashKey<CrashKeySize::k256>(name);
    case CrashKeySize::k1024:
      return new StaticCrashKey<CrashKeySize::k1024>(name);
  }
  return nullptr;
}

void SetCrashKeyString(CrashKeyString* key, std::string_view value) {
  if (key) key->Set(value);
}

void ClearCrashKeyString(CrashKeyString* key) { SetCrashKeyString(key, {}); }

}  // namespace base
