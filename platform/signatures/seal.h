#ifndef PLATFORM_SIGNATURES_SEAL_H_
#define PLATFORM_SIGNATURES_SEAL_H_

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

// The format of a seal, which is the file that contains a code signature:
//
//   "TarvelSeal1\n"
//   length of the signature, the signature over everything after it
//   length of the certificates, the certificates (DER, the signer's first)
//   the statement
//
// Each length is a big-endian number of 4 bytes. The statement is a sequence of strings, each with
// a zero byte at its end: the identifier, the time of signing in seconds since 1970, and then the
// path and the description of each file.
namespace platform {

// The path of a bundle's seal within the bundle.
inline constexpr char kBundleSealPath[] = "Contents/Code.seal";
// The seal of a program outside a bundle lies beside the program. Its name is the program's name
// with this suffix.
inline constexpr char kProgramSealSuffix[] = ".seal";

// The parts of a seal, as views into its bytes. Their signature hasn't been checked yet, so their
// content is untrusted.
struct SealParts {
  std::string_view signature;
  std::string_view signed_bytes;
  // `signed_bytes` consists of the certificates and the statement.
  std::string_view certificates;
  std::string_view statement;
};

std::optional<SealParts> SplitSeal(std::string_view bytes);
std::string JoinSignedBytes(std::string_view certificates, std::string_view statement);
std::string JoinSeal(std::string_view signature, std::string_view signed_bytes);

// Maps the path of each file in a bundle to the file's description: "file DIGEST", "program DIGEST"
// if the owner may execute the file, or "link TARGET". For a program outside a bundle, the path is
// empty.
using FileDescriptions = std::map<std::string, std::string>;

// Returns whether a file counts as unchanged. `sealed` is its description from the time of signing,
// and `found` is its description now. A file that has become executable counts as unchanged,
// because people sometimes give all files of a folder the same mode.
bool IsStill(std::string_view sealed, std::string_view found);

struct SealStatement {
  std::string identifier;
  int64_t time = 0;
  FileDescriptions files;
};

std::string WriteStatement(const SealStatement& statement);
std::optional<SealStatement> ReadStatement(std::string_view bytes);

// Returns the description of the open file `fd`. Returns std::nullopt if it isn't a regular file,
// can't be read, or is larger than 2 GiB.
std::optional<std::string> DescribeFile(int fd);

// Describes all files in `bundle` except its seal. Returns std::nullopt if a file can't be
// described, or if a symbolic link leads out of the bundle. Empty directories are ignored.
std::optional<FileDescriptions> DescribeBundle(const std::string& bundle);

}  // namespace platform

#endif  // PLATFORM_SIGNATURES_SEAL_H_
