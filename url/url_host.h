#ifndef URL_URL_HOST_H_
#define URL_URL_HOST_H_

#include <string>
#include <string_view>

// Converts hosts to their canonical form. A host must not be empty. All functions append the host
// to `output`, even if it is invalid, and return whether it is valid.
namespace url {

// Converts the host of a URL whose scheme is known, such as "https". Converts names to lower case,
// removes unnecessary escapes, and converts internationalised names to their ASCII form. Writes IP
// addresses in their usual notation.
bool CanonicalizeHost(std::string_view host, std::string* output);
// Converts the host of a "file" URL like `CanonicalizeHost`, but always allows spaces.
// `CanonicalizeHost` refuses them if the feature `kDisallowSpaceCharacterInURLHostParsing` is
// enabled.
bool CanonicalizeFileHost(std::string_view host, std::string* output);

// Converts the host of a URL whose scheme this library doesn't know. Writes IPv6 addresses in their
// usual notation, and escapes spaces, control characters and characters beyond ASCII. Changes
// nothing else.
bool CanonicalizeOpaqueHost(std::string_view host, std::string* output);

}  // namespace url

#endif  // URL_URL_HOST_H_
