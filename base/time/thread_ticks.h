#ifndef BASE_TIME_THREAD_TICKS_H_
#define BASE_TIME_THREAD_TICKS_H_

#include "base/core/time_point.h"

namespace base {

// The processor time that the calling thread has used.
class ThreadTicks : public TimePoint<ThreadTicks> {
 public:
  static ThreadTicks Now();
};

// The function that `ThreadTicks::Now` calls. It can be replaced for the whole process, before
// other threads run.
using ThreadTicksNowFunction = ThreadTicks (*)();
extern ThreadTicksNowFunction g_thread_ticks_now_function;

}  // namespace base

#endif  // BASE_TIME_THREAD_TICKS_H_
