#ifndef FERRY_PUBLIC_WATCHERS_WAIT_H_
#define FERRY_PUBLIC_WATCHERS_WAIT_H_

#include "ferry/api/types.h"

namespace ferry {

// Blocks until the condition is met (kOk), can't be met any more (kFailedPrecondition) or the
// handle is closed (kCancelled). `state`, if given, gets the signals of that moment. Other results
// say that the handle can't be waited for in this way.
FerryResult Wait(FerryHandle handle, Signals signals,
                 TriggerCondition condition = TriggerCondition::kSignalsSatisfied,
                 SignalsState* state = nullptr);

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_WAIT_H_
