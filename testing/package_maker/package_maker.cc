/*
 * Builds a signed package in stages: files go into a temporary directory, the external program
 * `zip` packs it, and a header with signatures is put before the archive. Both overloads of
 * `MakePackage` end in `SignArchive`. The header consists of nested protobuf fields, encoded by
 * hand. Signatures cover the encoded package id and the archive, so the id has to be encoded
 * before a key can sign.
 */
#include "testing/package_maker/package_maker.h"

#include "base/diagnostics/check_error.h"
#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "base/process/launch.h"
#include "base/strings/string_util.h"

namespace testing {
namespace {

// The numbers of the fields in a package's header, which consists of protobuf messages.
enum HeaderField { kRsaProof = 2, kEcProof = 3, kVerifiedContents = 4, kSignedData = 10000 };
enum ProofField { kPublicKey = 1, kSignature = 2 };
enum SignedDataField { kPackageId = 1 };

std::string LittleEndian32(size_t number) {
  return {static_cast<char>(number), static_cast<char>(number >> 8),
          static_cast<char>(number >> 16), static_cast<char>(number >> 24)};
}

// Writes seven bits per byte, lowest first. The high bit says that more bytes follow: 300 becomes
// 0xAC 0x02.
std::string Varint(size_t number) {
  std::string bytes;
  for (; number >= 0x80; number >>= 7) bytes += static_cast<char>(number | 0x80);
  return bytes + static_cast<char>(number);
}

// The lowest three bits of the tag are the wire type, so field 2 gets the tag 2 << 3 | 2 = 0x12.
std::string Field(int number, std::string_view content) {
  constexpr int kHasLength = 2;
  return base::StrCat({Varint(number << 3 | kHasLength), Varint(content.size()), content});
}

}  // namespace

std::string ZipDirectory(const base::FilePath& directory) {
  base::ScopedTempDir scratch;
  CHECK(scratch.CreateUniqueTempDir());
  const base::FilePath path = scratch.GetPath().Append("archive.zip");
  // Runs inside `directory`, so that the names in the archive are relative to it. The archive
  // itself is written to a separate temporary directory.
  const base::Process zip =
      base::LaunchProcess(std::vector<std::string>{"zip", "--quiet", "--recurse-paths",
                                                   "--symlinks", path.value(), "."},
                          {.working_directory = directory});
  int exit_code = -1;
  std::string archive;
  CHECK_LOGGED(zip.IsValid() && zip.WaitForExit(&exit_code) && exit_code == 0 &&
               base::ReadFileToString(path, &archive))
      << "Cannot zip " << directory;
  return archive;
}

Package SignArchive(std::string_view archive, const PackageOptions& options) {
  // The id is the first 16 of the hash's 32 bytes. `developer` needn't be one of `signers`; the
  // package then has no proof from that key.
  const auto developer = (options.developer ? *options.developer : options.signers.at(0)).hash();
  const std::string signed_data = Field(kPackageId, base::AsStringView(developer).substr(0, 16));
  // The zero byte is added as a string of length 1, because a literal would end before it when
  // converted to a string view.
  const std::string message =
      base::StrCat({"ZNX3 SignedData", std::string(1, '\0'), LittleEndian32(signed_data.size()),
                    signed_data, archive});

  std::string header;
  for (const TestKey& key : options.signers) {
    header += Field(key.is_rsa() ? kRsaProof : kEcProof,
                    Field(kPublicKey, base::AsStringView(key.public_der())) +
                        Field(kSignature, key.Sign(message)));
  }
  if (options.verified_contents) header += Field(kVerifiedContents, *options.verified_contents);
  header += Field(kSignedData, signed_data);
  // Both numbers take four bytes, so the header starts at offset 12 with the default magic. The
  // size counts only `header`.
  return {base::StrCat(
      {options.magic, LittleEndian32(3), LittleEndian32(header.size()), header, archive})};
}

Package MakePackage(const base::FilePath& directory, const PackageOptions& options) {
  return SignArchive(ZipDirectory(directory), options);
}

Package MakePackage(const std::vector<PackageFile>& files, const PackageOptions& options) {
  base::ScopedTempDir directory;
  CHECK(directory.CreateUniqueTempDir());
  for (const auto& [name, content, mode] : files) {
    const base::FilePath path = directory.GetPath().Append(name);
    // The mode is set after the content is written, as a mode such as 0444 could prevent the
    // writing.
    CHECK_LOGGED(base::CreateReadableDirectory(path.DirName()) && base::WriteFile(path, content) &&
                 base::SetPosixFilePermissions(path, mode))
        << path;
  }
  return MakePackage(directory.GetPath(), options);
}

}  // namespace testing
