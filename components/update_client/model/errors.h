#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_ERRORS_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_ERRORS_H_

#include <errno.h>
#include <stdint.h>

#include <iosfwd>
#include <string>
#include <type_traits>

// What can go wrong in an update. The numbers reach the update server, the history and the
// updater's clients: they never change.
namespace update_client {

// How a request to the `UpdateClient` ended.
enum class UpdateClientError : int32_t {
  // Also when single applications failed: their errors are in their items.
  kNone = 0,
  kUpdateInProgress = 1,  // An install of an application that is being worked on.
  kUpdateCanceled = 2,    // Before it ran.
  kRetryLater = 3,        // A background request while the server asks to be left alone.
  kServiceError = 4,      // Never from the engine itself.
  kUpdateCheckError = 5,
  kApplicationNotFound = 6,  // Never from the engine itself.
  kInvalidArgument = 7,      // No application id.
  kBadZnxDataCallback = 8,   // Not as many records as ids.
};

// Says what the code beside it means.
enum class ErrorCategory : int32_t {
  kNone = 0,
  kDownload = 1,  // A `ZnxDownloaderError`, an HTTP status or a network error.
  kUnpack = 2,    // An `UnpackerError` or a `CacheError`.
  kInstall = 3,
  kService = 4,      // A `ServiceError`.
  kUpdateCheck = 5,  // A `ProtocolError`, an HTTP status or a network error.
  kInstaller = 7,    // Left to installers, for codes of their own.
};

enum class ZnxDownloaderError : int32_t {
  kNoUrl = 10,
  kNoHash = 11,
  kBadHash = 12,
  kDiskFull = 13,
  kCancelled = 14,
  kNoDownloadDirectory = 15,
  // Those of the background session.
  kCannotCreateCacheDirectory = 1101,
  kCannotMoveDownload = 1102,
  kDuplicateDownload = 1104,
  kNoSession = 1105,
  kTooManyTasks = 1106,
};

enum class UnpackerError : int32_t {
  kNone = 0,
  kNoPackage = 1,
  kInvalidPackage = 2,     // The extra code is the verifier's result.
  kNoUnpackDirectory = 3,  // The extra code is errno.
  kUnzipFailed = 4,        // The extra code is errno if `IsLackOfRoom`, and else 0.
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
  kMissingUrls = -10002,  // Or no application that may be sent to them.
  kParseFailed = -10003,
  kApplicationNotInResponse = -10004,
  kNoNetworkFetcher = -10005,
  // What the server said about an application.
  kUnknownApplication = -10006,
  kRestrictedApplication = -10007,
  kInvalidAppId = -10008,
  kOsNotSupported = -10009,
  kHardwareNotSupported = -10010,
  kNoHash = -10011,
  kUnsupportedProtocol = -10012,
  kInternal = -10013,
  kInexpressible = -10015,
  kUnknownStatus = -10016,
  // What was wrong with the steps that it prescribed.
  kUnsupportedOperation = -10014,
  kMalformedPipeline = -10017,
};

// The number of any of these.
template <typename Enum>
requires std::is_enum_v<Enum>
constexpr int32_t ToCode(Enum value) { return static_cast<int32_t>(value); }

// Whether an errno value says that the disk is full, or the user's share of it.
constexpr bool IsLackOfRoom(int reason) { return reason == ENOSPC || reason == EDQUOT; }

struct CategorizedError {
  bool is_error() const { return category != ErrorCategory::kNone; }
  bool operator==(const CategorizedError&) const = default;

  ErrorCategory category = ErrorCategory::kNone;
  int32_t code = 0;
  int32_t extra = 0;
};

// Each code with its category.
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

// "{2, 14, 35}"
std::ostream& operator<<(std::ostream& out, const CategorizedError& error);

struct InstallerResult {
  bool operator==(const InstallerResult&) const = default;

  CategorizedError error;
  // For the user, and what they may want to start afterwards.
  std::string installer_text = {};
  std::string installer_cmd_line = {};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_ERRORS_H_
