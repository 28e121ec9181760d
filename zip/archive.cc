#include "zip/archive.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <bit>

#include "base/core/check.h"

namespace zip {
namespace {

// The records of a zip archive, with the same layout as in the file. These parts stand at the end
// of an archive, in this order:
//
// - the central directory, with a `DirectoryHeader` for each entry
// - a `Zip64End` and a `Zip64Locator`, if the archive has the zip64 format
// - an `End`
// - a comment, which can be empty
static_assert(std::endian::native == std::endian::little);
#pragma pack(push, 1)
struct LocalHeader {
  static constexpr uint32_t kSignature = 0x04034b50;
  uint32_t signature;
  uint16_t version, flags, method, time, date;
  uint32_t checksum, packed_size, size;
  uint16_t name_size, extra_size;
};
struct DirectoryHeader {
  static constexpr uint32_t kSignature = 0x02014b50;
  uint32_t signature;
  uint16_t made_by, version, flags, method, time, date;
  uint32_t checksum, packed_size, size;
  uint16_t name_size, extra_size, comment_size, disk, internal_attributes;
  uint32_t attributes, offset;
};
struct Zip64End {
  static constexpr uint32_t kSignature = 0x06064b50;
  uint32_t signature;
  uint64_t record_size;
  uint16_t made_by, version;
  uint32_t disk, directory_disk;
  uint64_t disk_entry_count, entry_count, directory_size, directory_offset;
};
struct Zip64Locator {
  static constexpr uint32_t kSignature = 0x07064b50;
  uint32_t signature, end_disk;
  uint64_t end_offset;
  uint32_t disk_count;
};
struct End {
  static constexpr uint32_t kSignature = 0x06054b50;
  uint32_t signature;
  uint16_t disk, directory_disk, disk_entry_count, entry_count;
  uint32_t directory_size, directory_offset;
  uint16_t comment_size;
};
struct WindowsTimes {
  uint32_t reserved;
  uint16_t tag, size;
  uint64_t modified;
};
#pragma pack(pop)

constexpr size_t kMaxCommentSize = 0xFFFF;
constexpr size_t kPackedBufferSize = 64 * 1024;

enum Method : uint16_t { kStored = 0, kDeflated = 8 };
enum ExtraField : uint16_t {
  kZip64Sizes = 0x0001,
  kWindowsTimes = 0x000A,
  kUnixTimes = 0x5455,
  kOldUnixTimes = 0x5855,
  kUnicodeName = 0x7075
};

bool ReadAt(int fd, uint64_t offset, std::span<uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t count = TEMP_FAILURE_RETRY(pread(fd, bytes.data(), bytes.size(), offset));
    if (count <= 0) return false;
    bytes = bytes.subspan(count);
    offset += count;
  }
  return true;
}

std::optional<std::string> ReadTextAt(int fd, uint64_t offset, size_t size) {
  std::string text(size, '\0');
  if (!ReadAt(fd, offset, {reinterpret_cast<uint8_t*>(text.data()), size})) return std::nullopt;
  return text;
}

// Moves a number or a record from the front of `bytes` to `*value`. Returns false if `bytes` is too
// short.
template <typename Value>
bool Take(std::string_view& bytes, Value* value) {
  if (bytes.size() < sizeof(Value)) return false;
  bytes.copy(reinterpret_cast<char*>(value), sizeof(Value));
  bytes.remove_prefix(sizeof(Value));
  return true;
}

template <typename Record>
std::optional<Record> RecordAt(std::string_view bytes, size_t offset) {
  Record record;
  if (offset > bytes.size()) return std::nullopt;
  bytes.remove_prefix(offset);
  if (!Take(bytes, &record) || record.signature != Record::kSignature) return std::nullopt;
  return record;
}

template <typename Record>
std::optional<Record> ReadRecord(int fd, uint64_t offset) {
  Record record;
  if (!ReadAt(fd, offset, {reinterpret_cast<uint8_t*>(&record), sizeof(Record)}) ||
      record.signature != Record::kSignature)
    return std::nullopt;
  return record;
}

// Returns the offset of the last `End` in `tail`, which is the last part of the file. Skips an
// `End` whose comment would be longer than the rest of the file. Such an `End` isn't real: its
// bytes stand in the archive's comment.
std::optional<size_t> FindEnd(std::string_view tail) {
  for (size_t at = tail.size(); at-- > 0;) {
    const std::optional<End> end = RecordAt<End>(tail, at);
    if (end && end->comment_size <= tail.size() - at - sizeof(End)) return at;
  }
  return std::nullopt;
}

uint32_t ChecksumOf(std::string_view text) {
  return crc32(0, reinterpret_cast<const Bytef*>(text.data()), text.size());
}

// Converts a Windows time, which counts tenths of microseconds since 1601, to a Unix time.
uint32_t UnixTimeOf(uint64_t windows_time) {
  return static_cast<uint32_t>(windows_time / 10'000'000 - 11'644'473'600);
}

// Reads the values that the entry's header has no room for: sizes of 4 GiB and more, the Unix time
// and the Unicode name.
void ReadExtraFields(std::string_view fields, StoredEntry* entry) {
  uint16_t id = 0, size = 0;
  while (Take(fields, &id) && Take(fields, &size) && size <= fields.size()) {
    std::string_view field = fields.substr(0, size);
    fields.remove_prefix(size);
    uint8_t version = 0, flags = 0;
    uint32_t checksum = 0, last_used = 0, time = 0;
    WindowsTimes times;
    if (id == kZip64Sizes) {
      for (uint64_t* const number : {&entry->size, &entry->packed_size, &entry->offset})
        if (*number == UINT32_MAX) Take(field, number);
    } else if (id == kUnixTimes && Take(field, &flags) && (flags & 1) && Take(field, &time)) {
      entry->unix_time = time;
    } else if (id == kOldUnixTimes && Take(field, &last_used) && Take(field, &time)) {
      entry->unix_time = time;
    } else if (id == kWindowsTimes && Take(field, &times) && times.tag == 1) {
      entry->unix_time = UnixTimeOf(times.modified);
    } else if (id == kUnicodeName && Take(field, &version) && Take(field, &checksum) &&
               version == 1 && checksum == ChecksumOf(entry->name)) {
      entry->name = field;
    }
  }
}

}  // namespace

std::optional<Archive> Archive::Open(int fd) {
  struct stat info;
  if (fstat(fd, &info) != 0) return std::nullopt;
  constexpr off_t kMaxTailSize =
      sizeof(Zip64End) + sizeof(Zip64Locator) + sizeof(End) + kMaxCommentSize;
  const size_t tail_size = std::min(info.st_size, kMaxTailSize);
  const uint64_t tail_start = info.st_size - tail_size;
  const std::optional<std::string> tail = ReadTextAt(fd, tail_start, tail_size);
  const std::optional<size_t> end_at = tail ? FindEnd(*tail) : std::nullopt;
  if (!end_at) return std::nullopt;

  const End end = *RecordAt<End>(*tail, *end_at);
  Archive archive;
  archive.entry_count_ = end.entry_count;
  archive.directory_end_ = tail_start + *end_at;
  uint64_t stated_start = end.directory_offset, stated_end = stated_start + end.directory_size;
  // If `tail` is too short for the two zip64 records, the subtractions wrap around. The offsets are
  // then beyond the end of `tail`, and `RecordAt` returns std::nullopt.
  const size_t locator_at = *end_at - sizeof(Zip64Locator);
  const size_t zip64_at = locator_at - sizeof(Zip64End);
  const auto locator = RecordAt<Zip64Locator>(*tail, locator_at);
  if (const auto zip64 = RecordAt<Zip64End>(*tail, zip64_at); locator && zip64) {
    archive.entry_count_ = zip64->entry_count;
    archive.directory_end_ = tail_start + zip64_at;
    stated_start = zip64->directory_offset;
    stated_end = locator->end_offset;
  }
  if (stated_start > stated_end || stated_end > archive.directory_end_) return std::nullopt;
  archive.start_ = archive.directory_end_ - stated_end;
  archive.directory_start_ = archive.next_ = archive.start_ + stated_start;
  archive.fd_.reset(fcntl(fd, F_DUPFD_CLOEXEC, 0));
  if (!archive.fd_.is_valid()) return std::nullopt;
  return archive;
}

// Many packers store only the lower 16 bits of the number of entries. So the real number is
// `entry_count_` or a higher number with the same lower 16 bits. If `entries_read_` is such a
// number, the archive may still have more entries, so this function also looks for another
// `DirectoryHeader`.
bool Archive::IsAtEnd() const {
  return entries_read_ >= entry_count_ &&
         static_cast<uint16_t>(entries_read_ - entry_count_) == 0 &&
         !(next_ < directory_end_ && ReadRecord<DirectoryHeader>(fd_.get(), next_));
}

std::optional<StoredEntry> Archive::ReadEntry() {
  const auto header = ReadRecord<DirectoryHeader>(fd_.get(), next_);
  if (!header) return std::nullopt;
  const uint64_t name_at = next_ + sizeof(DirectoryHeader);
  next_ = name_at + header->name_size + header->extra_size + header->comment_size;
  const auto text = ReadTextAt(fd_.get(), name_at, header->name_size + header->extra_size);
  if (!text || next_ > directory_end_) return std::nullopt;
  StoredEntry entry = {.name = text->substr(0, header->name_size),
                       .flags = header->flags,
                       .method = header->method,
                       .time = header->time,
                       .date = header->date,
                       .checksum = header->checksum,
                       .packed_size = header->packed_size,
                       .size = header->size,
                       .attributes = header->attributes,
                       .offset = header->offset};
  ReadExtraFields(std::string_view(*text).substr(header->name_size), &entry);
  ++entries_read_;
  return entry;
}

// The traditional encryption of zip archives. It is insecure, but old archives use it.
class EntryData::Cipher {
 public:
  explicit Cipher(std::string_view password) {
    for (const char c : password) Add(c);
  }

