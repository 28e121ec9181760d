/*
 * Pins the exact values of the hash functions, since stored data depends on them. Most
 * expectations are fixed numbers, and one test repeats a hash in a child process that has a
 * hostile OpenSSL configuration.
 */
#include "base/hash/hash.h"

#include <gtest/gtest.h>

#include "base/hash/metrics_hashes.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "testing/child.h"
#include "testing/scoped_dir.h"

namespace base {
namespace {

TEST(HashTest, NeverChanges) {
  // The lengths 0, 1, 2, 3 and 25 reach each way to end the hash; 25 is six blocks of four and one
  // byte. The bytes 0x80 and 0xFF are negative when read as signed.
  constexpr struct {
    std::string_view text;
    uint32_t hash;
  } kCases[] = {{"", 0},
                {"\x80", 4077204420u},
                {"ab", 1366002500u},
                {"ab\xff", 3261008212u},
                {"https://example.org/a?b=c", 3297683821u}};
  for (const auto& [text, hash] : kCases) EXPECT_EQ(PersistentHash(AsByteSpan(text)), hash) << text;

  // The four halves are 2, 1, 4 and 3, so mixing up two multipliers would change the sum.
  EXPECT_EQ(HashInts64(uint64_t{1} << 32 | 2, uint64_t{3} << 32 | 4),
            2 * 842304669ull + 619063811ull + 4 * 937041849ull + 3 * 3309708029ull);
  EXPECT_EQ(HexEncodeLower(Sha1Digest(AsByteSpan("abc"))),
            "a9993e364706816aba3e25717850c26c9cd0d89d");
  EXPECT_EQ(Uint64ToHexString(HashStringToUint64("abc")), "6a810647363e99a9");
  EXPECT_EQ(Uint64ToHexString(255), "ff");
}

TEST_CHILD(HashText) { return HashStringToUint64("abc") == 0x6a810647363e99a9 ? 0 : 1; }

TEST(HashTest, DoesNotDependOnTheMachinesOpenSslConfiguration) {
  const testing::ScopedDir dir;
  const std::string path = dir / "openssl.cnf";
  testing::WriteFile(path,
                     "openssl_conf = main\n"
                     "[main]\nalg_section = algorithms\n"
                     "[algorithms]\ndefault_properties = provider=none\n");
  // The variable must be set before the child starts, because OpenSSL reads its configuration when
  // it initialises.
  testing::Child child("HashText", {}, {.environment = {"OPENSSL_CONF=" + path}});
  EXPECT_EQ(child.Wait(), 0);
}

TEST(HashTest, NamesOfMetricsAndTrialsAreTheStartOfTheirDigest) {
  EXPECT_EQ(HashMetricName("abc"), 0x900150983CD24FB0u);
  EXPECT_EQ(HashMetricName(""), 0xD41D8CD98F00B204u);
  EXPECT_EQ(HashMetricNameAs32Bits("abc"), 0x90015098u);
  EXPECT_EQ(HashFieldTrialName("abc"), 0x363E99A9u);
}

}  // namespace
}  // namespace base
