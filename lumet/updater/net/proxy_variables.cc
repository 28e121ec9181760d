#include "lumet/updater/net/proxy_variables.h"

#include <stdlib.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"

namespace updater {
namespace {

constexpr std::string_view kExport = "export ";

// If `line`, a line of /etc/environment, defines a variable about proxies, sets this variable in
// the environment of this process. Example (the "export", the quotes and the comment are optional):
//
//   export https_proxy="host:port"  # Comment
void AdoptFromLine(std::string_view line) {
  line = base::TrimWhitespaceASCII(line.substr(0, line.find('#')));
  if (line.starts_with(kExport)) line.remove_prefix(kExport.size());
  const auto variable = base::SplitStringOnce(line, "=");
  if (!variable) return;
  // libcurl ignores HTTP_PROXY in upper case.
  const std::string name = base::ToLowerASCII(base::TrimWhitespaceASCII(variable->first));
  if (!name.ends_with("_proxy")) return;
  const std::string value(base::TrimString(variable->second, "\"' \t", base::TrimPositions::kAll));
  setenv(name.c_str(), value.c_str(), /*overwrite=*/0);
}

}  // namespace

void AdoptProxyVariables() {
  std::string text;
  base::ReadFileToString(base::GetMachineRoot().Append("etc/environment"), &text);
  const std::vector<std::string_view> lines = base::SplitStringToViews(
      text, "\n", base::WhitespaceHandling::kTrim, base::SplitResult::kNonEmpty);
  // If several lines set the same variable, the last one wins, as it does at a login.
  // `AdoptFromLine` never replaces a variable, so the last line has to come first.
  for (auto line = lines.rbegin(); line != lines.rend(); ++line) AdoptFromLine(*line);
}

}  // namespace updater
