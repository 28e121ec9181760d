#ifndef URL_URL_HOST_H_
#define URL_URL_HOST_H_

#include <string>
#include <string_view>

// The canonical forms of non-empty hosts. All functions append to `output` and return whether the
// host is acceptable; if it isn't, its text is there nevertheless.
namespace url {

// For URLs whose host is a name of the Internet: lower case, without needless escapes, in the ASCII
// form of internationalised names. IPv4 and IPv6 addresses get their one usual notation.
bool CanonicalizeHost(std::string_view host, std::string* output);
// The same for "file" URLs. Their hosts may have spaces also where a feature forbids it to others.
bool CanonicalizeFileHost(std::string_view host, std::string* output);

// For schemes that mean nothing to us: only IPv6 addresses change.
bool CanonicalizeOpaqueHost(std::string_view host, std::string* output);

}  // namespace url

#endif  // URL_URL_HOST_H_
