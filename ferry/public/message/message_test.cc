/*
 * Tests messages, the header validator, error reports and connection groups. Many tests write a
 * message by hand as 32-bit words, send it through a pipe and read it back, so that the validator
 * can be given broken headers. Word n is at byte 4n: word 0 is the header's size, 1 its version, 8
 * the payload pointer and 10 the pointer to the interface ids. Pointers count from their own
 * position.
 */
#include "ferry/public/message/message.h"

#include <gmock/gmock.h>

#include <string>
#include <string_view>

#include "base/diagnostics/crash_key.h"
#include "ferry/public/message/test_support.h"
#include "ferry/public/message/validation.h"
#include "testing/output.h"

namespace ferry::test {
namespace {

using MessageTest = IpcTest;
using testing::HasSubstr;

TEST_F(MessageTest, KeepsItsBytesAndHandlesWhileItGrows) {
  Message message(5, kFlagExpectsResponse);
  message.set_request_id(9);
  Words payload;
  // Both sizes are rounded up to 8 bytes, so each step adds the words i and 0. The 4000 bytes were
  // not reserved, so the buffer has to grow.
  for (uint32_t i = 0; i < 500; ++i) {
    message.Store(message.Allocate(i % 2 ? 4 : 1), i);
    payload = payload + Words{i, 0};
  }
  MessagePipe carried, pipe;
  // An invalid handle takes no slot, so the next one gets index 0.
  EXPECT_EQ(message.SerializeHandle({}), kEncodedInvalidHandle);
  EXPECT_EQ(message.SerializeHandle(std::move(carried.handle0)), 0u);
  EXPECT_EQ(message.GetTraceId() >> 32, 5u);

  FerryWriteMessage(pipe.handle0.get(), message.TakeFerryMessage().release(), nullptr);
  EXPECT_TRUE(message.IsNull());
  EXPECT_FALSE(IsPeerClosed(carried.handle1));
  EXPECT_EQ(ReadWords(pipe.handle1), Header(5, kFlagExpectsResponse, 9) + payload);
  // `ReadWords` drops the attached handle, which closes this pipe's other end.
  EXPECT_TRUE(IsPeerClosed(carried.handle1));
}

TEST_F(MessageTest, OneOfKnownSizeNeverMovesAndNumbersFurtherHandlesOn) {
  std::vector<ScopedHandle> handles;
  handles.push_back(MessagePipe().handle0);
  // Reserves 4008 bytes for the payload and 4008 for the ids (8 + 999 * 4 = 4004, rounded up).
  // Both allocations below fit, so the header's address must not change.
  Message message(5, 0, /*payload_size=*/4001, /*interface_id_count=*/999, &handles);
  EXPECT_TRUE(handles.empty());
  const uint8_t* const header = message.bytes().data();
  EXPECT_EQ(message.Allocate(4001), sizeof(MessageHeader));
  message.Allocate(kObjectHeaderSize + 999 * sizeof(InterfaceId));
  EXPECT_EQ(message.bytes().data(), header);
  EXPECT_EQ(message.SerializeHandle(MessagePipe().handle0), 1u);
}

TEST_F(MessageTest, GivesEachHandleOutOnce) {
  Message message = Received(BytesOf(Header(0)), 2);
  EXPECT_TRUE(message.DeserializeHandle(1));
  EXPECT_FALSE(message.DeserializeHandle(1));
  EXPECT_FALSE(message.DeserializeHandle(kEncodedInvalidHandle));
  EXPECT_DEATH(message.DeserializeHandle(2), "");
}

TEST_F(MessageTest, EndsTheProcessRatherThanWriteBeyondItsBuffer) {
  EXPECT_DEATH(Message(0, 0).Allocate(uint64_t{1} << 32), "");
  // Rounding this size up to a multiple of 8 would wrap to 0, so the limit must be checked first.
  EXPECT_DEATH(Message(0, 0).Allocate(UINT64_MAX - 3), "");
  EXPECT_DEATH(Received(BytesOf(Header(0))).Allocate(8), "");
}

Words With(Words words, size_t index, uint32_t value) {
  words.at(index) = value;
  return words;
}

TEST_F(MessageTest, SoundHeadersOfAnyVersionTellWhereThePayloadIs) {
  const Words payload = {8, 0};
  // Versions 0 and 1 have the payload right after the header. Version 2 has a pointer to it: 32 +
  // 16 = 48. A longer header of version 4 is accepted too. In the last two rows the ids pointer
  // leads to 40 + 24 = 64, where an array of no ids or of two ends the payload.
  const struct {
    Words words;
    size_t id_count = 0;
  } kCases[] = {
      {Words{24, 0, 0, 1, kFlagIsSync, 0} + payload},
      {Words{32, 1, 0, 1, kFlagIsResponse, 0, 4, 0} + payload},
      {Words{48, 2, 0, 1, 0, 0, 0, 0, 16, 0, 0, 0} + payload},
      {Header(1) + payload},
      {Words{64, 4, 0, 1, 0, 0, 0, 0, 32, 0, 0, 0, 0, 0, 1, 1} + payload},
      {With(Header(1), 10, 24) + payload + Words{8, 0}},
      {With(Header(1), 10, 24) + payload + Words{16, 2, 1, 0x80000001}, 2},
  };
  for (const auto& [words, id_count] : kCases) {
    Message message = Received(BytesOf(words));
    ASSERT_TRUE(MessageHeaderValidator("").Accept(&message)) << testing::PrintToString(words);
    EXPECT_EQ(message.name(), 1u);
    EXPECT_EQ(PayloadOf(message), payload);
    EXPECT_EQ(message.payload_interface_ids().size(), id_count);
  }
}

TEST_F(MessageTest, BadHeadersAreRefusedAndNamed) {
  const Words sound = Header(1) + Words{8, 0};
  const Words with_ids = With(sound, 10, 24);
  // In word 10, 16 leads to 40 + 16 = 56, where the payload is, and 20 leads to 60, which isn't a
  // multiple of 8. For 0x40000002 ids, the count times 4 would wrap to 8 in 32 bits, and the array
  // size 16 would then seem right. The next row claims three ids, which need 20 bytes, but only 16
  // are there.
  const struct {
    Words words;
    const char* log;
  } kCases[] = {
      {{}, "ILLEGAL_MEMORY_RANGE"},
      {{24, 0, 0}, "ILLEGAL_MEMORY_RANGE"},
      {{4, 0}, "UNEXPECTED_STRUCT_HEADER"},
      {{8, 0}, "UNEXPECTED_STRUCT_HEADER"},
      {With(sound, 0, 48), "UNEXPECTED_STRUCT_HEADER"},
      {With(sound, 0, 64), "UNEXPECTED_STRUCT_HEADER"},
      {With(With(sound, 0, 48), 1, 4), "UNEXPECTED_STRUCT_HEADER"},
      {{24, 0, 0, 0, 1, 0}, "MESSAGE_HEADER_MISSING_REQUEST_ID"},
      {{24, 0, 0, 0, 2, 0}, "MESSAGE_HEADER_MISSING_REQUEST_ID"},
      {{32, 1, 0, 0, 3, 0, 0, 0}, "MESSAGE_HEADER_INVALID_FLAGS"},
      {With(sound, 8, 0), "UNEXPECTED_NULL_POINTER (null field 5)"},
      {With(sound, 9, 1), "ILLEGAL_POINTER"},
      {With(sound, 8, 16), ""},
      {Header(1), ""},
      {With(sound, 11, 1), "ILLEGAL_POINTER"},
      {With(sound, 10, 16), "ILLEGAL_MEMORY_RANGE"},
      {With(sound, 10, 20) + Words{8, 0}, "MISALIGNED_OBJECT"},
      {with_ids, "ILLEGAL_MEMORY_RANGE"},
      {with_ids + Words{12, 2, 1, 2}, "UNEXPECTED_ARRAY_HEADER"},
      {with_ids + Words{16, 0x40000002, 1, 2}, "UNEXPECTED_ARRAY_HEADER"},
      {with_ids + Words{20, 3, 1, 2}, "ILLEGAL_MEMORY_RANGE"},
      {with_ids + Words{16, 2, 1, 0}, "ILLEGAL_INTERFACE_ID"},
      {with_ids + Words{16, 2, 0xFFFFFFFF, 1}, "ILLEGAL_INTERFACE_ID"},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(testing::PrintToString(row.words));
    Message message = Received(BytesOf(row.words));
    // An empty `log` matches any output, so such a row checks just the refusal.
    EXPECT_THAT(
        testing::StderrOf([&] { EXPECT_FALSE(MessageHeaderValidator("").Accept(&message)); }),
        HasSubstr(*row.log ? std::string("Invalid message: VALIDATION_ERROR_") + row.log : ""));
  }
}

// The first error report allocates a crash key, so crash keys must be initialized before that.
[[maybe_unused]] const bool kHasCrashKeys = (base::InitializeCrashKeys(), true);

// Walks the list of crash keys to find the header's bytes. Returns an empty string while no such
// key has a value.
std::string HeaderInCrashReports() {
  std::string value;
  for (const auto* key = base::CrashKeyString::First(); key; key = key->next()) {
    if (key->name() != std::string_view("ferry-message-header-bytes")) continue;
    for (uint32_t i = 0; i < key->length(); ++i) value += key->at(i);
  }
  return value;
}

TEST_F(MessageTest, TheCoreIsToldWhoRefusedABadMessage) {
  // The handler is a plain function pointer and can't capture, so the strings it fills are static.
  static std::string& told = *new std::string;
  static std::string& header = *new std::string;
  FerrySetDefaultProcessErrorHandler(
      [](const ProcessErrorDetails* details) {
        told.assign(details->text, details->text_length);
        // Must be copied during the call, since the key is empty again after the report.
        header = HeaderInCrashReports();
      },
      nullptr);
  Message message = Received(BytesOf(Header(4) + Words{8, 0}));
  testing::StderrOf([&] {
    ValidationContext context(&message, "a.B", ValidationContext::ValidatorType::kResponse);
    ReportFieldError(context, ValidationError::kUnexpectedInvalidHandle, 2);
    EXPECT_THAT(told, HasSubstr("Validation failed for a.B response "
                                "[VALIDATION_ERROR_UNEXPECTED_INVALID_HANDLE (invalid field 2)]"));
    // These are the first 24 bytes in memory order, lowest byte first: size 56 is 38000000,
    // version 3 is 03000000, and name 4 is the fourth group.
    EXPECT_EQ(header, "380000000300000000000000040000000000000000000000");
    ReportMessageDeserializationError(&message, ValidationError::kDeserializationFailed, "a.B", 4,
                                      /*is_response=*/true);
    EXPECT_THAT(told, HasSubstr("for a.B.4  response [VALIDATION_ERROR_DESERIALIZATION_FAILED]"));

    Message short_message = Received(BytesOf({24, 0xAB}));
    EXPECT_FALSE(MessageHeaderValidator("").Accept(&short_message));
    // The message has just 8 bytes, so the value is marked as incomplete. The size 24 shows as
    // 18000000.
    EXPECT_EQ(header, "<incomplete>18000000AB000000");
    EXPECT_EQ(HeaderInCrashReports(), "");
  });
  FerrySetDefaultProcessErrorHandler(nullptr, nullptr);
}

using ConnectionGroupTest = IpcTest;

TEST_F(ConnectionGroupTest, IsBusyWhileItHasStrongReferencesOrChildren) {
  int idle = 0;
  const auto runner = base::SequencedTaskRunner::GetCurrentDefault();
  const ConnectionGroup::Ref group = ConnectionGroup::Create(Count(&idle), runner);
  const ConnectionGroup::Ref weak = group.WeakCopy();
  EXPECT_TRUE(group.HasZeroRefs());

  ConnectionGroup::Ref strong = weak;
  int child_idle = 0;
  ConnectionGroup::Ref child = ConnectionGroup::Create(Count(&child_idle), runner);
  child.SetParentGroup(std::move(strong));
  // From here on, the child alone keeps the group busy.
  strong.reset();
  RunUntilIdle();
  EXPECT_FALSE(group.HasZeroRefs());
  EXPECT_EQ(idle, 0);

  child.reset();
  EXPECT_TRUE(group.HasZeroRefs());
  // The callback doesn't run inside `reset`, but later as a task.
  EXPECT_EQ(idle, 0);
  RunUntilIdle();
  EXPECT_EQ(idle, 1);
  // The child had no strong references, and dropping it doesn't count as becoming idle.
  EXPECT_EQ(child_idle, 0);
}

}  // namespace
}  // namespace ferry::test
