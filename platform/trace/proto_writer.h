#ifndef PLATFORM_TRACE_PROTO_WRITER_H_
#define PLATFORM_TRACE_PROTO_WRITER_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Writes the fields of one protobuf message, in the order of the calls.
class ProtoWriter {
 public:
  // `value` can also be a boolean, an enumerator or a signed number.
  void AppendVarint(uint32_t field, uint64_t value);
  void AppendDouble(uint32_t field, double value);
  // `value` can also be a nested message that is already serialized.
  void AppendString(uint32_t field, std::string_view value);

  // The fields that are appended between these two calls belong to a nested message.
  void BeginMessage(uint32_t field);
  void EndMessage();

  // Returns the written message. All nested messages must have been ended.
  std::string_view bytes() const;
  void Clear();

 private:
  std::string bytes_;
  // The positions in `bytes_` at which the contents of the unfinished nested messages begin.
  std::vector<size_t> open_messages_;
};

}  // namespace platform

#endif  // PLATFORM_TRACE_PROTO_WRITER_H_
