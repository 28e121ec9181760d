#ifndef TESTING_PACKAGE_MAKER_PACKAGE_MAKER_H_
#define TESTING_PACKAGE_MAKER_PACKAGE_MAKER_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_path.h"
#include "testing/package_maker/test_key.h"

// Makes signed packages, as a publisher would:
//
//   const Package notes = MakePackage({{".install", "#!/bin/sh\nexit 0\n", 0755}, {"a/b", "2.0"}});
//
// Everything here blocks, and ends the process when it fails.
namespace testing {

struct Package {
  int64_t size() const { return static_cast<int64_t>(bytes.size()); }
  std::string sha256() const { return Sha256Hex(bytes); }

  std::string bytes;
};

struct PackageOptions {
  // Each gives a proof, of the kind of its key.
  std::vector<TestKey> signers = {DeveloperKey(), PublisherKey()};
  // Whose id the package bears, if it isn't the first signer's.
  std::optional<TestKey> developer;
  std::string magic = "Zn24";
  std::optional<std::string> verified_contents;
};

struct PackageFile {
  std::string name;  // May have directories in it.
  std::string content;
  int mode = 0644;
};

// A zip archive of what is in the directory, which must be something, with modes and links.
std::string ZipDirectory(const base::FilePath& directory);

// Puts a header with proofs before `archive`, which may be any bytes.
Package SignArchive(std::string_view archive, const PackageOptions& options = {});

// Both at once.
Package MakePackage(const base::FilePath& directory, const PackageOptions& options = {});
Package MakePackage(const std::vector<PackageFile>& files, const PackageOptions& options = {});

}  // namespace testing

#endif  // TESTING_PACKAGE_MAKER_PACKAGE_MAKER_H_
