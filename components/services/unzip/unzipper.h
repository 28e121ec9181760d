#ifndef COMPONENTS_SERVICES_UNZIP_UNZIPPER_H_
#define COMPONENTS_SERVICES_UNZIP_UNZIPPER_H_

#include <stdint.h>

#include <optional>
#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "components/services/unzip/archive_survey.h"
#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"

// The interface of the worker process that extracts archives. The worker never opens files itself:
// its caller passes open files to it. The caller also implements `Directory`, `UnzipFilter` and
// `UnzipListener`, which the worker calls during the extraction.

template <>
struct ferry::Enum<base::File::Error>
    : Values<base::File::FILE_OK, base::File::FILE_ERROR_FAILED, base::File::FILE_ERROR_IN_USE,
             base::File::FILE_ERROR_EXISTS, base::File::FILE_ERROR_NOT_FOUND,
             base::File::FILE_ERROR_ACCESS_DENIED, base::File::FILE_ERROR_TOO_MANY_OPENED,
             base::File::FILE_ERROR_NO_MEMORY, base::File::FILE_ERROR_NO_SPACE,
             base::File::FILE_ERROR_NOT_A_DIRECTORY, base::File::FILE_ERROR_INVALID_OPERATION,
             base::File::FILE_ERROR_SECURITY, base::File::FILE_ERROR_ABORT,
             base::File::FILE_ERROR_NOT_A_FILE, base::File::FILE_ERROR_NOT_EMPTY,
             base::File::FILE_ERROR_INVALID_URL, base::File::FILE_ERROR_IO>,
      OrElse<base::File::FILE_ERROR_FAILED> {};

namespace storage::idl {

// The directory into which the worker extracts an archive. The caller of the worker implements this
// interface. The worker may be compromised by a malicious archive, so the implementation must check
// that each path stays inside the directory.
struct Directory {
  static constexpr char kName[] = "storage.idl.Directory";

  // The arguments with which the worker calls `OpenFile`. They ask for a new file that can be read
  // and written.
  static constexpr int32_t kCreate = 1, kMayRead = 1, kMayWrite = 1;

  // Creates a directory and its missing parent directories. Succeeds if the directory already
  // exists.
  using CreateDirectory =
      ferry::Method<0, "CreateDirectory", ferry::SyncReply<base::File::Error>(base::FilePath)>;
  using DeleteFile = ferry::Method<1, "DeleteFile", ferry::SyncReply<bool>(base::FilePath)>;
  using OpenFile = ferry::Method<2, "OpenFile",
                                 ferry::SyncReply<base::File::Error, base::File>(
                                     base::FilePath, int32_t mode, int32_t read, int32_t write)>;

  using All = ferry::Methods<CreateDirectory, DeleteFile, OpenFile>;
};

}  // namespace storage::idl

namespace unzip::idl {

struct UnzipOptions {
  // The encoding of the names in the archive: empty for UTF-8, "auto" to use `DetectEncoding`, or
  // the name of a code page.
  std::string encoding;
  std::string password;
};

}  // namespace unzip::idl

template <>
struct ferry::Record<unzip::idl::UnzipOptions>
    : Fields<&unzip::idl::UnzipOptions::encoding, &unzip::idl::UnzipOptions::password> {};

template <>
struct ferry::Record<unzip::ExtractedInfo>
    : Fields<&unzip::ExtractedInfo::size_is_valid, &unzip::ExtractedInfo::total_size,
             &unzip::ExtractedInfo::is_encrypted, &unzip::ExtractedInfo::uses_aes_encryption> {};

namespace unzip::idl {

struct UnzipFilter {
  static constexpr char kName[] = "unzip.idl.UnzipFilter";

  using ShouldUnzipFile =
      ferry::Method<0, "ShouldUnzipFile", ferry::SyncReply<bool>(base::FilePath)>;

  using All = ferry::Methods<ShouldUnzipFile>;
};

struct UnzipListener {
  static constexpr char kName[] = "unzip.idl.UnzipListener";

  // Passes the number of bytes that were extracted since the last call.
  using OnProgress = ferry::Method<0, "OnProgress", void(uint64_t)>;

  using All = ferry::Methods<OnProgress>;
};

struct Unzipper {
  static constexpr char kName[] = "unzip.idl.Unzipper";

  // Extracts an archive into the caller's directory. Returns false if any entry fails; symbolic
  // links always fail. Also returns false if the connection to the directory or to the filter is
  // lost.
  using Unzip = ferry::Method<0, "Unzip",
                              ferry::Reply<bool>(
                                  base::File, ferry::PendingRemote<storage::idl::Directory>,
                                  UnzipOptions, std::optional<ferry::PendingRemote<UnzipFilter>>,
                                  std::optional<ferry::PendingRemote<UnzipListener>>)>;
  // Returns an `Encoding`.
  using DetectEncoding = ferry::Method<1, "DetectEncoding", ferry::Reply<int32_t>(base::File)>;
  using GetExtractedSize =
      ferry::Method<2, "GetExtractedSize", ferry::Reply<ExtractedInfo>(base::File)>;
  using DecodeXz =
      ferry::Method<3, "DecodeXz", ferry::Reply<bool>(base::File input, base::File output)>;

  using All = ferry::Methods<Unzip, DetectEncoding, GetExtractedSize, DecodeXz>;
};

}  // namespace unzip::idl

#endif  // COMPONENTS_SERVICES_UNZIP_UNZIPPER_H_
