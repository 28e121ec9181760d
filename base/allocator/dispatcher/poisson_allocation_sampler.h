#ifndef BASE_ALLOCATOR_DISPATCHER_POISSON_ALLOCATION_SAMPLER_H_
#define BASE_ALLOCATOR_DISPATCHER_POISSON_ALLOCATION_SAMPLER_H_

namespace base {

struct SamplerThreadState;

// The part of the allocation sampler that each thread has. No program installs the hooks that
// would take samples.
class PoissonAllocationSampler {
 public:
  // No allocation of the calling thread is sampled during this scope. Scopes may nest.
  class [[nodiscard]] ScopedMuteThreadSamples {
   public:
    ScopedMuteThreadSamples() : was_muted_(MuteThreadSamples()) {}
    ~ScopedMuteThreadSamples() { UnmuteThreadSamples(was_muted_); }
    ScopedMuteThreadSamples(const ScopedMuteThreadSamples&) = delete;

   private:
    const bool was_muted_;
  };

  // Answers whether the thread was muted already, which the second one takes.
  static bool MuteThreadSamples();
  static void UnmuteThreadSamples(bool was_muted);

  static SamplerThreadState& CurrentThreadState();
};

}  // namespace base

#endif  // BASE_ALLOCATOR_DISPATCHER_POISSON_ALLOCATION_SAMPLER_H_
