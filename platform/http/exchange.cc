#include "platform/http/exchange.h"

#include <fcntl.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cstdlib>

#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"

namespace platform {
namespace {

constexpr char kSchemes[] = "http,https";
constexpr long kMaxRedirects = 10;
constexpr long kReceiveBufferSize = 512 * 1024;
constexpr int64_t kMaxHeaderSize = 256 * 1024;
constexpr int64_t kMaxRedirectBodySize = 1024 * 1024;
constexpr int64_t kMinBytesPerSecond = 500;
constexpr base::TimeDelta kProgressInterval = base::Milliseconds(250);

constexpr int ToError(CURLcode code) { return code == CURLE_OK ? 0 : -1000 - code; }

static_assert(kHttpErrorUnsupportedScheme == ToError(CURLE_UNSUPPORTED_PROTOCOL) &&
              kHttpErrorMalformedUrl == ToError(CURLE_URL_MALFORMAT) &&
              kHttpErrorCannotConnect == ToError(CURLE_COULDNT_CONNECT) &&
              kHttpErrorCutOff == ToError(CURLE_PARTIAL_FILE) &&
              kHttpErrorCannotWrite == ToError(CURLE_WRITE_ERROR) &&
              kHttpErrorTimedOut == ToError(CURLE_OPERATION_TIMEDOUT) &&
              kHttpErrorCancelled == ToError(CURLE_ABORTED_BY_CALLBACK) &&
              kHttpErrorBadRequest == ToError(CURLE_BAD_FUNCTION_ARGUMENT) &&
              kHttpErrorTooManyRedirects == ToError(CURLE_TOO_MANY_REDIRECTS) &&
              kHttpErrorUntrustedServer == ToError(CURLE_PEER_FAILED_VERIFICATION) &&
              kHttpErrorTooLarge == ToError(CURLE_FILESIZE_EXCEEDED));

// libcurl doesn't check headers for line breaks. It would send the text after a line break as
// another header.
bool IsOneLine(std::string_view text) {
  return text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos;
}

int64_t ContentLengthOf(const HttpHeaders& headers) {
  const auto header = headers.find("content-length");
  int64_t length = -1;
  const bool is_known = header != headers.end() && !headers.contains("transfer-encoding") &&
                        base::StringToInt64(header->second, &length) && length >= 0;
  return is_known ? length : -1;
}

}  // namespace

Exchange::Exchange(HttpRequest request, std::unique_ptr<Listener> listener)
    : request_(std::move(request)), listener_(std::move(listener)) {}

Exchange::~Exchange() {
  curl_easy_cleanup(handle_);
  curl_slist_free_all(header_lines_);
}

CURLcode Exchange::Prepare() {
  handle_ = curl_easy_init();
  if (!handle_) return CURLE_FAILED_INIT;
  reported_at_ = stretch_start_ = base::TimeTicks::Now();
  Set(CURLOPT_URL, request_.url.c_str());
  if (request_.post_body) {
    Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.post_body->size()));
    Set(CURLOPT_POSTFIELDS, request_.post_body->data());
  }
  SetRules();
  SetHeaders();
  SetHooks();
  return refusal_;
}

// Sets an option of libcurl. If libcurl doesn't support the option, the whole request fails. So no
// request is sent without its timeouts or without the limit for redirects, for example.
template <typename Value>
void Exchange::Set(CURLoption option, Value value) {
  if (const CURLcode code = curl_easy_setopt(handle_, option, value); code != CURLE_OK)
    Refuse(code);
}

