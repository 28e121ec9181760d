#ifndef FERRY_PLATFORM_PLATFORM_CHANNEL_ENDPOINT_H_
#define FERRY_PLATFORM_PLATFORM_CHANNEL_ENDPOINT_H_

#include <utility>

#include "ferry/platform/platform_handle.h"

namespace ferry {

// One end of a new channel between two processes. At first, a channel is a single port: one end is
// the port's send right, and the other is its receive right. The process with the send right has to
// send the first message.
class PlatformChannelEndpoint {
 public:
  PlatformChannelEndpoint() = default;
  explicit PlatformChannelEndpoint(PlatformHandle handle) : handle_(std::move(handle)) {}

  bool is_valid() const { return handle_.is_valid(); }
  void reset() { handle_.reset(); }
  PlatformHandle TakePlatformHandle() { return std::move(handle_); }

 private:
  PlatformHandle handle_;
};

}  // namespace ferry

#endif  // FERRY_PLATFORM_PLATFORM_CHANNEL_ENDPOINT_H_
