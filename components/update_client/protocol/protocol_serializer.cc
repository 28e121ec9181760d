/*
 * Converts a filled request into the JSON text that is sent to the update server. Data flows one
 * way: the request's writer calls the application's writer for each application, which calls small
 * writers for the nested parts, and each returns a dictionary that its caller inserts. Nothing is
 * stored between calls and the request isn't changed. `is_legacy` is handed down to choose between
 * the two layouts, which differ in a few key names and in some parts that only one of them has.
 */
#include "components/update_client/protocol/protocol_serializer.h"

#include "base/core/check.h"
#include "base/diagnostics/command_line.h"
#include "base/values/json_writer.h"

// If a key is set twice, the later value remains. So the order of the lines in `WriteRequest` and
// `WriteApp` decides which keys can be replaced by attributes.
namespace update_client {
namespace {

using Dict = base::Value::Dict;
using List = base::Value::List;

// An empty text doesn't erase the key: a value that an attribute has set before under the same
// name remains.
void SetUnlessEmpty(Dict& dict, std::string_view key, const std::string& text) {
  if (!text.empty()) dict.Set(key, text);
}

// For options where a missing key means false. The hardware flags, by contrast, are written even
// if they are false.
void SetIfTrue(Dict& dict, std::string_view key, bool flag) {
  if (flag) dict.Set(key, true);
}

// Tests whether there is a value, not what it is, so an optional that holds false or 0 is written.
template <typename T>
void SetIfPresent(Dict& dict, std::string_view key, const std::optional<T>& value) {
  if (value) dict.Set(key, *value);
}

// Empty values are written too, so the attribute "e" without a value becomes "e":"".
void SetAll(Dict& dict, const ProtocolAttributes& attributes) {
  for (const auto& [name, value] : attributes) dict.Set(name, value);
}

// Keeps the order of the items. An empty vector gives an empty list, so a caller that wants no key
// at all has to check for that first.
template <typename T, typename Write>
List WriteEach(const std::vector<T>& items, Write write) {
  List list;
  list.reserve(items.size());
  for (const T& item : items) list.Append(write(item));
  return list;
}

Dict WriteCachedItem(const std::string& hash) { return Dict().Set("sha256", hash); }

Dict WriteDisabledReason(int32_t reason) { return Dict().Set("reason", reason); }

// With default options this returns an empty dictionary. WriteApp sends it anyway, because its
// presence is what asks for an update check.
Dict WriteUpdateCheck(const ProtocolUpdateCheck& check) {
  Dict dict;
  SetIfTrue(dict, "updatedisabled", check.is_update_disabled);
  SetIfTrue(dict, "rollback_allowed", check.rollback_allowed);
  SetIfTrue(dict, "sameversionupdate", check.same_version_update);
  SetUnlessEmpty(dict, "targetversionprefix", check.target_version_prefix);
  return dict;
}

// The name decides which payload is sent. For any other name, both payloads are ignored and the
// name stands alone.
Dict WriteData(const ProtocolData& data) {
  Dict dict = Dict().Set("name", data.name);
  if (data.name == "untrusted") dict.Set("#text", data.untrusted_data);
  if (data.name == "install") dict.Set("index", data.install_data_index);
  return dict;
}

// Dates and day counts have different keys. With dates 6 and 7 and day counts 8 and 9 the result
// has "ad":6 and "rd":7. Without dates it has "a":8 and "r":9. If nothing is known about the last
// activity, neither "ad" nor "a" is written, but one of "rd" and "r" always is.
Dict WritePing(const ProtocolPing& ping) {
  Dict dict;
  SetUnlessEmpty(dict, "ping_freshness", ping.ping_freshness);
  if (ping.date_last_active)
    dict.Set("ad", *ping.date_last_active);
  else
    SetIfPresent(dict, "a", ping.days_since_last_active);
  if (ping.date_last_roll_call)
    dict.Set("rd", *ping.date_last_roll_call);
  else
    dict.Set("r", ping.days_since_last_roll_call);
  return dict;
}

// The older layout expects a list of packages, so the single fingerprint is wrapped in a list with
// one element.
Dict WritePackages(const std::string& fingerprint) {
  List packages;
  packages.Append(Dict().Set("fp", fingerprint));
  return Dict().Set("package", std::move(packages));
}

Dict WriteEvent(const Dict& event) {
  // An empty event is a programming error and ends the process.
  CHECK(!event.empty());
  // The request is const and keeps its events, so the result needs a copy of its own.
  return event.Clone();
}

Dict WriteApp(const ProtocolRequestApp& app, bool is_legacy) {
  Dict dict;
  dict.Set("appid", app.app_id);
  dict.Set("version", app.version);
  SetUnlessEmpty(dict, "ap", app.ap);
  SetUnlessEmpty(dict, "brand", app.brand);
  SetUnlessEmpty(dict, "lang", app.lang);
  // Compares with the marker for an unknown date instead of 0, because 0 is a valid date and is
  // sent.
  if (app.install_date != kDateUnknown) dict.Set("installdate", app.install_date);
  SetUnlessEmpty(dict, "iid", app.install_id);
  SetUnlessEmpty(dict, "installsource", app.install_source);
  SetUnlessEmpty(dict, "installedby", app.installedby);
  SetUnlessEmpty(dict, "release_channel", app.release_channel);
  SetUnlessEmpty(dict, "cohort", app.cohort);
  SetUnlessEmpty(dict, "cohortname", app.cohort_name);
  SetUnlessEmpty(dict, "cohorthint", app.cohort_hint);
  SetIfPresent(dict, "enabled", app.enabled);
  if (!is_legacy && !app.cached_hashes.empty())
    dict.Set("cached_items", WriteEach(app.cached_hashes, WriteCachedItem));
  if (app.disabled_reasons && !app.disabled_reasons->empty())
    dict.Set("disabled", WriteEach(*app.disabled_reasons, WriteDisabledReason));

  // The position matters: an attribute can replace what is set above, for example "lang", but not
  // the structured parts below if they are present.
  SetAll(dict, app.installer_attributes);

  if (app.update_check) dict.Set("updatecheck", WriteUpdateCheck(*app.update_check));
  if (!app.data.empty()) dict.Set("data", WriteEach(app.data, WriteData));
  if (app.ping) dict.Set("ping", WritePing(*app.ping));
  if (is_legacy && !app.fingerprint.empty()) dict.Set("packages", WritePackages(app.fingerprint));
  // An event list that is set but empty is still written, as an empty list.
  if (app.events) dict.Set(is_legacy ? "event" : "events", WriteEach(*app.events, WriteEvent));
  return dict;
}

Dict WriteHardware(const ProtocolHardware& hardware) {
  return Dict()
      .Set("physmemory", hardware.physmemory)
      .Set("sse", hardware.sse)
      .Set("sse2", hardware.sse2)
      .Set("sse3", hardware.sse3)
      .Set("sse41", hardware.sse41)
      .Set("sse42", hardware.sse42)
      .Set("ssse3", hardware.ssse3)
      .Set("avx", hardware.avx);
}

Dict WriteOperatingSystem(const ProtocolOperatingSystem& os) {
  Dict dict = Dict().Set("platform", os.platform).Set("arch", os.arch);
  SetUnlessEmpty(dict, "version", os.version);
  SetUnlessEmpty(dict, "sp", os.service_pack);
  return dict;
}

Dict WriteUpdaterState(const ProtocolUpdaterState& state) {
  Dict dict = Dict()
                  .Set("name", state.name)
                  .Set("ismachine", state.is_machine)
                  .Set("autoupdatecheckenabled", state.autoupdate_check_enabled)
                  .Set("updatepolicy", state.update_policy);
  SetUnlessEmpty(dict, "version", state.version);
  SetIfPresent(dict, "lastchecked", state.last_checked);
  SetIfPresent(dict, "laststarted", state.last_started);
  return dict;
}

// Names the formats that the server may use in its answer. The switch shortens the list for the
// current layout only. If the process has no command line, the full list is used.
const char* AcceptedFormats(bool is_legacy) {
  if (is_legacy) return "znx3,puff";
  const base::CommandLine* const command_line = base::CommandLine::ForCurrentProcess();
  if (command_line && command_line->HasSwitch("component-updater-compat-protocols"))
    return "znx3,download,puff,run";
  return "znx3,download,puff,run,xz,zucc";
}

// The protocol number is copied from the request and not derived from `is_legacy`, so whoever
// fills the request must keep the two consistent.
Dict WriteRequest(const ProtocolRequest& request) {
  const bool is_legacy = request.is_legacy;
  Dict dict;
  dict.Set("protocol", request.protocol_version);
  dict.Set("ismachine", request.is_machine);
  dict.Set("dedup", "cr");
  dict.Set("acceptformat", AcceptedFormats(is_legacy));

  // Attributes can replace the defaults above, such as "dedup", while the identifiers and machine
  // data below overwrite an attribute of the same name.
  SetAll(dict, request.additional_attributes);

  dict.Set("sessionid", request.session_id);
  dict.Set("requestid", request.request_id);
  dict.Set("@updater", request.updater_name);
  dict.Set("prodversion", request.prod_version);
  dict.Set("updaterversion", request.updater_version);
  dict.Set("@os", request.operating_system);
  dict.Set("arch", request.arch);
  SetUnlessEmpty(dict, "updaterchannel", request.updater_channel);
  SetUnlessEmpty(dict, "prodchannel", request.prod_channel);
  SetUnlessEmpty(dict, "dlpref", request.dlpref);
  SetIfPresent(dict, "domainjoined", request.domain_joined);
  dict.Set("hw", WriteHardware(request.hw));
  dict.Set("os", WriteOperatingSystem(request.os));
  if (!is_legacy && request.updater) dict.Set("updaters", WriteUpdaterState(*request.updater));
  if (!request.apps.empty()) {
    // WriteEach passes nothing but the item, so the layout is captured here.
    const auto write_app = [is_legacy](const auto& app) { return WriteApp(app, is_legacy); };
    dict.Set(is_legacy ? "app" : "apps", WriteEach(request.apps, write_app));
  }
  return dict;
}

}  // namespace

// Returns an empty string if the JSON can't be written.
std::string ProtocolSerializerJson::Serialize(const ProtocolRequest& request) const {
  const Dict document = Dict().Set("request", WriteRequest(request));
  std::string text;
  // The option writes a double without a fraction as an integer. Large counts are stored as
  // doubles, so 5e9 appears as 5000000000.
  if (!base::JSONWriter::WriteWithOptions(document, base::kJsonWriteIntegralDoublesAsIntegers,
                                          &text))
    return "";
  return text;
}

}  // namespace update_client
