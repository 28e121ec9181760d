/*
 * Encodes values into messages and decodes them again, to check the exact bytes of the format and
 * what a receiver refuses. `Encode` lays out its arguments as the fields of one struct, and
 * `Decode` checks and reads them. `ThereAndBack` joins the two for one value, while `Accepts`
 * drops the values and keeps the verdict. Expected payloads are lists of 32-bit words, in which a
 * pointer is the distance in bytes from its own position to its target.
 */
#include "ferry/public/wire/wire.h"

#include <fcntl.h>
#include <gmock/gmock.h>

#include <random>

#include "ferry/public/message/test_support.h"
#include "ferry/public/wire/test_types.h"
#include "ferry/public/wire/url_type.h"
#include "testing/output.h"

namespace ferry::test {
namespace {

using WireTest = IpcTest;
using testing::HasSubstr;

template <typename... Types>
Message Encode(wire::Plain<Types>... values) {
  return MakeMessage(0, 0, wire::kLayoutOf<Types...>, {&values...});
}

template <typename... Types>
bool Decode(Message& message, wire::Plain<Types>&... values) {
  if (!MessageHeaderValidator("").Accept(&message)) return false;
  ValidationContext context(&message, "");
  // The order matters: `ReadPayload` runs only on a payload that has passed validation.
  return wire::ValidateRecord(wire::kLayoutOf<Types...>, message.payload(), context) &&
         ReadPayload(message, wire::kLayoutOf<Types...>, {&values...});
}

template <typename T>
T ThereAndBack(T value) {
  Message message = Encode<T>(std::move(value));
  T back{};
  EXPECT_TRUE(Decode<T>(message, back));
  return back;
}

TEST_F(WireTest, EveryTypeArrivesAsItWasSent) {
  EXPECT_TRUE(ThereAndBack(Sample()) == Sample());
  EXPECT_TRUE(ThereAndBack(Everything()) == Everything());
  const Everything absent = {.maybe_number = std::nullopt, .maybe_text = std::nullopt};
  EXPECT_TRUE(ThereAndBack(absent) == absent);
}

TEST_F(WireTest, AMessageIsSizedExactlyBeforeItIsWritten) {
  Everything sample = Sample();
  EXPECT_EQ(wire::MeasureRecord(wire::kLayoutOf<Everything>, {&sample}),
            Encode<Everything>(Sample()).payload_num_bytes());
}

TEST_F(WireTest, FieldsTakeTheFirstFreePlace) {
  // Later small fields fill the gaps before larger ones. After the 8-byte struct header, byte 8
  // collects bits: bit 0 is the first `bool`, bits 1 and 2 say that the optional is present and
  // false, and bit 3 is the last `bool`, which gives 0b1011. 0x56 takes byte 9, 0x1234 bytes 10
  // and 11, the enumeration bytes 12 to 15, and -2 bytes 16 to 23.
  EXPECT_EQ(PayloadOf(Encode<bool, int64_t, uint16_t, std::optional<bool>, Color, bool, uint8_t>(
                true, -2, 0x1234, false, Color::kBlue, true, 0x56)),
            (Words{24, 0, 0x1234'56'00 | 0b1011, 1, 0xFFFFFFFE, 0xFFFFFFFF}));
  // The pointer at byte 8 holds 24 and leads to the array at byte 32. The union lies inline at
  // byte 16, with size 16 and tag 1, and its pointer at byte 24 leads to the struct at byte 48.
  // The array's size of 9 is its header and one byte of bits, without the padding.
  EXPECT_EQ(PayloadOf(Encode<std::vector<bool>, Choice>({true, false, true}, Inner(true))),
            (Words{32, 0, 24, 0, 16, 1, 24, 0, /**/ 9, 3, 0b101, 0, /**/ 16, 0, 1, 0}));
  EXPECT_EQ(
      PayloadOf(Encode<std::map<int8_t, int32_t>>({{1, 10}, {2, 20}})),
      (Words{16, 0, 8, 0, /**/ 24, 0, 16, 0, 24, 0, /**/ 10, 2, 0x0201, 0, /**/ 16, 2, 10, 20}));
  // An absent handle is written as 0xFFFFFFFF and uses up no index, so the pipe of the remote is
  // handle 0.
  EXPECT_EQ(PayloadOf(Encode<std::optional<ScopedHandle>, PendingRemote<void>>(
                std::nullopt, PendingRemote<void>(MessagePipe().handle0, 6))),
            (Words{24, 0, 0xFFFFFFFF, 0, 0, 6}));
}

TEST_F(WireTest, OlderAndNewerDeclarationsUnderstandEachOther) {
  int32_t first = 0;
  bool second = false;
  std::optional<std::string> third;

  Message older = Encode<int32_t>(4);
  // Sets the bit at which `second` would be. It must be ignored: the message has version 0, and
  // `second` was added in version 1.
  older.Store<uint32_t>(sizeof(MessageHeader) + 12, 1);
  ASSERT_TRUE((Decode<int32_t, Since<1, bool>, Since<3, std::optional<std::string>>>(
      older, first, second, third)));
  EXPECT_EQ(std::tie(first, second, third), std::tuple(4, false, std::nullopt));

  Message newer = Encode<int32_t, Since<1, bool>, Since<3, std::string>>(5, true, "new");
  // The version of a message is the highest `Since` among its fields. A receiver that knows only
  // version 1 accepts the larger struct and ignores the text.
  EXPECT_EQ(PayloadOf(newer).at(1), 3u);
  ASSERT_TRUE((Decode<int32_t, Since<1, bool>>(newer, first, second)));
  EXPECT_EQ(std::tie(first, second), std::tuple(5, true));
}

TEST_F(WireTest, UnlistedValuesOfAnEnumerationBecomeItsFallback) {
  EXPECT_EQ(ThereAndBack(Mood::kUnlisted), Mood::kUnknown);
  Message message = Encode<uint32_t>(2);
  Mood mood = Mood::kGood;
  ASSERT_TRUE(Decode<Mood>(message, mood));
  EXPECT_EQ(mood, Mood::kUnknown);
  EXPECT_DEATH(Encode<Color>(Color::kUnlisted), "");
}

template <typename... Types>
bool Accepts(Message& message) {
  // `Decode` needs variables to write to, and the parameters of this lambda provide one for each
  // type.
  return [&](wire::Plain<Types>... values) {
    return Decode<Types...>(message, values...);
  }(wire::Plain<Types>()...);
}

// The log must name the reason for each refusal. If the receiver knows a struct's version, the
// size must match exactly: an `int64_t` in version 0 needs 16 bytes, so 8 and 24 both fail. A
// newer version may be larger but not smaller, so {8, 1} fails too.
TEST_F(WireTest, MalformedPayloadsAreRefusedAndNamed) {
  using std::string;
  using Versioned = Since<2, int64_t>;
  const Words pointer = {16, 0, 8, 0};
  // 0x20000001 elements of 8 bytes take 0x100000008 bytes. Cut to 32 bits and with the header
  // added, that would match the stated 16, so the size must be computed without wrapping. Nine
  // bits need two bytes, so an array size of 9 is too small for them. In {24, 0, 16, 0, 8, 0, 8,
  // 0} both strings point to byte 24, but objects can't be shared. Handle indices must be below 2,
  // the number of attached handles, and must increase.
  const struct {
    bool (*accepts)(Message&);
    Words payload;
    const char* log;
  } kCases[] = {
      {Accepts<int64_t>, {8, 0}, "UNEXPECTED_STRUCT_HEADER"},
      {Accepts<int64_t>, {8, 1}, "UNEXPECTED_STRUCT_HEADER"},
      {Accepts<int64_t>, {24, 0, 0, 0, 0, 0}, "UNEXPECTED_STRUCT_HEADER"},
      {Accepts<int64_t>, {16, 0, 0}, "ILLEGAL_MEMORY_RANGE"},
      {Accepts<Versioned>, {16, 1, 0, 0}, "UNEXPECTED_STRUCT_HEADER"},
      {Accepts<Versioned>, {8, 2}, "UNEXPECTED_STRUCT_HEADER"},
      {Accepts<bool, string>, {24, 0, 0, 0, 0, 0}, "UNEXPECTED_NULL_POINTER (null field 2)"},
      {Accepts<string>, {16, 0, 8, 1}, "ILLEGAL_POINTER"},
      {Accepts<string>, {16, 0, 12, 0, 0, 8, 0, 0}, "MISALIGNED_OBJECT"},
      {Accepts<string>, {16, 0, 16, 0, 8, 0}, "ILLEGAL_MEMORY_RANGE"},
      {Accepts<string>, pointer + Words{8, 1, 0, 0}, "UNEXPECTED_ARRAY_HEADER"},
      {Accepts<string>, pointer + Words{17, 9, 0, 0}, "ILLEGAL_MEMORY_RANGE"},
      {Accepts<string, string>, {24, 0, 16, 0, 8, 0, 8, 0}, "ILLEGAL_MEMORY_RANGE"},
      {Accepts<std::vector<int64_t>>, pointer + Words{16, 0x20000001, 0, 0},
       "UNEXPECTED_ARRAY_HEADER"},
      {Accepts<std::vector<bool>>, pointer + Words{9, 9, 0, 0}, "UNEXPECTED_ARRAY_HEADER"},
      {Accepts<std::array<int32_t, 1>>, pointer + Words{16, 2, 0, 0},
       "UNEXPECTED_ARRAY_HEADER (fixed-size array has wrong number of elements: array size - 2; "
       "expected size - 1)"},
      {Accepts<std::vector<string>>, pointer + Words{16, 1, 0, 0},
       "UNEXPECTED_NULL_POINTER (null in array expecting valid pointers: array size - 1; index - "
       "0)"},
      {Accepts<ScopedHandle>,
       {16, 0, 0xFFFFFFFF, 0},
       "UNEXPECTED_INVALID_HANDLE (invalid field 1)"},
      {Accepts<ScopedHandle>, {16, 0, 2, 0}, "ILLEGAL_HANDLE"},
      {Accepts<ScopedHandle, ScopedHandle>, {16, 0, 1, 0}, "ILLEGAL_HANDLE"},
      {Accepts<ScopedHandle, ScopedHandle>, {16, 0, 1, 1}, "ILLEGAL_HANDLE"},
      {Accepts<Color>, {16, 0, 2, 0}, "UNKNOWN_ENUM_VALUE"},
      {Accepts<std::vector<Color>>, pointer + Words{16, 2, 0, 2}, "UNKNOWN_ENUM_VALUE"},
      {Accepts<Choice>, {24, 0, 0, 0, 0, 0}, "UNEXPECTED_NULL_POINTER (null field 1)"},
      {Accepts<Choice>, {24, 0, 16, 4, 0, 0}, "UNKNOWN_UNION_TAG"},
      {Accepts<Choice>, {24, 0, 16, 2, 0, 0}, "UNEXPECTED_NULL_POINTER (null field 3)"},
      {Accepts<Choice>, {24, 0, 16, 1, 0, 0}, "UNEXPECTED_NULL_POINTER (null field 2)"},
      {Accepts<Choice>, {24, 0, 16, 1, 8, 0, 12, 0, 0, 0}, "ILLEGAL_MEMORY_RANGE"},
      {Accepts<Choice>, {24, 0, 16, 1, 8, 0, 16, 0}, "ILLEGAL_MEMORY_RANGE"},
      {Accepts<std::map<int32_t, int32_t>>, pointer + Words{24, 0, 16, 0, 24, 0, 12, 1, 5, 0, 8, 0},
       "DIFFERENT_SIZED_ARRAYS_IN_MAP"},
      {Accepts<std::map<int32_t, int32_t>>, pointer + Words{24, 0, 16, 0, 16, 0, 8, 0, 12, 1, 5, 0},
       "DIFFERENT_SIZED_ARRAYS_IN_MAP"},
      {Accepts<std::map<int32_t, int32_t>>,
       pointer + Words{24, 0, 16, 0, 24, 0, 16, 2, 5, 5, 16, 2, 1, 2}, "DESERIALIZATION_FAILED"},
      {Accepts<GURL>, pointer + pointer + Words{9, 1, 'x', 0}, "DESERIALIZATION_FAILED"},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(testing::PrintToString(row.payload));
    Message message = Received(BytesOf(Header(0) + row.payload), 2);
    EXPECT_THAT(testing::StderrOf([&] { EXPECT_FALSE(row.accepts(message)); }),
                HasSubstr(string("Invalid message: VALIDATION_ERROR_") + row.log));
  }
}

TEST_F(WireTest, NestingIsLimited) {
  // Each tree adds two levels: its struct, and the array of its children.
  Tree tree;
  // 100 nested trees make 200 levels and are accepted. One more makes 202.
  for (int i = 1; i < 100; ++i) tree = Tree{"", {std::move(tree)}};
  Message deepest = Encode<Tree>(tree);
  EXPECT_TRUE(Accepts<Tree>(deepest));
  Message too_deep = Encode<Tree>(Tree{"", {tree}});
  EXPECT_THAT(testing::StderrOf([&] { EXPECT_FALSE(Accepts<Tree>(too_deep)); }),
              HasSubstr("MAX_RECURSION_DEPTH"));
}

TEST_F(WireTest, MutatedMessagesAreRefusedOrReadSoundly) {
  using Handles = std::vector<std::optional<ScopedHandle>>;
  Handles handles(3);
  handles[0] = MessagePipe().handle0;
  handles[2] = MessagePipe().handle0;
  const Message original = Encode<Handles, Everything>(std::move(handles), Sample());

  std::mt19937 random(1);
  int accepted = 0, refused = 0;
  testing::StderrOf([&] {
    for (int round = 0; round < 20000; ++round) {
      std::vector<uint8_t> bytes(original.bytes().begin(), original.bytes().end());
      for (int changes = 1 + random() % 3; changes > 0; --changes) {
        // Three times out of four, the index is rounded down to a multiple of 4, for example 14 to
        // 12. That hits the low byte of a word, where small sizes and offsets are stored.
        uint8_t& byte = bytes[random() % bytes.size() & ~size_t{random() % 4 ? 3u : 0u}];
        // Half of the changes add a multiple of 8 between -16 and 16, which keeps offsets aligned,
        // so that more messages get past the first checks.
        byte = random() % 2 ? random() : byte + 8 * (random() % 5 - 2);
      }
      if (round % 10 == 0) bytes.resize(random() % bytes.size());
      Message message = Received(bytes, 2);
      ++(Accepts<Handles, Everything>(message) ? accepted : refused);
    }
  });
  EXPECT_GT(accepted, 500);
  EXPECT_GT(refused, 500);
}

TEST_F(WireTest, FilesArriveOpen) {
  base::File file = ThereAndBack(base::File(base::ScopedFD(open("/dev/zero", O_RDWR)), true));
  char byte = 1;
  EXPECT_EQ(file.ReadAtCurrentPos(&byte, 1), 1);
  EXPECT_TRUE(file.async());
  EXPECT_FALSE(ThereAndBack(base::File()).IsValid());

  EXPECT_TRUE(ThereAndBack(ReadOnlyFile{base::File(open("/dev/zero", O_RDONLY))}).file.IsValid());
  // The statement runs in a child process, so `file` is still open here when the next message
  // replaces it.
  EXPECT_DEATH(Encode<ReadOnlyFile>({std::move(file)}), "");

  Message pipe_for_file = Received(BytesOf(Header(0) + Words{16, 0, 8, 0, 16, 0, 0, 0}), 1);
  ASSERT_TRUE(Decode<base::File>(pipe_for_file, file));
  EXPECT_FALSE(file.IsValid());
}

TEST_F(WireTest, UrlsAreCheckedByTheirReceiver) {
  std::string longest = "http://a/";
  longest.resize(kMaxUrlChars, 'x');
  EXPECT_TRUE(ThereAndBack(GURL(longest)).raw_spec() == longest);
  // The sender replaces a URL that is too long with an empty one. Otherwise decoding would fail,
  // because `Read` refuses such a text, as the last line of this test shows.
  EXPECT_EQ(ThereAndBack(GURL(longest + "x")).raw_spec().size(), 0u);
  EXPECT_EQ(ThereAndBack(GURL("http://")).raw_spec(), "");

  GURL url;
  // This has the layout of a URL but skips the sender's checks, so the receiver has to normalize
  // the text itself.
  Message shouted = Encode<Boxed<std::string>>({"HTTP://A"});
  ASSERT_TRUE(Decode<GURL>(shouted, url));
  EXPECT_EQ(url.spec(), "http://a/");
  Message without_text = Encode<BoxedText>({});
  ASSERT_TRUE(Decode<GURL>(without_text, url));
  EXPECT_EQ(url.raw_spec(), "");
  EXPECT_FALSE(UrlStructTraits::Read(longest + "x", &url));
}

}  // namespace
}  // namespace ferry::test
