/*
 * Checks both readers through the public functions, mostly by comparing the JSON of the parsed
 * value with an expected text. One sample exists in both formats and must give the same JSON.
 * Wrong or oversized binary lists are put together from encoded objects by a small writer, and
 * wrong XML is wrapped in a plist element; both must be refused. Further tests cover the nesting
 * limit, random damage and reading from files.
 */
#include "platform/property_list/property_list.h"

#include <sys/stat.h>

#include <random>
#include <string>
#include <vector>

#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/values/json_writer.h"
#include "testing/file_fixture.h"

namespace platform {
namespace {

// The integers sit at the edges of the encodings. 2147483647 still fits into an int, while
// 2147483648 becomes a double. 9223372036854775808 is too large for a signed integer of 8 bytes,
// so the binary form stores it in 16. The string at "long" has 16 characters, too many for the
// four size bits of a binary object, so its count follows as a separate integer.
constexpr std::string_view kXml = R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Example//DTD PLIST 1.0//EN" "http://example.com/PropertyList-1.0.dtd">
<!-- Written by hand. -->
<plist version="1.0">
<dict>
  <key>host-prefix</key> <string>beta-</string>
  <key>ä€&#x1F600;</key>
  <array>
    <string/> <integer>1</integer> <integer>255</integer> <integer>65535</integer>
    <integer>-1</integer> <integer>2147483647</integer> <integer>2147483648</integer>
    <integer>-1099511627776</integer> <integer>9223372036854775808</integer>
    <real>1.5</real> <true/> <false></false>
    <date>2024-01-02T03:04:05Z</date> <data>AP8=</data>
  </array>
  <key>x</key>
  <dict><key>y</key><dict/><key>z</key><string>&lt;&quot;<![CDATA[<&]]>&#62;&apos;</string></dict>
  <key>id</key> <dict><key>CF$UID</key><integer>5</integer></dict>
  <key>long</key> <string>0123456789abcdef</string>
</dict>
</plist>
)";

// The binary form of the list in `kXml`, as hexadecimal digits.
constexpr std::string_view kBinary =
    "62706c6973743030d50102030405060708090e5b686f73742d707265666978526964546c6f6e6751786400e420ac"
    "d83dde0055626574612d80055f101030313233343536373839616263646566d20a0b0c0d5179517ad0563c223c26"
    "3e27ae0f101112131415161718191a1b1c50100110ff11ffff13ffffffffffffffff127fffffff128000000013ff"
    "ffff00000000001400000000000000008000000000000000233ff800000000000009083341c5a1da528000004200"
    "ff08131f22272932383a4d525456575e6d6e7072757e838891a2abacadb60000000000000101000000000000001d"
    "000000000000000000000000000000b9";

// The keys are in the order of their bytes, not in that of `kXml`. The two nulls at the end stand
// for the date and the data.
constexpr std::string_view kJson =
    R"({"host-prefix":"beta-","id":{"CF$UID":5},"long":"0123456789abcdef",)"
    R"("x":{"y":{},"z":"\u003C\"\u003C&>'"},)"
    R"("ä€😀":["",1,255,65535,-1,2147483647,2147483648.0,-1.099511627776e+12,)"
    R"(9.223372036854776e+18,1.5,true,false,null,null]})";

std::string FromHex(std::string_view digits) {
  std::vector<uint8_t> bytes;
  EXPECT_TRUE(base::HexStringToBytes(digits, &bytes));
  return std::string(base::AsStringView(bytes));
}

// Returns the content of the list as JSON, or "nothing" if the list is refused.
std::string Parse(std::string_view list) {
  const std::optional<base::Value> value = ParsePropertyList(list);
  // "no JSON" marks a list that was accepted but whose value can't be written. `SurvivesDamage`
  // relies on telling this apart from a refusal.
  return value ? base::WriteJson(*value).value_or("no JSON") : "nothing";
}

std::string ParseElement(std::string_view element) {
  return Parse(base::StrCat({"<plist>", element, "</plist>"}));
}

