#ifndef PLATFORM_HTTP_EXCHANGE_H_
#define PLATFORM_HTTP_EXCHANGE_H_

#include <curl/curl.h>

#include <memory>
#include <string_view>
#include <vector>

#include "base/core/time_ticks.h"
#include "platform/http/http_transfer.h"

namespace platform {

// One request and its response, as the transfer thread sees them.
class Exchange {
 public:
  // Hears on that thread what `HttpCallbacks` hear later.
  class Listener {
   public:
    virtual ~Listener() = default;
    virtual void OnResponseStarted(int status, int64_t content_length) = 0;
    virtual void OnProgress(int64_t body_size) = 0;
    virtual void OnComplete(HttpResult result) = 0;
  };

  Exchange(HttpRequest request, std::unique_ptr<Listener> listener);
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;
  ~Exchange();

  // Makes `handle`.
  CURLcode Prepare();
  CURL* handle() const { return handle_; }

  // To be called several times a second. Anything but CURLE_OK says why the exchange has to end.
  CURLcode Supervise(base::TimeTicks now);

  // Reports the end.
  void Finish(CURLcode code);

 private:
  template <typename Value>
  void Set(CURLoption option, Value value);
  void SetRules();
  void SetHeaders();
  void SetHooks();

  // These return false to end the transfer, with the reason in `refusal_`.
  bool OnConnected();
  bool OnHeaderLine(std::string_view line);
  bool OnEndOfHeaders();
  bool OnBody(std::string_view bytes);
  bool OnBytesCounted(int64_t count);
  bool Refuse(CURLcode reason);
  // What the other side has received of the request's body.
  int64_t CountSentBytes() const;

  HttpRequest request_;
  const std::unique_ptr<Listener> listener_;
  CURL* handle_ = nullptr;
  curl_slist* header_lines_ = nullptr;
  CURLcode refusal_ = CURLE_OK;

  // Copies, which stay when the library closes its own. A slow server is tried at two addresses at
  // once, and either may win. None on a connection that is used again.
  std::vector<base::ScopedFD> sockets_;
  bool has_used_tls_ = false;
  bool has_response_started_ = false;
  int64_t header_size_ = 0;  // Of all responses together.
  HttpResult result_;

  base::TimeTicks reported_at_;
  int64_t reported_size_ = 0;
  // The stretch of time whose speed is being measured.
  base::TimeTicks stretch_start_;
  int64_t size_before_stretch_ = 0;
};

}  // namespace platform

#endif  // PLATFORM_HTTP_EXCHANGE_H_
