#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_RESPONSE_FIELDS_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_RESPONSE_FIELDS_H_

#include <stdint.h>

#include <string>
#include <string_view>

#include "base/values/values.h"
#include "components/update_client/protocol/protocol_response.h"

// Functions that the parsers of both protocol versions use. They treat a value of an unexpected
// type as missing.
namespace update_client {

// Each response begins with this prefix. It prevents web pages from running a response as a script.
inline constexpr std::string_view kSecureJsonPrefix = ")]}'";

// Each of these functions returns the value at `key`, or an empty value if there is none.
const std::string& StringAt(const base::Value::Dict& dict, std::string_view key);
const base::Value::Dict& DictAt(const base::Value::Dict& dict, std::string_view key);
const base::Value::List& ListAt(const base::Value::Dict& dict, std::string_view key);

// Returns `number` without its fraction. Returns 0 if the number is negative or so large (2^53)
// that a double can't hold every integer.
int64_t ToByteCount(double number);

// Returns the server's number of the current day, or -1 if the response has none.
int32_t ReadDayNumber(const base::Value::Dict& response);

void ReadCohorts(const base::Value::Dict& app, AppResult& result);
void ReadDataItems(const base::Value::Dict& app, AppResult& result);
void ReadCustomAttributes(const base::Value::Dict& update_check, AppResult& result);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_RESPONSE_FIELDS_H_
