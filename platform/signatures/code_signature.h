#ifndef PLATFORM_SIGNATURES_CODE_SIGNATURE_H_
#define PLATFORM_SIGNATURES_CODE_SIGNATURE_H_

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Checks code signatures, which tell who has made a program.
//
// A signed bundle contains a seal: a signed list of all its files, with a hash of each. A bundle
// can lie inside another one. A program then belongs to the innermost bundle that has a seal. A
// program that isn't in a signed bundle has its own seal in a file beside it, for example
// "tool.seal" for "tool". `SignCode` in signer.h creates the seals.
//
// A file that has become executable since the signing counts as unchanged, because people sometimes
// give all files of a folder the same mode. A program that is no longer executable counts as
// changed.
//
// A signature is valid if its certificates lead to the trusted authority, and if all of them were
// valid at the time of signing. They may have expired since then, so that installed programs keep
// working.
//
// All functions are thread-safe. They read whole files, so they block.
namespace platform {

// The kind of certificate with which code was signed. Extensions in the certificates mark the kinds
// kDevelopment, kAppStore and kDeveloperId. Code whose certificates have no such extension is
// kNone. `CheckCode` never returns kInvalid or kPlatform.
enum class ValidationCategory : uint32_t {
  kInvalid = 0,
  kPlatform = 1,
  kDevelopment = 3,
  kAppStore = 4,
  kDeveloperId = 6,
  kNone = 10,
};

// The parts of a certificate that a `Requirement` can refer to.
struct CertificateFacts {
  // The subject's organisational unit. Empty if there is none or more than one.
  std::string organizational_unit;
  // The object identifiers of the certificate's extensions, for example "1.2.840.113635.100.6.2.6".
  std::vector<std::string> fields;
};

// Who has made a piece of code, according to its valid signature.
struct CodeSignature {
  std::string identifier;
  // The organisational unit in the signer's certificate.
  std::string team;
  ValidationCategory category = ValidationCategory::kNone;
  // The signer's certificate comes first, and the trusted authority's last.
  std::vector<CertificateFacts> certificates;
};

// A condition that a signature can be checked against, for example:
//   anchor apple generic and (identifier "a" or identifier "b") and
//   certificate leaf[subject.OU] = "TEAM" and certificate 1[field.1.2.840.113635.100.6.2.6] exists
//
// "and" binds tighter than "or". The signer's certificate is called "leaf" or 0, and the
// certificate of its issuer is 1. "exists" may be left out. "anchor apple generic" means that the
// certificates lead to the trusted authority, which is true of every valid signature.
class Requirement {
 public:
  // Returns std::nullopt if the text is malformed.
  static std::optional<Requirement> FromText(std::string_view text);

  const std::string& text() const { return text_; }
  bool IsMetBy(const CodeSignature& signature) const;

 private:
  explicit Requirement(std::string_view text) : text_(text) {}

  std::string text_;
};

// These numbers appear in log messages and histograms, so they must not change.
enum class SignatureStatus : int {
  kValid = 0,
  kNoSuchCode = 1,         // there is no such file or process, or it can't be read
  kUnsigned = 2,           // there is no seal for it
  kBadSeal = 3,            // the seal is malformed, or its signature doesn't match it
  kUntrusted = 4,          // its certificates aren't trusted, or weren't valid when it was signed
  kChanged = 5,            // a file was changed, added or removed after signing
  kRequirementNotMet = 6,  // valid, but not what was required
};

struct CheckedCode {
  SignatureStatus status = SignatureStatus::kNoSuchCode;
  // Empty unless the status is kValid.
  CodeSignature signature;

  // Returns `status`, or kRequirementNotMet if the signature is valid but doesn't meet
  // `requirement`.
  SignatureStatus StatusUnder(const Requirement& requirement) const;
};

// Returns the certificate of the authority that this build trusts, in PEM form.
std::string_view TrustedAuthority();

// Checks the code at `path`: a single program, or a bundle with all of its files. Follows symbolic
// links.
//
// A user who can write to these files can change them after the check. So before a caller relies on
// the result, it must make sure that no untrusted user can write to them.
CheckedCode CheckCode(const std::string& path, std::string_view authority = TrustedAuthority());

// Checks the program that a process runs. To do so, reads the file from which the process was
// started. The check fails in these cases:
//
// - Another file has taken the place of that file.
// - The process ends during the check. Another process may then have the same id.
// - This process isn't allowed to examine the other one. Only root can examine the processes of
//   other users.
//
// The result doesn't protect against the user who has started the process. This user can pass an
// open connection from a signed program to another program, or load code into a signed program. So
// even if the program of a client is valid, a service that runs as root may only do things for it
// that are harmless when any local user asks for them.
CheckedCode CheckProcess(pid_t process, std::string_view authority = TrustedAuthority());

}  // namespace platform

#endif  // PLATFORM_SIGNATURES_CODE_SIGNATURE_H_
