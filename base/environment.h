#ifndef BASE_ENVIRONMENT_H_
#define BASE_ENVIRONMENT_H_

#include <memory>
#include <optional>
#include <string>

namespace base {

// The environment variables of the process. This is an interface, so that tests can replace it. The
// C library doesn't lock the variables: don't change one while another thread reads any.
class Environment {
 public:
  static std::unique_ptr<Environment> Create();
  virtual ~Environment() = default;

  // Returns the value of a variable, or std::nullopt if it doesn't exist. If `name` isn't found, it
  // is converted to the other case and tried again: "path" becomes "PATH", and "PATH" becomes
  // "path". The first letter decides.
  virtual std::optional<std::string> GetVar(const std::string& name) = 0;

  // Return false on failure. `SetVar` replaces an existing value.
  virtual bool SetVar(const std::string& name, const std::string& value) = 0;
  virtual bool UnSetVar(const std::string& name) = 0;
};

}  // namespace base

#endif  // BASE_ENVIRONMENT_H_
