#ifndef COMPONENTS_UPDATE_CLIENT_SENDER_REQUEST_SENDER_H_
#define COMPONENTS_UPDATE_CLIENT_SENDER_REQUEST_SENDER_H_

#include <memory>
#include <string>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "components/update_client/model/keys.h"
#include "components/update_client/net/network_fetcher.h"
#include "url/gurl.h"

namespace update_client {

class CupEcdsa;

// Posts one request to the first of several addresses that gives a useful answer:
//
//   base::OnceClosure cancel = base::MakeRefCounted<RequestSender>(factory, proof_key)
//                                  ->Send(urls, headers, body, /*use_signing=*/true, callback);
//
// A sender serves one request, on one sequence, and keeps itself alive until that has ended.
class RequestSender : public base::RefCountedThreadSafe<RequestSender> {
 public:
  // Any other error is a network error, a status other than 200, or one of the `ProtocolError`s
  // kResponseNotTrusted, kMissingUrls and kNoNetworkFetcher.
  static constexpr int kErrorCancelled = 3;

  // The response is empty unless the error is 0. `retry_after_sec` is positive, and at most a day,
  // if the server has asked over a secure connection to be left alone for so long.
  using Callback =
      base::OnceCallback<void(int error, const std::string& response, int retry_after_sec)>;

  // `proof_key` is that of the server; only a signed request needs one.
  RequestSender(base::scoped_refptr<NetworkFetcherFactory> fetcher_factory, ProofKey proof_key);

  // Tries `urls`, which must be valid, in their order, until one answers with 200 and, if
  // `use_signing`, with a valid proof. A server that asks to be left alone ends the round as well.
  // `callback` is posted exactly once, with the outcome of the last attempt.
  //
  // The closure cancels; it does nothing once the outcome has been posted.
  base::OnceClosure Send(std::vector<GURL> urls, RequestHeaders request_extra_headers,
                         std::string request_body, bool use_signing, Callback callback);

 private:
  friend class base::RefCountedThreadSafe<RequestSender>;
  ~RequestSender();

  void SendInternal();
  void OnResponseStarted(int status, int64_t content_length);
  void OnNetworkFetcherComplete(const GURL& url, PostRequestResult result);
  void SendInternalComplete(int error, PostRequestResult result, int retry_after_sec);
  bool HasValidProof(const std::string& body, const PostRequestResult& result) const;
  void Cancel();
  void HandleSendError(int error, int retry_after_sec);
  void Finish(int error, std::string response, int retry_after_sec);
  Callback TakeRequestSenderCallback();

  base::scoped_refptr<NetworkFetcherFactory> fetcher_factory_;  // Null once the request has ended.
  const ProofKey proof_key_;

  std::vector<GURL> urls_;
  RequestHeaders request_extra_headers_;
  std::string request_body_;
  bool use_signing_ = false;
  Callback completion_callback_;

  // The current attempt.
  size_t cur_url_ = 0;
  std::unique_ptr<NetworkFetcher> network_fetcher_;
  std::unique_ptr<CupEcdsa> signer_;
  int response_code_ = -1;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_SENDER_REQUEST_SENDER_H_
