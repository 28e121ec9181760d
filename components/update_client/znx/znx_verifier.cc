#include "components/update_client/znx/znx_verifier.h"

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/wire_format_lite.h>

#include <algorithm>
#include <bit>
#include <vector>

#include "base/files/file.h"
#include "base/strings/base64.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "components/update_client/znx/znx3.pb.h"
#include "components/update_client/znx/znx_id.h"
#include "crypto/signature.h"

namespace update_client {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view kMagic = "Zn24";
constexpr std::string_view kMagicOD = "ZnOD";
constexpr uint32_t kVersion = 3;
// The header is read into memory before any signature has been checked, so its size must be
// limited.
constexpr uint32_t kMaxHeaderSize = 64 << 20;
// Most fields of the header are proofs. An empty proof has 2 bytes in the file, but takes about 60
// bytes of memory.
constexpr int kMaxHeaderFields = 100;
constexpr std::string_view kSignedMessagePrefix = "ZNX3 SignedData\0"sv;

// The header must not contain these bytes, with which the records at the end of a zip archive
// begin. Otherwise an attacker could hide a second archive in the header, which isn't signed, and a
// zip reader might extract that archive.
constexpr std::string_view kZipDirectoryMarks[] = {"PK\x05\x06", "PK\x06\x07"};

static_assert(std::endian::native == std::endian::little);

struct Preamble {
  std::string_view magic() const { return {magic_bytes, sizeof(magic_bytes)}; }

  char magic_bytes[4];
  uint32_t version;
  uint32_t header_size;
};
static_assert(sizeof(Preamble) == 12);

template <typename T>
std::span<const uint8_t> BytesOf(const T& object) {
  return {reinterpret_cast<const uint8_t*>(&object), sizeof(object)};
}

// Returns false if the header has more than `kMaxHeaderFields` fields, or is malformed.
bool HasFewFields(std::string_view header) {
  google::protobuf::io::CodedInputStream input(reinterpret_cast<const uint8_t*>(header.data()),
                                               static_cast<int>(header.size()));
  int count = 0;
  while (const uint32_t tag = input.ReadTag()) {
    if (++count > kMaxHeaderFields ||
        !google::protobuf::internal::WireFormatLite::SkipField(&input, tag))
      return false;
  }
  return true;
}

struct Proof {
  crypto::SignatureAlgorithm algorithm;
  crypto::PublicKey key;
  KeyHash key_hash;
  const znx_file::AsymmetricKeyProof* source;
};

// Verifies one package. `ReadHeader`, `ReadId`, `ReadProofKeys` and `VerifyProofs` must be called
// once, in this order.
class Package {
 public:
  explicit Package(base::File file) : file_(std::move(file)) {}

  bool ReadHeader() {
    if (!Read(reinterpret_cast<char*>(&preamble_), sizeof(preamble_))) return false;
    if (preamble_.magic() != kMagic && preamble_.magic() != kMagicOD) return false;
    if (preamble_.version != kVersion || preamble_.header_size > kMaxHeaderSize) return false;

    header_bytes_.resize(preamble_.header_size);
    if (!Read(header_bytes_.data(), header_bytes_.size())) return false;
    for (const std::string_view mark : kZipDirectoryMarks)
      if (header_bytes_.find(mark) != std::string::npos) return false;
    return HasFewFields(header_bytes_) && header_.ParseFromString(header_bytes_);
  }

  bool ReadId() {
    znx_file::SignedData signed_data;
    if (!signed_data.ParseFromString(header_.signed_header_data())) return false;
    id_ = ZnxIdFromHex(base::HexEncode(base::AsByteSpan(signed_data.package_id())));
    return true;
  }

  bool ReadProofKeys() {
    for (const auto& proof : header_.rsa_sha256_proofs())
      if (!AddProof(crypto::SignatureAlgorithm::kRsaPkcs1Sha256, proof)) return false;
    for (const auto& proof : header_.ecdsa_sha256_proofs())
      if (!AddProof(crypto::SignatureAlgorithm::kEcdsaSha256, proof)) return false;
    return true;
  }

  // A proof is a public key with its signature. Returns the proof whose key belongs to the package
  // id, or null if there is none.
  const Proof* FindDeveloperProof() const {
    const auto found = std::ranges::find_if(
        proofs_, [this](const Proof& proof) { return ZnxIdFromHash(proof.key_hash) == id_; });
    return found == proofs_.end() ? nullptr : &*found;
  }

  bool HasProofBy(const KeyHash& key_hash) const {
    return std::ranges::count(proofs_, key_hash, &Proof::key_hash) > 0;
  }

