/*
 * Builds requests from parameters with the functions of request_builder.h, converts them to JSON
 * and compares the text, so the builder and the serializer are tested together. Full requests are
 * compared as a whole in both layouts, which also catches keys that shouldn't be there. Values
 * that depend on the machine or the run are overwritten between building and serializing, and a
 * separate test checks them against the real machine. The remaining tests cover the HTTP headers
 * and the rule for installer attributes, which don't pass through the serializer.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "base/diagnostics/command_line.h"
#include "base/system/sys_info.h"
#include "components/update_client/protocol/protocol_serializer.h"
#include "components/update_client/protocol/request_builder.h"

namespace update_client {
namespace {

using ::testing::HasSubstr;
using ::testing::MatchesRegex;

// Returns the text of a request. Values that differ between machines or runs are replaced by fixed
// ones.
std::string Serialize(ProtocolRequestParams params, std::optional<ProtocolAppParams> app = {}) {
  std::vector<ProtocolRequestApp> apps;
  // Without an application the list stays empty, and the serializer then leaves out its key.
  if (app) apps.push_back(MakeProtocolApp(std::move(*app)));
  ProtocolRequest request = MakeProtocolRequest(std::move(params), std::move(apps));
  // These values are overwritten after the builder has run, because it fills them from the machine
  // or at random. The operating system's name is left alone, so the expected texts hold "mac".
  request.request_id = "{R}";
  // The flags alternate between true and false in the order of their declaration, so mixing up two
  // neighbours changes the text.
  request.hw = {.physmemory = 16, .sse = true, .sse3 = true, .sse42 = true, .avx = true};
  request.arch = "x64";
  request.os.version = "14.0.0";
  request.os.arch = "x86_64";
  return ProtocolSerializerJson().Serialize(request);
}

// Sets nearly everything a request can hold, including values that only one of the layouts sends,
// so both layout tests can use the same input and differ only in the expected text.
std::string SerializeFullRequest(bool is_legacy) {
  std::vector<base::Value::Dict> events;
  // 5e9 doesn't fit into 32 bits and is stored as a double. It must still be written as
  // 5000000000, without a fraction or an exponent.
  events.push_back(base::Value::Dict().Set("eventtype", 3).Set("total", 5e9));
  // Several values collide on purpose. The attribute "dedup" replaces a default, "arch" loses to
  // the real value, and of the two "x" the later one wins. Likewise the installer attribute "lang"
  // replaces "de", "ping" loses to the real ping, and "bad" is dropped because of its slash. The
  // dates 6 and 7 in the ping take precedence over the day counts 8 and 9. "soon" is no number, so
  // "lastchecked" doesn't appear.
  return Serialize(
      {.is_legacy = is_legacy,
       .is_machine = true,
       .session_id = "{S}",
       .prod_id = "Updater",
       .version = "1.2",
       .channel = "beta",
       .os_long_name = "Mac OS X",
       .download_preference = "cacheable",
       .domain_joined = false,
       .additional_attributes = {{"dedup", "mine"}, {"arch", "lost"}, {"x", "1"}, {"x", "2"}},
       .updater_state = {{"name", "Other"},
                         {"version", "9"},
                         {"ismachine", "0"},
                         {"autoupdatecheckenabled", "1"},
                         {"laststarted", "3"},
                         {"lastchecked", "soon"},
                         {"updatepolicy", "-1"}}},
      ProtocolAppParams{
          .app_id = "notes",
          .version = base::Version("2.0"),
          .ap = "tag",
          .brand = "BR4N",
          .install_id = "I",
          .lang = "de",
          .install_date = 0,
          .install_source = "ondemand",
          .installedby = "policy",
          .installer_attributes = {{"lang", "mine"}, {"ping", "lost"}, {"bad", "a/b"}, {"e", ""}},
          .cohort = "c",
          .cohort_hint = "ch",
          .cohort_name = "cn",
          .release_channel = "stable",
          .disabled_reasons = {0},
          .cached_hashes = {"h1", "h2"},
          .fingerprint = "F",
          .update_check = MakeProtocolUpdateCheck(true, "2.", true, true),
          .data = {{"install", "i", "u"}, {"untrusted", "i", "u"}, {"other", "i", "u"}},
          .ping = ProtocolPing{6, 7, 8, 9, "{P}"},
          .events = std::move(events)});
}

// The keys appear in sorted order, not in the order in which the serializer sets them. The cached
// hashes and the other updater's state are sent here, but the fingerprint "F" is not.
TEST(ProtocolRequestTest, WritesEverythingInTheCurrentLayout) {
  EXPECT_EQ(
      SerializeFullRequest(/*is_legacy=*/false),
      R"({"request":{"@os":"mac","@updater":"Updater",)"
      R"("acceptformat":"znx3,download,puff,run,xz,zucc","apps":[{"ap":"tag","appid":"notes",)"
      R"("brand":"BR4N","cached_items":[{"sha256":"h1"},{"sha256":"h2"}],"cohort":"c",)"
      R"("cohorthint":"ch","cohortname":"cn","data":[{"index":"i","name":"install"},)"
      R"({"#text":"u","name":"untrusted"},{"name":"other"}],"disabled":[{"reason":0}],"e":"",)"
      R"("enabled":false,"events":[{"eventtype":3,"total":5000000000}],"iid":"I","installdate":0,)"
      R"("installedby":"policy","installsource":"ondemand","lang":"mine",)"
      R"("ping":{"ad":6,"ping_freshness":"{P}","rd":7},"release_channel":"stable",)"
      R"("updatecheck":{"rollback_allowed":true,"sameversionupdate":true,)"
      R"("targetversionprefix":"2.","updatedisabled":true},"version":"2.0"}],"arch":"x64",)"
      R"("dedup":"mine","dlpref":"cacheable","domainjoined":false,"hw":{"avx":true,)"
      R"("physmemory":16,"sse":true,"sse2":false,"sse3":true,"sse41":false,"sse42":true,)"
      R"("ssse3":false},"ismachine":true,"os":{"arch":"x86_64","platform":"Mac OS X",)"
      R"("version":"14.0.0"},"prodchannel":"beta","prodversion":"1.2","protocol":"4.0",)"
      R"("requestid":"{R}","sessionid":"{S}","updaterchannel":"beta",)"
      R"("updaters":{"autoupdatecheckenabled":true,"ismachine":false,"laststarted":3,)"
      R"("name":"Other","updatepolicy":-1,"version":"9"},"updaterversion":"1.2","x":"2"}})");
}

