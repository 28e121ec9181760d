#include "components/update_client/model/cancellation.h"

#include <utility>

#include "base/core/check.h"

namespace update_client {

void Cancellation::Cancel() {
  CHECK(stop_);
  cancelled_ = true;
  std::move(stop_).Run();
}

void Cancellation::OnCancel(base::OnceClosure stop) {
  if (cancelled_) return std::move(stop).Run();
  stop_ = std::move(stop);
}

}  // namespace update_client
