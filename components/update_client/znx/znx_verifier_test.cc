/*
 * Signs packages on the spot, damages them or signs them with the wrong keys, and checks what
 * `VerifyZnxFile` returns. The fixture writes each package to the same file and passes its own
 * publisher keys. Since the verifier checks in a fixed order, many cases also pin down which of
 * several errors wins. A child process covers memory use, and the last test covers package ids.
 */
#include "components/update_client/znx/znx_verifier.h"

#include <sys/resource.h>

#include "base/strings/base64.h"
#include "base/strings/string_util.h"
#include "components/update_client/znx/znx_id.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "testing/package_maker/package_maker.h"

namespace update_client {
namespace {

using testing::DeveloperKey;
using testing::PublisherKey;
using testing::TestKey;
using enum VerifierFormat;
using enum VerifierResult;

constexpr size_t kPreambleSize = 12;

std::string Sign(const testing::PackageOptions& options = {}) {
  return testing::SignArchive("an archive", options).bytes;
}

// Returns a package whose header consists of proofs without a key or a signature. It has no
// archive.
std::string MakeEmptyProofs(int count) {
  using namespace std::string_literals;
  // The header size is written as one byte and three zeros, so `2 * count` must stay below 256:
  // 101 proofs give 202. Each proof is the tag 0x12, a field 2 with a length, and the length 0.
  std::string package = "Zn24\3\0\0\0"s + static_cast<char>(2 * count) + "\0\0\0"s;
  for (int i = 0; i < count; ++i) package += "\x12\0"s;
  return package;
}

std::string Overwrite(std::string bytes, size_t offset, std::string_view replacement) {
  return bytes.replace(offset, replacement.size(), replacement);
}

class ZnxVerifierTest : public testing::FileFixture {
 protected:
  VerifierResult Verify(std::string_view package, VerifierFormat format = kPublisherProof,
                        std::vector<KeyHash> required = {}, std::string_view file_hash = {}) {
    Write("package", package);
    // `VerifyZnxFile` doesn't clear the info, so texts of an earlier call would otherwise remain
    // after a failure.
    info_ = {};
    return VerifyZnxFile(Path("package"), format, publishers_, required,
                         base::AsByteSpan(file_hash), &info_);
  }

