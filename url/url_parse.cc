#include "url/url_parse.h"

#include <algorithm>

#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"

namespace url {
namespace {

// The position of the first character that `is_end` accepts, or the length.
template <typename IsEnd>
size_t FindEnd(std::string_view text, IsEnd is_end) {
  return std::ranges::find_if(text, is_end) - text.begin();
}

void ParsePathQueryFragment(std::string_view text, Parts* parts) {
  if (const size_t hash = text.find('#'); hash != text.npos) {
    parts->fragment = text.substr(hash + 1);
    text = text.substr(0, hash);
  }
  if (const size_t mark = text.find('?'); mark != text.npos) {
    parts->query = text.substr(mark + 1);
    text = text.substr(0, mark);
  }
  if (!text.empty()) parts->path = text;
}

// Colons within the brackets of an IPv6 address separate no port.
void ParseServerInfo(std::string_view server, Parts* parts) {
  const size_t colon = server.rfind(':');
  const size_t bracket = server.rfind(']');
  const bool has_port =
      colon != server.npos && (bracket == server.npos ? !server.starts_with('[') : colon > bracket);
  if (has_port) parts->port = server.substr(colon + 1);
  const std::string_view host = has_port ? server.substr(0, colon) : server;
  if (!host.empty()) parts->host = host;
}

void ParseAuthority(std::string_view authority, Parts* parts) {
  const size_t at = authority.rfind('@');
  if (at == authority.npos) return ParseServerInfo(authority, parts);
  const std::string_view user_info = authority.substr(0, at);
  const size_t colon = user_info.find(':');
  parts->username = user_info.substr(0, colon);
  if (colon != user_info.npos) parts->password = user_info.substr(colon + 1);
  ParseServerInfo(authority.substr(at + 1), parts);
}

}  // namespace

Parts ParseStandardURL(std::string_view text) {
  Parts parts;
  text.remove_prefix(FindEnd(text, [](char c) { return !IsSlash(c); }));
  const size_t end = FindEnd(text, [](char c) { return IsSlash(c) || c == '?' || c == '#'; });
  ParseAuthority(text.substr(0, end), &parts);
  ParsePathQueryFragment(text.substr(end), &parts);
  return parts;
}

Parts ParseFileURL(std::string_view text) {
  Parts parts;
  const size_t slashes = FindEnd(text, [](char c) { return !IsSlash(c); });
  if (slashes == 2) {
    text.remove_prefix(slashes);
    const size_t end = FindEnd(text, &IsSlash);
    if (end > 0) parts.host = text.substr(0, end);
    text.remove_prefix(end);
  } else if (slashes > 0) {
    text.remove_prefix(slashes - 1);
  }
  ParsePathQueryFragment(text, &parts);
  return parts;
}

Parts ParseNonSpecialURL(std::string_view text) {
  Parts parts;
  if (text.starts_with("//")) {
    text.remove_prefix(2);
    const size_t end = FindEnd(text, [](char c) { return c == '/' || c == '?' || c == '#'; });
    if (end == 0)
      parts.host = "";
    else
      ParseAuthority(text.substr(0, end), &parts);
    text.remove_prefix(end);
  } else {
    parts.path_is_opaque = !text.starts_with('/');
  }
  ParsePathQueryFragment(text, &parts);
  return parts;
}

Parts ParseOpaquePathURL(std::string_view text) {
  Parts parts;
  parts.path_is_opaque = true;
  ParsePathQueryFragment(text, &parts);
  return parts;
}

int ParsePort(std::string_view port) {
  if (port.empty()) return kPortUnspecified;
  if (!std::ranges::all_of(port, &base::IsAsciiDigit)) return kPortInvalid;
  int number = 0;
  return base::StringToInt(port, &number) && number <= 0xFFFF ? number : kPortInvalid;
}

}  // namespace url
