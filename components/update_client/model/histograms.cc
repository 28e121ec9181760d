/*
 * Nothing is kept here: each call builds its histogram names and hands the sample on at once. The
 * name for one application is the common name, a dot and the id as passed, so "abc" gives
 * "UpdateClient.DownloadTime2.abc".
 */
#include "components/update_client/model/histograms.h"

#include "base/core/histogram_functions.h"
#include "base/strings/string_util.h"

namespace update_client {

void RecordDownloadTime(base::TimeDelta duration, std::string_view app_id) {
  base::UmaHistogramLongTimes(base::StrCat({"UpdateClient.DownloadTime2.", app_id}), duration);
  base::UmaHistogramLongTimes("UpdateClient.DownloadTime2", duration);
}

void RecordUnzipTime(base::TimeDelta duration, std::string_view app_id) {
  base::UmaHistogramMediumTimes(base::StrCat({"UpdateClient.UnzipTime.", app_id}), duration);
  base::UmaHistogramMediumTimes("UpdateClient.UnzipTime", duration);
}

void RecordCupFallbackToEtag(bool used_etag) {
  base::UmaHistogramBoolean("UpdateClient.CupFallbackToEtag2", used_etag);
}

}  // namespace update_client
