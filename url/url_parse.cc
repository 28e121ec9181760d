#include "url/url_parse.h"

#include <algorithm>

#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"

namespace url {
namespace {

constexpr struct Scheme {
  std::string_view name;
  SchemeKind kind;
  int default_port = kPortUnspecified;
} kSchemes[] = {
    {"https", SchemeKind::kStandard, 443},
    {"http", SchemeKind::kStandard, 80},
    {"file", SchemeKind::kFile},
    {"ftp", SchemeKind::kStandard, 21},
    {"wss", SchemeKind::kStandard, 443},
    {"ws", SchemeKind::kStandard, 80},
    {"filesystem", SchemeKind::kFileSystem},
    {"about", SchemeKind::kOpaquePath},
    {"blob", SchemeKind::kOpaquePath},
    {"data", SchemeKind::kOpaquePath},
    {"mailto", SchemeKind::kOpaquePath},
    {"urn", SchemeKind::kOpaquePath},
};

// Returns the position of the first character for which `is_end` returns true, or the text's size.
template <typename IsEnd>
size_t FindEnd(std::string_view text, IsEnd is_end) {
  return std::find_if(text.begin(), text.end(), is_end) - text.begin();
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

// Separates the host from the port. A colon within the brackets of an IPv6 address doesn't begin a
// port.
void ParseServerInfo(std::string_view server, Parts* parts) {
  const size_t colon = server.rfind(':');
  const bool has_port = colon != server.npos && server.find(']', colon) == server.npos &&
                        (!server.starts_with('[') || server.find(']') != server.npos);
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

void ParseStandardURL(std::string_view text, Parts* parts) {
  text.remove_prefix(FindEnd(text, [](char c) { return !IsSlash(c); }));
  const size_t end = FindEnd(text, [](char c) { return IsSlash(c) || c == '?' || c == '#'; });
  ParseAuthority(text.substr(0, end), parts);
  ParsePathQueryFragment(text.substr(end), parts);
}

void ParseFileURL(std::string_view text, Parts* parts) {
  const size_t slashes = FindEnd(text, [](char c) { return !IsSlash(c); });
  if (slashes == 2) {
    text.remove_prefix(slashes);
    const size_t end = FindEnd(text, &IsSlash);
    if (end > 0) parts->host = text.substr(0, end);
    text.remove_prefix(end);
  } else if (slashes > 0) {
    text.remove_prefix(slashes - 1);
  }
  ParsePathQueryFragment(text, parts);
}

void ParseNonSpecialURL(std::string_view text, Parts* parts) {
  if (text.starts_with("//")) {
    text.remove_prefix(2);
    const size_t end = FindEnd(text, [](char c) { return c == '/' || c == '?' || c == '#'; });
    if (end == 0)
      parts->host = "";
    else
      ParseAuthority(text.substr(0, end), parts);
    text.remove_prefix(end);
  } else {
    parts->path_is_opaque = !text.starts_with('/');
  }
  ParsePathQueryFragment(text, parts);
}

// Parses the URL that follows "filesystem:". For "http://h/temporary/a?q", the inner URL is
// "http://h/temporary". The rest of the path, the query and the fragment belong to the "filesystem"
// URL.
void ParseFileSystemURL(std::string_view text, Parts* parts) {
  // Refuse nested "filesystem" URLs: parsing a long text with many of them would overflow the
  // stack.
  if (base::StartsWith(text, "filesystem:", base::CompareCase::kInsensitiveASCII)) return;
  const std::optional<Parts> inner = Parse(text);
  if (!inner || (inner->kind != SchemeKind::kStandard && inner->kind != SchemeKind::kFile) ||
      !inner->path || !IsSlash(inner->path->front()))
    return;
  const size_t own_length = std::min(inner->path->find_first_of("/\\", 1), inner->path->size());
  parts->path = inner->path->substr(own_length);
  parts->query = inner->query;
  parts->fragment = inner->fragment;
  parts->inner_url = text.substr(0, parts->path->data() - text.data());
}

}  // namespace

std::optional<Parts> Parse(std::string_view text) {
  const size_t colon = text.find(':');
  if (colon == text.npos) return std::nullopt;
  std::optional<Parts> parts(std::in_place);
  parts->scheme = text.substr(0, colon);
  text.remove_prefix(colon + 1);
  for (const Scheme& scheme : kSchemes) {
    if (!base::EqualsCaseInsensitiveASCII(scheme.name, parts->scheme)) continue;
    parts->kind = scheme.kind;
    parts->default_port = scheme.default_port;
    break;
  }
  switch (parts->kind) {
    case SchemeKind::kStandard:
      ParseStandardURL(text, &*parts);
      break;
    case SchemeKind::kFile:
      ParseFileURL(text, &*parts);
      break;
    case SchemeKind::kFileSystem:
      ParseFileSystemURL(text, &*parts);
      break;
    case SchemeKind::kOpaquePath:
      parts->path_is_opaque = true;
      ParsePathQueryFragment(text, &*parts);
      break;
    case SchemeKind::kNonSpecial:
      ParseNonSpecialURL(text, &*parts);
      break;
  }
  return parts;
}

int ParsePort(std::string_view port) {
  if (port.empty()) return kPortUnspecified;
  if (!std::ranges::all_of(port, &base::IsAsciiDigit)) return kPortInvalid;
  int number = 0;
  return base::StringToInt(port, &number) && number <= 0xFFFF ? number : kPortInvalid;
}

}  // namespace url