  // Verifies all signatures. They all sign the same message, which is therefore hashed only once.
  // If `file_hash` isn't null, the whole file is hashed into it at the same time.
  bool VerifyProofs(crypto::SecureHash* file_hash) {
    const std::string& signed_data = header_.signed_header_data();
    crypto::SecureHash message_hash(crypto::HashAlgorithm::kSha256);
    message_hash.Update(base::AsByteSpan(kSignedMessagePrefix));
    message_hash.Update(BytesOf(static_cast<uint32_t>(signed_data.size())));
    message_hash.Update(base::AsByteSpan(signed_data));
    std::vector<crypto::SecureHash*> hashes = {&message_hash};
    if (file_hash) {
      file_hash->Update(BytesOf(preamble_));
      file_hash->Update(base::AsByteSpan(header_bytes_));
      hashes.push_back(file_hash);
    }
    if (!crypto::HashRestOfFile(file_, hashes)) return false;

    crypto::Sha256Digest digest;
    message_hash.Finish(digest);
    return std::ranges::all_of(proofs_, [&digest](const Proof& proof) {
      return crypto::VerifySignatureOfDigest(proof.algorithm, proof.key, digest,
                                             base::AsByteSpan(proof.source->signature()));
    });
  }

  std::string_view magic() const { return preamble_.magic(); }
  const znx_file::ZnxFileHeader& header() const { return header_; }
  const std::string& id() const { return id_; }

 private:
  bool Read(char* data, size_t size) {
    return file_.ReadAtCurrentPosAndCheck({reinterpret_cast<uint8_t*>(data), size});
  }

  bool AddProof(crypto::SignatureAlgorithm algorithm, const znx_file::AsymmetricKeyProof& proof) {
    const std::span<const uint8_t> der = base::AsByteSpan(proof.public_key());
    std::optional<crypto::PublicKey> key = crypto::PublicKey::FromSubjectPublicKeyInfo(der);
    if (!key || !crypto::KeyFitsAlgorithm(algorithm, *key)) return false;
    proofs_.push_back({algorithm, std::move(*key), crypto::Sha256Hash(der), &proof});
    return true;
  }

  base::File file_;
  Preamble preamble_ = {};
  std::string header_bytes_;
  znx_file::ZnxFileHeader header_;
  std::string id_;
  std::vector<Proof> proofs_;
};

bool HasRequiredProofs(const Package& package, VerifierFormat format,
                       const PublisherKeys& publishers, std::span<const KeyHash> required) {
  const auto has_signed = [&package](const KeyHash& hash) { return package.HasProofBy(hash); };
  if (!package.FindDeveloperProof() || !std::ranges::all_of(required, has_signed)) return false;
  const bool is_published = std::ranges::any_of(publishers.publisher_key_hashes, has_signed);
  if (format == VerifierFormat::kPublisherOrTestProof)
    return is_published || has_signed(publishers.test_publisher_key_hash);
  return is_published || format != VerifierFormat::kPublisherProof;
}

}  // namespace

VerifierResult VerifyZnxFile(const base::FilePath& path, VerifierFormat format,
                             const PublisherKeys& publishers,
                             std::span<const KeyHash> required_key_hashes,
                             std::span<const uint8_t> required_file_hash, ZnxInfo* info) {
  base::File file(path, base::File::FLAG_OPEN | base::File::FLAG_READ);
  if (!file.IsValid()) return VerifierResult::kFileUnreadable;
  Package package(std::move(file));
  if (!package.ReadHeader()) return VerifierResult::kBadHeader;
  if (info && package.header().has_compressed_verified_contents())
    info->compressed_verified_contents = package.header().compressed_verified_contents();
  if (!package.ReadId()) return VerifierResult::kBadHeader;
  if (!package.ReadProofKeys()) return VerifierResult::kBadProofKey;
  if (!HasRequiredProofs(package, format, publishers, required_key_hashes))
    return VerifierResult::kMissingProof;

  crypto::SecureHash file_hash(crypto::HashAlgorithm::kSha256);
  if (!package.VerifyProofs(required_file_hash.empty() ? nullptr : &file_hash))
    return VerifierResult::kBadSignature;
  if (!required_file_hash.empty()) {
    crypto::Sha256Digest digest;
    if (required_file_hash.size() != digest.size()) return VerifierResult::kBadExpectedHash;
    file_hash.Finish(digest);
    if (!crypto::ConstantTimeEquals(digest, required_file_hash))
      return VerifierResult::kFileHashMismatch;
  }

  if (info) {
    info->public_key =
        base::Base64Encode(base::AsByteSpan(package.FindDeveloperProof()->source->public_key()));
    info->package_id = package.id();
  }
  return package.magic() == kMagicOD ? VerifierResult::kValidOD : VerifierResult::kValid;
}

}  // namespace update_client
