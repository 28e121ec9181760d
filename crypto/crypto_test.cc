/*
 * Checks hashing, key parsing and signature verification against known digests and against keys
 * and signatures from outside the tested code. The fixture runs the "openssl" command, which
 * exchanges data with the tests through the files "key", "public", "message" and "signature" in
 * the test's folder. A test therefore has to make the key and write the message before it signs,
 * and each new key or signature replaces the last one.
 */
#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include "base/process/launch.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "crypto/openssl_owner.h"
#include "crypto/signature.h"
#include "testing/file_fixture.h"

namespace crypto {
namespace {

using base::AsByteSpan;

constexpr char kSha256OfAbc[] = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";

TEST(SecureHashTest, GivesThePublishedDigests) {
  constexpr struct {
    HashAlgorithm algorithm;
    size_t size;
    const char* start;
  } kCases[] = {{HashAlgorithm::kSha1, 20, "a9993e364706816a"},
                {HashAlgorithm::kSha256, 32, kSha256OfAbc},
                {HashAlgorithm::kSha384, 48, "cb00753f45a35e8b"},
                {HashAlgorithm::kSha512, 64, "ddaf35a193617aba"}};
  for (const auto& [algorithm, size, start] : kCases) {
    SecureHash hash(algorithm);
    // The empty piece in the middle must leave the digest unchanged.
    for (const char* piece : {"a", "", "bc"}) hash.Update(AsByteSpan(piece));
    std::vector<uint8_t> digest(size);
    hash.Finish(digest);
    EXPECT_TRUE(base::HexEncodeLower(digest).starts_with(start)) << start;
  }
  EXPECT_EQ(base::HexEncodeLower(Sha256Hash(AsByteSpan("abc"))), kSha256OfAbc);
  EXPECT_EQ(base::HexEncodeLower(
                HmacSha256(AsByteSpan("Jefe"), AsByteSpan("what do ya want for nothing?"))),
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

TEST(SecureHashDeathTest, DoesNotWriteADigestOfAnotherSize) {
  // A SHA-256 digest has 32 bytes, so writing it here would run past the end of the array.
  // `Finish` must end the process instead.
  std::array<uint8_t, 20> digest;
  EXPECT_DEATH(SecureHash(HashAlgorithm::kSha256).Finish(digest), "");
}

// Tests with keys and signatures that the "openssl" command has made.
class CryptoTest : public testing::FileFixture {
 protected:
  // Runs "openssl" with these arguments. An argument such as "@key" stands for the path of the file
  // "key" in the test's folder.
  void Openssl(const std::string& arguments) {
    std::vector<std::string> words = base::SplitString(
        "openssl " + arguments, " ", base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty);
    // Paths are filled in after the split, so a folder with a space in its name still gives a
    // single argument.
    for (std::string& word : words)
      if (word.starts_with('@')) word = Path(word.substr(1)).value();
    std::string output;
    // A failed assertion leaves only this function, and the calling test goes on.
    ASSERT_TRUE(base::GetAppOutputAndError(words, &output)) << output;
  }

  // Creates a key pair. Returns the public key in DER form, and leaves the private key in the file
  // "key".
  std::string MakeKey(const std::string& options) {
    // `options` must begin with the name of the algorithm, because it directly follows
    // "-algorithm".
    Openssl("genpkey -out @key -algorithm " + options);
    Openssl("pkey -in @key -pubout -outform DER -out @public");
    return Read("public");
  }

  static std::optional<PublicKey> Parse(const std::string& der) {
    return PublicKey::FromSubjectPublicKeyInfo(AsByteSpan(der));
  }

  // Expects that the file "signature" is accepted as `key`'s signature of the file "message", but
  // not for another message. Also expects that changed signatures are refused.
  void ExpectExactVerification(SignatureAlgorithm algorithm, const PublicKey& key) {
    const std::string signature = Read("signature");
    const auto verifies = [&](std::string_view message, std::string_view signature) {
      return VerifySignature(algorithm, key, AsByteSpan(message), AsByteSpan(signature));
    };
    EXPECT_TRUE(verifies(Read("message"), signature));
    EXPECT_FALSE(verifies("another message", signature));
    // Three of these have a wrong length. The last has the right length, so only its content can
    // give it away.
    for (const std::string& malformed :
         {std::string(), signature.substr(1), signature + '\0', std::string(signature.size(), 'x')})
      EXPECT_FALSE(verifies(Read("message"), malformed));
  }
};

TEST_F(CryptoTest, HashesTheRestOfAFile) {
  const std::string rest(600'000, 'r');
  Write("file", "skip" + rest);
  base::File file(Path("file"), base::File::FLAG_OPEN | base::File::FLAG_READ);
  file.Seek(base::File::FROM_BEGIN, 4);
  Sha256Digest digest;
  ASSERT_TRUE(ComputeFileDigest(HashAlgorithm::kSha256, file, digest));
  EXPECT_EQ(digest, Sha256Hash(AsByteSpan(rest)));

  base::File directory(Path(""), base::File::FLAG_OPEN | base::File::FLAG_READ);
  EXPECT_FALSE(ComputeFileDigest(HashAlgorithm::kSha256, directory, digest));
  // The digest still held the result of the first file. A failure must clear it, so that a caller
  // who ignores the return value doesn't take an old digest for the new one.
  EXPECT_EQ(digest, Sha256Digest());
}

TEST_F(CryptoTest, AcceptsOnlyWholeKeysOfTheKnownKinds) {
  // The explicit P-256 key is on an accepted curve but spells out its parameters instead of naming
  // it. The curve secp256k1 is named but isn't among the three accepted ones, and the last two
  // kinds aren't on the list of accepted algorithms. X25519 is accepted as a key although it can't
  // sign.
  constexpr struct {
    const char* options;
    bool is_accepted;
  } kCases[] = {
      {"EC -pkeyopt ec_paramgen_curve:P-256", true},
      {"EC -pkeyopt ec_paramgen_curve:P-384", true},
      {"EC -pkeyopt ec_paramgen_curve:P-521", true},
      {"ED25519", true},
      {"X25519", true},
      {"EC -pkeyopt ec_paramgen_curve:P-256 -pkeyopt ec_param_enc:explicit", false},
      {"EC -pkeyopt ec_paramgen_curve:secp256k1", false},
      {"ED448", false},
      {"RSA-PSS -pkeyopt rsa_keygen_bits:1024", false},
  };
  for (const auto& [options, is_accepted] : kCases) {
    SCOPED_TRACE(options);
    const std::string der = MakeKey(options);
    EXPECT_EQ(Parse(der).has_value(), is_accepted);
    EXPECT_FALSE(Parse(der + '\0'));
    EXPECT_FALSE(Parse(der.substr(0, der.size() - 1)));
  }
  std::string off_the_curve = MakeKey(kCases[0].options);
  // The key ends with the y coordinate of its point. With the lowest bit flipped, the DER form is
  // still intact, but the point no longer lies on P-256.
  off_the_curve.back() ^= 1;
  EXPECT_FALSE(Parse(off_the_curve));
  EXPECT_FALSE(Parse(""));
}

TEST_F(CryptoTest, VerifiesRsaSignatures) {
  using enum SignatureAlgorithm;
  // The salt length is appended to this text. In the cases below it equals the size of the digest:
  // 32, 48 or 64 bytes.
  const std::string pss = " -sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:";
  const std::pair<SignatureAlgorithm, std::string> kCases[] = {
      {kRsaPkcs1Sha1, "-sha1"},
      {kRsaPkcs1Sha256, "-sha256"},
      {kRsaPkcs1Sha384, "-sha384"},
      {kRsaPkcs1Sha512, "-sha512"},
      {kRsaPssSha256, "-sha256" + pss + "32"},
      {kRsaPssSha384, "-sha384" + pss + "48"},
      {kRsaPssSha512, "-sha512" + pss + "64"}};
  const PublicKey key = Parse(MakeKey("RSA")).value();
  EXPECT_TRUE(key.IsRsa() && !key.IsEc());
  Write("message", "");
  for (const auto& [algorithm, options] : kCases) {
    SCOPED_TRACE(options);
    Openssl("dgst " + options + " -sign @key -out @signature @message");
    ExpectExactVerification(algorithm, key);
  }

  // Everything is right except the salt, which has 20 bytes instead of 32. The verifier gets no
  // `Update` call because the message is empty.
  Openssl("dgst -sha256" + pss + "20 -sign @key -out @signature @message");
  EXPECT_FALSE(Verifier(kRsaPssSha256, key, AsByteSpan(Read("signature"))).Finish());
}

// One RSA signature in 256 begins with a zero byte. Without that byte, the signature still has the
// same value as a number, but it is malformed.
TEST_F(CryptoTest, RefusesARsaSignatureWithoutItsLeadingZero) {
  const PublicKey key = Parse(MakeKey("RSA -pkeyopt rsa_keygen_bits:1024")).value();
  const std::string pem = Read("key");
  const KeyOwner private_key(
      PEM_read_bio_PrivateKey(ReadFrom(pem).get(), nullptr, nullptr, nullptr));
  std::string signature(128, 'x');
  // PSS puts a random salt into each signature, so every round gives a new one, and about 256
  // rounds are needed on average. PKCS #1 v1.5 would repeat the same signature, and the loop might
  // never end.
  while (signature[0] != 0) {
    const DigestContextOwner context(EVP_MD_CTX_new());
    EVP_PKEY_CTX* options = nullptr;
    // Passes in the room in the buffer and receives the length of the signature, 128 bytes for a
    // key of 1024 bits.
    size_t size = signature.size();
    ASSERT_EQ(EVP_DigestSignInit(context.get(), &options, EVP_sha256(), nullptr, private_key.get()),
              1);
    // `options` belongs to `context` and must not be freed here.
    ASSERT_EQ(EVP_PKEY_CTX_set_rsa_padding(options, RSA_PKCS1_PSS_PADDING), 1);
    ASSERT_EQ(EVP_PKEY_CTX_set_rsa_pss_saltlen(options, RSA_PSS_SALTLEN_DIGEST), 1);
    ASSERT_EQ(EVP_DigestSign(context.get(), reinterpret_cast<uint8_t*>(signature.data()), &size,
                             nullptr, 0),
              1);
  }
  const auto verifies = [&](std::string_view text) {
    return VerifySignature(SignatureAlgorithm::kRsaPssSha256, key, {}, AsByteSpan(text));
  };
  EXPECT_TRUE(verifies(signature));
  EXPECT_FALSE(verifies(signature.substr(1)));
}

TEST_F(CryptoTest, VerifiesSignaturesOfOtherKeys) {
  using enum SignatureAlgorithm;
  constexpr std::pair<SignatureAlgorithm, const char*> kCases[] = {
      {kEcdsaSha1, "1"}, {kEcdsaSha256, "256"}, {kEcdsaSha384, "384"}, {kEcdsaSha512, "512"}};
  const PublicKey key = Parse(MakeKey("EC -pkeyopt ec_paramgen_curve:P-256")).value();
  Write("message", "the message");
  // The key stays on P-256 for all digests. ECDSA uses only the leftmost 256 bits of the longer
  // ones.
  for (const auto& [algorithm, bits] : kCases) {
    SCOPED_TRACE(bits);
    Openssl(base::StrCat({"dgst -sha", bits, " -sign @key -out @signature @message"}));
    ExpectExactVerification(algorithm, key);
  }
  EXPECT_FALSE(KeyFitsAlgorithm(kRsaPkcs1Sha256, key));
  // Comes before the version check below, so the answer must be no even if OpenSSL doesn't know
  // ML-DSA-44.
  EXPECT_FALSE(KeyFitsAlgorithm(kMlDsa44, key));

  const PublicKey edwards_key = Parse(MakeKey("ED25519")).value();
  // Ed25519 signs the message itself rather than a finished digest, hence "-rawin". By now "@key"
  // is the Ed25519 key, since `MakeKey` has replaced the EC key.
  Openssl("pkeyutl -sign -rawin -inkey @key -in @message -out @signature");
  ExpectExactVerification(kEd25519, edwards_key);

  if (OpenSSL_version_num() < 0x30500000) return;  // Version 3.5 is the first with ML-DSA-44.
  const PublicKey lattice_key = Parse(MakeKey("ML-DSA-44")).value();
  Openssl("pkeyutl -sign -rawin -inkey @key -in @message -out @signature");
  ExpectExactVerification(kMlDsa44, lattice_key);
}

}  // namespace
}  // namespace crypto
