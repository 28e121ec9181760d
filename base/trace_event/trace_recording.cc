/*
 * Writes trace events as packets of the platform's trace. `TraceRecording` installs `Record` as
 * the listener and starts the trace; `Record` then opens one packet per event and has an
 * `EventWriter` fill it. The writer appends the phase, category and name, and passes itself to the
 * event's `describe` function, which calls back into the overrides for arguments, flows and other
 * details. Source locations, log texts and code addresses are interned: the event holds just an
 * id. Messages nest like brackets, so one that is begun must be ended before fields of its parent
 * can follow.
 */
#include "base/trace_event/trace_recording.h"

#include <utility>

#include "base/core/check.h"
#include "base/core/trace_event.h"
#include "base/trace_event/interned_data.h"
#include "platform/trace/trace_kit.h"

namespace base::trace_event {
namespace {

enum EventField {
  kPhase = 1,
  kCategory = 2,
  kName = 3,
  kObjectId = 4,
  kStartedFlows = 5,
  kPostedFromId = 6,
  kLogMessage = 7,
  // The arguments of an event. If an argument is a dictionary, this is also the field number of the
  // dictionary's entries. So `BeginArgument` can begin an argument as well as an entry.
  kArguments = 8,
  kEndedFlows = 47,
};
// Only `kKey` has an explicit number, and the others count up from it, so `kJson` is 7. A field
// inserted in the middle would renumber all that follow.
enum ArgumentField { kKey = 1, kBool, kUnsigned, kSigned, kDouble, kText, kJson };
enum LogMessageField { kSourceLocationId = 1, kBodyId = 2 };

class EventWriter final : public TraceEventContext {
 public:
  explicit EventWriter(platform::TracePacket& packet) : packet_(packet), out_(packet.event()) {}

  void Write(const PendingTraceEvent& event) {
    out_.AppendVarint(kPhase, static_cast<uint64_t>(event.phase));
    out_.AppendString(kCategory, event.category.name());
    if (event.name) out_.AppendString(kName, event.name);
    event.describe(event.details, *this);
  }

 private:
  // Leaves the message open, so that the caller can add the value. Each call needs a matching
  // `EndMessage`.
  void BeginArgument(const char* key) {
    out_.BeginMessage(kArguments);
    out_.AppendString(kKey, key);
  }
  void AddVarintArgument(const char* key, ArgumentField field, uint64_t value) {
    BeginArgument(key);
    out_.AppendVarint(field, value);
    out_.EndMessage();
  }
  void AddStringArgument(const char* key, ArgumentField field, std::string_view value) {
    BeginArgument(key);
    out_.AppendString(field, value);
    out_.EndMessage();
  }

  // TracedDictionary:
  void AddBool(const char* key, bool value) override { AddVarintArgument(key, kBool, value); }
  void AddUnsigned(const char* key, uint64_t value) override {
    AddVarintArgument(key, kUnsigned, value);
  }
  void AddSigned(const char* key, int64_t value) override {
    // The conversion to `uint64_t` wraps: -7 is written as 2^64 - 7, and a reader of a signed
    // field gets -7 back.
    AddVarintArgument(key, kSigned, value);
  }
  void AddDouble(const char* key, double value) override {
    BeginArgument(key);
    out_.AppendDouble(kDouble, value);
    out_.EndMessage();
  }
  void AddText(const char* key, std::string_view value) override {
    AddStringArgument(key, kText, value);
  }
  void AddJson(const char* key, const TraceValueHolder& value) override {
    std::string json;
    value.AppendAsTraceFormat(&json);
    AddStringArgument(key, kJson, json);
  }
  // The argument stays open until `EndDictionary`. What is added in between becomes an entry,
  // because entries use the field number `kArguments` too.
  void BeginDictionary(const char* key) override { BeginArgument(key); }
  void EndDictionary() override { out_.EndMessage(); }

  // TraceEventContext:
  void SetTime(TimeTicks time) override { packet_.set_time(time); }
  void SetObject(const void* id) override {
    out_.AppendVarint(kObjectId, reinterpret_cast<uintptr_t>(id));
  }
  void StartFlow(TraceFlowId id) override { out_.AppendVarint(kStartedFlows, id.value()); }
  void EndFlow(TraceFlowId id) override { out_.AppendVarint(kEndedFlows, id.value()); }
  void SetPostedFrom(const Location& location) override {
    const uint64_t id = InternedSourceLocation::Get(
        packet_, {location.function_name(), location.file_name(), location.line_number()});
    out_.AppendVarint(kPostedFromId, id);
  }
  void SetLogMessage(const char* file, int line, std::string_view text) override {
    out_.BeginMessage(kLogMessage);
    // There is no function name here, so the null pointer leaves it out of the interned location.
    out_.AppendVarint(kSourceLocationId,
                      InternedSourceLocation::Get(packet_, {nullptr, file, line}));
    out_.AppendVarint(kBodyId, InternedLogMessage::Get(packet_, text));
    out_.EndMessage();
  }
  void BeginSubRecord(TraceSubRecordNumber number) override {
    out_.BeginMessage(static_cast<uint32_t>(number));
  }
  void AddIntegerField(uint32_t field, uint64_t value) override { out_.AppendVarint(field, value); }
  void AddTextField(uint32_t field, std::string_view text) override {
    out_.AppendString(field, text);
  }
  void AddCodeAddressField(uint32_t field, uintptr_t address) override {
    // An address without an id leaves the field unset.
    if (const auto id = InternedUnsymbolizedSourceLocation::Get(packet_, address))
      out_.AppendVarint(field, *id);
  }
  void EndSubRecord() override { out_.EndMessage(); }

  platform::TracePacket& packet_;
  platform::ProtoWriter& out_;
};

void Record(const PendingTraceEvent& event) {
  platform::TracePacket packet;
  // `describe` runs only inside `Write`, so an event without a valid packet isn't formatted at
  // all.
  if (packet.is_valid()) EventWriter(packet).Write(event);
}

}  // namespace

TraceRecording::TraceRecording(const std::vector<std::string_view>& categories, size_t max_bytes) {
  // The listener comes first, so that it is in place for the first event of the new trace.
  SetTraceListener(&Record);
  CHECK(platform::StartTrace(categories, max_bytes));
}

std::string TraceRecording::Stop() {
  // A second call, such as the destructor's after an explicit `Stop`, must not reach `StopTrace`:
  // by then another recording may be running.
  return std::exchange(is_stopped_, true) ? std::string() : platform::StopTrace();
}

}  // namespace base::trace_event
