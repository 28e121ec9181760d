#ifndef PLATFORM_SIGNATURES_CODE_SIGNATURE_H_
#define PLATFORM_SIGNATURES_CODE_SIGNATURE_H_

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Tells who made a program, from its signature.
//
// A bundle holds a seal: a signed list of all its files. A program in a bundle is covered by the
// innermost bundle around it that has a seal; any other program has its seal beside it, in a file
// with ".seal" after its name. Signatures are made by `signer.h`.
//
// What has only become executable since is as it was signed: somebody may have given a whole tree
// one mode. A program that has lost that bit is changed.
//
// A signature counts when its certificates lead to the trusted authority and all of them were
// valid at the time of signing. The clock is never asked, so what is installed keeps working after
// its certificates have run out.
//
// All functions may be called from any thread. They read whole files, so they block.
namespace platform {

// The kind of signature. Only 3, 4 and 6 are ever found in code; 10 is found where the
// certificates carry none of the known marks.
enum class ValidationCategory : uint32_t {
  kInvalid = 0,
  kPlatform = 1,
  kDevelopment = 3,
  kAppStore = 4,
  kDeveloperId = 6,
  kNone = 10,
};

// What a certificate says that matters here.
struct CertificateFacts {
  // The subject's organisational unit; empty when there is none or more than one.
  std::string organizational_unit;
  // The object identifiers of its extensions, in dotted form.
  std::vector<std::string> fields;
};

// Who made a piece of code, as a valid signature says it.
struct CodeSignature {
  std::string identifier;
  // The leaf certificate's organisational unit.
  std::string team;
  ValidationCategory category = ValidationCategory::kNone;
  // From the leaf to the trusted authority.
  std::vector<CertificateFacts> certificates;
};

// A condition on a signature, for example
//   anchor apple generic and (identifier "a" or identifier "b") and
//   certificate leaf[subject.OU] = "TEAM" and certificate 1[field.1.2.840.113635.100.6.2.6] exists
//
// "and" binds tighter than "or". Certificate 0 is the leaf and certificate 1 its issuer; "exists"
// may be left out. "anchor apple generic" holds for every valid signature: it stands for the
// trusted authority.
class Requirement {
 public:
  // Nothing when the text is malformed.
  static std::optional<Requirement> FromText(std::string_view text);

  const std::string& text() const { return text_; }
  bool IsMetBy(const CodeSignature& signature) const;

 private:
  explicit Requirement(std::string_view text) : text_(text) {}

  std::string text_;
};

// The numbers appear in messages and statistics and keep their meaning.
enum class SignatureStatus : int {
  kValid = 0,
  kNoSuchCode = 1,         // there is no such file or process, or it can't be read
  kUnsigned = 2,           // no seal covers it
  kBadSeal = 3,            // the seal is malformed, or its signature doesn't match it
  kUntrusted = 4,          // the certificates don't lead to the authority, or weren't valid then
  kChanged = 5,            // a file was changed, added or removed after signing
  kRequirementNotMet = 6,  // valid, but not what was required
};

struct CheckedCode {
  SignatureStatus status = SignatureStatus::kNoSuchCode;
  // Empty unless the status is kValid.
  CodeSignature signature;

  // The status, or kRequirementNotMet for valid code that fails `requirement`.
  SignatureStatus StatusUnder(const Requirement& requirement) const;
};

// The certificate, in PEM form, of the authority that this build trusts.
std::string_view TrustedAuthority();

// Checks what lies at `path`: a program by itself, a bundle with every file in it. Symbolic links
// on the way are followed. The answer holds as long as nobody can write there; whoever relies on
// it makes sure of that first.
CheckedCode CheckCode(const std::string& path, std::string_view authority = TrustedAuthority());

// Checks the program that a process runs, by the very file that it was started from: one put in
// its place since then, or another process that got the same id meanwhile, is not believed. What
// can't be examined, such as a process of another user unless root asks, is refused.
//
// This tells honest callers apart. It does not hold against the user who started the process: they
// can pass an open connection on, or load code into a signed program. So whatever a root service
// does for a checked peer must be harmless when any local user asks for it.
CheckedCode CheckProcess(pid_t process, std::string_view authority = TrustedAuthority());

}  // namespace platform

#endif  // PLATFORM_SIGNATURES_CODE_SIGNATURE_H_
