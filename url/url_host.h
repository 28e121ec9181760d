#ifndef URL_URL_HOST_H_
#define URL_URL_HOST_H_

#include <string>
#include <string_view>

// Converts hosts to their canonical form. A host must not be empty. All functions append the host
// to `output`, even if it is invalid, and return whether it is valid.
namespace url {

// For hosts with a name of the Internet, such as those of "https" URLs. Converts the host to lower
// case, removes unnecessary escapes, and converts internationalised names to their ASCII form.
// Writes IP addresses in their usual notation.
bool CanonicalizeHost(std::string_view host, std::string* output);
// Does the same for "file" URLs. Their hosts may contain spaces, which a feature forbids in others.
bool CanonicalizeFileHost(std::string_view host, std::string* output);

// For schemes that this library doesn't know. Writes IPv6 addresses in their usual notation, and
// changes nothing else but escapes.
bool CanonicalizeOpaqueHost(std::string_view host, std::string* output);

}  // namespace url

#endif  // URL_URL_HOST_H_
