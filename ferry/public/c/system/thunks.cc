/*
 * Holds the process-wide function table, which starts out zeroed; a size of 0 counts as not
 * initialized and is fatal when checked.
 */
#include "ferry/public/c/system/thunks.h"

#include "base/diagnostics/logging.h"

namespace ferry {

constinit SystemThunks g_system_thunks = {};

void SetSystemThunks(const SystemThunks& thunks) { g_system_thunks = thunks; }

void CheckSystemThunksInitialized() {
  LOG_IF(FATAL, g_system_thunks.size == 0)
      << "Ferry has not been initialized in this process. You must call "
      << "ferry::core::Init() as an embedder.";
}

}  // namespace ferry
