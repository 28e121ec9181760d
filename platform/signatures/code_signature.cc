#include "platform/signatures/code_signature.h"

#include <fcntl.h>
#include <openssl/pem.h>
#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <memory>

#include "base/core/scoped_fd.h"
#include "crypto/openssl_owner.h"
#include "platform/signatures/seal.h"

namespace platform {
namespace {

using base::ScopedFD;

// This is enough for a bundle with about 100,000 files, each of which is listed in the seal.
constexpr off_t kMaxSealSize = 16 << 20;
constexpr int kMaxCertificates = 8;

constexpr char kDevelopmentIssuer[] = "1.2.840.113635.100.6.2.1";
constexpr char kDeveloperIdIssuer[] = "1.2.840.113635.100.6.2.6";
constexpr char kAppStoreLeaf[] = "1.2.840.113635.100.6.1.9";
constexpr char kDeveloperIdLeaf[] = "1.2.840.113635.100.6.1.13";

using StoreOwner = std::unique_ptr<X509_STORE, crypto::OpensslDeleter<X509_STORE_free>>;
using StoreContextOwner =
    std::unique_ptr<X509_STORE_CTX, crypto::OpensslDeleter<X509_STORE_CTX_free>>;
using Chain = std::vector<crypto::CertificateOwner>;

// The content of a seal. `files` and `signature` are set only if the seal's signature is valid.
struct TrustedSeal {
  SignatureStatus status = SignatureStatus::kUnsigned;
  FileDescriptions files;
  CodeSignature signature;
};

std::optional<std::string> ReadSealFile(const std::string& path) {
  const ScopedFD fd(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!fd.is_valid() || fstat(fd.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
      status.st_size > kMaxSealSize) {
    return std::nullopt;
  }
  std::string bytes(status.st_size, '\0');
  // After a short read, the rest of `bytes` is zero, and the signature won't match.
  if (read(fd.get(), bytes.data(), bytes.size()) < 0) return std::nullopt;
  return bytes;
}

Chain ReadCertificates(std::string_view bytes) {
  Chain certificates;
  const auto* next = reinterpret_cast<const uint8_t*>(bytes.data());
  const uint8_t* const end = next + bytes.size();
  while (next < end) {
    crypto::CertificateOwner certificate(d2i_X509(nullptr, &next, end - next));
    if (!certificate || certificates.size() == kMaxCertificates) return {};
    certificates.push_back(std::move(certificate));
  }
  return certificates;
}

// Returns the chain of certificates that leads from the signer's certificate, which is the first in
// `sent`, to that of the authority. Doesn't check their dates. Returns an empty chain if no such
// chain exists, or if the signer's certificate isn't meant for signing code.
Chain ChainToAuthority(const Chain& sent, std::string_view authority_pem) {
  const crypto::CertificateOwner authority(
      PEM_read_bio_X509(crypto::ReadFrom(authority_pem).get(), nullptr, nullptr, nullptr));
  const StoreOwner store(X509_STORE_new());
  const StoreContextOwner context(X509_STORE_CTX_new());
  const std::unique_ptr<STACK_OF(X509), decltype([](STACK_OF(X509) * all) { sk_X509_free(all); })>
      between(sk_X509_new_null());
  if (!authority || !store || !context || !between) return {};
  for (const crypto::CertificateOwner& certificate : sent)
    sk_X509_push(between.get(), certificate.get());
  if (!X509_STORE_add_cert(store.get(), authority.get()) ||
      !X509_STORE_CTX_init(context.get(), store.get(), sent[0].get(), between.get())) {
    return {};
  }
  X509_VERIFY_PARAM* const parameters = X509_STORE_CTX_get0_param(context.get());
  X509_VERIFY_PARAM_set_flags(parameters, X509_V_FLAG_NO_CHECK_TIME);
  // Level 2 rejects keys and digests with less than 112 bits of security.
  X509_VERIFY_PARAM_set_auth_level(parameters, 2);
  if (X509_verify_cert(context.get()) != 1) return {};

  // OpenSSL returns UINT32_MAX if the certificate doesn't say for what it may be used.
  const uint32_t usage = X509_get_extended_key_usage(sent[0].get());
  if (usage == UINT32_MAX || !(usage & XKU_CODE_SIGN)) return {};
  Chain chain;
  const STACK_OF(X509)* const found = X509_STORE_CTX_get0_chain(context.get());
  for (int i = 0; i < sk_X509_num(found); ++i) {
    X509* const certificate = sk_X509_value(found, i);
    X509_up_ref(certificate);
    chain.emplace_back(certificate);
  }
  return chain;
}

bool IsSignedBy(X509* signer, const SealParts& seal) {
  const crypto::DigestContextOwner context(EVP_MD_CTX_new());
  const auto bytes = [](std::string_view text) {
    return reinterpret_cast<const uint8_t*>(text.data());
  };
  return context &&
         EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr,
                              X509_get0_pubkey(signer)) == 1 &&
         EVP_DigestVerify(context.get(), bytes(seal.signature), seal.signature.size(),
                          bytes(seal.signed_bytes), seal.signed_bytes.size()) == 1;
}

bool WasValidAt(const crypto::CertificateOwner& certificate, time_t time) {
  return X509_cmp_time(X509_get0_notBefore(certificate.get()), &time) < 0 &&
         X509_cmp_time(X509_get0_notAfter(certificate.get()), &time) > 0;
}

std::string OrganizationalUnit(X509* certificate) {
  X509_NAME* const subject = X509_get_subject_name(certificate);
  const int index = X509_NAME_get_index_by_NID(subject, NID_organizationalUnitName, -1);
  if (index < 0 || X509_NAME_get_index_by_NID(subject, NID_organizationalUnitName, index) >= 0)
    return {};
  uint8_t* text = nullptr;
  const int length =
      ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
  if (length < 0) return {};
  std::string unit(reinterpret_cast<char*>(text), length);
  OPENSSL_free(text);
  return unit;
}

CertificateFacts FactsOf(const crypto::CertificateOwner& certificate) {
  CertificateFacts facts;
  facts.organizational_unit = OrganizationalUnit(certificate.get());
  for (int i = 0; i < X509_get_ext_count(certificate.get()); ++i) {
    char text[128];
    X509_EXTENSION* const extension = X509_get_ext(certificate.get(), i);
    const int length =
        OBJ_obj2txt(text, sizeof(text), X509_EXTENSION_get_object(extension), /*no_name=*/1);
    if (length > 0 && length < static_cast<int>(sizeof(text))) facts.fields.emplace_back(text);
  }
  return facts;
}

ValidationCategory CategoryOf(const std::vector<CertificateFacts>& certificates) {
  const auto has = [&](size_t number, const char* field) {
    if (number >= certificates.size()) return false;
    const auto& fields = certificates[number].fields;
    return std::find(fields.begin(), fields.end(), field) != fields.end();
  };
  if (has(1, kDeveloperIdIssuer) && has(0, kDeveloperIdLeaf))
    return ValidationCategory::kDeveloperId;
  if (has(0, kAppStoreLeaf)) return ValidationCategory::kAppStore;
  if (has(1, kDevelopmentIssuer)) return ValidationCategory::kDevelopment;
  return ValidationCategory::kNone;
}

TrustedSeal OpenSeal(const std::string& path, std::string_view authority) {
  const auto bytes = ReadSealFile(path);
  if (!bytes) return {SignatureStatus::kUnsigned};
  const auto seal = SplitSeal(*bytes);
  if (!seal) return {SignatureStatus::kBadSeal};
  const Chain sent = ReadCertificates(seal->certificates);
  if (sent.empty()) return {SignatureStatus::kBadSeal};
  // The statement is parsed only after its signature has been checked, because its content isn't
  // trusted before that. The certificates' dates are checked last: the certificates must have been
  // valid at the time of signing, which is in the statement.
  const Chain chain = ChainToAuthority(sent, authority);
  if (chain.empty()) return {SignatureStatus::kUntrusted};
  if (!IsSignedBy(chain[0].get(), *seal)) return {SignatureStatus::kBadSeal};
  auto statement = ReadStatement(seal->statement);
  if (!statement) return {SignatureStatus::kBadSeal};
  for (const crypto::CertificateOwner& certificate : chain)
    if (!WasValidAt(certificate, statement->time)) return {SignatureStatus::kUntrusted};

  TrustedSeal result{SignatureStatus::kValid, std::move(statement->files), {}};
  result.signature.identifier = std::move(statement->identifier);
  std::vector<CertificateFacts>& certificates = result.signature.certificates;
  for (const crypto::CertificateOwner& certificate : chain)
    certificates.push_back(FactsOf(certificate));
  result.signature.team = certificates[0].organizational_unit;
  result.signature.category = CategoryOf(certificates);
  return result;
}

CheckedCode Conclude(TrustedSeal seal, bool unchanged) {
  if (seal.status != SignatureStatus::kValid) return {seal.status, {}};
  if (!unchanged) return {SignatureStatus::kChanged, {}};
  return {SignatureStatus::kValid, std::move(seal.signature)};
}

bool IsAsSealed(const std::string& bundle, const FileDescriptions& sealed) {
  const std::optional<FileDescriptions> found = DescribeBundle(bundle);
  return found && std::ranges::equal(*found, sealed, [](const auto& file, const auto& as_sealed) {
           return file.first == as_sealed.first && IsStill(as_sealed.second, file.second);
         });
}

CheckedCode CheckBundle(const std::string& bundle, std::string_view authority) {
  TrustedSeal seal = OpenSeal(bundle + "/" + kBundleSealPath, authority);
  const bool unchanged = seal.status == SignatureStatus::kValid && IsAsSealed(bundle, seal.files);
  return Conclude(std::move(seal), unchanged);
}

// Returns the innermost directory around `path` that has a seal, or an empty string.
std::string SealedBundleAround(std::string path) {
  while (!path.empty()) {
    path.resize(path.rfind('/'));
    struct stat status;
    if (lstat((path + "/" + kBundleSealPath).c_str(), &status) == 0) return path;
  }
  return path;
}

// Checks the open file `program`, whose absolute path without symbolic links is `path`.
CheckedCode CheckProgram(int program, const std::string& path, std::string_view authority) {
  const std::string bundle = SealedBundleAround(path);
  const bool alone = bundle.empty();
  TrustedSeal seal =
      OpenSeal(alone ? path + kProgramSealSuffix : bundle + "/" + kBundleSealPath, authority);
  const auto sealed = seal.files.find(alone ? "" : path.substr(bundle.size() + 1));
  // Read the program only if a trusted seal lists it. Any user can make this process check a
  // program, and reading a large one takes long.
  const std::optional<std::string> found =
      sealed != seal.files.end() ? DescribeFile(program) : std::nullopt;
  const bool unchanged = found && IsStill(sealed->second, *found);
  return Conclude(std::move(seal), unchanged);
}

// Returns whether `path` leads to the open file `fd`.
bool IsSameFile(int fd, const std::string& path) {
  struct stat open_file;
  struct stat at_path;
  return fstat(fd, &open_file) == 0 && stat(path.c_str(), &at_path) == 0 &&
         open_file.st_dev == at_path.st_dev && open_file.st_ino == at_path.st_ino;
}

}  // namespace

SignatureStatus CheckedCode::StatusUnder(const Requirement& requirement) const {
  if (status != SignatureStatus::kValid || requirement.IsMetBy(signature)) return status;
  return SignatureStatus::kRequirementNotMet;
}

CheckedCode CheckCode(const std::string& path, std::string_view authority) {
  const std::unique_ptr<char, decltype([](char* text) { free(text); })> resolved(
      realpath(path.c_str(), nullptr));
  struct stat status;
  if (!resolved || stat(resolved.get(), &status) != 0) return {};
  if (S_ISDIR(status.st_mode)) return CheckBundle(resolved.get(), authority);
  const ScopedFD program(open(resolved.get(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!program.is_valid()) return {};
  return CheckProgram(program.get(), resolved.get(), authority);
}

CheckedCode CheckProcess(pid_t process, std::string_view authority) {
  const ScopedFD watch(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
  if (!watch.is_valid()) return {};
  const std::string link = "/proc/" + std::to_string(process) + "/exe";
  const ScopedFD program(open(link.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  char path[4096];
  const ssize_t length = readlink(link.c_str(), path, sizeof(path));
  if (!program.is_valid() || length <= 0 || length == sizeof(path) || path[0] != '/') return {};

  const std::string where(path, length);
  if (!IsSameFile(program.get(), where)) return {SignatureStatus::kChanged, {}};
  CheckedCode checked = CheckProgram(program.get(), where, authority);

  // If the process has ended meanwhile, another process may have its id. The process may also have
  // started another program with exec. In both cases the result could be about the wrong program,
  // so return kNoSuchCode.
  pollfd ended = {watch.get(), POLLIN, 0};
  if (poll(&ended, 1, 0) != 0 || !IsSameFile(program.get(), link)) return {};
  return checked;
}

}  // namespace platform
