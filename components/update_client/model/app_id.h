#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_APP_ID_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_APP_ID_H_

#include <algorithm>
#include <string_view>

#include "base/strings/string_util.h"

// Application ids are compared without regard to ASCII case. Requests contain each id as the caller
// spells it, and the update server may return it in another spelling.
namespace update_client {

inline bool IsSameAppId(std::string_view a, std::string_view b) {
  return base::EqualsCaseInsensitiveASCII(a, b);
}

// Compares the ids in sets and maps.
struct AppIdLess {
  using is_transparent = void;

  bool operator()(std::string_view a, std::string_view b) const {
    return std::ranges::lexicographical_compare(
        a, b, [](char x, char y) { return base::ToLowerASCII(x) < base::ToLowerASCII(y); });
  }
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_APP_ID_H_
