/*
 * Passes trace events to one replaceable listener, on the thread that emits them, and makes the
 * random mask for flow ids.
 */
#include "base/core/trace_event.h"

#include <errno.h>
#include <sys/random.h>

#include "base/core/check.h"

namespace base {
namespace {

constinit std::atomic<TraceListener> g_listener = nullptr;

}  // namespace

constinit std::atomic<bool> g_trace_category_enabled[kTraceCategoryCount] = {};

uint64_t TraceIdMask() {
  // Made on the first call, and only once even if several threads call.
  static const uint64_t mask = [] {
    uint64_t random = 0;
    while (getrandom(&random, sizeof(random), 0) < 0) CHECK(errno == EINTR);
    return random;
  }();
  return mask;
}

void SetTraceListener(TraceListener listener) {
  g_listener.store(listener, std::memory_order_release);
}

void internal::DeliverTraceEvent(const PendingTraceEvent& event) {
  const TraceListener listener = g_listener.load(std::memory_order_acquire);
  if (!listener) return;
  // The listener may change errno, which the code around an event may still need.
  const int saved_errno = errno;
  listener(event);
  errno = saved_errno;
}

}  // namespace base
