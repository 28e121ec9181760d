/*
 * Feeds small JSON responses to the parser and checks the structs and error texts that come out.
 * The same application is written once for protocol 4.0 and once for 3.1, so that both layouts can
 * be held against one set of expectations. A case usually damages one spot of that text, wraps the
 * result into a full response and parses it. Damage inside an application may cost that
 * application, but its neighbour must survive, while damage to the frame around the applications
 * must make the whole parse fail. A test's parses share one parser, so anything left over from an
 * earlier response would show.
 */
#include "components/update_client/protocol/protocol_parser.h"

#include <gtest/gtest.h>

#include <random>

#include "base/strings/string_util.h"

namespace update_client {
namespace {

// Returns a response with the JSON `text`, in which "`" stands for a double quote.
std::string Json(std::string text) {
  // Replaces all backquotes, so a test text can't contain a literal one.
  base::ReplaceChars(text, "`", "\"", &text);
  // The parser demands these four characters before the JSON. The rejection test cuts them off
  // again with substr(4).
  return ")]}'" + text;
}

// `apps` is the inside of the list, without brackets: it may be empty, hold several elements
// separated by commas, or hold elements that are no applications.
std::string Answer40(const std::string& apps) {
  return Json("{`response`:{`protocol`:`4.0`,`daystart`:{`elapsed_days`:7},`apps`:[" + apps +
              "]}}");
}

// Differs from the 4.0 frame in the protocol number and in the key, which is `app` instead of
// `apps`.
std::string Answer31(const std::string& apps) {
  return Json("{`response`:{`protocol`:`3.1`,`daystart`:{`elapsed_days`:7},`app`:[" + apps + "]}}");
}

// Changes the first occurrence only, so `from` must be long enough to hit the intended spot. The
// expectation catches a pattern that no longer occurs in the sample; otherwise such a case would
// silently test the undamaged text.
std::string Replace(std::string text, std::string_view from, std::string_view to) {
  EXPECT_NE(text.find(from), std::string::npos) << from;
  base::ReplaceFirstSubstringAfterOffset(&text, 0, from, to);
  return text;
}

// Valid, but with values that the parser has to skip: a numeric cohort hint, a 7 among the data,
// an attribute that isn't text and one without the leading underscore. The line break after the
// first status matters, because the damage cases use it to tell the application's status from the
// one in the update check. The empty second pipeline is accepted as it is.
constexpr char kApp40[] = R"({`appid`:`notes`,`status`:`ok`,
  `cohort`:`c`,`cohortname`:``,`cohorthint`:5,`data`:[{`index`:`i`,`#text`:`t`},7],
  `updatecheck`:{`status`:`ok`,`_a`:`1`,`_`:`2`,`_number`:3,`b`:`4`,`nextversion`:`2.0`,
    `pipelines`:[{`pipeline_id`:`diff`,`operations`:[
      {`type`:`download`,`size`:100,`out`:{`sha256`:`O`},`urls`:[{`url`:`http://h/a`}]},
      {`type`:`new`,`in`:{`sha256`:`I`},`previous`:{`sha256`:`P`},`path`:`p`,`arguments`:`-a`}]},
      {}]}})";

// Says the same as the 4.0 sample in the older layout. Of the three entries in the URL list only
// the last is usable, and the package size is text, not a number.
constexpr char kApp31[] = R"({`appid`:`notes`,`status`:`ok`,
  `cohort`:`c`,`cohortname`:``,`cohorthint`:5,`data`:[{`index`:`i`,`#text`:`t`},7],
  `updatecheck`:{`status`:`ok`,`_a`:`1`,`_`:`2`,`_number`:3,`b`:`4`,
    `urls`:{`url`:[7,{`codebase`:`no url`},{`codebase`:`http://h/dir`}]},
    `manifest`:{`version`:`2.0`,`run`:`p`,`arguments`:`-a`,
      `packages`:{`package`:[{`name`:`n.znx3`,`hash_sha256`:`H`,`size`:`100`}]}}}})";