void Exchange::SetRules() {
  HttpSettings& settings = request_.settings;
  Set(CURLOPT_PROTOCOLS_STR, kSchemes);
  Set(CURLOPT_REDIR_PROTOCOLS_STR, kSchemes);
  Set(CURLOPT_FOLLOWLOCATION, 1L);
  Set(CURLOPT_MAXREDIRS, kMaxRedirects);
  Set(CURLOPT_POSTREDIR, long{CURL_REDIR_POST_ALL});

  Set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2});
  if (!settings.authority_pem.empty()) {
    curl_blob authority = {settings.authority_pem.data(), settings.authority_pem.size(),
                           CURL_BLOB_COPY};
    Set(CURLOPT_CAINFO_BLOB, &authority);
    Set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
  }
  if (settings.proxy) {
    Set(CURLOPT_PROXY, settings.proxy->c_str());
    Set(CURLOPT_NOPROXY, "");
  }
  Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);

  Set(CURLOPT_CONNECTTIMEOUT_MS, long{settings.timeouts.connect.InMilliseconds()});
  if (request_.post_body)
    Set(CURLOPT_TIMEOUT_MS, long{settings.timeouts.whole_post.InMilliseconds()});

  Set(CURLOPT_BUFFERSIZE, kReceiveBufferSize);
  Set(CURLOPT_NOSIGNAL, 1L);
  // Without this option, ending a transfer waits until its host name is resolved. That would block
  // all other transfers, which share the thread.
  Set(CURLOPT_QUICK_EXIT, 1L);
}

void Exchange::SetHeaders() {
  const auto add = [this](const std::string& line) {
    curl_slist* const longer = curl_slist_append(header_lines_, line.c_str());
    if (longer) header_lines_ = longer;
    if (!longer) Refuse(CURLE_OUT_OF_MEMORY);
  };
  // libcurl removes a header that is given as "Name:", and sends an empty header for "Name;".
  add("Expect:");
  for (const auto& [name, value] : request_.headers) {
    if (!IsOneLine(name) || !IsOneLine(value)) Refuse(CURLE_BAD_FUNCTION_ARGUMENT);
    add(value.empty() ? name + ";" : base::StrCat({name, ": ", value}));
  }
  Set(CURLOPT_HTTPHEADER, header_lines_);
}

void Exchange::SetHooks() {
  const curl_sockopt_callback on_socket = [](void* self, curl_socket_t socket, curlsocktype) {
    static_cast<Exchange*>(self)->sockets_.emplace_back(fcntl(socket, F_DUPFD_CLOEXEC, 0));
    return CURL_SOCKOPT_OK;
  };
  const curl_prereq_callback on_connected = [](void* self, char*, char*, int, int) {
    return static_cast<Exchange*>(self)->OnConnected() ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
  };
  const curl_write_callback on_header = [](char* data, size_t, size_t size, void* self) -> size_t {
    return static_cast<Exchange*>(self)->OnHeaderLine({data, size}) ? size : CURL_WRITEFUNC_ERROR;
  };
  const curl_write_callback on_body = [](char* data, size_t, size_t size, void* self) -> size_t {
    return static_cast<Exchange*>(self)->OnBody({data, size}) ? size : CURL_WRITEFUNC_ERROR;
  };
  const curl_xferinfo_callback on_count = [](void* self, curl_off_t, curl_off_t count, curl_off_t,
                                             curl_off_t) {
    return static_cast<Exchange*>(self)->OnBytesCounted(count) ? 0 : 1;
  };
  Set(CURLOPT_SOCKOPTFUNCTION, on_socket);
  Set(CURLOPT_PREREQFUNCTION, on_connected);
  Set(CURLOPT_HEADERFUNCTION, on_header);
  Set(CURLOPT_WRITEFUNCTION, on_body);
  Set(CURLOPT_XFERINFOFUNCTION, on_count);
  Set(CURLOPT_NOPROGRESS, 0L);
  for (const CURLoption option : {CURLOPT_SOCKOPTDATA, CURLOPT_PREREQDATA, CURLOPT_HEADERDATA,
                                  CURLOPT_WRITEDATA, CURLOPT_XFERINFODATA})
    Set(option, this);
}

// libcurl calls this function before each request, also before the requests that follow a redirect.
bool Exchange::OnConnected() {
  const char* scheme = nullptr;
  curl_easy_getinfo(handle_, CURLINFO_SCHEME, &scheme);
  const bool uses_tls = scheme && base::EqualsCaseInsensitiveASCII(scheme, "https");
  if (request_.post_body && has_used_tls_ && !uses_tls) return Refuse(CURLE_UNSUPPORTED_PROTOCOL);
  has_used_tls_ |= uses_tls;
  return true;
}

