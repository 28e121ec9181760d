#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_LEGACY_RESPONSE_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_LEGACY_RESPONSE_H_

#include <string_view>

#include "components/update_client/protocol/protocol_response.h"

namespace update_client {

// Reads a response to an update check in protocol version 3.1, which describes an update by a
// manifest. The manifest is converted into a pipeline with the steps "download" and "znx3". If that
// isn't possible, for example because there are several packages or addresses, the application gets
// the status "error-inexpressible". Malformed applications are left out.
//
// Returns false, and leaves `*results` unchanged, if `text` isn't such a response.
bool ParseLegacyResponseAsPipelines(std::string_view text, ParseResults* results);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_LEGACY_RESPONSE_H_
