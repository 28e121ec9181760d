#ifndef FERRY_PUBLIC_MESSAGE_TEST_SUPPORT_H_
#define FERRY_PUBLIC_MESSAGE_TEST_SUPPORT_H_

#include <gtest/gtest.h>
#include <stdint.h>
#include <string.h>

#include <span>
#include <utility>
#include <vector>

#include "base/diagnostics/log_limit.h"
#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "ferry/public/message/message.h"
#include "ferry/public/system/ipc_support.h"
#include "ferry/public/system/message_pipe.h"

// Helpers for tests that write the bytes of messages by hand.
namespace ferry::test {

// Sets up IPC and a task runner for the test's thread. Also resets the log limits, so that invalid
// messages are logged even if earlier tests have logged many.
class IpcTest : public testing::Test {
 protected:
  IpcTest() { base::ResetLogLimitsForTesting(); }

  static void RunUntilIdle() {
    base::RunLoop loop(base::RunLoop::Type::kNestableTasksAllowed);
    loop.QuitWhenIdle();
    loop.Run();
  }

 private:
  IpcSupportThread ipc_;
  base::SingleThreadTaskExecutor executor_;
};

// The bytes of a message as 32-bit numbers. A pointer takes two of them.
using Words = std::vector<uint32_t>;

inline Words operator+(Words first, const Words& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

inline std::span<const uint8_t> BytesOf(const Words& words) {
  return {reinterpret_cast<const uint8_t*>(words.data()), words.size() * 4};
}

inline Words WordsOf(std::span<const uint8_t> bytes) {
  Words words(bytes.size() / 4);
  if (!words.empty()) memcpy(words.data(), bytes.data(), words.size() * 4);
  return words;
}

inline Words PayloadOf(const Message& message) {
  return WordsOf({message.payload(), message.payload_num_bytes()});
}

// Returns a header of version 3. The payload has to follow it directly.
inline Words Header(uint32_t name, uint32_t flags = 0, uint32_t request_id = 0,
                    InterfaceId interface_id = kPrimaryInterfaceId) {
  return {56, 3, interface_id, name, flags, 0, request_id, 0, 24, 0, 0, 0, 0, 0};
}

inline void WriteWords(const ScopedHandle& pipe, const Words& words, ScopedHandle attached = {}) {
  std::vector<ScopedHandle> handles;
  if (attached) handles.push_back(std::move(attached));
  WriteMessageRaw(pipe.get(), BytesOf(words), std::move(handles));
}

// Reads the next message. Returns an empty vector if there is none. The trace nonce and the
// creation time, which vary, are replaced by 0.
inline Words ReadWords(const ScopedHandle& pipe) {
  std::vector<uint8_t> bytes;
  if (ReadMessageRaw(pipe.get(), &bytes) != FerryResult::kOk) return {};
  Words words = WordsOf(bytes);
  words.at(5) = words.at(12) = words.at(13) = 0;
  return words;
}

inline bool IsPeerClosed(const ScopedHandle& pipe) {
  return pipe.QuerySignalsState().satisfied & kSignalPeerClosed;
}

// Returns a received message with these bytes and with `handle_count` handles.
inline Message Received(std::span<const uint8_t> bytes, size_t handle_count = 0) {
  std::vector<ScopedHandle> handles;
  while (handles.size() < handle_count) handles.push_back(MessagePipe().handle0);
  const MessagePipe pipe;
  WriteMessageRaw(pipe.handle0.get(), bytes, std::move(handles));
  FerryMessageHandle read = nullptr;
  EXPECT_EQ(FerryReadMessage(pipe.handle1.get(), nullptr, &read), FerryResult::kOk);
  ScopedMessageHandle object(read);
  return Message::CreateFromMessageHandle(&object);
}

inline base::RepeatingClosure Count(int* count) {
  return base::BindRepeating([count] { ++*count; });
}

}  // namespace ferry::test

#endif  // FERRY_PUBLIC_MESSAGE_TEST_SUPPORT_H_
