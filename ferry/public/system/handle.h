#ifndef FERRY_PUBLIC_SYSTEM_HANDLE_H_
#define FERRY_PUBLIC_SYSTEM_HANDLE_H_

#include <memory>
#include <utility>

#include "ferry/public/c/system/thunks.h"

namespace ferry {

// Owns a handle of any kind, or no handle. Closes the handle when reset or destroyed. That may run
// the handlers of traps that watch the handle.
class ScopedHandle {
 public:
  ScopedHandle() = default;
  explicit ScopedHandle(FerryHandle handle) : handle_(handle) {}
  ScopedHandle(ScopedHandle&& other) noexcept : handle_(other.release()) {}
  ScopedHandle& operator=(ScopedHandle&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~ScopedHandle() { reset(); }

  FerryHandle get() const { return handle_; }
  bool is_valid() const { return handle_ != kInvalidHandle; }
  explicit operator bool() const { return is_valid(); }

  [[nodiscard]] FerryHandle release() { return std::exchange(handle_, kInvalidHandle); }
  void reset(FerryHandle handle = kInvalidHandle) {
    if (const FerryHandle old = std::exchange(handle_, handle)) FerryClose(old);
  }

  // Returns the signals of one end of a message pipe or data pipe. For a handle of another kind, no
  // signal is set.
  SignalsState QuerySignalsState() const {
    SignalsState state;
    FerryQueryHandleSignalsState(handle_, &state);
    return state;
  }

 private:
  FerryHandle handle_ = kInvalidHandle;
};

// A `ScopedHandle` whose type says what kind of handle is expected. Nothing checks the kind: a peer
// can send a handle of another kind instead. API functions then return kInvalidArgument for it.
template <typename Kind>
class ScopedHandleOf : public ScopedHandle {
 public:
  ScopedHandleOf() = default;
  explicit ScopedHandleOf(FerryHandle handle) : ScopedHandle(handle) {}
  explicit ScopedHandleOf(ScopedHandle handle) : ScopedHandle(std::move(handle)) {}
};

using ScopedMessagePipeHandle = ScopedHandleOf<struct MessagePipeKind>;
using ScopedDataPipeProducerHandle = ScopedHandleOf<struct DataPipeProducerKind>;
using ScopedDataPipeConsumerHandle = ScopedHandleOf<struct DataPipeConsumerKind>;
using ScopedSharedBufferHandle = ScopedHandleOf<struct SharedBufferKind>;
using ScopedTrapHandle = ScopedHandleOf<struct TrapKind>;
using ScopedInvitationHandle = ScopedHandleOf<struct InvitationKind>;

// Destroys the message that a `ScopedMessageHandle` owns.
struct MessageDestroyer {
  void operator()(FerryMessageHandle message) const { FerryDestroyMessage(message); }
};
using ScopedMessageHandle = std::unique_ptr<OpaqueMessage, MessageDestroyer>;

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_HANDLE_H_
