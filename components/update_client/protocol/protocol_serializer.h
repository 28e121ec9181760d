#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_SERIALIZER_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_SERIALIZER_H_

#include <string>

#include "components/update_client/protocol/protocol_request.h"

namespace update_client {

class ProtocolSerializer {
 public:
  virtual ~ProtocolSerializer() = default;

  // Returns the text of the request, or an empty text if an event contains a value that JSON can't
  // express.
  virtual std::string Serialize(const ProtocolRequest& request) const = 0;
};

// Writes requests as compact JSON with sorted keys, in protocol version 4.0 or 3.1.
//
// `ProtocolRequest::additional_attributes` and `ProtocolRequestApp::installer_attributes` are
// written into the same dictionaries as the protocol's own keys. If an attribute has the name of
// such a key:
// - An additional attribute replaces "protocol", "ismachine", "dedup" and "acceptformat". All other
//   keys of the request replace the attribute.
// - An installer attribute is replaced by "updatecheck", "data", "ping", "packages" and the events.
//   It replaces all other keys of the application.
class ProtocolSerializerJson : public ProtocolSerializer {
 public:
  std::string Serialize(const ProtocolRequest& request) const override;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_SERIALIZER_H_
