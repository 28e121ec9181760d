#include "components/update_client/model/errors.h"

#include <ostream>

namespace update_client {

std::ostream& operator<<(std::ostream& out, const CategorizedError& error) {
  return out << '{' << ToCode(error.category) << ", " << error.code << ", " << error.extra << '}';
}

}  // namespace update_client
