#include "components/update_client/pipeline/unpacker.h"

#include <errno.h>

#include <algorithm>
#include <utility>

#include "base/core/trace_event.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/strings/string_util.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/model/histograms.h"
#include "components/update_client/model/post.h"
#include "zip/gzip.h"

namespace update_client {
namespace {

constexpr char kTraceCategory[] = "update_client";

}  // namespace

Unpacker::Unpacker(std::string app_id, std::string prefix, base::FilePath package,
                   std::unique_ptr<Unzipper> unzipper, Callback done)
    : app_id_(std::move(app_id)),
      prefix_(std::move(prefix)),
      package_(std::move(package)),
      unzipper_(std::move(unzipper)),
      done_(std::move(done)) {}

Unpacker::~Unpacker() { const base::ScopedTraceSlice trace(kTraceCategory, "Unpacker::~Unpacker"); }

void Unpacker::Verify(const std::vector<uint8_t>& required_key_hash, VerifierFormat format,
                      const PublisherKeys& publishers) {
  const base::ScopedTraceSlice trace(kTraceCategory, "Unpacker::Verify");
  VLOG(1) << "Verifying component: " << package_;
  if (package_.empty()) return EndUnpacking(Categorize(UnpackerError::kNoPackage));

  std::vector<KeyHash> required_keys;
  if (!required_key_hash.empty()) {
    CHECK(required_key_hash.size() == sizeof(KeyHash));
    std::ranges::copy(required_key_hash, required_keys.emplace_back().begin());
  }
  const VerifierResult result =
      VerifyZnxFile(package_, format, publishers, required_keys, /*required_file_hash=*/{}, &info_);
  if (result != VerifierResult::kValid)
    return EndUnpacking(Categorize(UnpackerError::kInvalidPackage, ToCode(result)));
  VLOG(2) << "Verification successful: " << package_;
  Unpack();
}

void Unpacker::Unpack() {
  const base::ScopedTraceSlice trace(kTraceCategory, "Unpacker::Unpack");
  unzip_start_ = base::TimeTicks::Now();
  base::FilePath directory;
  if (!CreateWorkDirectory(base::StrCat({prefix_, kUnpackDirectoryInfix}), &directory)) {
    const int reason = errno;
    VLOG(1) << "Unable to create temporary directory for unpacking.";
    return EndUnpacking(Categorize(UnpackerError::kNoUnpackDirectory, reason));
  }
  unpack_directory_ = directory;
  VLOG(1) << "Unpacking in: " << unpack_directory_;
  unzipper_->Unzip(package_, unpack_directory_, base::BindOnce(&Unpacker::EndUnzipping, this));
}

void Unpacker::EndUnzipping(bool succeeded, int reason) {
  const base::ScopedTraceSlice trace(kTraceCategory, "Unpacker::EndUnzipping");
  if (!succeeded) {
    VLOG(1) << "Unzipping failed.";
    return EndUnpacking(Categorize(UnpackerError::kUnzipFailed, IsLackOfRoom(reason) ? reason : 0));
  }
  RecordUnzipTime(base::TimeTicks::Now() - unzip_start_, app_id_);
  VLOG(2) << "Unzipped successfully";
  const auto& contents = info_.compressed_verified_contents;
  if (contents && !contents->empty() && !base::PathExists(VerifiedContentsPath()))
    UncompressVerifiedContents();
  EndUnpacking({});
}

void Unpacker::UncompressVerifiedContents() {
  const base::ScopedTraceSlice trace(kTraceCategory, "Unpacker::UncompressVerifiedContents");
  std::string contents;
  if (zip::GunzipToString(base::AsByteSpan(*info_.compressed_verified_contents), &contents))
    StoreVerifiedContentsInExtensionDir(contents);
  else
    VLOG(1) << "Decompressing verified contents from header failed";
}

void Unpacker::StoreVerifiedContentsInExtensionDir(const std::string& contents) {
  const base::ScopedTraceSlice trace(kTraceCategory,
                                     "Unpacker::StoreVerifiedContentsInExtensionDir");
  const base::FilePath file = VerifiedContentsPath();
  if (!base::CreateDirectory(file.DirName()))
    VLOG(1) << "Could not create metadata directory " << file.DirName();
  else if (!base::WriteFile(file, contents))
    VLOG(1) << "Could not write verified contents into file " << file;
}

void Unpacker::EndUnpacking(CategorizedError error) {
  const base::ScopedTraceSlice trace(kTraceCategory, "Unpacker::EndUnpacking");
  Result result = {.error = error};
  if (!error.is_error()) {
    VLOG(2) << "Unpacked successfully";
    result.unpack_directory = unpack_directory_;
    result.public_key = info_.public_key;
  } else if (!unpack_directory_.empty()) {
    RetryFileOperation(&base::DeletePathRecursively, unpack_directory_);
  }
  Post(base::BindOnce(std::move(done_), std::move(result)));
}

base::FilePath Unpacker::VerifiedContentsPath() const {
  return unpack_directory_.Append("_metadata").Append("verified_contents.json");
}

}  // namespace update_client