// The leading comma lets this be appended directly to a sample application.
constexpr char kNeighbour[] = ",{`appid`:`mail`,`status`:`ok`,`updatecheck`:{`status`:`noupdate`}}";

class ProtocolParserTest : public testing::Test {
 protected:
  // Parses a response and returns "id=status" for each of its applications.
  std::string ParseStatuses(const std::string& answer) {
    // A parse succeeds even if applications were dropped; the reasons are then found in errors().
    EXPECT_TRUE(parser_.Parse(answer)) << parser_.errors();
    std::vector<std::string> statuses;
    for (const AppResult& app : parser_.results().apps) {
      statuses.push_back(app.app_id + "=" + app.status);
      // The version and the pipelines must be there exactly when the status is "ok", so a failed
      // application can't carry a half-read update.
      EXPECT_EQ(app.nextversion.IsValid(), app.status == "ok");
      EXPECT_EQ(!app.pipelines.empty(), app.status == "ok");
    }
    return base::JoinString(statuses, " ");
  }

  // Refers into the parser's results, so it needs a parse that kept at least one application.
  const AppResult& app() const { return parser_.results().apps.at(0); }

  void ExpectWhatBothLayoutsSay() {
    EXPECT_EQ(parser_.errors(), "");
    EXPECT_EQ(parser_.results().daystart_elapsed_days, 7);
    EXPECT_EQ(app().cohort, "c");
    // An empty cohort name is present but empty, whereas the hint, being a number, counts as
    // absent.
    EXPECT_EQ(app().cohort_name, "");
    EXPECT_EQ(app().cohort_hint, std::nullopt);
    // Of the two data entries the 7 is skipped. The assertion guards the index in the next check.
    ASSERT_EQ(app().data.size(), 1u);
    EXPECT_EQ(app().data[0].index + app().data[0].text, "it");
    EXPECT_EQ(app().custom_attributes,
              (std::map<std::string, std::string>{{"_", "2"}, {"_a", "1"}}));
    EXPECT_EQ(app().nextversion, base::Version("2.0"));
  }

  // Returns a step as "type|in|out|previous|path|arguments|size", followed by its URLs.
  std::string Operation(size_t index) const {
    const OperationResult& step = app().pipelines.at(0).operations.at(index);
    std::string text =
        base::JoinString({step.type, step.sha256_in, step.sha256_out, step.sha256_previous,
                          step.path, step.arguments, std::to_string(step.size)},
                         "|");
    for (const GURL& url : step.urls) text += " " + url.spec();
    return text;
  }

  // Reused for all parses of a test, which lets the loops notice state that survives from one
  // response to the next.
  ProtocolParserJson parser_;
};

TEST_F(ProtocolParserTest, ReadsPipelines) {
  ASSERT_EQ(ParseStatuses(Answer40(kApp40)), "notes=ok");
  ExpectWhatBothLayoutsSay();
  ASSERT_EQ(app().pipelines.size(), 2u);
  EXPECT_EQ(app().pipelines[0].pipeline_id, "diff");
  EXPECT_EQ(Operation(0), "download||O||||100 http://h/a");
  EXPECT_EQ(Operation(1), "new|I||P|p|-a|0");
}

// The older layout has no pipelines, so the parser must build one with two steps: a download whose
// output hash is H, and a "znx3" step that takes H as its input and gets the manifest's path and
// arguments.
TEST_F(ProtocolParserTest, MakesAPipelineOfAManifest) {
  ASSERT_EQ(ParseStatuses(Answer31("/* Allowed in this layout. */" + std::string(kApp31))),
            "notes=ok");
  ExpectWhatBothLayoutsSay();
  ASSERT_EQ(app().pipelines.size(), 1u);
  EXPECT_EQ(Operation(0), "download||H||||100 http://h/dirn.znx3");
  EXPECT_EQ(Operation(1), "znx3|H|||p|-a|0");
}

