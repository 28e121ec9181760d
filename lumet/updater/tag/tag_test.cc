/*
 * Checks what tags mean, which error each kind of mistake gives, and from which switch the tag of
 * the process comes. Most checks run `ParseTag` or `GetTagArgs` and pass the result to `Describe`,
 * so that one string comparison covers all the arguments or the error. A test with random tags
 * adds inputs that nobody would write by hand. The last test replaces the command line of the
 * process, which the lookups read on each call.
 */
#include "lumet/updater/tag/tag.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "base/diagnostics/command_line.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

using Words = std::vector<std::string>;

// Returns "brand,iid,lang" and then "[id,ap,index,data]" for each application. Returns the error's
// name if there are no arguments.
std::string Describe(const TagParsingResult& result) {
  std::ostringstream text;
  // An empty tag has neither arguments nor an error, so it is described as "ErrorCode::kSuccess".
  if (!result.tag_args) {
    text << result.error;
    return text.str();
  }
  EXPECT_EQ(result.error, ErrorCode::kSuccess);
  const TagArgs& args = *result.tag_args;
  text << args.brand_code << "," << args.installation_id << "," << args.language;
  for (const AppArgs& app : args.apps) {
    text << "[" << app.app_id << "," << app.ap << "," << app.install_data_index << ","
         << app.installer_data << "]";
  }
  return text.str();
}

TEST(TagTest, GivesEachValueToItsApplicationOrToTheWholeTag) {
  // Values are unescaped exactly once: in the case with "AP", "%25%32%35" becomes "%25" and not
  // "%", and "+" stays a plus sign. In the case with "appguid=A", the last "ap" replaces the 1 of
  // application "a" with 4, while "b" keeps its 2.
  constexpr struct {
    const char* tag;
    const char* meaning;
  } kCases[] = {
      {"", "ErrorCode::kSuccess"},
      {"brand=ACME", "ACME,,"},
      {"lang=de&appguid=a&ap=beta&iid=7&installdataindex=i&installerdata=d&brand=B",
       "B,7,de[a,beta,i,d]"},
      {"AppGUID=%7BAb%7d&AP=x%26y%3D+%25%32%35", ",,[{Ab},x&y=+%25,,]"},
      {"appguid=a&ap=k=v%", ",,[a,k=v%,,]"},
      {"appguid=a&ap=1&appguid=b&ap=2&appguid=A&installdataindex=3&ap=4", ",,[a,4,3,][b,2,,]"},
      {"&appguid=a&&installerdata=one%0Atwo&", ",,[a,,,one\ntwo]"},
      {"appname=N&needsadmin=x&experimentlabels=x&bundlename=x&browsertype=x&flighting=x&"
       "usagestats=x&runtimemode=x&enrollmenttoken=x&appguid=a",
       ",,[a,,,]"},
  };
  for (const auto& [tag, meaning] : kCases) EXPECT_EQ(Describe(ParseTag(tag)), meaning) << tag;
}

TEST(TagTest, RefusesTheWholeTagForOneMistake) {
  // The number is checked apart from the name, so moving an error in both the enum and the name
  // table still fails here.
  constexpr struct {
    const char* tag;
    int number;
    const char* name;
  } kCases[] = {
      {"appguid=a&colour=red", 1, "kUnrecognizedName"},
      {"=a", 1, "kUnrecognizedName"},
      {"appguid=a&ap=be\nta", 2, "kTagIsInvalid"},
      {"appguid=a&installerdata=\x7f", 2, "kTagIsInvalid"},
      {"appguid=a&ap=be%0Ata", 2, "kTagIsInvalid"},
      {"brand=A%00", 2, "kTagIsInvalid"},
      {"appguid=", 3, "kAttributeMustHaveValue"},
      {"appguid=a&usagestats", 3, "kAttributeMustHaveValue"},
      {"ap=beta&appguid=a", 4, "kApp_AppIdNotSpecified"},
      {"installdataindex=i", 4, "kApp_AppIdNotSpecified"},
      {"appguid=..", 6, "kApp_AppIdIsNotValid"},
      {"appguid=a%2Fb", 6, "kApp_AppIdIsNotValid"},
      {"appguid=%C3%A4", 6, "kApp_AppIdIsNotValid"},
      {"installerdata=d&appguid=a", 10,
       "kAppInstallerData_InstallerDataCannotBeSpecifiedBeforeAppId"},
  };
  for (const auto& [tag, number, name] : kCases) {
    const TagParsingResult result = ParseTag(tag);
    EXPECT_EQ(static_cast<int>(result.error), number) << tag;
    // `Describe` gives the error's name only without arguments, so this also shows that an
    // application read before the mistake isn't returned.
    EXPECT_EQ(Describe(result), std::string("ErrorCode::") + name) << tag;
  }
}

TEST(TagTest, NeverYieldsAnInvalidIdWhateverIsSpliced) {
  // Some pieces are halves of an escape that the next piece may complete: "%2" and "B" become
  // "%2B", which is decoded to "+".
  constexpr const char* kPieces[] = {
      "appguid=", "&appguid=", "&ap=", "&installerdata=", "&", "=", "%", "%2", "%2F", "%00", ".",
      "a",        "B",         "\xff"};
  // The fixed seed gives the same tags in each run, so a failure can be repeated.
  std::mt19937 random(1);
  int apps = 0;
  for (int round = 0; round < 20000; ++round) {
    std::string tag = "appguid=";
    for (size_t count = random() % 12; count > 0; --count)
      tag += kPieces[random() % std::size(kPieces)];
    // A refused tag counts as one without applications.
    const TagArgs args = ParseTag(tag).tag_args.value_or(TagArgs());
    for (const AppArgs& app : args.apps) {
      ASSERT_TRUE(IsValidAppId(app.app_id)) << tag;
      ++apps;
    }
  }
  // If nearly all tags were refused, the loop would check almost nothing and still pass.
  EXPECT_GT(apps, 100);
}

TEST(TagTest, ComesFromInstallOrElseFromHandoff) {
  base::CommandLine::Init(0, nullptr);
  base::CommandLine& command_line = *base::CommandLine::ForCurrentProcess();
  command_line.InitFromArgv(Words{"updater",
                                  "--handoff=appguid=a&appguid=B&installerdata=%C3%A4&"
                                  "installdataindex=i&ap=beta"});
  // The tag spells this ID "B", so the lookup must ignore case.
  EXPECT_EQ(GetAppArgs("b").value().ap, "beta");
  EXPECT_EQ(GetDecodedInstallDataFromAppArgs("b"), "ä");
  EXPECT_EQ(GetInstallDataIndexFromAppArgs("b"), "i");
  EXPECT_EQ(GetInstallDataIndexFromAppArgs("a"), "");
  EXPECT_FALSE(GetAppArgs("c"));

  // The switch "--install" is present but empty. It still wins, so the application in "--handoff"
  // must not appear.
  command_line.InitFromArgv(Words{"updater", "--handoff=appguid=a", "--install"});
  EXPECT_EQ(Describe(GetTagArgs()), "ErrorCode::kSuccess");
  // The "ä" isn't percent-encoded here; its bytes lie above the control characters and pass
  // unchanged.
  command_line.InitFromArgv(Words{"updater", "--handoff=appguid=a", "--install=appguid=b&ap=ä"});
  EXPECT_EQ(Describe(GetTagArgs()), ",,[b,ä,,]");
}

}  // namespace
}  // namespace updater
