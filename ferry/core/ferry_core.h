#ifndef FERRY_CORE_FERRY_CORE_H_
#define FERRY_CORE_FERRY_CORE_H_

#include "ferry/api/system_thunks.h"

namespace ferry::core {

// Returns the functions of the Ferry C API. They must not be called before `InitializeIpcCoreNode`.
const SystemThunks& GetSystemThunks();

}  // namespace ferry::core

#endif  // FERRY_CORE_FERRY_CORE_H_
