#include "url/url_util.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "url/url_canon.h"
#include "url/url_host.h"
#include "url/url_parse.h"

namespace url {
namespace {

// Puts a canonical URL together from its parts. The functions that return a bool return whether the
// part that they have written is valid.
class Assembler {
 public:
  Assembler(const Parts& parts, std::string* text, Parsed* parsed)
      : parts_(parts), text_(*text), parsed_(*parsed) {
    parsed_ = {.path_is_opaque = parts.path_is_opaque};
  }

  bool Assemble() {
    switch (parts_.kind) {
      case SchemeKind::kStandard:
        return AssembleStandard();
      case SchemeKind::kFile:
        return AssembleFile();
      case SchemeKind::kFileSystem:
        return AssembleFileSystem();
      case SchemeKind::kOpaquePath:
      case SchemeKind::kNonSpecial:
        return parts_.path_is_opaque ? AssembleOpaquePath() : AssembleNonSpecial();
    }
    NOTREACHED();
  }

 private:
  using HostCanonicalizer = bool (*)(std::string_view, std::string*);

  bool AssembleStandard() {
    bool valid = AppendScheme();
    const bool has_authority = HasAuthority();
    if (has_authority) valid &= AppendAuthority(&CanonicalizeHost);
    valid &= parts_.host && !parts_.host->empty();
    if (parts_.path || has_authority || parts_.query || parts_.fragment) AppendPath(true);
    AppendQueryAndFragment();
    return valid;
  }

  bool AssembleFile() {
    AppendScheme();
    text_ += "//";
    const bool drops_host = parts_.host == "localhost" && HasDriveLetter(parts_.path.value_or(""));
    const bool valid = drops_host || AppendHost(&CanonicalizeFileHost);
    AppendPath(true);
    AppendQueryAndFragment();
    return valid;
  }

  bool AssembleFileSystem() {
    AppendScheme();
    std::optional<Parts> inner = Parse(parts_.inner_url);
    if (!inner) return false;
    inner->username = inner->password = std::nullopt;
    if (inner->kind == SchemeKind::kFile) inner->host = std::nullopt;
    Parsed inner_parsed;
    const bool valid =
        Assembler(*inner, &text_, &inner_parsed).Assemble() && inner_parsed.path.len > 1;
    if (valid) parsed_.inner = std::make_shared<Parsed>(std::move(inner_parsed));
    AppendPath(true);
    AppendQueryAndFragment();
    return valid;
  }

  bool AssembleOpaquePath() {
    const bool valid = AppendScheme();
    if (parts_.path) {
      const size_t begin = text_.size();
      AppendTextOfClass(*parts_.path, kOpaquePathClass, &text_);
      parsed_.path = From(begin);
    }
    AppendQueryAndFragment();
    return valid;
  }

  bool AssembleNonSpecial() {
    bool valid = AppendScheme();
    if (HasAuthority()) {
      valid &= AppendAuthority(&CanonicalizeOpaqueHost);
      valid &= parts_.host.has_value();
    }
    // If neither a host nor a path remains, write "/" as the path. For example, replacing the path
    // of "foo:/a" with an empty one gives "foo:/".
    if (parts_.path) AppendPath(parts_.path->empty() && !parts_.host);
    // If the URL has no host, a path such as "//a" would be parsed as a host. So the URL's text has
    // "/." before such a path.
    if (!parts_.host && parsed_.path.In(text_).starts_with("//")) {
      text_.insert(parsed_.path.begin, "/.");
      parsed_.path.begin += 2;
    }
    AppendQueryAndFragment();
    return valid;
  }

  bool HasAuthority() const {
    return parts_.username || parts_.password || parts_.host || parts_.port;
  }

  bool AppendScheme() {
    const size_t begin = text_.size();
    const bool valid = CanonicalizeScheme(parts_.scheme, &text_);
    parsed_.scheme = From(begin);
    text_ += ':';
    return valid;
  }

  bool AppendAuthority(HostCanonicalizer canonicalize_host) {
    text_ += "//";
    if (parts_.host == "") return AppendHost(canonicalize_host);
    AppendUserInfo();
    const bool valid_host = AppendHost(canonicalize_host);
    return AppendPort() && valid_host;
  }

  void AppendUserInfo() {
    const std::string_view username = parts_.username.value_or("");
    const std::string_view password = parts_.password.value_or("");
    if (username.empty() && password.empty()) return;
    size_t begin = text_.size();
    AppendTextOfClass(username, kUserInfoClass, &text_);
    parsed_.username = From(begin);
    if (!password.empty()) {
      text_ += ':';
      begin = text_.size();
      AppendTextOfClass(password, kUserInfoClass, &text_);
      parsed_.password = From(begin);
    }
    text_ += '@';
  }

  bool AppendHost(HostCanonicalizer canonicalize) {
    if (!parts_.host) return true;
    const size_t begin = text_.size();
    const bool valid = parts_.host->empty() || canonicalize(*parts_.host, &text_);
    parsed_.host = From(begin);
    return valid;
  }

  bool AppendPort() {
    const int port = ParsePort(parts_.port.value_or(""));
    if (port == kPortUnspecified || port == parts_.default_port) return true;
    text_ += ':';
    const size_t begin = text_.size();
    if (port == kPortInvalid)
      AppendTextOfClass(*parts_.port, kVisibleClass, &text_);
    else
      text_ += base::NumberToString(port);
    parsed_.port = From(begin);
    return port != kPortInvalid;
  }

