/*
 * Tests the URL parser through `GURL`, first with tables of inputs and expected results, then with
 * random texts. `Marked` makes the component positions visible, so one comparison checks both text
 * and positions. `ExpectCanonical` and `ExpectStaysCanonical` both parse a result a second time,
 * because a canonical URL has to come out unchanged. The only state that outlives a test is the
 * feature flags, which one test flips and has to restore.
 */
#include "url/gurl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "base/features.h"
#include "base/strings/string_util.h"
#include "testing/output.h"
#include "url/url_canon.h"

namespace {

// Returns the canonical text, with each component in "<>".
std::string Marked(const GURL& url) {
  // `raw_spec` also works for invalid URLs, for which `spec` would log an error.
  std::string text = url.raw_spec();
  const url::Parsed& parsed = url.parsed();
  // From the last component to the first: an insertion only moves the text behind it, so the
  // positions of the components still to come stay right.
  for (const url::Component& component :
       {parsed.fragment, parsed.query, parsed.path, parsed.port, parsed.host, parsed.password,
        parsed.username, parsed.scheme}) {
    if (!component.is_present()) continue;
    // The end comes first, because inserting "<" would move it. For a host from 7 to 8, ">" goes
    // to 8 and then "<" to 7.
    text.insert(component.end(), ">");
    text.insert(component.begin, "<");
  }
  return text;
}

// `canonical` contains the brackets of `Marked` only in the tables for `ExpectCanonical`. Other
// tests compare it as plain text.
struct Case {
  std::string_view input;
  std::string_view canonical;
};

// Expects that each input has this canonical form, and that this form doesn't change when it is
// parsed again.
void ExpectCanonical(std::span<const Case> cases) {
  for (const auto& [input, canonical] : cases) {
    const GURL url(input);
    // The checks don't stop at a failure, so one run reports all wrong rows, each with its input.
    EXPECT_TRUE(url.is_valid()) << input;
    EXPECT_EQ(Marked(url), canonical) << input;
    EXPECT_EQ(Marked(GURL(url.spec())), canonical) << input;
  }
}

TEST(GurlTest, StandardUrls) {
  // Port 443 is dropped for "https" but kept for "ws", whose default is 80. "0080" is read as the
  // number 80, so it is dropped for "http". An empty password disappears with its colon, while an
  // empty user name stays if a password follows. Backslashes count as slashes only before the "?".
  // An apostrophe is escaped in the query but not in the fragment.
  constexpr Case kCases[] = {
      {"https://example.com", "<https>://<example.com></>"},
      {" HTTPS://Example.COM:443/A?b#c \n", "<https>://<example.com></A>?<b>#<c>"},
      {"http://u:p@h:8080/", "<http>://<u>:<p>@<h>:<8080></>"},
      {"http://u:@h:0080?", "<http>://<u>@<h></>?<>"},
      {"ws://:p@h:443", "<ws>://<>:<p>@<h>:<443></>"},
      {"http://a@b:c:d@h/", "<http>://<a%40b>:<c%3Ad>@<h></>"},
      {"http://a b\xC3\xA9@h/", "<http>://<a%20b%C3%A9>@<h></>"},
      {"http:h/", "<http>://<h></>"},
      {"http:\\\\/\\h\\a\\b?\\", "<http>://<h></a/b>?<\\>"},
      {"ht\ttp://h/a\r\nb", "<http>://<h></ab>"},
      {"https://h#f?x", "<https>://<h></>#<f?x>"},
      {"https://h/?a b\"'<>\xC3\xA9%41#a b\"'<>`\xFF",
       "<https>://<h></>?<a%20b%22%27%3C%3E%C3%A9%41>#<a%20b%22'%3C%3E%60%EF%BF%BD>"},
  };
  ExpectCanonical(kCases);
}

// Runs each path under a scheme with its own rules and under an unknown one. The results differ
// only for the backslash, which is a separator just in the first case.
TEST(GurlTest, Paths) {
  // Escaped dots count as dots only if they make up the whole segment. In "/a/%2e%2E/x/%2e./%2Ex",
  // the second segment removes "a" and the fourth removes "x", but "%2Ex" is an ordinary name and
  // keeps its escape. In "/a//../b", the ".." removes only the empty segment, so "/a/" remains.
  constexpr struct {
    std::string_view path, special, non_special;
  } kCases[] = {
      {"/a/./b/", "/a/b/", "/a/b/"},
      {"/a/b/../c", "/a/c", "/a/c"},
      {"/../..", "/", "/"},
      {"/a/..", "/", "/"},
      {"/a/.", "/a/", "/a/"},
      {"/a/..b/b../...", "/a/..b/b../...", "/a/..b/b../..."},
      {"/a/%2e%2E/x/%2e./%2Ex", "/%2Ex", "/%2Ex"},
      {"/a//../b", "/a/b", "/a/b"},
      {"/a b\x7F\xC3\xA9\xFF", "/a%20b%7F%C3%A9%FF", "/a%20b%7F%C3%A9%FF"},
      {"/%zz%41%2f%", "/%zz%41%2f%", "/%zz%41%2f%"},
      {"/a\\b", "/a/b", "/a\\b"},
      {"/\"<>^`{|}~[]", "/%22%3C%3E%5E%60%7B%7C%7D~[]", "/%22%3C%3E%5E%60%7B%7C%7D~[]"},
  };
  for (const auto& [path, special, non_special] : kCases) {
    EXPECT_EQ(GURL(base::StrCat({"http://h", path})).path(), special) << path;
    EXPECT_EQ(GURL(base::StrCat({"foo://h", path})).path(), non_special) << path;
  }
}

TEST(GurlTest, OtherSchemes) {
  constexpr Case kCases[] = {
      {"Foo://User@Host:80", "<foo>://<User>@<Host>:<80>"},
      {"foo:///p", "<foo>://<></p>"},
      {"foo:/p", "<foo>:</p>"},
      {"foo:/.//p", "<foo>:/.<//p>"},
      {"foo:/a/..//p?q", "<foo>:/.<//p>?<q>"},
      {"foo:////p", "<foo>://<><//p>"},
      {"foo:a /../\x01\xC3\xA9?q", "<foo>:<a /../%01%C3%A9>?<q>"},
      {"foo:", "<foo>:"},
      {"about:blank", "<about>:<blank>"},
      {"mailto://a@b", "<mailto>:<//a@b>"},
      {"data:text/plain,a\tb<", "<data>:<text/plain,a%09b<>"},
      {"file:", "<file>://</>"},
      {"file:a/b", "<file>://</a/b>"},
      {"FILE:/a", "<file>://</a>"},
      {"file://Host/a?b#c", "<file>://<host></a>?<b>#<c>"},
      {"file://localhost/x", "<file>://<localhost></x>"},
      {"file://localhost/C:/x", "<file>://</C:/x>"},
      {"file://localhost/a/C:/x", "<file>://<localhost></a/C:/x>"},
      {"filesystem:http://u@h:80/t/a/../b?q#f", "<filesystem>:http://h/t</b>?<q>#<f>"},
      {"filesystem:file://h/t", "<filesystem>:file:///t</>"},
  };
  ExpectCanonical(kCases);
}

TEST(GurlTest, Hosts) {
  constexpr Case kCases[] = {
      {"A_b-C.", "a_b-c."},
      {"a b*", "a%20b%2A"},
      {"%41%42%2E", "ab."},
      {"a.b.c.d.example.com", "a.b.c.d.example.com"},
      {"b\xC3\xBC"
       "cher.DE",
       "xn--bcher-kva.de"},
      {"%C3%A9", "xn--9ca"},
      // Full-width digits and an ideographic full stop.
      {"\xEF\xBC\x91\xE3\x80\x82\xEF\xBC\x92", "1.0.0.2"},
      {"127.1", "127.0.0.1"},
      {"0x7f.1", "127.0.0.1"},
      {"2130706433", "127.0.0.1"},
      {"0177.0.0.00001", "127.0.0.1"},
      {"1.2.3.4.", "1.2.3.4"},
      {"1.2.3.0x", "1.2.3.0"},
      {"1.2.3.foo", "1.2.3.foo"},
      {"4294967295", "255.255.255.255"},
      {"[0:0:0:0:0:0:0:1]", "[::1]"},
      {"[::]", "[::]"},
      {"[1:0:0:2:0:0:0:3]", "[1:0:0:2::3]"},
      {"[1:0:0:2:3:0:0:4]", "[1::2:3:0:0:4]"},
      {"[1:0:2:3:4:5:6:7]", "[1:0:2:3:4:5:6:7]"},
      {"[00AB::0]", "[ab::]"},
      {"[::ffff:1.2.3.4]", "[::ffff:102:304]"},
  };
  for (const auto& [host, canonical] : kCases) {
    const GURL url(base::StrCat({"https://", host}));
    EXPECT_TRUE(url.is_valid()) << host;
    EXPECT_EQ(url.parsed().host.In(url.spec()), canonical) << host;
  }
  // Several of these are just past a limit: 4294967296 is 2^32, and in "1.2.65536" the last number
  // has only two bytes left. "08" isn't octal. A numeric last part makes the host an IPv4 address,
  // so "foo.1.2.3" is refused although "1.2.3.foo" is a name. Escapes are decoded before the
  // check, so "a%2Fb" fails because of its slash.
  for (std::string_view host : {"a<b",
                                "%zz",
                                "%00",
                                "a%2Fb",
                                "a%40b",
                                "\xFF",
                                "%FF",
                                "\xC2\xAD",
                                "a:b:1",
                                "\xE2\x80\xAE",
                                "1.2.3.256",
                                "1.2.3.4.5",
                                "1..2",
                                "08.1.1.1",
                                "foo.1.2.3",
                                "4294967296",
                                "1.2.65536",
                                "99999999999999999999999",
                                "[::1.2.3]",
                                "[::1.2.3.4.]",
                                "[1:2:3:4:5:6:7:8::]",
                                "[12345::]",
                                "[:1:2:3:4:5:6:7]",
                                "[1::2::3]",
                                "[::1",
                                "[]",
                                "::1]",
                                "[::g]"})
    EXPECT_FALSE(GURL(base::StrCat({"https://", host})).is_valid()) << host;

  // Under an unknown scheme, a host keeps its case, its broken escapes and its numbers. Only an
  // address in brackets is still shortened.
  constexpr Case kOpaque[] = {{"ABC", "ABC"},
                              {"a%zz", "a%zz"},
                              {"[::0001]", "[::1]"},
                              {"1.2", "1.2"},
                              {"\xC3\xA9", "%C3%A9"}};
  for (const auto& [host, canonical] : kOpaque)
    EXPECT_EQ(GURL(base::StrCat({"foo://", host})).spec(), base::StrCat({"foo://", canonical}));
  // Even these hosts can't contain blanks, "^", backslashes or stray brackets.
  for (std::string_view host : {"a b", "a^b", "[1]", "a]", "a\\b"})
    EXPECT_FALSE(GURL(base::StrCat({"foo://", host})).is_valid()) << host;
}

TEST(GurlTest, LongInternationalHostsAreRefused) {
  // The first character isn't ASCII, which makes the whole host international. It takes two bytes
  // and each ".a" adds two, so the loop ends at 1266 bytes.
  std::string name = "\xC3\xA9";
  while (name.size() <= 1265) name += ".a";
  // 1265 bytes are accepted, here with a dot at the end. The next line tries 1267.
  EXPECT_TRUE(GURL("http://" + name.substr(0, 1265)).is_valid());
  EXPECT_FALSE(GURL("http://" + name + "a").is_valid());
}

TEST(GurlTest, InvalidUrls) {
  // The rows go from missing or malformed schemes to empty hosts and bad ports, where 65536 is one
  // more than 16 bits can hold. The "filesystem" rows lack a usable inner URL: it is absent, has
  // an unknown scheme, has no first path segment, or is itself a "filesystem" URL.
  for (std::string_view text : {"",
                                " ",
                                "a/b",
                                ":",
                                ":a",
                                "1a:b",
                                "a b:c",
                                "\xC3\xA9:",
                                "http:",
                                "http://",
                                "http://?q",
                                "http://u@/",
                                "http://:80",
                                "http://h:65536",
                                "http://h:8x",
                                "http://h:-1",
                                "foo://u@/p",
                                "foo://:80",
                                "file://a<b/",
                                "file://h?q",
                                "filesystem:",
                                "filesystem:foo:/a/b",
                                "filesystem:http://h/",
                                "filesystem:filesystem:http://h/a/b"})
    EXPECT_FALSE(GURL(text).is_valid()) << text;
  // 100000 levels make 1.1 million characters. A parser that called itself for each level could
  // run out of stack here instead of returning false.
  std::string nested;
  for (int i = 0; i < 100000; ++i) nested += "FileSystem:";
  EXPECT_FALSE(GURL(nested + "http://h/a/b").is_valid());

  // An invalid URL keeps what was written before and after the error. The digit can't start a
  // scheme, so it is escaped, and the path "/" is added even after a bad port. Without any scheme,
  // nothing is kept.
  EXPECT_EQ(GURL("1a%:b").raw_spec(), "%31a%:b");
  EXPECT_EQ(GURL("http://h:8 x").raw_spec(), "http://h:8%20x/");
  EXPECT_EQ(GURL("a").raw_spec(), "");
}

TEST(GurlTest, AskingForTheTextOfAnInvalidUrlIsReported) {
  // The empty URL is exempt from the report. "http:" is invalid too, but it leaves some text, so
  // asking for it is reported.
  EXPECT_EQ(testing::StderrOf([] { EXPECT_EQ(GURL("").spec(), ""); }), "");
  EXPECT_THAT(testing::StderrOf([] { EXPECT_EQ(GURL("http:").spec(), ""); }),
              testing::HasSubstr("Trying to get the spec of an invalid URL!"));
}

TEST(GurlTest, ReplacesComponents) {
  // A field that isn't named keeps its component, `std::nullopt` removes it, and a text replaces
  // it. The text can't spill into the next component: the path "a?b#c" becomes "/a%3Fb%23c". A new
  // scheme brings its own rules, so port 80 vanishes when "https" becomes "http". Removing the
  // query of "foo:p ?q" also removes the blank, which would now be at the end. An invalid URL
  // can't be repaired, even with the host it lacks.
  const struct {
    const char* url;
    GURL::Replacements replacements;
    const char* expected;  // Empty if the result is invalid.
  } kCases[] = {
      {"https://h/p?q#f", {.query = "a b"}, "https://h/p?a%20b#f"},
      {"https://h/p?q#f", {.query = std::nullopt, .fragment = ""}, "https://h/p#"},
      {"https://h/p",
       {.username = "u", .password = "p", .host = "X", .port = "1"},
       "https://u:p@x:1/p"},
      {"https://h:1/p", {.port = std::nullopt, .path = "a?b#c"}, "https://h/a%3Fb%23c"},
      {"https://h/p", {.path = std::nullopt}, "https://h/"},
      {"https://h/p", {.host = "a/b"}, ""},
      {"https://h/p", {.host = ""}, ""},
      {"https://h:80/p", {.scheme = "HTTP"}, "http://h/p"},
      {"https://h/p", {.scheme = "a:b"}, ""},
      {"https://h/p", {.scheme = "foo", .host = "Bar"}, "foo://Bar/p"},
      {"https://h/p", {.scheme = "foo", .host = std::nullopt, .path = std::nullopt}, "foo:"},
      {"foo://h/p", {.host = std::nullopt, .path = "//p"}, "foo:/.//p"},
      {"foo:/p", {.path = ""}, "foo:/"},
      {"foo:p ?q", {.query = std::nullopt}, "foo:p"},
      {"filesystem:http://h/t/a?q", {.path = "/b"}, "filesystem:http://h/t/b?q"},
      {"http:", {.host = "h"}, ""},
  };
  for (const auto& [url, replacements, expected] : kCases) {
    const GURL result = GURL(url).ReplaceComponents(replacements);
    // An invalid result is compared as "", without calling `spec`, which could log an error.
    EXPECT_EQ(result.is_valid() ? result.spec() : "", expected) << url;
    if (!result.is_valid()) continue;
    // The positions that the replacement has computed must be the same as those from parsing its
    // text afresh.
    EXPECT_EQ(Marked(result), Marked(GURL(result.spec()))) << url;
  }
}

TEST(GurlTest, ReplacingTheQueryLeavesAFilesPathAlone) {
  const GURL url("file:///.//a");
  // The path is "//a" here. Parsing this text again would shorten it to "/a", so the replacement
  // below has to start from the known components.
  ASSERT_EQ(url.spec(), "file:////a");
  EXPECT_EQ(url.ReplaceComponents({.query = "q"}).spec(), "file:////a?q");
}

TEST(GurlTest, AFileSystemUrlKnowsTheUrlWithinIt) {
  const GURL url("filesystem:HTTP://u@h:81/temporary/a?q");
  // The brackets show that the inner positions point into the whole text. The inner path ends
  // after "/temporary", and "/a?q" belongs to the outer URL.
  EXPECT_EQ(Marked(url.inner_url().value()), "filesystem:<http>://<h>:<81></temporary>/a?q");
  EXPECT_EQ(url.ReplaceComponents({.path = "b"}).inner_url().value().path(), "/temporary");
  // The first two are invalid, so they have no inner URL to offer. The third is valid but of
  // another scheme.
  for (const char* other : {"filesystem:http://h/", "filesystem:http://a<b/t/x", "http://h/t/x"})
    EXPECT_FALSE(GURL(other).inner_url()) << other;
}

TEST(GurlTest, TheRecordCoversTheTextAndTellsWhatItWas) {
  // `had_markup` needs both a removed line break or tab and a "<". The line break at the very end
  // of the second input doesn't count, nor does the one in the "data" URL. A path is opaque if
  // neither a slash nor a host follows the scheme, even if it is absent as in "foo:".
  constexpr struct {
    const char* input;
    bool had_markup, is_opaque;
  } kCases[] = {{"http://h/\n<b>#", true, false},
                {"http://h/<b>?\n", false, false},
                {"http://h/\ta", false, false},
                {"data:\n<b>", false, true},
                {"foo:", false, true},
                {"foo://h:1", false, false}};
  for (const auto& [input, had_markup, is_opaque] : kCases) {
    // The second URL has gone through a replacement, which must carry both flags over and adjust
    // the length.
    for (const GURL& url : {GURL(input), GURL(input).ReplaceComponents({.fragment = "f"})}) {
      EXPECT_EQ(url.parsed().had_whitespace_and_markup, had_markup) << input;
      EXPECT_EQ(url.parsed().path_is_opaque, is_opaque) << input;
      EXPECT_EQ(url.parsed().Length(), std::ssize(url.spec())) << input;
    }
  }
}

TEST(GurlTest, KeepsBlanksAtTheEndOnRequestUnlessTheSchemeHasRules) {
  // The blank at the start is dropped in any case. At the end, it stays as it is in an opaque path
  // and is escaped in a path with a slash, but "http" still drops it.
  constexpr Case kCases[] = {
      {" data:a ", "data:a "}, {"foo:/a ", "foo:/a%20"}, {"http://h/a ", "http://h/a"}};
  for (const auto& [input, canonical] : kCases) {
    std::string text;
    url::Parsed parsed;
    // Called directly, because the constructor of `GURL` doesn't offer `trims_end`.
    EXPECT_TRUE(url::Canonicalize(input, &text, &parsed, /*trims_end=*/false));
    EXPECT_EQ(text, canonical);
  }
}

TEST(GurlTest, FeaturesChangeSomeRules) {
  // Turns a refusal into a word, so that a table row can expect it like any other result.
  const auto canonical = [](const char* input) {
    const GURL url(input);
    return url.is_valid() ? url.spec() : "invalid";
  };
  // Calls the path function alone. It appends to `text`, so the result shows whether a slash was
  // put between the host and the path.
  const auto path = [](const char* input) {
    std::string text = "foo://h";
    url::CanonicalizePath(input, /*is_special=*/false, &text);
    return text;
  };
  // `usually` is the result with the feature's default, and `otherwise` the one with the opposite
  // setting. The "file" row has the same result twice, because the rule for blanks doesn't apply
  // there.
  const struct {
    base::Feature& feature;
    std::string (*read)(const char*);
    const char *input, *usually, *otherwise;
  } cases[] = {
      {base::kDisallowSpaceCharacterInURLHostParsing, canonical, "ws://a b", "ws://a%20b/",
       "invalid"},
      {base::kDisallowSpaceCharacterInURLHostParsing, canonical, "file://a b/", "file://a%20b/",
       "file://a%20b/"},
      {base::kUseIDNAContextJRules, canonical, "ws://a\u200Db", "invalid", "ws://xn--ab-m1t/"},
      {base::kPreservePercentEncodedDotInPath, canonical, "ws://h/%2Ex", "ws://h/%2Ex",
       "ws://h/.x"},
      {base::kNonSpecialLeadingSlashHandling, path, "\\a", "foo://h/\\a", "foo://h\\a"},
      {base::kNonSpecialLeadingSlashHandling, path, "\\a/../b", "foo://h/b", "foo://h\\b"},
  };
  for (const auto& [feature, read, input, usually, otherwise] : cases) {
    EXPECT_EQ(read(input), usually);
    // Flipping works for features that are on by default as well as for those that are off. The
    // flag is shared by the whole process, so it is flipped back below. An `ASSERT_EQ` in between
    // could leave the loop before that.
    feature.enabled_by_default = !feature.enabled_by_default;
    EXPECT_EQ(read(input), otherwise);
    feature.enabled_by_default = !feature.enabled_by_default;
  }
}

TEST(GurlTest, EscapesForStrictReaders) {
  // "%20" is a complete escape and stays, but the "%" of "%zz" isn't part of one and becomes
  // "%25".
  EXPECT_EQ(EscapeForStrictReaders(GURL("https://h/a|%20%zz?[b]#^")).spec(),
            "https://h/a%7C%20%25zz?%5Bb%5D#%5E");
  // The empty query keeps its "?", and the absent fragment doesn't gain a "#".
  EXPECT_EQ(EscapeForStrictReaders(GURL("https://h?")).spec(), "https://h/?");
  EXPECT_EQ(EscapeForStrictReaders(GURL("nothing")), GURL());
}

TEST(GurlTest, TellsFileNamesAndEncryptedSchemes) {
  // The slash in the query doesn't count, so the last segment is "d.e;f;g", which is cut at its
  // first ";".
  EXPECT_EQ(GURL("https://h/b/c;x/d.e;f;g?/i").ExtractFileName(), "d.e");
  EXPECT_EQ(GURL("https://h/b/").ExtractFileName(), "");
  EXPECT_EQ(GURL("foo:a;b").ExtractFileName(), "a");
  EXPECT_TRUE(GURL("WSS://h").SchemeIsCryptographic());
  EXPECT_FALSE(GURL("http://h").SchemeIsCryptographic());
  EXPECT_FALSE(GURL().SchemeIsCryptographic());
}

TEST(GurlTest, MovingLeavesTheEmptyUrl) {
  // The text is too long for the buffer that common `std::string` implementations have inside the
  // object, so the move really hands over memory.
  GURL from("https://example.com/a/long/path/that/needs/memory");
  const GURL to = std::move(from);
  EXPECT_TRUE(to.is_valid());
  EXPECT_FALSE(from.is_valid());
  EXPECT_EQ(Marked(from), "");
  // This comparison only looks at the text, so the flag and the positions are checked separately
  // above.
  EXPECT_EQ(from, GURL());
  EXPECT_EQ(from.spec(), "");
}

// Returns a random combination of pieces that have a meaning in URLs.
std::string RandomUrl(std::mt19937& random) {
  // ":" and "/" are listed twice to be drawn twice as often.
  constexpr std::string_view kPieces[] = {"http",
                                          "https",
                                          "file",
                                          "filesystem",
                                          "foo",
                                          "about",
                                          "data",
                                          "localhost",
                                          "example.com",
                                          ":",
                                          ":",
                                          "/",
                                          "/",
                                          "//",
                                          "\\",
                                          "?",
                                          "#",
                                          "@",
                                          "..",
                                          ".",
                                          "%2e",
                                          "%",
                                          "%25",
                                          "%41",
                                          "%C3",
                                          "%A9",
                                          "\xC3\xA9",
                                          "\xEF\xBC\x85",
                                          "\xE3\x80\x82",
                                          "\xF0\x9F\x98\x80",
                                          "\xC3",
                                          "\xFF",
                                          "C|",
                                          "[::1]",
                                          "[",
                                          "]",
                                          "1.2.3",
                                          "0x7f",
                                          "99",
                                          "xn--",
                                          "a",
                                          "Z",
                                          " ",
                                          "\t",
                                          "<"};
  // Most random texts would fail for lack of a scheme, so nearly all get a beginning that leads
  // further into the parser. The empty one leaves the scheme to chance.
  constexpr std::string_view kStarts[] = {"http://",
                                          "https:",
                                          "file:",
                                          "file://",
                                          "foo:",
                                          "foo://",
                                          "data:",
                                          "filesystem:http://h/t",
                                          "filesystem:file:",
                                          ""};
  std::string text(kStarts[random() % std::size(kStarts)]);
  for (size_t count = random() % 12; count > 0; --count) {
    // About one piece in sixteen is a single arbitrary byte instead, which can also be a null or
    // broken UTF-8.
    if (random() % 16)
      text += kPieces[random() % std::size(kPieces)];
    else
      text += static_cast<char>(random());
  }
  return text;
}

bool IsFile(std::string_view spec) {
  return spec.starts_with("file:") || spec.starts_with("filesystem:file:");
}

// Expects that a canonical URL doesn't change when it is parsed again. "file" URLs may change:
// "file:///.//a" becomes "file:////a", and parsing this again gives "file:///a".
void ExpectStaysCanonical(const GURL& url, const std::string& source) {
  // Invalid URLs promise nothing, so they pass. The test at the end therefore counts the valid
  // ones.
  if (!url.is_valid()) return;
  const GURL again(url.spec());
  // "file" URLs are exempt from the comparison below, but they still have to stay valid.
  ASSERT_TRUE(again.is_valid()) << testing::PrintToString(source) << " " << url.spec();
  if (IsFile(url.spec())) return;
  ASSERT_EQ(Marked(again), Marked(url)) << testing::PrintToString(source);
}

TEST(GurlTest, AnyTextGivesACanonicalUrlOrNone) {
  // With a fixed seed, each run checks the same texts, so a failure can be repeated.
  std::mt19937 random(1);
  int valid = 0;
  for (int round = 0; round < 200000; ++round) {
    const std::string text = RandomUrl(random), other = RandomUrl(random);
    const GURL url(text);
    valid += url.is_valid();
    // A failed `ASSERT_TRUE` only leaves the helper function. This macro also ends the test, which
    // could otherwise print thousands of failures.
    ASSERT_NO_FATAL_FAILURE(ExpectStaysCanonical(url, text));

    url::Replacement replacements[8];
    // Each component has a chance of one in four to be replaced, by the end of `other` from a
    // random position. The position can equal the size, which gives an empty replacement.
    for (url::Replacement& replacement : replacements)
      if (random() % 4 == 0)
        replacement = std::string_view(other).substr(random() % (other.size() + 1));
    const auto& [scheme, username, password, host, port, path, query, fragment] = replacements;
    // The values are passed by position, so their order has to be that of the fields in
    // `url::Replacements`.
    const GURL replaced =
        url.ReplaceComponents({scheme, username, password, host, port, path, query, fragment});
    ASSERT_NO_FATAL_FAILURE(ExpectStaysCanonical(replaced, text + " " + other));
    ASSERT_NO_FATAL_FAILURE(ExpectStaysCanonical(EscapeForStrictReaders(url), text));
  }
  // Guards against a test that checks almost nothing: more than a quarter of the 200000 texts must
  // be valid.
  EXPECT_GT(valid, 50000);
}

}  // namespace
