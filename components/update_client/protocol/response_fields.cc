#include "components/update_client/protocol/response_fields.h"

#include "base/strings/string_util.h"

namespace update_client {

using Dict = base::Value::Dict;
using List = base::Value::List;

const std::string& StringAt(const Dict& dict, std::string_view key) {
  const std::string* const found = dict.FindString(key);
  return found ? *found : base::EmptyString();
}

const Dict& DictAt(const Dict& dict, std::string_view key) {
  static const Dict& empty = *new Dict;
  const Dict* const found = dict.FindDict(key);
  return found ? *found : empty;
}

const List& ListAt(const Dict& dict, std::string_view key) {
  static const List& empty = *new List;
  const List* const found = dict.FindList(key);
  return found ? *found : empty;
}

int64_t ToByteCount(double number) {
  return number >= 0 && number < 0x1p53 ? static_cast<int64_t>(number) : 0;
}

int32_t ReadDayNumber(const Dict& response) {
  return DictAt(response, "daystart").FindInt("elapsed_days").value_or(-1);
}

void ReadCohorts(const Dict& app, AppResult& result) {
  if (const std::string* cohort = app.FindString("cohort")) result.cohort = *cohort;
  if (const std::string* name = app.FindString("cohortname")) result.cohort_name = *name;
  if (const std::string* hint = app.FindString("cohorthint")) result.cohort_hint = *hint;
}

void ReadDataItems(const Dict& app, AppResult& result) {
  for (const base::Value& item : ListAt(app, "data"))
    if (const Dict* data = item.GetIfDict())
      result.data.push_back({StringAt(*data, "index"), StringAt(*data, "#text")});
}

void ReadCustomAttributes(const Dict& update_check, AppResult& result) {
  for (const auto [key, value] : update_check)
    if (key.starts_with('_') && value.type() == base::Value::Type::kString)
      result.custom_attributes.emplace(key, value.GetString());
}

}  // namespace update_client