  void AppendPath(bool is_special) {
    const size_t begin = text_.size();
    CanonicalizePath(parts_.path.value_or(""), is_special, &text_);
    parsed_.path = From(begin);
  }

  void AppendQueryAndFragment() {
    AppendMarked('?', parts_.query, kQueryClass, &parsed_.query);
    AppendMarked('#', parts_.fragment, kFragmentClass, &parsed_.fragment);
  }

  void AppendMarked(char mark, const Parts::Part& part, CharClass char_class,
                    Component* component) {
    if (!part) return;
    text_ += mark;
    const size_t begin = text_.size();
    AppendTextOfClass(*part, char_class, &text_);
    *component = From(begin);
  }

  // Returns whether the path begins with a drive letter, as in "/C:/folder" or "/C|/folder".
  static bool HasDriveLetter(std::string_view path) {
    for (size_t i = 0; i + 1 < path.size(); ++i) {
      if (!base::IsAsciiAlpha(path[i]) || (path[i + 1] != ':' && path[i + 1] != '|')) continue;
      std::string before;
      CanonicalizePath(path.substr(0, i), true, &before);
      return before == "/";
    }
    return false;
  }

  // Returns the component that was written to `text_` from `begin` on.
  Component From(size_t begin) const {
    CHECK(text_.size() <= size_t{std::numeric_limits<int32_t>::max()});
    return {static_cast<int32_t>(begin), static_cast<int32_t>(text_.size() - begin)};
  }

  const Parts& parts_;
  std::string& text_;
  Parsed& parsed_;
};

std::string_view TrimBlanks(std::string_view text, bool trims_end) {
  const auto is_blank = [](char c) { return static_cast<uint8_t>(c) <= ' '; };
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (trims_end && !text.empty() && is_blank(text.back())) text.remove_suffix(1);
  return text;
}

// Removes tabs and line ends, which can get into a URL when it is copied from wrapped text. Keeps
// them in "data:" URLs, where they are part of the content.
std::string_view WithoutTabsAndNewlines(std::string_view text, std::string* buffer) {
  constexpr std::string_view kRemoved = "\t\n\r";
  if (std::ranges::all_of(kRemoved, [text](char c) { return text.find(c) == text.npos; }) ||
      text.starts_with("data:"))
    return text;
  base::ReplaceChars(text, kRemoved, "", buffer);
  return *buffer;
}

bool HasRulesForHosts(std::string_view text) {
  const std::optional<Parts> parts = Parse(text);
  return parts && parts->kind != SchemeKind::kOpaquePath && parts->kind != SchemeKind::kNonSpecial;
}

void Replace(const Replacement& replacement, Parts::Part* part) {
  if (replacement) *part = replacement.value();
}

}  // namespace

int32_t Parsed::Length() const {
  for (const Component& component : {fragment, query, path, port, host})
    if (component.is_present()) return component.end();
  for (const Component& component : {password, username, scheme})
    if (component.is_present()) return component.end() + 1;
  return 0;
}

bool Canonicalize(std::string_view input, std::string* output, Parsed* parsed, bool trims_end) {
  output->clear();
  *parsed = Parsed();
  std::string buffer;
  const std::string_view trimmed = TrimBlanks(input, trims_end);
  std::string_view text = WithoutTabsAndNewlines(trimmed, &buffer);
  const bool had_whitespace = text.size() != trimmed.size();
  if (!trims_end && HasRulesForHosts(text)) text = TrimBlanks(text, true);
  const std::optional<Parts> parts = Parse(text);
  if (!parts) return false;
  // The canonical form can have a few slashes more than the text.
  output->reserve(text.size() + 8);
  const bool valid = Assembler(*parts, output, parsed).Assemble();
  parsed->had_whitespace_and_markup = had_whitespace && text.find('<') != text.npos;
  return valid;
}

bool ReplaceComponents(std::string_view spec, const Parsed& old, const Replacements& replacements,
                       std::string* output, Parsed* parsed) {
  std::string with_new_scheme, text;
  if (replacements.scheme) {
    CanonicalizeScheme(replacements.scheme.value().value_or(""), &text);
    text += spec.substr(spec.find(':'));
    Canonicalize(text, &with_new_scheme, parsed);
    spec = with_new_scheme;
    text.clear();
  }
  Parts parts = Parse(spec).value();
  // The path of a "file" URL can begin with two slashes. Parsing `spec` again would remove one of
  // them, so take the path from `old`.
  const bool keeps_file_path =
      parts.kind == SchemeKind::kFile && !replacements.scheme && !replacements.path;
  if (keeps_file_path) parts.path = spec.substr(old.path.begin, old.path.len);
  Replace(replacements.username, &parts.username);
  Replace(replacements.password, &parts.password);
  Replace(replacements.host, &parts.host);
  Replace(replacements.port, &parts.port);
  Replace(replacements.path, &parts.path);
  Replace(replacements.query, &parts.query);
  Replace(replacements.fragment, &parts.fragment);
  bool valid = Assembler(parts, &text, parsed).Assemble();
  if (keeps_file_path && !replacements.host) {
    *output = std::move(text);
  } else {
    // Parse the result once more, since new components can change the meaning of others. For
    // example, a path that begins with two slashes may become a host.
    valid &= Canonicalize(text, output, parsed);
  }
  parsed->had_whitespace_and_markup = old.had_whitespace_and_markup;
  return valid;
}

}  // namespace url
