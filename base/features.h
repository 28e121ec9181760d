/*
 * Defines the program's switches as global objects that code passes to `FeatureList::IsEnabled`.
 * They are `inline`, so all source files that include this header share one object per feature,
 * and with it the bits in `state` that keep an access from being recorded twice. They can't be
 * const, because `IsEnabled` sets those bits. `constinit` makes the compiler initialize them, so a
 * feature can be checked even while other globals are still being constructed.
 */
#ifndef BASE_FEATURES_H_
#define BASE_FEATURES_H_

#include "base/feature_list.h"

// All features, and whether each is enabled by default.
namespace base {

// What a feature changes is explained where the code checks it.
inline constinit Feature kFixDataPipeTrapBug{"FixDataPipeTrapBug", true};
// The metrics record a hash of the string, not the variable's name. Changing the string makes the
// feature appear there as a different one.
inline constinit Feature kFeatureParamWithCache{"FeatureParamWithCache", true};
// `IsEnabled` returns this value as it is, so switching a feature on means editing it here.
inline constinit Feature kUseUtilityThreadGroup{"UseUtilityThreadGroup", false};
inline constinit Feature kUseHighPriorityThreadGroup{"UseHighPriorityThreadGroup", false};
inline constinit Feature kAddTaskLeeway{"AddTaskLeeway", true};
inline constinit Feature kThreadPoolForegroundBlockingTimeouts{
    "ThreadPoolForegroundBlockingTimeouts", false};
inline constinit Feature kInheritTaskImportanceByDefault{"InheritTaskImportanceByDefault", false};
inline constinit Feature kMachPortRendezvousValidatePeerRequirements{
    "MachPortRendezvousValidatePeerRequirements", true};
inline constinit Feature kMachPortRendezvousEnforcePeerRequirements{
    "MachPortRendezvousEnforcePeerRequirements", false};
inline constinit Feature kFerryFixGeometricBufferGrowth{"FerryFixGeometricBufferGrowth", false};
inline constinit Feature kDisallowSpaceCharacterInURLHostParsing{
    "DisallowSpaceCharacterInURLHostParsing", false};
inline constinit Feature kUseIDNAContextJRules{"UseIDNAContextJRules", true};
inline constinit Feature kNonSpecialLeadingSlashHandling{"NonSpecialLeadingSlashHandling", true};
inline constinit Feature kPreservePercentEncodedDotInPath{"PreservePercentEncodedDotInPath", true};

// No code checks these features, so they have no effect.
inline constinit Feature kUseMachVouchers{"UseMachVouchers", true};
inline constinit Feature kSimdutfBase64Encode{"SimdutfBase64Encode", false};
inline constinit Feature kNumberOfCoresWithCpuSecurityMitigation{
    "NumberOfCoresWithCpuSecurityMitigation", true};
inline constinit Feature kFerryBindingsInlineSLS{"FerryBindingsInlineSLS", true};
inline constinit Feature kCacheGurlSchemeIsHttpOrHttpsResult{"CacheGurlSchemeIsHttpOrHttpsResult",
                                                             false};
inline constinit Feature kVantrel{"Vantrel", false};

}  // namespace base

#endif  // BASE_FEATURES_H_
