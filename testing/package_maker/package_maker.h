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
// All functions block. They end the process if they fail.
namespace testing {

struct Package {
  int64_t size() const { return static_cast<int64_t>(bytes.size()); }
  std::string sha256() const { return Sha256Hex(bytes); }

  std::string bytes;
};

struct PackageOptions {
  // Each key signs the package.
  std::vector<TestKey> signers = {DeveloperKey(), PublisherKey()};
  // The key from which the package's id is derived. By default, this is the first of `signers`.
  std::optional<TestKey> developer;
  std::string magic = "Zn24";
  std::optional<std::string> verified_contents;
};

struct PackageFile {
  std::string name;  // Can include directories, as in "a/b".
  std::string content;
  int mode = 0644;
};

// Returns a zip archive of the directory's content, including modes and symbolic links. The
// directory must not be empty.
std::string ZipDirectory(const base::FilePath& directory);

// Puts a header with signatures before `archive`, which can be any bytes.
Package SignArchive(std::string_view archive, const PackageOptions& options = {});

// Create an archive and sign it.
Package MakePackage(const base::FilePath& directory, const PackageOptions& options = {});
Package MakePackage(const std::vector<PackageFile>& files, const PackageOptions& options = {});

}  // namespace testing

#endif  // TESTING_PACKAGE_MAKER_PACKAGE_MAKER_H_
