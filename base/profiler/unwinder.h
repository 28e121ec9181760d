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
  // Null when unknown.
  raw_ptr<const ModuleCache::Module> module;
  // Only where an unwinder knows it.
  std::string function_name;
};

enum class UnwindResult {
  kCompleted = 0,
  // Another unwinder may go on from the last frame.
  kUnrecognizedFrame = 1,
  kAborted = 2,
};

// What an unwinder keeps of one sample until it unwinds it.
class UnwinderStateCapture {
 public:
  virtual ~UnwinderStateCapture() = default;
};

// Finds the callers of one kind of code. For each sample its functions are called in the order in
// which they stand here. The last two may be called in the thread pool, one sample at a time, while
// the sampling thread is already calling the others for the next.
class Unwinder {
 public:
  virtual ~Unwinder() = default;

  // Once, before the first sample.
  void Initialize(ModuleCache* module_cache) {
    module_cache_ = module_cache;
    InitializeModules();
  }

  virtual std::unique_ptr<UnwinderStateCapture> CreateUnwinderStateCapture() { return nullptr; }
  // The thread is stopped: nothing may be allocated or locked.
  virtual void OnStackCapture(UnwinderStateCapture* state) {}
  // The thread runs again.
  virtual void UpdateModules(UnwinderStateCapture* state) {}

  virtual bool CanUnwindFrom(const Frame& frame) const = 0;
  // Appends the callers of the last frame, whose registers `context` has and keeps having.
  virtual UnwindResult TryUnwind(UnwinderStateCapture* state, RegisterContext* context,
                                 uintptr_t stack_top, std::vector<Frame>* frames) = 0;

 protected:
  virtual void InitializeModules() {}
  ModuleCache* module_cache() const { return module_cache_; }

 private:
  raw_ptr<ModuleCache> module_cache_;
};

// Runs on the sampling thread. Of the unwinders that it makes the last is asked first.
using UnwindersFactory = OnceCallback<std::vector<std::unique_ptr<Unwinder>>()>;

}  // namespace base

#endif  // BASE_PROFILER_UNWINDER_H_
