#include "crypto/public_key.h"

#include <openssl/err.h>

#include "base/diagnostics/logging.h"

namespace crypto {
namespace {

using KeyInfoOwner = std::unique_ptr<X509_PUBKEY, OpensslDeleter<X509_PUBKEY_free>>;

// Returns whether the key names a supported curve. OpenSSL would also accept a key that contains
// the parameters of its curve, but an attacker could choose these parameters.
bool NamesAcceptedCurve(int parameter_type, const void* parameter) {
  if (parameter_type != V_ASN1_OBJECT) return false;
  const int curve = OBJ_obj2nid(static_cast<const ASN1_OBJECT*>(parameter));
  return curve == NID_X9_62_prime256v1 || curve == NID_secp384r1 || curve == NID_secp521r1;
}

bool HasAcceptedAlgorithm(const X509_PUBKEY* info) {
  X509_ALGOR* algorithm = nullptr;
  if (X509_PUBKEY_get0_param(nullptr, nullptr, nullptr, &algorithm, info) != 1) return false;
  const ASN1_OBJECT* name = nullptr;
  int parameter_type = 0;
  const void* parameter = nullptr;
  X509_ALGOR_get0(&name, &parameter_type, &parameter, algorithm);

  const int kind = OBJ_obj2nid(name);
  if (kind == NID_X9_62_id_ecPublicKey) return NamesAcceptedCurve(parameter_type, parameter);
  if (kind == NID_rsaEncryption || kind == NID_ED25519 || kind == NID_X25519) return true;
  // OpenSSL gives the number NID_undef to all algorithms that it doesn't know. Before version 3.5,
  // ML-DSA-44 is one of them.
  return kind != NID_undef && kind == OBJ_sn2nid("id-ml-dsa-44");
}

KeyOwner Parse(std::span<const uint8_t> der) {
  if (der.empty()) return nullptr;
  const uint8_t* end = der.data();
  const KeyInfoOwner info(d2i_X509_PUBKEY(nullptr, &end, static_cast<long>(der.size())));
  if (!info || end != der.data() + der.size() || !HasAcceptedAlgorithm(info.get())) return nullptr;
  return KeyOwner(X509_PUBKEY_get(info.get()));
}

}  // namespace

std::optional<PublicKey> PublicKey::FromSubjectPublicKeyInfo(std::span<const uint8_t> der) {
  KeyOwner key = Parse(der);
  ERR_clear_error();
  if (key) return PublicKey(std::move(key));
  LOG(WARNING) << "Malformed SubjectPublicKeyInfo or trailing data";
  return std::nullopt;
}

bool PublicKey::IsRsa() const { return EVP_PKEY_get_base_id(get()) == EVP_PKEY_RSA; }

bool PublicKey::IsEc() const { return EVP_PKEY_get_base_id(get()) == EVP_PKEY_EC; }

}  // namespace crypto
