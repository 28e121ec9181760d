#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_ERRORS_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_ERRORS_H_

#include <errno.h>
#include <stdint.h>

#include <iosfwd>
#include <string>
#include <type_traits>

// The errors of an update. Their numbers are sent to the update server, written to the event
// history and passed to the updater's clients, so they must never change.
namespace update_client {

// The result of a request to the `UpdateClient`.
enum class UpdateClientError : int32_t {
  // The request was handled, even if some applications have failed. The error of an application is
  // in its `ZnxUpdateItem`.
  kNone = 0,
  kUpdateInProgress = 1,  // `Install` for an application that already has a request.
  kUpdateCanceled = 2,    // The request was cancelled before it started, or later if it is a ping.
  kRetryLater = 3,        // A background request while the server wants a pause.
  kServiceError = 4,      // Never returned by the engine itself.
  kUpdateCheckError = 5,
  kApplicationNotFound = 6,  // Never returned by the engine itself.
  kInvalidArgument = 7,      // An application id is missing or empty.
  kBadZnxDataCallback = 8,   // The number of records differs from that of the ids.
};

// The kind of an error. It decides what the code of a `CategorizedError` means.
enum class ErrorCategory : int32_t {
  kNone = 0,
  kDownload = 1,  // A `ZnxDownloaderError`, an HTTP status or a network error.
  kUnpack = 2,    // An `UnpackerError` or a `CacheError`.
  kInstall = 3,
  kService = 4,      // A `ServiceError`.
  kUpdateCheck = 5,  // A `ProtocolError`, an HTTP status or a network error.
  kInstaller = 7,    // A call that a policy forbids. Never used by the engine itself.
};

enum class ZnxDownloaderError : int32_t {
  kNoUrl = 10,
  kNoHash = 11,
  kBadHash = 12,
  kDiskFull = 13,
  kCancelled = 14,
  kNoDownloadDirectory = 15,
  // The following errors come only from background downloads.
  kCannotCreateCacheDirectory = 1101,
  kCannotMoveDownload = 1102,
  kDuplicateDownload = 1104,
  kNoSession = 1105,
  kTooManyTasks = 1106,
};

enum class UnpackerError : int32_t {
  kNone = 0,
  kNoPackage = 1,
  kInvalidPackage = 2,     // The extra code is a `VerifierResult`.
  kNoUnpackDirectory = 3,  // The extra code is errno.
  kUnzipFailed = 4,        // The extra code is errno if the disk is full, otherwise 0.
  kPatchFailed = 14,       // The extra code is the patcher's result.
  kXzFailed = 27,
  kPatchedHashMismatch = 28,
};

enum class CacheError : int32_t {
  kCacheMoveFailed = 19,
  kCacheDirectoryFailed = 20,
  kCacheDisabled = 21,
  kCacheMetadataInvalid = 22,
  kCacheHashNotFound = 23,
};

enum class ServiceError : int32_t {
  kUpdateDisabled = 2,
  kCancelled = 3,
  kCheckOnly = 4,
  kComponentDataMissing = 6,
};

enum class ProtocolError : int32_t {
  kNone = 0,
  kResponseNotTrusted = -10000,
  kMissingUrls = -10002,  // There is no address, or the next one lacks the required encryption.
  kParseFailed = -10003,
  kApplicationNotInResponse = -10004,
  kNoNetworkFetcher = -10005,
  // The server has returned one of these errors for an application.
  kUnknownApplication = -10006,
  kRestrictedApplication = -10007,
  kInvalidAppId = -10008,
  kOsNotSupported = -10009,
  kHardwareNotSupported = -10010,
  kNoHash = -10011,
  kUnsupportedProtocol = -10012,
  kInternal = -10013,
  kInexpressible = -10015,  // Also if an offer in protocol version 3.1 can't become a pipeline.
  kUnknownStatus = -10016,
  // The server has returned a pipeline that can't be run.
  kUnsupportedOperation = -10014,
  kMalformedPipeline = -10017,
};

// Returns the number of an error, a category or a state.
template <typename Enum>
requires std::is_enum_v<Enum>
constexpr int32_t ToCode(Enum value) { return static_cast<int32_t>(value); }

// Returns whether an errno value means that the disk or the user's disk quota is full.
constexpr bool IsLackOfRoom(int reason) { return reason == ENOSPC || reason == EDQUOT; }

struct CategorizedError {
  bool is_error() const { return category != ErrorCategory::kNone; }
  bool operator==(const CategorizedError&) const = default;

  ErrorCategory category = ErrorCategory::kNone;
  int32_t code = 0;
  int32_t extra = 0;
};

// Combines an error code with its category.
constexpr CategorizedError Categorize(ZnxDownloaderError error) {
  return {ErrorCategory::kDownload, ToCode(error)};
}
constexpr CategorizedError Categorize(UnpackerError error, int32_t extra = 0) {
  return {ErrorCategory::kUnpack, ToCode(error), extra};
}
constexpr CategorizedError Categorize(CacheError error) {
  return {ErrorCategory::kUnpack, ToCode(error)};
}
constexpr CategorizedError Categorize(ServiceError error) {
  return {ErrorCategory::kService, ToCode(error)};
}
constexpr CategorizedError Categorize(ProtocolError error) {
  return {ErrorCategory::kUpdateCheck, ToCode(error)};
}

// Writes the category, the code and the extra code, for example "{2, 14, 35}".
std::ostream& operator<<(std::ostream& out, const CategorizedError& error);

struct InstallerResult {
  bool operator==(const InstallerResult&) const = default;

  CategorizedError error;
  // A message from the installer to the user.
  std::string installer_text = {};
  // A command that the user may want to run after the installation.
  std::string installer_cmd_line = {};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_ERRORS_H_
