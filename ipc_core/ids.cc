/*
 * Formats a node name as fixed-width hexadecimal text, zero-padded, high half first.
 */
#include "ipc_core/ids.h"

#include <inttypes.h>

#include "base/strings/stringprintf.h"

namespace ipc_core {

std::string NodeName::ToString() const {
  return base::StringPrintf("%016" PRIx64 "%016" PRIx64, high, low);
}

}  // namespace ipc_core
