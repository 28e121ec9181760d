#ifndef BASE_VALUES_JSON_DESERIALIZER_H_
#define BASE_VALUES_JSON_DESERIALIZER_H_

#include <stddef.h>

#include <memory>
#include <string>
#include <string_view>

#include "base/files/file_path.h"
#include "base/values/values.h"

namespace base {

// The error codes of `ValueDeserializer::Deserialize`.
enum JsonDeserializerError {
  kJsonErrorInvalidFormat = 1,
  kJsonErrorCannotReadFile = 1001,  // The file is there, but can't be opened or read.
  kJsonErrorNoSuchFile = 1003,
};

// A source from which a `Value` can be read.
class ValueDeserializer {
 public:
  virtual ~ValueDeserializer() = default;

  // Returns null after an error, and describes the error in `error_code` and `error_message`.
  // Either pointer may be null. Neither variable is changed on success.
  virtual std::unique_ptr<Value> Deserialize(int* error_code, std::string* error_message) = 0;
};

// Reads JSON text, which must outlive this object. `options` are `JsonReadOptions`.
class JSONStringValueDeserializer : public ValueDeserializer {
 public:
  JSONStringValueDeserializer(std::string_view json, int options)
      : json_(json), options_(options) {}

  std::unique_ptr<Value> Deserialize(int* error_code, std::string* error_message) override;

 private:
  const std::string_view json_;
  const int options_;
};

// Reads a JSON file. `options` are `JsonReadOptions`. `Deserialize` blocks while it reads the file.
class JSONFileValueDeserializer : public ValueDeserializer {
 public:
  JSONFileValueDeserializer(const FilePath& path, int options) : path_(path), options_(options) {}

  std::unique_ptr<Value> Deserialize(int* error_code, std::string* error_message) override;

  // Returns the size of the file that the last `Deserialize` read, even if the file wasn't valid
  // JSON. Returns 0 if the file couldn't be read.
  size_t LastReadSize() const { return last_read_size_; }

 private:
  const FilePath path_;
  const int options_;
  size_t last_read_size_ = 0;
};

}  // namespace base

#endif  // BASE_VALUES_JSON_DESERIALIZER_H_
