#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_APP_ID_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_APP_ID_H_

#include <algorithm>
#include <string_view>

#include "base/strings/string_util.h"

// ASCII case makes no difference in the ids of applications. Requests carry them as the caller
// spells them, and a server may answer in a spelling of its own.
namespace update_client {

inline bool IsSameAppId(std::string_view a, std::string_view b) {
  return base::EqualsCaseInsensitiveASCII(a, b);
}

// For sets and maps of ids.
struct AppIdLess {
  using is_transparent = void;

  bool operator()(std::string_view a, std::string_view b) const {
    return std::ranges::lexicographical_compare(
        a, b, [](char x, char y) { return base::ToLowerASCII(x) < base::ToLowerASCII(y); });
  }
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_APP_ID_H_
