#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_HANDLER_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_HANDLER_H_

#include <memory>

#include "components/update_client/protocol/protocol_parser.h"
#include "components/update_client/protocol/protocol_serializer.h"

namespace update_client {

// Creates the objects that write requests to the update server and read its responses.
class ProtocolHandlerFactory {
 public:
  virtual ~ProtocolHandlerFactory() = default;
  virtual std::unique_ptr<ProtocolParser> CreateParser() const = 0;
  virtual std::unique_ptr<ProtocolSerializer> CreateSerializer() const = 0;
};

class ProtocolHandlerFactoryJson : public ProtocolHandlerFactory {
 public:
  std::unique_ptr<ProtocolParser> CreateParser() const override {
    return std::make_unique<ProtocolParserJson>();
  }
  std::unique_ptr<ProtocolSerializer> CreateSerializer() const override {
    return std::make_unique<ProtocolSerializerJson>();
  }
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_HANDLER_H_
