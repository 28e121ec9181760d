#ifndef FERRY_PLATFORM_PLATFORM_CHANNEL_ENDPOINT_H_
#define FERRY_PLATFORM_PLATFORM_CHANNEL_ENDPOINT_H_

#include <utility>

#include "ferry/platform/platform_handle.h"

namespace ferry {

// One end of a channel between two processes, not yet in use: a right to the port that the two
// share. The side with the send right will speak first.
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
