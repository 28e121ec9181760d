#include "ipc_core/node/retired_sublinks.h"

#include <utility>

#include "base/core/time_delta.h"

namespace ipc_core {
namespace {

constexpr base::TimeDelta kGenerationTime = base::Seconds(300);

}  // namespace

void RetiredSublinks::Add(SublinkId id, base::TimeTicks now) {
  RotateIfDue(now);
  newer_.insert(id);
}

bool RetiredSublinks::Contains(SublinkId id, base::TimeTicks now) {
  RotateIfDue(now);
  return newer_.contains(id) || older_.contains(id);
}

void RetiredSublinks::RotateIfDue(base::TimeTicks now) {
  if (now - last_rotation_ <= kGenerationTime) return;
  older_ = std::exchange(newer_, {});
  last_rotation_ = now;
}

}  // namespace ipc_core
