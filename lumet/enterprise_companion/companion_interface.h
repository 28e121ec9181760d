#ifndef LUMET_ENTERPRISE_COMPANION_COMPANION_INTERFACE_H_
#define LUMET_ENTERPRISE_COMPANION_COMPANION_INTERFACE_H_

#include <stdint.h>

#include "ferry/public/wire/interface.h"

namespace enterprise_companion {

// Among root's names.
inline constexpr char kServerName[] = "com.tarvel.EnterpriseCompanion.system";

struct EnterpriseCompanion {
  static constexpr char kName[] = "enterprise_companion.idl.EnterpriseCompanion";
  // Takes the reason for the fetch. Answers 0 when the storage is up to date.
  using FetchPolicies = ferry::Method<0, "FetchPolicies", ferry::Reply<int32_t>(int32_t)>;
  using All = ferry::Methods<FetchPolicies>;
};

}  // namespace enterprise_companion

#endif  // LUMET_ENTERPRISE_COMPANION_COMPANION_INTERFACE_H_
