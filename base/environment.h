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

  // Returns the value of a variable, or std::nullopt if it doesn't exist. If there is no variable
  // `name`, tries the same name in upper or in lower case: "PATH" for "path", and "path" for
  // "PATH". The first letter of `name` decides which case is tried.
  virtual std::optional<std::string> GetVar(const std::string& name) = 0;

  // Return false on failure. `SetVar` replaces an existing value.
  virtual bool SetVar(const std::string& name, const std::string& value) = 0;
  virtual bool UnSetVar(const std::string& name) = 0;
};

}  // namespace base

#endif  // BASE_ENVIRONMENT_H_
