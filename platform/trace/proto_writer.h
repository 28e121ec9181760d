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
  // Also for booleans, enumerators and signed numbers.
  void AppendVarint(uint32_t field, uint64_t value);
  void AppendDouble(uint32_t field, double value);
  // Also for a message that is written already.
  void AppendString(uint32_t field, std::string_view value);

  // What is appended between the two belongs to a nested message.
  void BeginMessage(uint32_t field);
  void EndMessage();

  // Every nested message must have ended.
  std::string_view bytes() const;
  void Clear();

 private:
  std::string bytes_;
  // Where the contents of the unfinished messages begin.
  std::vector<size_t> open_messages_;
};

}  // namespace platform

#endif  // PLATFORM_TRACE_PROTO_WRITER_H_
