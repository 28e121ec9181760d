#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_SERIALIZER_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_SERIALIZER_H_

#include <string>

#include "components/update_client/protocol/protocol_request.h"

namespace update_client {

class ProtocolSerializer {
 public:
  virtual ~ProtocolSerializer() = default;

  // Empty when an event holds something that can't be written.
  virtual std::string Serialize(const ProtocolRequest& request) const = 0;
};

// Writes requests as compact JSON with sorted keys, in the layout of "4.0" or of "3.1".
//
// Attributes stand beside the protocol's own keys. Those of the request replace "protocol",
// "ismachine", "dedup" and "acceptformat" and give way to all others. Those of an application give
// way to "updatecheck", "data", "ping", "packages" and its events, and replace all others.
class ProtocolSerializerJson : public ProtocolSerializer {
 public:
  std::string Serialize(const ProtocolRequest& request) const override;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_SERIALIZER_H_
