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

// Sends one POST request to several addresses, one after another, until one returns a valid
// response:
//
//   base::OnceClosure cancel = base::MakeRefCounted<RequestSender>(factory, proof_key)
//                                  ->Send(urls, headers, body, /*use_signing=*/true, callback);
//
// Each object sends one request, on a single sequence, and keeps itself alive until it has
// finished.
class RequestSender : public base::RefCountedThreadSafe<RequestSender> {
 public:
  // The error of a cancelled request. All other errors are network errors, HTTP statuses, or one of
  // the `ProtocolError`s kResponseNotTrusted, kMissingUrls and kNoNetworkFetcher.
  static constexpr int kErrorCancelled = 3;

  // `response` is empty unless `error` is 0. `retry_after_sec` is the number of seconds for which
  // the server wants no further requests, at most a day. It is 0 or negative if the server hasn't
  // asked for a pause over a secure connection.
  using Callback =
      base::OnceCallback<void(int error, const std::string& response, int retry_after_sec)>;

  // `proof_key` is the update server's key. It is needed only for signed requests.
  RequestSender(base::scoped_refptr<NetworkFetcherFactory> fetcher_factory, ProofKey proof_key);

  // Tries `urls`, which must be valid, in their order. Stops when a server returns the status 200
  // and, if `use_signing` is true, a valid signature, or when a server asks for a pause. `callback`
  // is posted exactly once, with the result of the last attempt.
  //
  // The returned closure cancels the request. It has no effect once `callback` was posted.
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

  // The state of the current attempt.
  size_t cur_url_ = 0;
  std::unique_ptr<NetworkFetcher> network_fetcher_;
  std::unique_ptr<CupEcdsa> signer_;
  int response_code_ = -1;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_SENDER_REQUEST_SENDER_H_
