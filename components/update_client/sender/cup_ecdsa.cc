#include "components/update_client/sender/cup_ecdsa.h"

#include <vector>

#include "base/core/check.h"
#include "base/strings/base64.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "base/system/random.h"
#include "crypto/signature.h"

namespace update_client {
namespace {

// The possible sizes of an ECDSA signature for the curve P-256 in DER form.
constexpr size_t kMinSignatureSize = 8;
constexpr size_t kMaxSignatureSize = 72;

std::string MakeNonce() {
  std::array<uint8_t, 32> bytes;
  base::RandBytes(bytes);
  std::string nonce;
  base::Base64UrlEncode(bytes, base::Base64UrlEncodePolicy::kOmitPadding, &nonce);
  return nonce;
}

std::string_view WithoutEntityTagSyntax(std::string_view proof) {
  if (proof.starts_with("W/")) proof.remove_prefix(2);
  if (proof.size() >= 2 && proof.starts_with('"') && proof.ends_with('"'))
    return proof.substr(1, proof.size() - 2);
  return proof;
}

}  // namespace

std::unique_ptr<CupEcdsa> CupEcdsa::Create(int key_version, std::span<const uint8_t> public_key) {
  std::optional<crypto::PublicKey> key = crypto::PublicKey::FromSubjectPublicKeyInfo(public_key);
  CHECK(key_version > 0 && key && key->IsEc());
  return std::unique_ptr<CupEcdsa>(new CupEcdsa(key_version, std::move(*key)));
}

std::string CupEcdsa::SignRequest(std::string_view request_body) {
  request_query_cup2key_ = base::StrCat({base::NumberToString(pub_key_version_), ":", MakeNonce()});
  request_hash_ = crypto::Sha256Hash(base::AsByteSpan(request_body));
  return base::StrCat(
      {"cup2key=", request_query_cup2key_, "&cup2hreq=", base::HexEncodeLower(request_hash_)});
}

bool CupEcdsa::ValidateResponse(std::string_view response_body,
                                std::string_view server_proof) const {
  CHECK(!request_query_cup2key_.empty());
  const auto parts = base::SplitStringOnce(WithoutEntityTagSyntax(server_proof), ":");
  if (response_body.empty() || !parts) return false;

  std::vector<uint8_t> signature;
  if (!base::HexStringToBytes(parts->first, &signature) || signature.size() < kMinSignatureSize ||
      signature.size() > kMaxSignatureSize)
    return false;
  crypto::Sha256Digest request_hash;
  if (!base::HexStringToSpan(parts->second, request_hash) || request_hash != request_hash_)
    return false;

  // The server signs the digest as if it were a message. So `VerifySignature` has to hash the
  // digest once more.
  return crypto::VerifySignature(crypto::SignatureAlgorithm::kEcdsaSha256, public_key_,
                                 SignedDigest(response_body), signature);
}

crypto::Sha256Digest CupEcdsa::SignedDigest(std::string_view response_body) const {
  crypto::SecureHash hash(crypto::HashAlgorithm::kSha256);
  hash.Update(request_hash_);
  hash.Update(crypto::Sha256Hash(base::AsByteSpan(response_body)));
  hash.Update(base::AsByteSpan(request_query_cup2key_));
  crypto::Sha256Digest digest;
  hash.Finish(digest);
  return digest;
}

}  // namespace update_client
