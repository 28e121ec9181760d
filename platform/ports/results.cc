#include "platform/ports/results.h"

#include <string.h>

namespace platform {
namespace {

const char* SystemErrorString(int32_t error) {
  const char* text = strerrordesc_np(error);
  return text ? text : "Unknown error";
}

}  // namespace

const char* MachErrorString(MachResult result) {
  return SystemErrorString(static_cast<int32_t>(result));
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

}  // namespace platform