// Returns a binary list that consists of these encoded objects. The first object is the root. There
// must be fewer than 256 objects.
std::string MakeBinaryList(const std::vector<std::string>& objects) {
  // The offsets are collected in `places` while the objects are appended, because the table comes
  // after the last object. The first offset is 8, the length of the prefix.
  std::string list = "bplist00", places;
  // Appends the lowest `size` bytes of the number, the highest of them first, as the reader
  // expects.
  const auto append_number = [](uint64_t number, int size, std::string* text) {
    while (size-- > 0) *text += static_cast<char>(number >> (8 * size));
  };
  for (const std::string& object : objects) {
    append_number(list.size(), 4, &places);
    list += object;
  }
  const size_t table = list.size();
  // The trailer starts with six bytes that the reader skips. Then come the size of an offset, 4,
  // and the size of a reference, 1. The latter is why the number of objects is limited.
  list += places + std::string(6, '\0') + "\4\1";
  append_number(objects.size(), 8, &list);
  append_number(0, 8, &list);
  append_number(table, 8, &list);
  return list;
}

TEST(PropertyListTest, ReadsTheSameFromBothForms) {
  EXPECT_EQ(Parse(kXml), kJson);
  EXPECT_EQ(Parse(FromHex(kBinary)), kJson);
}

TEST(PropertyListTest, ReadsWhatPeopleWriteByHand) {
  // 0xFFFFFFFF must not wrap round to -1; it becomes a double. U+FDD0 is a noncharacter, but its
  // UTF-8 encoding is valid, so it is kept.
  const struct {
    std::string xml;
    base::Value expected;
  } kCases[] = {
      {"<integer>\n  12 </integer>", 12},
      {"<integer>0x1F</integer>", 31},
      {"<integer>-0X10</integer>", -16},
      {"<integer>0xFFFFFFFF</integer>", 4294967295.0},
      {"<real> 1.5 </real>", 1.5},
      {"<real>nan</real>", {}},
      {"<real>-Infinity</real>", {}},
      {"<real>+inf</real>", {}},
      {"<string>a<!-- <b> -->c</string>", "ac"},
      {"<string>\uFDD0</string>", "\uFDD0"},
  };
  for (const auto& [xml, expected] : kCases)
    EXPECT_TRUE(ParsePropertyList("<plist>" + xml + "</plist>") == expected) << xml;
}

TEST(PropertyListTest, RefusesWrongXml) {
  // Shows that the wrapper itself is accepted, so that the refusals below are due to the elements.
  EXPECT_EQ(ParseElement("<true/>"), "true");
  constexpr const char* kElements[] = {
      "",
      "<true/><true/>",
      "<true>",
      "<true",
      "<unknown/>",
      "<string>a</dict>",
      "<string>&unknown;</string>",
      "<string>&#xD800;</string>",
      "<string>&amp</string>",
      "<string>\xFF</string>",
      "<integer>x</integer>",
      "<integer/>",
      "<real>1.5x</real>",
      "<dict><key>a</key></dict>",
      "<dict><string>a</string><true/></dict>",
      "<array><true/></dict>",
      "<!-- <true/>",
      "</array>",
  };
  for (const char* element : kElements) EXPECT_EQ(ParseElement(element), "nothing") << element;
  EXPECT_EQ(Parse("<true/>"), "nothing");
  // A plain DOCTYPE is accepted, as `kXml` shows. One that defines entities is refused even if the
  // list uses none of them.
  EXPECT_EQ(Parse("<!DOCTYPE plist [<!ENTITY a \"aaaaaaaa\">]><plist><true/></plist>"), "nothing");
}

TEST(PropertyListTest, RefusesWrongBinaryObjects) {
  EXPECT_EQ(Parse(MakeBinaryList({"\xA2\1\2", "\x51y", "\x09"})), R"(["y",true])");
  // In "text beyond all ends" the count is 2^64 - 1. Twice that would overflow, so the reader must
  // compare the count with half of the remaining bytes. The array in itself ends at the depth
  // limit, and the dictionary at once, because keys are read with depth 0. Objects with a zero
  // byte need an explicit length, or the string would stop there.
  const struct {
    const char* fault;
    std::vector<std::string> objects;
  } kCases[] = {
      {"no objects", {}},
      {"unknown type", {"\x70"}},
      {"unknown constant", {"\x01"}},
      {"integer of 32 bytes", {"\x15" + std::string(32, 'x')}},
      {"text beyond the end", {"\x5F\x11\xFF\xFF"}},
      {"text beyond all ends", {"\x6F\x13" + std::string(8, '\xFF')}},
      {"count that is no integer", {"\x5F\x51x"}},
      {"text that isn't ASCII", {"\x51\xE4"}},
      {"member that doesn't exist", {"\xA1\7"}},
      {"key that is no text", {"\xD1\1\1", "\x09"}},
      {"array in itself", {std::string("\xA1\0", 2)}},
      {"dictionary that is its own key", {std::string("\xD1\0\0", 3)}},
  };
  for (const auto& [fault, objects] : kCases)
    EXPECT_EQ(Parse(MakeBinaryList(objects)), "nothing") << fault;
}