  uint8_t Decrypt(uint8_t byte) {
    const uint32_t key = (keys_[2] & 0xFFFF) | 2;
    byte ^= key * (key ^ 1) >> 8;
    Add(byte);
    return byte;
  }

 private:
  static uint32_t AddToChecksum(uint32_t checksum, uint8_t byte) {
    return static_cast<uint32_t>(get_crc_table()[(checksum ^ byte) & 0xFF]) ^ checksum >> 8;
  }

  void Add(uint8_t byte) {
    keys_[0] = AddToChecksum(keys_[0], byte);
    keys_[1] = (keys_[1] + (keys_[0] & 0xFF)) * 134775813 + 1;
    keys_[2] = AddToChecksum(keys_[2], keys_[1] >> 24);
  }

  uint32_t keys_[3] = {0x12345678, 0x23456789, 0x34567890};
};

EntryData::EntryData(const Archive& archive, const StoredEntry& entry, std::string_view password)
    : fd_(archive.fd_.get()), left_(entry.size), stated_checksum_(entry.checksum) {
  FindData(archive, entry);
  if (entry.is_encrypted()) {
    cipher_ = std::make_unique<Cipher>(password);
    uint8_t random_start[12];
    ReadPacked(random_start);
  }
  if (entry.method == kDeflated) {
    packed_ = std::make_unique_for_overwrite<uint8_t[]>(kPackedBufferSize);
    CHECK(inflateInit2(&stream_, -MAX_WBITS) == Z_OK);
  } else if (entry.method != kStored) {
    error_ = "Unknown compression or encryption";
  }
}

EntryData::~EntryData() { inflateEnd(&stream_); }

// Sets `position_` to the start of the entry's data, or `error_` if the data doesn't lie between
// the start of the archive and its central directory.
void EntryData::FindData(const Archive& archive, const StoredEntry& entry) {
  const uint64_t end = archive.directory_start_;
  if (entry.offset < end - archive.start_) {
    position_ = archive.start_ + entry.offset;
    if (const auto header = ReadRecord<LocalHeader>(fd_, position_)) {
      position_ += sizeof(LocalHeader) + header->name_size + header->extra_size;
      packed_left_ = entry.packed_size;
      if (position_ <= end && packed_left_ <= end - position_) return;
    }
  }
  error_ = "The data isn't where the archive states";
}

size_t EntryData::Read(std::span<uint8_t> output) {
  const size_t count = error_ ? 0 : packed_ ? Inflate(output) : ReadPacked(output);
  if (error_) return 0;
  checksum_ = crc32(checksum_, output.data(), count);
  if (count > left_) {
    error_ = "Longer than stated";
  } else if (count == 0 && left_ > 0) {
    error_ = "Shorter than stated";
  } else if (count == 0 && checksum_ != stated_checksum_) {
    error_ = "Wrong checksum";
  }
  left_ -= count;
  return error_ ? 0 : count;
}

size_t EntryData::ReadPacked(std::span<uint8_t> output) {
  output = output.first(std::min<uint64_t>(output.size(), packed_left_));
  if (!ReadAt(fd_, position_, output)) {
    error_ = "The file can't be read";
    return 0;
  }
  position_ += output.size();
  packed_left_ -= output.size();
  if (cipher_)
    for (uint8_t& byte : output) byte = cipher_->Decrypt(byte);
  return output.size();
}

size_t EntryData::Inflate(std::span<uint8_t> output) {
  stream_.next_out = output.data();
  stream_.avail_out = output.size();
  while (stream_.avail_out > 0 && !stream_has_ended_ && !error_) {
    if (stream_.avail_in == 0) {
      stream_.next_in = packed_.get();
      stream_.avail_in = ReadPacked({packed_.get(), kPackedBufferSize});
    }
    const int status = inflate(&stream_, Z_NO_FLUSH);
    stream_has_ended_ = status == Z_STREAM_END;
    if (status != Z_OK && !stream_has_ended_) error_ = "Damaged";
  }
  return output.size() - stream_.avail_out;
}

}  // namespace zip