  // Must be declared before `publishers_`, whose initializer takes its hash.
  const TestKey test_key_ = TestKey::Ec();
  const PublisherKeys publishers_ = {{TestKey::Ec().hash(), PublisherKey().hash()},
                                     test_key_.hash()};
  ZnxInfo info_;
};

TEST_F(ZnxVerifierTest, TellsWhoseAValidPackageIs) {
  const TestKey developer = TestKey::Rsa();
  // The archive is longer than the pieces in which the file is read.
  const std::string package =
      testing::SignArchive(std::string(700'000, 'a'), {.signers = {PublisherKey(), developer},
                                                       .developer = developer,
                                                       .verified_contents = "contents"})
          .bytes;
  EXPECT_EQ(Verify(package, kPublisherProof, {developer.hash()}, testing::Sha256(package)), kValid);
  EXPECT_EQ(info_.public_key, base::Base64Encode(developer.public_der()));
  EXPECT_EQ(info_.package_id, ZnxIdFromPublicKey(developer.public_der()));
  EXPECT_EQ(info_.compressed_verified_contents, "contents");

  EXPECT_EQ(Verify(Overwrite(package, package.size() - 1, "b")), kBadSignature);
  EXPECT_EQ(info_.public_key + info_.package_id, "");
}

TEST_F(ZnxVerifierTest, NamesWhatIsWrongWithAFile) {
  using namespace std::string_view_literals;
  const std::string good = Sign();
  const size_t key = good.find(base::AsStringView(DeveloperKey().public_der()));
  // Skips the tag and the length of the signature field. The length takes one byte only while the
  // signature has fewer than 128 bytes.
  const size_t signature = key + DeveloperKey().public_der().size() + 2;
  // Each case reaches the check that it names. For example, contents of 64 MiB exceed the limit
  // once their tag and length are added, and 0x07 is no valid tag because there is no wire type 7.
  // With a header size of 0, the empty header parses, but it has no developer's proof. The old
  // header then merely counts as part of the archive.
  const struct {
    const char* change;
    std::string package;
    VerifierResult result;
  } kCases[] = {
      {"none", good, kValid},
      {"the other magic", Sign({.magic = "ZnOD"}), kValidOD},
      {"an unknown magic", Sign({.magic = "Zn25"}), kBadHeader},
      {"version 2", Overwrite(good, 4, "\x02"), kBadHeader},
      {"too large a header", Sign({.verified_contents = std::string(64 << 20, 'a')}), kBadHeader},
      {"100 empty proofs", MakeEmptyProofs(100), kBadProofKey},
      {"101 empty proofs", MakeEmptyProofs(101), kBadHeader},
      {"no message", Overwrite(good, kPreambleSize, "\x07"), kBadHeader},
      {"a zip directory", Sign({.verified_contents = "..PK\x05\x06.."}), kBadHeader},
      {"a zip64 directory", Sign({.verified_contents = "PK\x06\x07"}), kBadHeader},
      {"no header", Overwrite(good, 8, "\0\0\0\0"sv), kMissingProof},
      {"a malformed key", Overwrite(good, key, "\x31"), kBadProofKey},
      {"an EC key among the RSA proofs", Overwrite(good, kPreambleSize, "\x12"), kBadProofKey},
      {"a malformed signature", Overwrite(good, signature, "\x31"), kBadSignature},
      {"a longer archive", good + "x", kBadSignature},
      {"another's id", Sign({.developer = test_key_}), kMissingProof},
  };
  for (const auto& [change, package, result] : kCases) EXPECT_EQ(Verify(package), result) << change;
  EXPECT_EQ(VerifyZnxFile(Path("none"), kNoPublisherProof, {}, {}, {}, nullptr), kFileUnreadable);
}

TEST_F(ZnxVerifierTest, AsksForTheProofsThatTheCallerRequires) {
  const std::string unpublished = Sign({.signers = {DeveloperKey()}});
  const std::string for_tests = Sign({.signers = {DeveloperKey(), test_key_}});
  EXPECT_EQ(Verify(unpublished, kNoPublisherProof), kValid);
  EXPECT_EQ(Verify(unpublished, kPublisherOrTestProof), kMissingProof);
  EXPECT_EQ(Verify(for_tests, kPublisherOrTestProof), kValid);
  EXPECT_EQ(Verify(for_tests, kPublisherProof), kMissingProof);
  EXPECT_EQ(Verify(Sign(), kPublisherOrTestProof), kValid);
  // One of the two required keys has signed, which isn't enough.
  EXPECT_EQ(Verify(Sign(), kNoPublisherProof, {DeveloperKey().hash(), test_key_.hash()}),
            kMissingProof);
}

TEST_F(ZnxVerifierTest, LooksAtTheFileHashLast) {
  const std::string good = Sign(), other_hash = testing::Sha256("other");
  EXPECT_EQ(Verify(good, kPublisherProof, {}, other_hash), kFileHashMismatch);
  EXPECT_EQ(Verify(good, kPublisherProof, {}, other_hash.substr(1)), kBadExpectedHash);
  // The required hash has 31 bytes here, but its size is checked only after the signatures.
  EXPECT_EQ(Verify(good + "x", kPublisherProof, {}, other_hash.substr(1)), kBadSignature);
  EXPECT_EQ(Verify(good + "x", kPublisherProof, {test_key_.hash()}), kMissingProof);
}

TEST_F(ZnxVerifierTest, NoticesEveryChangedByteAndEveryCut) {
  const std::string good = Sign();
  for (size_t i = 0; i < good.size(); ++i) {
    // Results from 2 on are errors, so this accepts any error but neither of the two valid
    // results.
    EXPECT_GT(Verify(good.substr(0, i)), kValidOD) << i;
    std::string changed = good;
    // Flips bit `i % 8`, for example 0x04 in byte 10. The sample must have no verified contents,
    // because no signature covers them and a change there would go unnoticed.
    changed[i] ^= static_cast<char>(1 << i % 8);
    EXPECT_GT(Verify(changed), kValidOD) << i;
  }
}

// Needs a process of its own, since the limit applies to the whole process. The exit code is the
// `VerifierResult`.
TEST_CHILD(VerifyWithLittleMemory) {
#ifndef TARVEL_SANITIZE  // The sanitizers need more address space than that.
  const rlimit limit = {512 << 20, 512 << 20};
  setrlimit(RLIMIT_AS, &limit);
#endif
  return static_cast<int>(
      VerifyZnxFile(base::FilePath(argv[0]), kNoPublisherProof, {}, {}, {}, nullptr));
}

TEST_F(ZnxVerifierTest, ReservesNoMemoryForAHeaderThatIsNotThere) {
  // The size reads as 0x7FFFFFFE, almost 2 GiB, and nothing follows the preamble. Reserving that
  // much would fail under the limit of 512 MiB, so the child can return 3, `kBadHeader`, only if
  // the size is refused first.
  Write("package", Overwrite(Sign(), 8, "\xFE\xFF\xFF\x7F").substr(0, kPreambleSize));
  EXPECT_EQ(testing::Child("VerifyWithLittleMemory", {Path("package").value()}).Wait(), 3);
}

TEST(ZnxIdTest, WritesHexadecimalDigitsAsLetters) {
  // The digits 0 to f become the letters a to p in either case, and a character that is no digit
  // becomes "a".
  EXPECT_EQ(ZnxIdFromHex("09aFx"), "ajkpa");
  // The SHA-256 of "abc" begins with ba7816bf8f01cfea414140de5dae2223.
  EXPECT_EQ(ZnxIdFromPublicKey(base::AsByteSpan("abc")), "lkhibglpipabmpokebebeanofnkocccd");
  EXPECT_TRUE(IsValidZnxId(std::string(31, 'a') + 'P'));
  EXPECT_FALSE(IsValidZnxId(std::string(31, 'a') + 'q'));
  EXPECT_FALSE(IsValidZnxId(std::string(31, 'a')));
}

}  // namespace
}  // namespace update_client
