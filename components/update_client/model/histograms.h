#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_HISTOGRAMS_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_HISTOGRAMS_H_

#include <string_view>

#include "base/core/time_delta.h"

namespace update_client {

// Each is recorded for the application and for all together.
void RecordDownloadTime(base::TimeDelta duration, std::string_view app_id);
void RecordUnzipTime(base::TimeDelta duration, std::string_view app_id);

// Whether the valid proof of an answer stood in "ETag" rather than in its own header.
void RecordCupFallbackToEtag(bool used_etag);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_HISTOGRAMS_H_
