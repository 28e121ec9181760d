#ifndef LUMET_ENTERPRISE_COMPANION_COMPANION_INTERFACE_H_
#define LUMET_ENTERPRISE_COMPANION_COMPANION_INTERFACE_H_

#include <stdint.h>

#include "ferry/public/wire/interface.h"

namespace enterprise_companion {

// The name of the enterprise companion's port, which belongs to root.
inline constexpr char kServerName[] = "com.tarvel.EnterpriseCompanion.system";

struct EnterpriseCompanion {
  static constexpr char kName[] = "enterprise_companion.idl.EnterpriseCompanion";
  // The parameter is an `updater::PolicyFetchReason`. Returns 0 once the current policies are
  // stored.
  using FetchPolicies = ferry::Method<0, "FetchPolicies", ferry::Reply<int32_t>(int32_t)>;
  using All = ferry::Methods<FetchPolicies>;
};

}  // namespace enterprise_companion

#endif  // LUMET_ENTERPRISE_COMPANION_COMPANION_INTERFACE_H_
