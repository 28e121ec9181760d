#ifndef BASE_TIME_THREAD_TICKS_H_
#define BASE_TIME_THREAD_TICKS_H_

#include "base/core/time_point.h"

namespace base {

// The processor time that the calling thread has used.
class ThreadTicks : public TimePoint<ThreadTicks> {
 public:
  static ThreadTicks Now();
};

}  // namespace base

#endif  // BASE_TIME_THREAD_TICKS_H_
