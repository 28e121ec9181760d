#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_HISTOGRAMS_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_HISTOGRAMS_H_

#include <string_view>

#include "base/core/time_delta.h"

namespace update_client {

// These two functions record a duration twice: in a histogram of the application, and in one of all
// applications together.
void RecordDownloadTime(base::TimeDelta duration, std::string_view app_id);
void RecordUnzipTime(base::TimeDelta duration, std::string_view app_id);

// Records where the valid signature of a server's response was: in the header "ETag" or in a header
// of its own.
void RecordCupFallbackToEtag(bool used_etag);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_HISTOGRAMS_H_
