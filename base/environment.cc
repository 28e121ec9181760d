/*
 * Implements `Environment` with the C library's functions, so the variables read and changed are
 * those of the running process itself.
 */
#include "base/environment.h"

#include <stdlib.h>

#include "base/strings/string_util.h"

namespace base {
namespace {

// Converts the whole name, not just its first letter: "Path" becomes "path", never "PATH". A name
// such as "_x" comes back unchanged, so `GetVar` then merely repeats its first lookup.
std::string InOtherCase(const std::string& name) {
  if (name.empty() || !IsAsciiAlpha(name[0])) return name;
  return IsAsciiLower(name[0]) ? ToUpperASCII(name) : ToLowerASCII(name);
}

class ProcessEnvironment : public Environment {
 public:
  std::optional<std::string> GetVar(const std::string& name) override {
    const char* value = getenv(name.c_str());
    if (!value) value = getenv(InOtherCase(name).c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
  }
  bool SetVar(const std::string& name, const std::string& value) override {
    return setenv(name.c_str(), value.c_str(), 1) == 0;
  }
  bool UnSetVar(const std::string& name) override { return unsetenv(name.c_str()) == 0; }
};

}  // namespace

std::unique_ptr<Environment> Environment::Create() {
  return std::make_unique<ProcessEnvironment>();
}

}  // namespace base
