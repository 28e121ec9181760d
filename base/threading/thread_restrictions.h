#ifndef BASE_THREADING_THREAD_RESTRICTIONS_H_
#define BASE_THREADING_THREAD_RESTRICTIONS_H_

#include "base/core/location.h"
#include "base/core/trace_event.h"

namespace base {

// What the code on a thread isn't expected to do. Nothing enforces these restrictions. The classes
// below only document them, and show in traces where code makes an exception.
struct ThreadRestrictions {
  bool blocking_disallowed = false;
  bool base_sync_primitives_disallowed = false;
  // True on threads that may still be running while the process ends.
  bool singletons_disallowed = false;

  static ThreadRestrictions& ForCurrentThread();
};

// Sets one member of the current thread's `ThreadRestrictions` to `value`, for the lifetime of this
// object.
template <bool ThreadRestrictions::*restriction, bool value>
class [[nodiscard]] ScopedThreadRestriction {
 public:
  ScopedThreadRestriction() { ThreadRestrictions::ForCurrentThread().*restriction = value; }
  ~ScopedThreadRestriction() { ThreadRestrictions::ForCurrentThread().*restriction = previous_; }
  ScopedThreadRestriction(const ScopedThreadRestriction&) = delete;
  ScopedThreadRestriction& operator=(const ScopedThreadRestriction&) = delete;

 private:
  const bool previous_ = ThreadRestrictions::ForCurrentThread().*restriction;
};

using ScopedDisallowBlocking =
    ScopedThreadRestriction<&ThreadRestrictions::blocking_disallowed, true>;
using ScopedDisallowBaseSyncPrimitives =
    ScopedThreadRestriction<&ThreadRestrictions::base_sync_primitives_disallowed, true>;
using ScopedDisallowSingleton =
    ScopedThreadRestriction<&ThreadRestrictions::singletons_disallowed, true>;
using ScopedAllowBaseSyncPrimitives =
    ScopedThreadRestriction<&ThreadRestrictions::base_sync_primitives_disallowed, false>;

class [[nodiscard]] ScopedAllowBlocking {
 public:
  explicit ScopedAllowBlocking(const Location& from_here = Location::Current())
      : trace_slice_("base", "ScopedAllowBlocking", "location", from_here) {}

 private:
  const ScopedTraceSlice trace_slice_;
  const ScopedThreadRestriction<&ThreadRestrictions::blocking_disallowed, false> allowed_;
};

class [[nodiscard]] ScopedAllowBaseSyncPrimitivesOutsideBlockingScope {
 public:
  explicit ScopedAllowBaseSyncPrimitivesOutsideBlockingScope(
      const Location& from_here = Location::Current())
      : trace_slice_("base", "ScopedAllowBaseSyncPrimitivesOutsideBlockingScope", "location",
                     from_here) {}

 private:
  const ScopedTraceSlice trace_slice_;
  const ScopedAllowBaseSyncPrimitives allowed_;
};

}  // namespace base

#endif  // BASE_THREADING_THREAD_RESTRICTIONS_H_
