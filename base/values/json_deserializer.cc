#include "base/values/json_deserializer.h"

#include "base/files/file_util.h"
#include "base/values/json_reader.h"

namespace base {
namespace {

std::unique_ptr<Value> Fail(JsonDeserializerError error, std::string message, int* error_code,
                            std::string* error_message) {
  if (error_code) *error_code = error;
  if (error_message) *error_message = std::move(message);
  return nullptr;
}

}  // namespace

std::unique_ptr<Value> JSONStringValueDeserializer::Deserialize(int* error_code,
                                                                std::string* error_message) {
  auto result = JSONReader::ReadWithError(json_, options_);
  if (auto* error = std::get_if<JSONReader::Error>(&result))
    return Fail(kJsonErrorInvalidFormat, std::move(error->message), error_code, error_message);
  return std::make_unique<Value>(std::get<Value>(std::move(result)));
}

std::unique_ptr<Value> JSONFileValueDeserializer::Deserialize(int* error_code,
                                                              std::string* error_message) {
  last_read_size_ = 0;
  std::string json;
  File file(path_, File::FLAG_OPEN | File::FLAG_READ);
  // A caller that gets this error may create the file, and would overwrite one that exists. So the
  // error is returned only if the file certainly doesn't exist. If the file just can't be opened,
  // the caller gets the error below.
  if (file.error_details() == File::FILE_ERROR_NOT_FOUND ||
      file.error_details() == File::FILE_ERROR_NOT_A_DIRECTORY) {
    return Fail(kJsonErrorNoSuchFile, "File doesn't exist.", error_code, error_message);
  }
  if (!file.IsValid() || !ReadToEnd(file, SIZE_MAX, json))
    return Fail(kJsonErrorCannotReadFile, "Can't read file.", error_code, error_message);
  last_read_size_ = json.size();
  return JSONStringValueDeserializer(json, options_).Deserialize(error_code, error_message);
}

}  // namespace base