// Compared with the current layout, the lists are called "app" and "event", fewer formats are
// accepted, and the fingerprint appears under "packages". The cached hashes and the other
// updater's state are missing.
TEST(ProtocolRequestTest, WritesEverythingInTheOlderLayout) {
  EXPECT_EQ(
      SerializeFullRequest(/*is_legacy=*/true),
      R"({"request":{"@os":"mac","@updater":"Updater","acceptformat":"znx3,puff",)"
      R"("app":[{"ap":"tag","appid":"notes","brand":"BR4N","cohort":"c",)"
      R"("cohorthint":"ch","cohortname":"cn","data":[{"index":"i","name":"install"},)"
      R"({"#text":"u","name":"untrusted"},{"name":"other"}],"disabled":[{"reason":0}],"e":"",)"
      R"("enabled":false,"event":[{"eventtype":3,"total":5000000000}],"iid":"I","installdate":0,)"
      R"("installedby":"policy","installsource":"ondemand","lang":"mine",)"
      R"("packages":{"package":[{"fp":"F"}]},)"
      R"("ping":{"ad":6,"ping_freshness":"{P}","rd":7},"release_channel":"stable",)"
      R"("updatecheck":{"rollback_allowed":true,"sameversionupdate":true,)"
      R"("targetversionprefix":"2.","updatedisabled":true},"version":"2.0"}],"arch":"x64",)"
      R"("dedup":"mine","dlpref":"cacheable","domainjoined":false,"hw":{"avx":true,)"
      R"("physmemory":16,"sse":true,"sse2":false,"sse3":true,"sse41":false,"sse42":true,)"
      R"("ssse3":false},"ismachine":true,"os":{"arch":"x86_64","platform":"Mac OS X",)"
      R"("version":"14.0.0"},"prodchannel":"beta","prodversion":"1.2","protocol":"3.1",)"
      R"("requestid":"{R}","sessionid":"{S}","updaterchannel":"beta",)"
      R"("updaterversion":"1.2","x":"2"}})");
}

TEST(ProtocolRequestTest, LeavesOutWhatIsEmptyOrInvalid) {
  const std::string without_apps = Serialize({.session_id = "{}"});
  // The keys are searched as plain substrings, so "channel" covers both "updaterchannel" and
  // "prodchannel".
  for (const char* key : {"apps", "channel", "dlpref", "domainjoined", "updaters"})
    EXPECT_THAT(without_apps, Not(HasSubstr(key)));

  // The expected piece is contiguous and its keys are sorted, so it also proves absence: "brand"
  // would stand between "appid" and "enabled", which shows that the invalid "B-1" was dropped. An
  // update check without options is still sent as an empty dictionary, and without dates the ping
  // falls back to the day counts.
  EXPECT_THAT(
      Serialize({.session_id = "{}"},
                ProtocolAppParams{.app_id = "a",
                                  .brand = "B-1",
                                  .update_check = ProtocolUpdateCheck(),
                                  .ping = ProtocolPing{.days_since_last_active = -2,
                                                       .days_since_last_roll_call = 4}}),
      HasSubstr(R"("apps":[{"appid":"a","enabled":true,"ping":{"a":-2,"r":4},"updatecheck":{},)"
                R"("version":"invalid"}])"));
}

