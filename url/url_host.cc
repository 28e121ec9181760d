#include "url/url_host.h"

#include <arpa/inet.h>
#include <unicode/uidna.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/core/check.h"
#include "base/features.h"
#include "base/strings/escape.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"
#include "base/strings/utf_string_conversions.h"
#include "url/url_canon.h"

namespace url {
namespace {

using namespace std::string_view_literals;

// Longer international host names are refused without a conversion to ASCII, because the conversion
// could take long.
constexpr size_t kMaxInternationalHostLength = 1265;

// Decodes escaped characters and converts ASCII letters to lower case. Copies characters beyond
// ASCII without a change. Returns false if there is a character that hosts must not contain.
bool AppendMappedHost(std::string_view host, std::string* output) {
  bool valid = true;
  size_t i = 0;
  while ((i = AppendRunOfClass(host, i, kHostClass, output)) < host.size()) {
    const std::optional<char> escaped = base::EscapedByteAt(host, i);
    const char c = base::ToLowerASCII(escaped.value_or(host[i]));
    i += escaped ? 3 : 1;
    if (static_cast<uint8_t>(c) >= 0x80 || IsOfClass(c, kHostClass)) {
      *output += c;
    } else {
      base::AppendEscapedByte(c, output);
      valid &= c == ' ' || c == '*';
    }
  }
  return valid;
}

const UIDNA* NameConverter() {
  static const UIDNA* const converter = [] {
    UErrorCode error = U_ZERO_ERROR;
    const UIDNA* opened =
        uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII |
                            UIDNA_NONTRANSITIONAL_TO_UNICODE,
                        &error);
    CHECK(U_SUCCESS(error));
    return opened;
  }();
  return converter;
}

// Returns the ASCII form of an internationalised name, such as "xn--bcher-kva.de". Returns
// std::nullopt if the name breaks the rules for such names.
std::optional<std::string> NameToASCII(std::u16string_view name) {
  // These errors concern the limits of DNS names, which URLs don't have to respect.
  constexpr uint32_t kIgnoredErrors =
      UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG | UIDNA_ERROR_DOMAIN_NAME_TOO_LONG |
      UIDNA_ERROR_LEADING_HYPHEN | UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
  const bool checks_joiners = base::FeatureList::IsEnabled(base::kUseIDNAContextJRules);
  const uint32_t ignored_errors = kIgnoredErrors | (checks_joiners ? 0 : UIDNA_ERROR_CONTEXTJ);
  std::u16string ascii(256, 0);
  for (;;) {
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    UErrorCode error = U_ZERO_ERROR;
    const int32_t length = uidna_nameToASCII(NameConverter(), name.data(), name.size(),
                                             ascii.data(), ascii.size(), &info, &error);
    if (info.errors & ~ignored_errors) return std::nullopt;
    if (error == U_BUFFER_OVERFLOW_ERROR) {
      ascii.resize(length);
      continue;
    }
    if (U_FAILURE(error) || length == 0) return std::nullopt;
    return base::UTF16ToUTF8(std::u16string_view(ascii).substr(0, length));
  }
}

bool AppendInternationalHost(std::string_view host, std::string* output) {
  std::u16string wide;
  std::string mapped;
  if (base::UTF8ToUTF16(host, &wide) && wide.size() <= kMaxInternationalHostLength) {
    const std::optional<std::string> ascii = NameToASCII(wide);
    // The ASCII form can contain characters that have to be escaped or refused. For example, a
    // full-width "%" becomes a normal one.
    if (ascii && AppendMappedHost(*ascii, &mapped) && base::IsStringASCII(mapped)) {
      *output += mapped;
      return true;
    }
  }
  AppendTextOfClass(host, kVisibleClass, output);
  return false;
}

enum class HostKind { kName, kAddress, kBroken };

// Reads one part of an IPv4 address: a decimal number, an octal one that begins with "0", or a
// hexadecimal one that begins with "0x".
HostKind ParseIPv4Part(std::string_view part, uint64_t* number) {
  if (part.empty()) return HostKind::kName;
  int number_base = 10;
  if (part.size() > 1 && part[0] == '0') {
    number_base = base::ToLowerASCII(part[1]) == 'x' ? 16 : 8;
    part.remove_prefix(number_base == 16 ? 2 : 1);
  }
  *number = 0;
  for (char c : part) {
    if (!base::IsHexDigit(c) || base::HexDigitToInt(c) >= number_base)
      return base::IsAsciiDigit(c) ? HostKind::kBroken : HostKind::kName;
    // The limit prevents an overflow. It is far above the highest valid value of a part.
    *number = std::min<uint64_t>(*number * number_base + base::HexDigitToInt(c), uint64_t{1} << 40);
  }
  return HostKind::kAddress;
}

// Reads an IPv4 address of up to four parts, beginning with the last part. If the last part isn't a
// number, the host is a name. Otherwise it must be a valid address. The last part fills all
// remaining bytes: both "127.1" and "2130706433" mean 127.0.0.1.
HostKind ParseIPv4(std::string_view host, uint32_t* address, size_t* part_count) {
  if (host.ends_with('.')) host.remove_suffix(1);
  uint64_t parts[4] = {};
  *part_count = 0;
  for (size_t dot = host.size(); dot != host.npos; host = host.substr(0, dot)) {
    dot = host.rfind('.');
    uint64_t part = 0;
    const HostKind kind = ParseIPv4Part(host.substr(dot + 1), &part);
    if (*part_count == 0 && kind == HostKind::kName) return kind;
    if (kind != HostKind::kAddress || *part_count == std::size(parts)) return HostKind::kBroken;
    parts[(*part_count)++] = part;
  }
  if (parts[0] >> (8 * (5 - *part_count))) return HostKind::kBroken;
  uint64_t result = parts[0];
  for (size_t i = 1; i < *part_count; ++i) {
    if (parts[i] > 255) return HostKind::kBroken;
    result |= parts[i] << (8 * (4 - *part_count + i));
  }
  *address = static_cast<uint32_t>(result);
  return HostKind::kAddress;
}

// Reads the text between the brackets of an IPv6 address. The text may end with an IPv4 address of
// four parts.
bool ParseIPv6(std::string_view text, in6_addr* address) {
  std::string groups(text);
  if (text.find('.') != text.npos) {
    const size_t tail = text.rfind(':') + 1;
    uint32_t ipv4 = 0;
    size_t part_count = 0;
    if (text.ends_with('.') ||
        ParseIPv4(text.substr(tail), &ipv4, &part_count) != HostKind::kAddress || part_count != 4)
      return false;
    groups.resize(tail);
    base::AppendPrintf(&groups, "%x:%x", ipv4 >> 16, ipv4 & 0xFFFF);
  }
  return inet_pton(AF_INET6, groups.c_str(), address) == 1;
}

// Returns the usual notation of an address. It has lower-case groups without leading zeros. "::"
// replaces the longest run of two or more zero groups, or the first if several are equally long.
std::string IPv6ToString(const in6_addr& address) {
  int run_begin = 8, run_end = 8;
  uint32_t groups[8];
  for (int i = 0, zeros = 0; i < 8; ++i) {
    groups[i] = address.s6_addr[2 * i] << 8 | address.s6_addr[2 * i + 1];
    zeros = groups[i] == 0 ? zeros + 1 : 0;
    if (zeros < 2 || zeros <= run_end - run_begin) continue;
    run_begin = i + 1 - zeros;
    run_end = i + 1;
  }
  std::string text;
  for (int i = 0; i < 8; ++i) {
    if (i == run_begin) {
      text += "::";
      i = run_end;
      if (i == 8) break;
    }
    if (!text.empty() && !text.ends_with(':')) text += ':';
    char digits[4];
    text.append(digits, std::to_chars(digits, std::end(digits), groups[i], 16).ptr);
  }
  return text;
}

// Converts the host to the usual notation if it is an IPv6 address. The host is the text of
// `output` from `begin` on. Returns false if the host contains brackets or colons but isn't an IPv6
// address.
bool RewriteIPv6(size_t begin, std::string* output) {
  const std::string_view host = std::string_view(*output).substr(begin);
  if (std::ranges::none_of(":[]"sv, [host](char c) { return host.find(c) != host.npos; }))
    return true;
  in6_addr address;
  if (!host.starts_with('[') || !host.ends_with(']') ||
      !ParseIPv6(host.substr(1, host.size() - 2), &address))
    return false;
  output->replace(begin, output->npos, base::StrCat({"[", IPv6ToString(address), "]"}));
  return true;
}

}  // namespace