TEST_F(ProtocolParserTest, RejectsWhatIsNoAnswerAndForgetsTheLastOne) {
  // The last case has a format specifier as its protocol, which must appear unchanged in the error
  // text.
  const std::pair<std::string, const char*> kCases[] = {
      {"", "Empty JSON."},
      {Answer31(kApp31).substr(4), "Missing secure JSON prefix."},
      {Json(""), "JSON read error."},
      {Json("[]"), "JSON read error."},
      {Answer40("/* Not in this layout. */"), "JSON read error."},
      {Json("{`response`:[]}"), "Missing 'response' element or 'response' is not a dictionary."},
      {Json("{`response`:{`protocol`:4.0}}"), "Missing/non-string protocol."},
      {Json("{`response`:{`protocol`:`%s`}}"), "Incorrect protocol. (expected '4.0', found '%s')"}};
  for (const auto& [text, error] : kCases) {
    // The extra 7 makes this successful parse leave an error text as well as an application and a
    // day, so the checks below show that all three are replaced.
    ASSERT_TRUE(parser_.Parse(Answer40(std::string(kApp40) + ",7")));
    EXPECT_FALSE(parser_.Parse(text));
    EXPECT_EQ(parser_.errors(), error);
    EXPECT_TRUE(parser_.results().apps.empty());
    EXPECT_EQ(parser_.results().daystart_elapsed_days, -1);
  }
}

TEST_F(ProtocolParserTest, NeedsNeitherApplicationsNorADay) {
  for (const std::string protocol : {"3.1", "4.0"}) {
    // A fractional day isn't taken, so the day stays at -1, and a response without an application
    // list is still a success.
    EXPECT_EQ(ParseStatuses(Json("{`response`:{`protocol`:`" + protocol +
                                 "`,`daystart`:{`elapsed_days`:7.5}}}")),
              "");
    EXPECT_EQ(parser_.results().daystart_elapsed_days, -1);
  }
}

TEST_F(ProtocolParserTest, ABadApplicationDoesNotHarmItsNeighbour) {
  // `status` ends with a space if the application is kept, since ParseStatuses puts one before the
  // neighbour, and is empty if it is dropped. An unknown status is kept in this layout, and an
  // error in the update check becomes the application's status.
  constexpr struct {
    const char *from, *to, *status, *error;
  } kCases[] = {
      {"`status`:`ok`,\n", "`status`:`anything`,", "notes=anything ", ""},
      {"{`status`:`ok`", "{`status`:`error-internal`", "notes=error-internal ", ""},
      {"`appid`:`notes`,`status`:`ok`", "`appid`:1", "", "Missing appid"},
      {"`status`:`ok`,\n", "", "", "Missing status"},
      {"`updatecheck`", "`x`", "", "'updatecheck' node is missing or not a dictionary."},
      {"{`status`:`ok`,", "{", "", "Missing status"},
      {"`nextversion`", "`x`", "", "Missing nextversion"},
      {"`2.0`", "`2.x`", "", "Invalid version: '2.x'."},
      {"{}]", "7]", "", "'pipeline' contains a non-dictionary."},
      {"{`type`:`new`", "7,{`type`:`new`", "", "'operation' contains a non-dictionary."},
      {"`type`:`new`,", "", "", "Missing type"},
      {"{`url`:`http://h/a`}", "`http://h/a`", "", "url node is not a dict"},
      {"`url`:", "`x`:", "", "Missing url"},
      {"http://h/a", "no url", "", "operation contains a malformed url"},
  };
  for (const auto& [from, to, status, error] : kCases) {
    EXPECT_EQ(ParseStatuses(Answer40(Replace(kApp40, from, to) + kNeighbour)),
              std::string(status) + "mail=noupdate");
    EXPECT_EQ(parser_.errors(), error);
  }
  // Even if nothing usable remains, the parse succeeds, and the errors are collected in order,
  // separated by "\r\n".
  EXPECT_EQ(ParseStatuses(Answer40("7,{}")), "");
  EXPECT_EQ(parser_.errors(), "'app' is not a dictionary.\r\nMissing appid");
}

