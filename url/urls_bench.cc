// Compares the time for parsing everyday URLs with that of libcurl's URL functions.

#include <curl/urlapi.h>

#include "base/core/check.h"
#include "testing/bench.h"
#include "url/gurl.h"

namespace {

constexpr const char* kUrls[] = {
    "https://update.example.com/service/update2/json",
    "https://update.example.com/service/update2/json?cup2key=14:MIX2zvGvMDz&cup2hreq=e3b0c44298fc1",
    "http://dl.example.com/release2/updater/acvzrc6kyq7e_133.0.6943.142/133.0.6943.142_setup.zip",
    "https://www.example.com/",
    "HTTPS://Www.Example.COM",
    "https://clients.example.com:443/app/../download/./package.tar.gz#checksum",
    "https://user:secret@mirror.example.org:8443/pool/main/l/language tools/index.html",
    "https://storage.example.net/bucket/object%20name?X-Expires=3600&X-Signature=ab%2Bcd%3D%3D",
    "http://192.168.1.10:8080/status",
    "https://[2001:db8::1]/health?verbose=1",
};
constexpr int kRepetitions = 2000;

void Ours() {
  size_t length = 0;
  for (int i = 0; i < kRepetitions; ++i)
    for (const char* text : kUrls) length += GURL(text).spec().size();
  CHECK(length > 0);
}

void Curl() {
  for (int i = 0; i < kRepetitions; ++i) {
    for (const char* text : kUrls) {
      CURLU* const url = curl_url();
      char* canonical = nullptr;
      CHECK(curl_url_set(url, CURLUPART_URL, text, CURLU_URLENCODE) == CURLUE_OK);
      CHECK(curl_url_get(url, CURLUPART_URL, &canonical, 0) == CURLUE_OK);
      curl_free(canonical);
      curl_url_cleanup(url);
    }
  }
}

}  // namespace

int main() { testing::CompareWith("curl", &Ours, &Curl); }