bool CanonicalizeHost(std::string_view host, std::string* output) {
  const size_t begin = output->size();
  if (!CanonicalizeFileHost(host, output)) return false;
  const bool has_space = output->find("%20", begin) != output->npos;
  return !has_space || !base::FeatureList::IsEnabled(base::kDisallowSpaceCharacterInURLHostParsing);
}

bool CanonicalizeFileHost(std::string_view host, std::string* output) {
  const size_t begin = output->size();
  bool valid = AppendMappedHost(host, output);
  if (!base::IsStringASCII(std::string_view(*output).substr(begin))) {
    const std::string mapped = output->substr(begin);
    output->resize(begin);
    valid &= AppendInternationalHost(mapped, output);
  }
  if (!valid) return false;

  uint32_t address = 0;
  size_t part_count = 0;
  const HostKind kind = ParseIPv4(std::string_view(*output).substr(begin), &address, &part_count);
  if (kind == HostKind::kName) return RewriteIPv6(begin, output);
  if (kind == HostKind::kBroken) return false;
  output->resize(begin);
  for (int shift = 24; shift >= 0; shift -= 8) {
    *output += base::NumberToString(address >> shift & 255);
    if (shift > 0) *output += '.';
  }
  return true;
}

bool CanonicalizeOpaqueHost(std::string_view host, std::string* output) {
  constexpr std::string_view kForbidden = "\0\t\n\r #/<>?@\\^|"sv;
  const size_t begin = output->size();
  AppendTextOfClass(host, kVisibleClass, output);
  return host.find_first_of(kForbidden) == host.npos && RewriteIPv6(begin, output);
}

}  // namespace url
