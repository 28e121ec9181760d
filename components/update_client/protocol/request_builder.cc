#include "components/update_client/protocol/request_builder.h"

#include <algorithm>
#include <limits>
#include <span>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/system/identifiers.h"
#include "base/system/sys_info.h"

#if defined(__x86_64__)
#include <cpuid.h>
#endif

namespace update_client {
namespace {

constexpr size_t kMaxAppIdsInHeader = 30;
constexpr size_t kMaxAttributeLength = 256;

using StringMap = std::map<std::string, std::string>;

int32_t PhysicalMemoryInGiB() {
  constexpr uint64_t kGiB = uint64_t{1} << 30;
  const uint64_t rounded = (base::AmountOfPhysicalMemory() + kGiB / 2) / kGiB;
  return static_cast<int32_t>(std::min<uint64_t>(rounded, std::numeric_limits<int32_t>::max()));
}

#if defined(__x86_64__)
// Returns whether the operating system saves the AVX registers when it switches threads. Without
// that, programs can't use AVX.
bool SystemSavesAvxRegisters() {
  constexpr uint32_t kSseAndAvxState = 0b110;
  uint32_t low = 0, high = 0;
  __asm__ volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return (low & kSseAndAvxState) == kSseAndAvxState;
}
#endif

std::string FindText(const StringMap& state, const std::string& key) {
  const auto found = state.find(key);
  return found == state.end() ? "" : found->second;
}

bool FindFlag(const StringMap& state, const std::string& key) {
  if (!state.contains(key)) return false;
  const std::string& text = state.at(key);
  CHECK(text == "0" || text == "1");
  return text == "1";
}

std::optional<int32_t> FindNumber(const StringMap& state, const std::string& key) {
  int32_t number = 0;
  if (!base::StringToInt(FindText(state, key), &number)) return std::nullopt;
  return number;
}

std::optional<ProtocolUpdaterState> MakeUpdaterState(const StringMap& state) {
  if (state.empty()) return std::nullopt;
  return ProtocolUpdaterState{
      .name = FindText(state, "name"),
      .version = FindText(state, "version"),
      .is_machine = FindFlag(state, "ismachine"),
      .autoupdate_check_enabled = FindFlag(state, "autoupdatecheckenabled"),
      .last_started = FindNumber(state, "laststarted"),
      .last_checked = FindNumber(state, "lastchecked"),
      .update_policy = FindNumber(state, "updatepolicy").value_or(0),
  };
}

ProtocolAttributes KeepValidAttributes(const StringMap& attributes) {
  ProtocolAttributes valid;
  for (const auto& [name, value] : attributes)
    if (IsValidInstallerAttribute(name, value)) valid.emplace_back(name, value);
  return valid;
}

bool HasOnlyLettersDigitsAnd(std::string_view others, std::string_view text) {
  return std::ranges::all_of(text, [others](char c) {
    return base::IsAsciiAlpha(c) || base::IsAsciiDigit(c) || others.find(c) != others.npos;
  });
}

}  // namespace

ProtocolRequest MakeProtocolRequest(ProtocolRequestParams params,
                                    std::vector<ProtocolRequestApp> apps) {
  CHECK(params.session_id.starts_with('{') && params.session_id.ends_with('}'));
  ProtocolHardware hardware = GetHardwareCapabilities();
  hardware.physmemory = PhysicalMemoryInGiB();
  return {
      .protocol_version = params.is_legacy ? "3.1" : "4.0",
      .is_legacy = params.is_legacy,
      .is_machine = params.is_machine,
      .session_id = std::move(params.session_id),
      .request_id = base::StrCat({"{", base::Uuid::GenerateRandomV4().AsLowercaseString(), "}"}),
      .updater_name = std::move(params.prod_id),
      .updater_version = params.version,
      .prod_version = params.version,
      .updater_channel = params.channel,
      .prod_channel = params.channel,
      .operating_system = std::string(GetOperatingSystemName()),
      .arch = std::string(GetArchitectureName()),
      .dlpref = std::move(params.download_preference),
      .domain_joined = params.domain_joined,
      .additional_attributes = std::move(params.additional_attributes),
      .hw = hardware,
      .os = {.platform = std::move(params.os_long_name),
             .version = base::OperatingSystemVersion(),
             .arch = base::OperatingSystemArchitecture()},
      .updater = MakeUpdaterState(params.updater_state),
      .apps = std::move(apps),
  };
}

ProtocolRequestApp MakeProtocolApp(ProtocolAppParams params) {
  return {
      .app_id = std::move(params.app_id),
      .version = params.version.GetString(),
      .ap = std::move(params.ap),
      .installer_attributes = KeepValidAttributes(params.installer_attributes),
      .lang = std::move(params.lang),
      .brand = IsValidBrand(params.brand) ? params.brand : "",
      .install_date = params.install_date,
      .install_id = std::move(params.install_id),
      .install_source = std::move(params.install_source),
      .installedby = std::move(params.installedby),
      .cohort = std::move(params.cohort),
      .cohort_hint = std::move(params.cohort_hint),
      .cohort_name = std::move(params.cohort_name),
      .release_channel = std::move(params.release_channel),
      .enabled = params.disabled_reasons.empty(),
      .disabled_reasons = params.disabled_reasons,
      .update_check = std::move(params.update_check),
      .data = std::move(params.data),
      .ping = std::move(params.ping),
      .events = std::move(params.events),
      .cached_hashes = std::move(params.cached_hashes),
      .fingerprint = std::move(params.fingerprint),
  };
}

ProtocolUpdateCheck MakeProtocolUpdateCheck(bool is_update_disabled,
                                            std::string target_version_prefix,
                                            bool rollback_allowed, bool same_version_update) {
  return {is_update_disabled, std::move(target_version_prefix), rollback_allowed,
          same_version_update};
}

ProtocolPing MakeProtocolPing(const std::string& app_id,
                              const UpdateClientPersistedDataInterface& persisted_data,
                              bool send_active) {
  ProtocolPing ping = {.ping_freshness = persisted_data.GetPingFreshness(app_id)};
  if (send_active) {
    if (const int32_t date = persisted_data.GetDateLastActive(app_id); date != kDateUnknown)
      ping.date_last_active = date;
    else
      ping.days_since_last_active = persisted_data.GetDaysSinceLastActive(app_id);
  }
  if (const int32_t date = persisted_data.GetDateLastRollCall(app_id); date != kDateUnknown)
    ping.date_last_roll_call = date;
  else
    ping.days_since_last_roll_call = persisted_data.GetDaysSinceLastRollCall(app_id);
  return ping;
}

RequestHeaders MakeUpdateRequestHeaders(std::string_view prod_id,
                                        const base::Version& updater_version,
                                        const std::vector<std::string>& app_ids,
                                        bool is_foreground) {
  const auto named_ids = std::span(app_ids).first(std::min(app_ids.size(), kMaxAppIdsInHeader));
  return {{"X-Quor-Update-Updater", base::StrCat({prod_id, "-", updater_version.GetString()})},
          {"X-Quor-Update-Interactivity", is_foreground ? "fg" : "bg"},
          {"X-Quor-Update-AppId", base::JoinString(named_ids, ",")}};
}

ProtocolHardware GetHardwareCapabilities() {
#if defined(__x86_64__)
  unsigned eax = 0, ebx = 0, ecx = 0, edx = 0;
  if (!__get_cpuid(1, &eax, &ebx, &ecx, &edx)) return {};
  constexpr unsigned kAvxBits = bit_XSAVE | bit_OSXSAVE | bit_AVX;
  return {.sse = (edx & bit_SSE) != 0,
          .sse2 = (edx & bit_SSE2) != 0,
          .sse3 = (ecx & bit_SSE3) != 0,
          .sse41 = (ecx & bit_SSE4_1) != 0,
          .sse42 = (ecx & bit_SSE4_2) != 0,
          .ssse3 = (ecx & bit_SSSE3) != 0,
          .avx = (ecx & kAvxBits) == kAvxBits && SystemSavesAvxRegisters()};
#else
  return {};
#endif
}

bool IsValidBrand(std::string_view brand) { return HasOnlyLettersDigitsAnd("", brand); }

bool IsValidInstallerAttribute(std::string_view name, std::string_view value) {
  return !name.empty() && name.size() <= kMaxAttributeLength &&
         HasOnlyLettersDigitsAnd("-_", name) && value.size() <= kMaxAttributeLength &&
         HasOnlyLettersDigitsAnd("-.,;+_=$", value);
}

}  // namespace update_client
