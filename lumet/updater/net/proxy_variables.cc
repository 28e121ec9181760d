#include "lumet/updater/net/proxy_variables.h"

#include <stdlib.h>

#include <string>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"

namespace updater {
namespace {

constexpr std::string_view kExport = "export ";

// Lines such as `export https_proxy="host:port"  # Comment`, where only name and value must be.
void AdoptFromLine(std::string_view line) {
  line = base::TrimWhitespaceASCII(line.substr(0, line.find('#')));
  if (line.starts_with(kExport)) line.remove_prefix(kExport.size());
  const auto variable = base::SplitStringOnce(line, "=");
  if (!variable) return;
  const std::string name(base::TrimWhitespaceASCII(variable->first));
  if (!base::EndsWith(name, "_proxy", base::CompareCase::kInsensitiveASCII)) return;
  const std::string value(base::TrimString(variable->second, "\"'", base::TrimPositions::kAll));
  setenv(name.c_str(), value.c_str(), /*overwrite=*/0);
}

}  // namespace

void AdoptProxyVariables() {
  std::string text;
  base::ReadFileToString(base::GetMachineRoot().Append("etc/environment"), &text);
  for (const std::string_view line : base::SplitStringToViews(
           text, "\n", base::WhitespaceHandling::kTrim, base::SplitResult::kNonEmpty)) {
    AdoptFromLine(line);
  }
}

}  // namespace updater
