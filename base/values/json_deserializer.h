#ifndef BASE_VALUES_JSON_DESERIALIZER_H_
#define BASE_VALUES_JSON_DESERIALIZER_H_

#include <stddef.h>

#include <memory>
#include <string>
#include <string_view>

#include "base/files/file_path.h"
#include "base/values/values.h"

namespace base {

// Error codes of Deserialize.
enum JsonDeserializerError {
  kJsonErrorInvalidFormat = 1,
  kJsonErrorCannotReadFile = 1001,  // It exists.
  kJsonErrorNoSuchFile = 1003,
};

// Something that can be read as a value.
class ValueDeserializer {
 public:
  virtual ~ValueDeserializer() = default;

  // Null on an error, which is then described in `error_code` and `error_message`. Both may be
  // null, and neither is touched on success.
  virtual std::unique_ptr<Value> Deserialize(int* error_code, std::string* error_message) = 0;
};

// Reads JSON text, which must outlive this object, with JsonReadOptions.
class JSONStringValueDeserializer : public ValueDeserializer {
 public:
  JSONStringValueDeserializer(std::string_view json, int options)
      : json_(json), options_(options) {}

  std::unique_ptr<Value> Deserialize(int* error_code, std::string* error_message) override;

 private:
  const std::string_view json_;
  const int options_;
};

// Reads a JSON file with JsonReadOptions. Blocks.
class JSONFileValueDeserializer : public ValueDeserializer {
 public:
  JSONFileValueDeserializer(const FilePath& path, int options) : path_(path), options_(options) {}

  std::unique_ptr<Value> Deserialize(int* error_code, std::string* error_message) override;

  // The size of the file that the last Deserialize read, also when it was no JSON; 0 when it
  // could not be read.
  size_t LastReadSize() const { return last_read_size_; }

 private:
  const FilePath path_;
  const int options_;
  size_t last_read_size_ = 0;
};

}  // namespace base

#endif  // BASE_VALUES_JSON_DESERIALIZER_H_
