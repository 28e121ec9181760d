/*
 * Turns code into a list of file digests, and packs this list into the bytes of a seal and back.
 * To build a seal, `DescribeBundle` or `DescribeFile` supplies the descriptions, `WriteStatement`
 * serializes them, `JoinSignedBytes` puts the certificates in front, and `JoinSeal` adds the
 * signature. `SplitSeal` and `ReadStatement` undo these steps, and `IsStill` compares a sealed
 * description with a new one. The functions share no state and don't verify signatures. Malformed
 * input gives std::nullopt.
 */
#include "platform/signatures/seal.h"

#include <fcntl.h>
#include <openssl/crypto.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <filesystem>
#include <memory>

#include "base/core/scoped_fd.h"
#include "crypto/openssl_owner.h"

namespace platform {
namespace {

constexpr std::string_view kMagic = "TarvelSeal1\n";
constexpr std::string_view kFile = "file ";
constexpr std::string_view kProgram = "program ";

// Limits the time that it takes to check a malicious file.
constexpr int64_t kMaxFileSize = int64_t{2} << 30;

// Puts the highest byte of the length first, so 258 bytes get the prefix 00 00 01 02.
std::string WithLength(std::string_view bytes) {
  std::string result;
  for (int shift = 24; shift >= 0; shift -= 8)
    result += static_cast<char>(bytes.size() >> shift & 0xFF);
  return result.append(bytes);
}

// Removes a length and that many bytes from the front of `rest`, and returns these bytes.
std::optional<std::string_view> TakeWithLength(std::string_view& rest) {
  if (rest.size() < 4) return std::nullopt;
  size_t length = 0;
  // Without the cast, a byte of 0x80 or more would be sign-extended where `char` is signed, and
  // would set all higher bits of `length`.
  for (const char byte : rest.substr(0, 4)) length = length << 8 | static_cast<uint8_t>(byte);
  rest.remove_prefix(4);
  // On failure the 4 length bytes are already gone from `rest`, so the caller has to give up
  // instead of reading on.
  if (length > rest.size()) return std::nullopt;
  const std::string_view taken = rest.substr(0, length);
  rest.remove_prefix(length);
  return taken;
}

// Removes a string and the zero byte at its end from the front of `rest`, and returns the string.
std::optional<std::string_view> TakeText(std::string_view& rest) {
  const size_t end = rest.find('\0');
  if (end == std::string_view::npos) return std::nullopt;
  const std::string_view taken = rest.substr(0, end);
  rest.remove_prefix(end + 1);
  return taken;
}

// Reads in blocks, so that a large file needn't fit in memory: 600000 bytes take blocks of 262144,
// 262144 and 75712. `pread` gets its own offset, so the file position of `fd` neither matters nor
// changes.
std::optional<std::string> HexDigest(int fd, int64_t size) {
  const crypto::DigestContextOwner context(EVP_MD_CTX_new());
  if (!context || !EVP_DigestInit_ex(context.get(), EVP_sha256(), nullptr)) return std::nullopt;
  constexpr size_t kBlock = 1 << 18;
  const auto block = std::make_unique<uint8_t[]>(kBlock);
  for (int64_t offset = 0; offset < size;) {
    const ssize_t got = pread(fd, block.get(), kBlock, offset);
    // 0 means that the file has become shorter than `size`. Without this check, the loop would
    // then never end.
    if (got <= 0 || !EVP_DigestUpdate(context.get(), block.get(), got)) return std::nullopt;
    offset += got;
  }
  uint8_t digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  if (!EVP_DigestFinal_ex(context.get(), digest, &length)) return std::nullopt;
  char hex[2 * EVP_MAX_MD_SIZE + 1];
  // The separator '\0' stands for no separator, so the 32 bytes of a SHA-256 digest become 64
  // digits.
  if (!OPENSSL_buf2hexstr_ex(hex, sizeof(hex), nullptr, digest, length, '\0')) return std::nullopt;
  return hex;
}

// Returns whether a symbolic link with this target stays inside the bundle, if the link lies
// `depth` directories below the top of the bundle. ".." is accepted only at the start of the
// target. In "a/..", "a" may itself be a link to another place, so ".." could lead anywhere.
bool StaysInside(std::string_view target, int depth) {
  if (target.empty() || target[0] == '/') return false;
  bool named = false;
  while (!target.empty()) {
    const std::string_view step = target.substr(0, target.find('/'));
    // The last step has no slash after it, so the removal is limited to what is left.
    target.remove_prefix(std::min(step.size() + 1, target.size()));
    if (step == "..") {
      // At depth 1, "../x" lowers `depth` to 0 and passes, while "../../x" lowers it to -1 and
      // fails. "a/../x" fails at any depth, because "a" has set `named`.
      if (named || --depth < 0) return false;
    } else if (!step.empty() && step != ".") {
      named = true;
    }
  }
  return true;
}

std::optional<std::string> DescribeEntry(const std::filesystem::directory_entry& entry, int depth) {
  std::error_code error;
  if (entry.is_symlink(error)) {
    // The target is recorded but not followed, so a link to a directory or to a missing file can
    // be described too.
    const std::string target = std::filesystem::read_symlink(entry, error).native();
    if (error || !StaysInside(target, depth)) return std::nullopt;
    return "link " + target;
  }
  // Without O_NONBLOCK, opening a named pipe would block until another process writes to it.
  const base::ScopedFD fd(
      open(entry.path().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  return DescribeFile(fd.get());
}

}  // namespace

// The result points into `bytes`, so the caller must keep these bytes alive and unchanged while
// using it.
std::optional<SealParts> SplitSeal(std::string_view bytes) {
  if (!bytes.starts_with(kMagic)) return std::nullopt;
  bytes.remove_prefix(kMagic.size());
  const auto signature = TakeWithLength(bytes);
  // Taken before the certificates are removed, because the signature also covers their length.
  const std::string_view signed_bytes = bytes;
  const auto certificates = TakeWithLength(bytes);
  if (!signature || !certificates) return std::nullopt;
  return SealParts{*signature, signed_bytes, *certificates, bytes};
}

std::string JoinSignedBytes(std::string_view certificates, std::string_view statement) {
  return WithLength(certificates).append(statement);
}

std::string JoinSeal(std::string_view signature, std::string_view signed_bytes) {
  return std::string(kMagic).append(WithLength(signature)).append(signed_bytes);
}

bool IsStill(std::string_view sealed, std::string_view found) {
  // "program AB" still matches a sealed "file AB", but "file AB" doesn't match a sealed "program
  // AB". Links match only if their targets are equal.
  return found == sealed || (sealed.starts_with(kFile) && found.starts_with(kProgram) &&
                             found.substr(kProgram.size()) == sealed.substr(kFile.size()));
}

// The map is sorted by path, so equal statements give equal bytes. No string may contain a zero
// byte, because `ReadStatement` would split it there.
std::string WriteStatement(const SealStatement& statement) {
  std::string text = statement.identifier + '\0' + std::to_string(statement.time) + '\0';
  for (const auto& [path, description] : statement.files)
    text.append(path).append(1, '\0').append(description).append(1, '\0');
  return text;
}

std::optional<SealStatement> ReadStatement(std::string_view bytes) {
  const auto identifier = TakeText(bytes);
  const auto time = TakeText(bytes);
  if (!identifier || !time) return std::nullopt;
  SealStatement statement;
  statement.identifier = *identifier;
  const char* const end = time->data() + time->size();
  const auto [stop, error] = std::from_chars(time->data(), end, statement.time);
  // `from_chars` stops at the first character that doesn't fit. Comparing `stop` with `end`
  // rejects a time such as "12x".
  if (error != std::errc() || stop != end) return std::nullopt;
  while (!bytes.empty()) {
    const auto path = TakeText(bytes);
    const auto description = TakeText(bytes);
    // `emplace` reports a path that is already present, so a statement with two descriptions for
    // one path is rejected.
    if (!path || !description || !statement.files.emplace(*path, *description).second)
      return std::nullopt;
  }
  return statement;
}

std::optional<std::string> DescribeFile(int fd) {
  struct stat status;
  if (fd < 0 || fstat(fd, &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
  if (status.st_size > kMaxFileSize) return std::nullopt;
  const auto digest = HexDigest(fd, status.st_size);
  if (!digest) return std::nullopt;
  return std::string(status.st_mode & S_IXUSR ? kProgram : kFile) + *digest;
}

std::optional<FileDescriptions> DescribeBundle(const std::string& bundle) {
  FileDescriptions files;
  std::error_code error;
  std::filesystem::recursive_directory_iterator entry(bundle, error);
  for (; !error && entry != end(entry); entry.increment(error)) {
    // `bundle` must not end with a slash, since exactly one character is skipped after it:
    // "/a/App/Contents/x" becomes "Contents/x".
    std::string path = entry->path().native().substr(bundle.size() + 1);
    std::error_code ignored;
    const bool is_directory =
        entry->symlink_status(ignored).type() == std::filesystem::file_type::directory;
    // The seal can't contain its own digest. `symlink_status` doesn't follow links, so a link to a
    // directory isn't skipped here but gets a description.
    if (is_directory || path == kBundleSealPath) continue;
    const auto description = DescribeEntry(*entry, entry.depth());
    if (!description) return std::nullopt;
    files.emplace(std::move(path), *description);
  }
  // A failed increment also ends the iteration. Without this check, a partial list would look
  // complete.
  if (error) return std::nullopt;
  return files;
}

}  // namespace platform
