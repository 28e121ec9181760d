#ifndef BASE_PROFILER_UNWINDER_H_
#define BASE_PROFILER_UNWINDER_H_

#include <stdint.h>

#include <memory>
#include <string>
#include <vector>

#include "base/core/raw_ptr.h"
#include "base/functional/callback.h"
#include "base/profiler/module_cache.h"
#include "base/profiler/register_context.h"

namespace base {

struct Frame {
  uintptr_t instruction_pointer;
  // Null if no module contains the frame's code.
  raw_ptr<const ModuleCache::Module> module;
  // Empty unless the unwinder knows the name.
  std::string function_name;
};

enum class UnwindResult {
  kCompleted = 0,
  // Another unwinder may continue from the last frame.
  kUnrecognizedFrame = 1,
  kAborted = 2,
};

// The data that an unwinder captures for one sample while the sampled thread is stopped. The
// unwinder needs this data later, to unwind the sample.
class UnwinderStateCapture {
 public:
  virtual ~UnwinderStateCapture() = default;
};

// Finds the callers of functions in a certain kind of code. For each sample, the functions after
// `Initialize` are called in the order in which they are declared. `CanUnwindFrom` and `TryUnwind`
// may be called in the thread pool, for one sample at a time. Meanwhile the sampling thread may
// already be calling the other functions for the next sample.
class Unwinder {
 public:
  virtual ~Unwinder() = default;

  // Called once, before the first sample.
  void Initialize(ModuleCache* module_cache) {
    module_cache_ = module_cache;
    InitializeModules();
  }

  virtual std::unique_ptr<UnwinderStateCapture> CreateUnwinderStateCapture() { return nullptr; }
  // Called while the sampled thread is stopped. Must not allocate memory or take a lock, since the
  // stopped thread may hold any lock.
  virtual void OnStackCapture(UnwinderStateCapture* state) {}
  // Called when the sampled thread is running again.
  virtual void UpdateModules(UnwinderStateCapture* state) {}

  virtual bool CanUnwindFrom(const Frame& frame) const = 0;
  // Appends the callers of the last frame to `frames`. `context` contains the registers of the last
  // frame, and must be updated with each frame that is appended.
  virtual UnwindResult TryUnwind(UnwinderStateCapture* state, RegisterContext* context,
                                 uintptr_t stack_top, std::vector<Frame>* frames) = 0;

 protected:
  virtual void InitializeModules() {}
  ModuleCache* module_cache() const { return module_cache_; }

 private:
  raw_ptr<ModuleCache> module_cache_;
};

// Creates the unwinders, on the sampling thread. The last unwinder in the vector has the highest
// priority.
using UnwindersFactory = OnceCallback<std::vector<std::unique_ptr<Unwinder>>()>;

}  // namespace base

#endif  // BASE_PROFILER_UNWINDER_H_
