#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_LEGACY_RESPONSE_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_LEGACY_RESPONSE_H_

#include <string_view>

#include "components/update_client/protocol/protocol_response.h"

namespace update_client {

// Reads an answer in the layout of "3.1", which describes an update by a manifest. Such an update
// becomes one pipeline, "download" and then "znx3". Where that isn't possible, as with several
// packages or addresses, the application gets the status "error-inexpressible". Malformed
// applications are left out without a word.
//
// False, with `results` untouched, if the text is no such answer.
bool ParseLegacyResponseAsPipelines(std::string_view text, ParseResults* results);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_LEGACY_RESPONSE_H_
