#include "base/allocator/dispatcher/poisson_allocation_sampler.h"

#include <utility>

#include "base/allocator/dispatcher/tls.h"

namespace base {
namespace {

// A sampler takes a sample when a thread's count of allocated bytes is large enough. Muting a
// thread subtracts this number from its count, so that the count never becomes large enough.
constexpr int64_t kMutedOffset = 0x20000000;

}  // namespace

SamplerThreadState& PoissonAllocationSampler::CurrentThreadState() {
  static TlsSystem system("tls_system-poisson_allocation_sampler");
  return system.GetThreadSlot();
}

bool PoissonAllocationSampler::MuteThreadSamples() {
  SamplerThreadState& state = CurrentThreadState();
  if (std::exchange(state.muted, true)) return true;
  state.saved_accumulated_bytes = state.accumulated_bytes;
  state.accumulated_bytes -= kMutedOffset;
  return false;
}

void PoissonAllocationSampler::UnmuteThreadSamples(bool was_muted) {
  SamplerThreadState& state = CurrentThreadState();
  state.muted = was_muted;
  if (!was_muted) state.accumulated_bytes = state.saved_accumulated_bytes;
}

}  // namespace base
