#include "base/hash/metrics_hashes.h"

// This file uses the deprecated MD5 functions of OpenSSL, which can't fail. The functions that
// replace them fail on machines whose OpenSSL configuration leaves MD5 out.
#define OPENSSL_SUPPRESS_DEPRECATED

#include <endian.h>
#include <openssl/md5.h>
#include <string.h>

#include "base/hash/hash.h"

namespace base {

uint64_t HashMetricName(std::string_view name) {
  MD5_CTX context;
  MD5_Init(&context);
  MD5_Update(&context, name.data(), name.size());
  uint8_t digest[MD5_DIGEST_LENGTH];
  MD5_Final(digest, &context);
  uint64_t first_bytes;
  memcpy(&first_bytes, digest, sizeof(first_bytes));
  return be64toh(first_bytes);
}

uint32_t HashMetricNameAs32Bits(std::string_view name) {
  return MetricHashAs32Bits(HashMetricName(name));
}

uint32_t HashFieldTrialName(std::string_view name) {
  return static_cast<uint32_t>(HashStringToUint64(name));
}

}  // namespace base