// If a list refers to the same objects many times, the list is small, but the value that it
// describes can be huge.
TEST(PropertyListTest, RefusesListsThatWouldBecomeTooLarge) {
  std::vector<std::string> objects;
  // Each array refers ten times to the next object, so about 200 bytes describe 10^12 values. Each
  // use of an object costs 16 bytes of the budget of 4 MiB.
  for (char i = 1; i <= 12; ++i) objects.push_back("\xAA" + std::string(10, i));
  objects.push_back("\x09");
  EXPECT_EQ(Parse(MakeBinaryList(objects)), "nothing");

  // The count is the 4-byte integer 0x00010000, so the text has 65536 characters. Used 14 times,
  // it costs less than 1 MiB. Used 0x70 = 112 times, it would cost 7 MiB, which is over the limit.
  const std::string text = std::string("\x5F\x12\0\1\0\0", 6) + std::string(0x10000, 'x');
  EXPECT_NE(Parse(MakeBinaryList({"\xAE" + std::string(14, '\1'), text})), "nothing");
  EXPECT_EQ(Parse(MakeBinaryList({"\xAF\x10\x70" + std::string(0x70, '\1'), text})), "nothing");

  const std::string spaces(kMaxPropertyListSize, ' ');
  EXPECT_EQ(ParseElement(spaces + "<true/>"), "nothing");
}

TEST(PropertyListTest, NestsAsDeepAsJsonCanBeWritten) {
  for (const int depth : {base::kJsonMaxDepth - 1, base::kJsonMaxDepth}) {
    SCOPED_TRACE(depth);
    std::string start, end;
    std::vector<std::string> objects;
    for (int i = 1; i <= depth; ++i) {
      start += "<array>";
      end += "</array>";
      // Object i - 1 is an array whose only member is object i, and the last one refers to the
      // `true` added below. The index must fit into one byte.
      objects.push_back({'\xA1', static_cast<char>(i)});
    }
    objects.push_back("\x09");
    const std::string expected = depth < base::kJsonMaxDepth
                                     ? std::string(depth, '[') + "true" + std::string(depth, ']')
                                     : "nothing";
    EXPECT_EQ(ParseElement(start + "<true/>" + end), expected);
    EXPECT_EQ(Parse(MakeBinaryList(objects)), expected);
  }
}

TEST(PropertyListTest, SurvivesDamage) {
  std::mt19937 random(1);
  for (const std::string& list : {std::string(kXml), FromHex(kBinary)}) {
    // Stops short of the full length because `kXml` ends with a newline, without which the list is
    // still complete. Binary prefixes of fewer than eight bytes go to the XML reader.
    for (size_t size = 0; size + 2 < list.size(); ++size)
      EXPECT_EQ(Parse(list.substr(0, size)), "nothing") << size;
    for (int i = 0; i < 30000; ++i) {
      std::string damaged = list;
      for (int changes = 1 + random() % 4; changes > 0; --changes)
        damaged[random() % damaged.size()] = static_cast<char>(random());
      // Damage may change the value or make the list malformed, but whatever is accepted must be
      // writable as JSON. The fixed seed makes a failure repeatable.
      ASSERT_NE(Parse(damaged), "no JSON");
    }
  }
}

using PropertyListFileTest = testing::FileFixture;

TEST_F(PropertyListFileTest, ReadsDictionaries) {
  EXPECT_TRUE(ReadPropertyListFile(Path("missing")).empty());
  Write("array", "<plist><array><true/></array></plist>");
  EXPECT_TRUE(ReadPropertyListFile(Path("array")).empty());
  Write("dict", kXml);
  EXPECT_EQ(*ReadPropertyListFile(Path("dict")).FindString("host-prefix"), "beta-");
}

TEST_F(PropertyListFileTest, DoesNotWaitForAWriterOfANamedPipe) {
  // Nobody opens the pipe for writing. An ordinary open for reading would wait for that, so a
  // mistake here shows as a hanging test.
  ASSERT_EQ(mkfifo(Path("pipe").value().c_str(), 0600), 0);
  EXPECT_TRUE(ReadPropertyListFile(Path("pipe")).empty());
}

}  // namespace
}  // namespace platform
