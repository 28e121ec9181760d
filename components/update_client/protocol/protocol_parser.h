#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_PARSER_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_PARSER_H_

#include <string>
#include <string_view>

#include "components/update_client/protocol/protocol_response.h"

namespace update_client {

// Reads answers to update checks. Used by one sequence at a time.
class ProtocolParser {
 public:
  virtual ~ProtocolParser() = default;

  // Forgets the last answer and reads this one. False if it is of no use as a whole. A malformed
  // application is only left out.
  bool Parse(std::string_view response);

  const ParseResults& results() const { return results_; }

  // What was wrong with the answer or with its applications, for people; "\r\n" between messages.
  const std::string& errors() const { return errors_; }

 protected:
  void ParseError(std::string_view message);

 private:
  virtual bool ParseJson(std::string_view response, ParseResults* results) = 0;

  ParseResults results_;
  std::string errors_;
};

// Understands the layouts of "4.0" and "3.1", whichever the request had.
class ProtocolParserJson : public ProtocolParser {
 private:
  bool ParseJson(std::string_view response, ParseResults* results) override;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_PARSER_H_
