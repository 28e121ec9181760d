#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_PARSER_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_PARSER_H_

#include <string>
#include <string_view>

#include "components/update_client/protocol/protocol_response.h"

namespace update_client {

// Reads responses to update checks. Not thread-safe.
class ProtocolParser {
 public:
  virtual ~ProtocolParser() = default;

  // Reads a response and replaces `results` with its content. Returns false if the response as a
  // whole is invalid. If only an application in it is invalid, that application is left out.
  bool Parse(std::string_view response);

  const ParseResults& results() const { return results_; }

  // Returns messages about errors in the response, separated by "\r\n". They are meant for logs,
  // and don't cover all errors.
  const std::string& errors() const { return errors_; }

 protected:
  void ParseError(std::string_view message);

 private:
  virtual bool ParseJson(std::string_view response, ParseResults* results) = 0;

  ParseResults results_;
  std::string errors_;
};

// Reads responses of the protocol versions 4.0 and 3.1, whichever version the request had.
class ProtocolParserJson : public ProtocolParser {
 private:
  bool ParseJson(std::string_view response, ParseResults* results) override;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_PARSER_H_
