#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_RESPONSE_FIELDS_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_RESPONSE_FIELDS_H_

#include <stdint.h>

#include <string>
#include <string_view>

#include "base/values/values.h"
#include "components/update_client/protocol/protocol_response.h"

// What the readers of the two layouts share. A value of an unexpected type counts as missing.
namespace update_client {

// Keeps a web page from running an answer as a script.
inline constexpr std::string_view kSecureJsonPrefix = ")]}'";

// What stands at the key, or an empty one.
const std::string& StringAt(const base::Value::Dict& dict, std::string_view key);
const base::Value::Dict& DictAt(const base::Value::Dict& dict, std::string_view key);
const base::Value::List& ListAt(const base::Value::Dict& dict, std::string_view key);

// The whole part of `number` if that can be an exact count of bytes, otherwise 0.
int64_t ToByteCount(double number);

// -1 if there is none.
int32_t ReadDayNumber(const base::Value::Dict& response);

void ReadCohorts(const base::Value::Dict& app, AppResult& result);
void ReadDataItems(const base::Value::Dict& app, AppResult& result);
void ReadCustomAttributes(const base::Value::Dict& update_check, AppResult& result);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_RESPONSE_FIELDS_H_