TEST(ProtocolRequestTest, AcceptsFewerFormatsWithTheCompatibilitySwitch) {
  constexpr char kSwitch[] = "component-updater-compat-protocols";
  const char* const argv[] = {"test"};
  // Gives the process a command line to which the switch can be added.
  base::CommandLine::Init(1, argv);
  base::CommandLine::ForCurrentProcess()->AppendSwitch(kSwitch);
  // The closing quote in the pattern is essential, since the full list begins with the same four
  // formats.
  EXPECT_THAT(Serialize({.session_id = "{}"}), HasSubstr(R"("znx3,download,puff,run")"));
  // The older layout's list is the same with and without the switch.
  EXPECT_THAT(Serialize({.is_legacy = true, .session_id = "{}"}), HasSubstr(R"("znx3,puff")"));
  // The command line belongs to the whole process. If the switch stayed, a later test that expects
  // the full list of formats would fail.
  base::CommandLine::ForCurrentProcess()->RemoveSwitch(kSwitch);
}

TEST(ProtocolRequestTest, DescribesThisMachineUnderANewId) {
  const ProtocolRequest request = MakeProtocolRequest({.session_id = "{}"}, {});
  // Braces around 36 hexadecimal digits and hyphens, which is the length of a UUID in text form.
  EXPECT_THAT(request.request_id, MatchesRegex("\\{[0-9a-f-]{36}\\}"));
  EXPECT_NE(request.request_id, MakeProtocolRequest({.session_id = "{}"}, {}).request_id);
  // 0x1p30 is the number of bytes in a GiB. The tolerance of 0.5 means rounding to the nearest
  // GiB: 15.6 GiB must be reported as 16.
  EXPECT_NEAR(request.hw.physmemory, base::AmountOfPhysicalMemory() / 0x1p30, 0.5);
#if defined(__x86_64__)
  EXPECT_EQ(request.arch, "x64");
  // The builtin returns an int that is nonzero if the feature exists, not necessarily 1, so it is
  // converted to a bool before the comparison.
  EXPECT_EQ(request.hw.sse2, !!__builtin_cpu_supports("sse2"));
  EXPECT_EQ(request.hw.sse42, !!__builtin_cpu_supports("sse4.2"));
  EXPECT_EQ(request.hw.avx, !!__builtin_cpu_supports("avx"));
#else
  EXPECT_EQ(request.arch, "arm64");
  const ProtocolHardware& hw = request.hw;
  // These flags describe x86 instruction sets, so all of them must be false on ARM.
  EXPECT_FALSE(hw.sse || hw.sse2 || hw.sse3 || hw.sse41 || hw.sse42 || hw.ssse3 || hw.avx);
#endif
}

TEST(ProtocolRequestTest, NamesAtMostThirtyApplicationsInTheHeaders) {
  const base::Version version("1.2");
  EXPECT_EQ(MakeUpdateRequestHeaders("Updater", version, {"a", "b"}, /*is_foreground=*/true),
            (RequestHeaders{{"X-Quor-Update-AppId", "a,b"},
                            {"X-Quor-Update-Interactivity", "fg"},
                            {"X-Quor-Update-Updater", "Updater-1.2"}}));
  // One application more than the limit.
  RequestHeaders many =
      MakeUpdateRequestHeaders("Updater", version, std::vector<std::string>(31, "a"), false);
  // The IDs are single letters separated by commas, so counting the letter counts the
  // applications.
  EXPECT_EQ(std::ranges::count(many["X-Quor-Update-AppId"], 'a'), 30);
  EXPECT_EQ(many["X-Quor-Update-Interactivity"], "bg");
}

TEST(ProtocolRequestTest, ChecksInstallerAttributes) {
  // 256 characters is the greatest length for names and for values; one more is rejected below.
  const std::string longest(256, 'a');
  // A value may be empty but a name may not, and a value may contain punctuation, such as the dot,
  // that a name may not. The null character is built with an explicit length, because the literal
  // "\0" would become an empty string, which is a valid value.
  const struct {
    std::string name, value;
    bool is_valid;
  } kCases[] = {{"a-Z_9", "aZ9-.,;+_=$", true},
                {longest, longest, true},
                {"a", "", true},
                {longest + "a", "", false},
                {"a", longest + "a", false},
                {"", "a", false},
                {"a.b", "", false},
                {"a", "a b", false},
                {"a", "\xC3\xA4", false},
                {"a", std::string(1, '\0'), false}};
  for (const auto& [name, value, is_valid] : kCases)
    EXPECT_EQ(IsValidInstallerAttribute(name, value), is_valid) << name << "=" << value;
}

}  // namespace
}  // namespace update_client
