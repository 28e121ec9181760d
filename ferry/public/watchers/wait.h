#ifndef FERRY_PUBLIC_WATCHERS_WAIT_H_
#define FERRY_PUBLIC_WATCHERS_WAIT_H_

#include "ferry/api/types.h"

namespace ferry {

// Blocks until `handle` has the given signals, and returns kOk. Returns kFailedPrecondition if the
// handle will never have the signals, and kCancelled if the handle was closed. Every other result
// means that the handle can't be watched. Stores the handle's signals at that moment in `*state`,
// unless `state` is null.
FerryResult Wait(FerryHandle handle, Signals signals,
                 TriggerCondition condition = TriggerCondition::kSignalsSatisfied,
                 SignalsState* state = nullptr);

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_WAIT_H_
