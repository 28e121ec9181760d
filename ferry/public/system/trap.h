#ifndef FERRY_PUBLIC_SYSTEM_TRAP_H_
#define FERRY_PUBLIC_SYSTEM_TRAP_H_

#include "base/core/check.h"
#include "ferry/public/system/handle.h"

namespace ferry {

// Returns a new trap, which isn't armed and has no triggers. `SystemThunks` explains when a trap
// calls its handler.
inline ScopedTrapHandle CreateTrap(TrapEventHandler handler) {
  FerryHandle trap;
  CHECK(FerryCreateTrap(handler, nullptr, &trap) == FerryResult::kOk);
  return ScopedTrapHandle(trap);
}

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_TRAP_H_