TEST_F(ProtocolParserTest, NorDoesItInTheOlderLayout) {
  // Static because the constexpr table below stores its address, which is a constant only for an
  // object with static storage.
  static constexpr char kInexpressible[] = "notes=error-inexpressible ";
  // Unlike in the 4.0 layout, a missing status counts as "ok" and an unknown one drops the
  // application. A well-formed update that has no counterpart in the pipeline form, such as one
  // with two usable base URLs or two packages, is kept with an error status instead.
  constexpr struct {
    const char *from, *to, *status;
  } kCases[] = {
      {"`status`:`ok`,\n", "", "notes=ok "},
      {"`ok`,\n", "`error-unknownApplication`,", "notes=error-unknownApplication "},
      {"`ok`,\n", "`restricted`,", "notes=restricted "},
      {"`ok`,\n", "`anything`,", ""},
      {"`notes`", "``", ""},
      {"{`status`:`ok`", "{`status`:`error-internal`", ""},
      {"`updatecheck`", "`x`", ""},
      {"http://h/dir", "", ""},
      {"`2.0`", "`2.x`", ""},
      {"`packages`", "`x`", ""},
      {"`name`", "`x`", ""},
      {"no url", "http://mirror/", kInexpressible},
      {"}]}}", "},{`name`:`n`,`hash_sha256`:`H`,`size`:`1`}]}}", kInexpressible},
      {"{`name`:`n.znx3`,`hash_sha256`:`H`,`size`:`100`}", "", kInexpressible},
      {"`n.znx3`", "``", kInexpressible},
      {"`H`", "``", kInexpressible},
      {"`100`", "100", kInexpressible},
      {"`100`", "`100 bytes`", kInexpressible},
  };
  for (const auto& [from, to, status] : kCases) {
    EXPECT_EQ(ParseStatuses(Answer31(Replace(kApp31, from, to) + kNeighbour)),
              std::string(status) + "mail=noupdate")
        << from << " -> " << to;
  }
}

TEST_F(ProtocolParserTest, TakesOnlySizesThatAreExact) {
  // The limit is 2^53 - 1, up to which a double holds each integer exactly. A fraction is cut off,
  // so 100.9 gives 100, and an unusable size becomes 0 without costing the application its "ok".
  constexpr std::pair<const char*, int64_t> kCases[] = {{"9007199254740991", 9007199254740991},
                                                        {"9007199254740992", 0},
                                                        {"100.9", 100},
                                                        {"-1", 0},
                                                        {"`100`", 0},
                                                        {"1e300", 0}};
  for (const auto& [text, size] : kCases) {
    ASSERT_EQ(ParseStatuses(Answer40(Replace(kApp40, "100", text))), "notes=ok");
    EXPECT_EQ(app().pipelines[0].operations[0].size, size) << text;
  }
}

TEST_F(ProtocolParserTest, HandsOutOnlyValidAddressesWhateverTheDamage) {
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  for (int round = 0; round < 4000; ++round) {
    std::string text = round % 2 ? Answer31(kApp31) : Answer40(kApp40);
    // The lowest bit of `round` picks the layout and the next one the damage, so both layouts get
    // both kinds. The replacement string has 11 characters, among them a byte that is invalid in
    // UTF-8; erasing removes up to 39 characters.
    if (round % 4 < 2)
      text[random() % text.size()] = "\"{}[]:,7x \xFF"[random() % 11];
    else
      text.erase(random() % text.size(), random() % 40);
    // The result is ignored because damaged text may still parse. What matters is that the URLs
    // which are handed out are valid.
    parser_.Parse(text);
    for (const AppResult& app : parser_.results().apps)
      for (const PipelineResult& pipeline : app.pipelines)
        for (const OperationResult& operation : pipeline.operations)
          for (const GURL& url : operation.urls) ASSERT_TRUE(url.is_valid()) << text;
  }
}

}  // namespace
}  // namespace update_client
