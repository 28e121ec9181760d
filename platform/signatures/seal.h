#ifndef PLATFORM_SIGNATURES_SEAL_H_
#define PLATFORM_SIGNATURES_SEAL_H_

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

// The file that carries a signature, shared by those who make and those who check it.
//
//   "TarvelSeal1\n"
//   length of the signature, the signature over everything after it
//   length of the certificates, the certificates (DER, the signer's first)
//   the statement
//
// Lengths take 4 bytes, the highest first. The statement is a row of texts that each end in a zero
// byte: the identifier, the time of signing in seconds since 1970, then the path and description of
// each file.
namespace platform {

// Where a bundle keeps its seal. Any other program has it beside itself, under its own name and
// this suffix.
inline constexpr char kBundleSealPath[] = "Contents/Code.seal";
inline constexpr char kProgramSealSuffix[] = ".seal";

// The parts of a seal, as views into its bytes. Nothing in them is believed yet.
struct SealParts {
  std::string_view signature;
  std::string_view signed_bytes;
  // These two make up the signed bytes.
  std::string_view certificates;
  std::string_view statement;
};

std::optional<SealParts> SplitSeal(std::string_view bytes);
std::string JoinSignedBytes(std::string_view certificates, std::string_view statement);
std::string JoinSeal(std::string_view signature, std::string_view signed_bytes);

// Descriptions of files by their path in the bundle: "file DIGEST", "program DIGEST" when the owner
// may execute it, or "link TARGET". A program outside a bundle has the path "".
using FileDescriptions = std::map<std::string, std::string>;

// Whether what was sealed with one description may have the other now. A file may have become
// executable, as all do when somebody gives a whole tree one mode.
bool IsStill(std::string_view sealed, std::string_view found);

struct SealStatement {
  std::string identifier;
  int64_t time = 0;
  FileDescriptions files;
};

std::string WriteStatement(const SealStatement& statement);
std::optional<SealStatement> ReadStatement(std::string_view bytes);

// Describes the open file `fd`. Nothing when it is no ordinary file, can't be read, or is larger
// than any program.
std::optional<std::string> DescribeFile(int fd);

// Describes every file in `bundle` but its seal. Nothing when a file can't be described or a link
// leads out of the bundle. Empty directories don't count.
std::optional<FileDescriptions> DescribeBundle(const std::string& bundle);

}  // namespace platform

#endif  // PLATFORM_SIGNATURES_SEAL_H_
