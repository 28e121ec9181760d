#ifndef PLATFORM_HTTP_EXCHANGE_H_
#define PLATFORM_HTTP_EXCHANGE_H_

#include <curl/curl.h>

#include <memory>
#include <string_view>
#include <vector>

#include "base/core/time_ticks.h"
#include "platform/http/http_transfer.h"

namespace platform {

// One HTTP request and its response, carried out by libcurl on the transfer thread.
class Exchange {
 public:
  // The transfer thread calls these functions. They correspond to the callbacks in `HttpCallbacks`,
  // which run later on the caller's sequence.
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

  // Creates `handle` and sets all options of the request. Returns an error if the request must not
  // be sent.
  CURLcode Prepare();
  CURL* handle() const { return handle_; }

  // Reports progress and measures the speed. Must be called several times a second. If it returns
  // an error, the caller has to end the exchange with that error.
  CURLcode Supervise(base::TimeTicks now);

  // Reports the result to the listener. `code` is the error with which the exchange has ended, or
  // CURLE_OK.
  void Finish(CURLcode code);

 private:
  template <typename Value>
  void Set(CURLoption option, Value value);
  void SetRules();
  void SetHeaders();
  void SetHooks();

  // These functions return false if the transfer has to end, and store the reason in `refusal_`.
  bool OnConnected();
  bool OnHeaderLine(std::string_view line);
  bool OnEndOfHeaders();
  bool OnBody(std::string_view bytes);
  bool OnBytesCounted(int64_t count);
  bool Refuse(CURLcode reason);
  // Returns how many bytes of the request's body the peer has received.
  int64_t CountSentBytes() const;

  HttpRequest request_;
  const std::unique_ptr<Listener> listener_;
  CURL* handle_ = nullptr;
  curl_slist* header_lines_ = nullptr;
  CURLcode refusal_ = CURLE_OK;

  // Duplicates of the sockets that libcurl has opened for this exchange. `CountSentBytes` can use
  // them even after libcurl has closed its own descriptors. There are two if a server is slow to
  // respond: libcurl then tries a second address at the same time, and uses the connection that is
  // ready first. There are none if libcurl reuses an existing connection.
  std::vector<base::ScopedFD> sockets_;
  bool has_used_tls_ = false;
  bool has_response_started_ = false;
  int64_t header_size_ = 0;  // The size of all headers received, including those of redirects.
  HttpResult result_;

  base::TimeTicks reported_at_;
  int64_t reported_size_ = 0;
  // The start of the period over which the speed is being measured, and the number of bytes that
  // had been sent and received by then.
  base::TimeTicks stretch_start_;
  int64_t size_before_stretch_ = 0;
};

}  // namespace platform

#endif  // PLATFORM_HTTP_EXCHANGE_H_
