/*
 * Looks up the text for a result: the two named bootstrap failures have their own texts, and all
 * other values are described as `errno` numbers.
 */
#include "platform/ports/results.h"

#include <string.h>

#include <ostream>

namespace platform {
namespace {

const char* SystemErrorString(int32_t error) {
  // Null for a number that the C library doesn't know, and a null string must not reach the
  // stream. `kPeerGone` gives "Broken pipe".
  const char* text = strerrordesc_np(error);
  return text ? text : "Unknown error";
}

const char* BootstrapErrorString(BootstrapResult result) {
  switch (result) {
    case BootstrapResult::kNameInUse:
      return "Name in use";
    case BootstrapResult::kUnknownName:
      return "Unknown name";
    default:
      return SystemErrorString(static_cast<int32_t>(result));
  }
}

}  // namespace

std::ostream& operator<<(std::ostream& out, MachResult result) {
  const auto error = static_cast<int32_t>(result);
  return out << SystemErrorString(error) << " (" << error << ")";
}

std::ostream& operator<<(std::ostream& out, BootstrapResult result) {
  return out << BootstrapErrorString(result) << " (" << static_cast<int32_t>(result) << ")";
}

}  // namespace platform