bool Exchange::OnHeaderLine(std::string_view line) {
  header_size_ += static_cast<int64_t>(line.size());
  if (header_size_ > kMaxHeaderSize) return Refuse(CURLE_FILESIZE_EXCEEDED);
  if (has_response_started_) return true;  // This is a trailer, which can follow a chunked body.
  if (line == "\r\n" || line == "\n") return OnEndOfHeaders();

  const auto parts = base::SplitStringOnce(line, ":");
  if (!parts || line.starts_with("HTTP/")) return true;
  std::string& value = result_.headers[base::ToLowerASCII(parts->first)];
  base::StrAppend(&value, {value.empty() ? "" : ", ", base::TrimWhitespaceASCII(parts->second)});
  return true;
}

bool Exchange::OnEndOfHeaders() {
  long status = 0;
  curl_easy_getinfo(handle_, CURLINFO_RESPONSE_CODE, &status);
  const auto location = result_.headers.find("location");
  const bool redirects =
      status / 100 == 3 && location != result_.headers.end() && !location->second.empty();
  if (status < 200 || redirects) {
    result_.headers.clear();
    return true;
  }
  has_response_started_ = true;
  listener_->OnResponseStarted(static_cast<int>(status), ContentLengthOf(result_.headers));
  return true;
}

bool Exchange::OnBody(std::string_view bytes) {
  if (!has_response_started_) return Refuse(CURLE_WEIRD_SERVER_REPLY);
  const auto size = static_cast<int64_t>(bytes.size());
  if (size > request_.max_body_size - result_.body_size) return Refuse(CURLE_FILESIZE_EXCEEDED);
  if (!request_.destination.is_valid())
    result_.body += bytes;
  else if (!base::WriteAll(request_.destination.get(), base::AsByteSpan(bytes)))
    return Refuse(CURLE_WRITE_ERROR);
  result_.body_size += size;
  return true;
}

// Limits the body of a redirect response. libcurl reads such a body completely, but doesn't pass it
// to `OnBody`.
bool Exchange::OnBytesCounted(int64_t count) {
  return has_response_started_ || count <= kMaxRedirectBodySize || Refuse(CURLE_FILESIZE_EXCEEDED);
}

bool Exchange::Refuse(CURLcode reason) {
  if (refusal_ == CURLE_OK) refusal_ = reason;
  return false;
}

// libcurl counts the bytes that it has written to the socket. Many of them may still be in the
// kernel's send buffer, so subtract those.
int64_t Exchange::CountSentBytes() const {
  curl_off_t written = 0;
  curl_easy_getinfo(handle_, CURLINFO_SIZE_UPLOAD_T, &written);
  for (const base::ScopedFD& socket : sockets_) {
    int waiting = 0;
    ioctl(socket.get(), TIOCOUTQ, &waiting);
    written -= waiting;
  }
  return written;
}

CURLcode Exchange::Supervise(base::TimeTicks now) {
  if (result_.body_size != reported_size_ && now - reported_at_ >= kProgressInterval) {
    reported_at_ = now;
    reported_size_ = result_.body_size;
    listener_->OnProgress(reported_size_);
  }

  // libcurl's own check for slow transfers isn't used: each short burst of data would restart its
  // timeout.
  const base::TimeDelta stretch = request_.settings.timeouts.slow_transfer;
  const int64_t size = CountSentBytes() + header_size_ + result_.body_size;
  const int64_t needed = std::max<int64_t>(kMinBytesPerSecond * stretch.InMilliseconds() / 1000, 1);
  // `size` can also shrink: libcurl counts the request's body from 0 again when it sends the body
  // once more after a redirect.
  if (std::abs(size - size_before_stretch_) >= needed) {
    stretch_start_ = now;
    size_before_stretch_ = size;
  }
  return now - stretch_start_ < stretch ? CURLE_OK : CURLE_OPERATION_TIMEDOUT;
}

void Exchange::Finish(CURLcode code) {
  if (code == CURLE_OK && !has_response_started_) code = CURLE_WEIRD_SERVER_REPLY;
  result_.error = ToError(refusal_ != CURLE_OK ? refusal_ : code);
  // Close the file before telling the listener that the download is complete. The caller may want
  // to run the file, and the kernel refuses to run a file that is open for writing.
  request_.destination.reset();
  if (has_response_started_) listener_->OnProgress(result_.body_size);
  listener_->OnComplete(std::move(result_));
}

}  // namespace platform
