#ifndef FERRY_CORE_FERRY_CORE_H_
#define FERRY_CORE_FERRY_CORE_H_

#include "ferry/api/system_thunks.h"

namespace ferry::core {

// The Ferry C API over the IPC core. Its entries work once `InitializeIpcCoreNode` has run.
const SystemThunks& GetSystemThunks();

}  // namespace ferry::core

#endif  // FERRY_CORE_FERRY_CORE_H_
