#ifndef BASE_ALLOCATOR_DISPATCHER_POISSON_ALLOCATION_SAMPLER_H_
#define BASE_ALLOCATOR_DISPATCHER_POISSON_ALLOCATION_SAMPLER_H_

namespace base {

struct SamplerThreadState;

// Lets a thread exclude its own allocations from sampling. An allocation sampler records the stack
// of one allocation now and then. None of the programs contains a sampler, so for now this has no
// effect.
class PoissonAllocationSampler {
 public:
  // Prevents samples of the calling thread's allocations during a scope. Scopes may be nested.
  class [[nodiscard]] ScopedMuteThreadSamples {
   public:
    ScopedMuteThreadSamples() : was_muted_(MuteThreadSamples()) {}
    ~ScopedMuteThreadSamples() { UnmuteThreadSamples(was_muted_); }
    ScopedMuteThreadSamples(const ScopedMuteThreadSamples&) = delete;

   private:
    const bool was_muted_;
  };

  // Mutes the calling thread. Returns whether it was muted before; pass this to
  // `UnmuteThreadSamples`.
  static bool MuteThreadSamples();
  static void UnmuteThreadSamples(bool was_muted);

  static SamplerThreadState& CurrentThreadState();
};

}  // namespace base

#endif  // BASE_ALLOCATOR_DISPATCHER_POISSON_ALLOCATION_SAMPLER_H_
