#include "platform/disk_image/iso_image.h"

#include <stdint.h>
#include <string.h>

#include <bit>
#include <span>

#include "base/files/file.h"

namespace platform {
namespace {

constexpr int64_t kSectorSize = 2048;

// ISO 9660 stores each number twice: first in little-endian byte order, then in big-endian.
static_assert(std::endian::native == std::endian::little);
#pragma pack(push, 1)
struct DirectoryRecord {
  uint8_t size, attributes_size;
  uint32_t sector, sector_reversed;
  uint8_t other[22];
  // Each directory begins with a record of itself, whose name has one byte. Rock Ridge fields can
  // follow this byte.
  uint8_t name_size, name;
};
struct VolumeDescriptor {
  static constexpr int64_t kOffset = 16 * kSectorSize;
  char type_and_id[6];
  uint8_t other[150];
  DirectoryRecord root;
};
struct RootDirectory {
  DirectoryRecord self;
  char first_field[2];
};
#pragma pack(pop)
static_assert(offsetof(VolumeDescriptor, root) == 156);

template <typename Record>
bool ReadAt(base::File& file, int64_t offset, Record* record) {
  return file.Seek(base::File::FROM_BEGIN, offset) == offset &&
         file.ReadAtCurrentPosAndCheck({reinterpret_cast<uint8_t*>(record), sizeof(Record)});
}

}  // namespace

IsoKind FindIsoKind(const base::FilePath& image) {
  base::File file(image, base::File::FLAG_OPEN | base::File::FLAG_READ);
  VolumeDescriptor volume;
  if (!file.IsValid() || !ReadAt(file, VolumeDescriptor::kOffset, &volume) ||
      memcmp(volume.type_and_id, "\1CD001", sizeof(volume.type_and_id)) != 0)
    return IsoKind::kNone;
  RootDirectory root;
  const bool has_fields = !ReadAt(file, volume.root.sector * kSectorSize, &root) ||
                          memcmp(root.first_field, "SP", 2) == 0;
  return has_fields ? IsoKind::kWithRockRidge : IsoKind::kWithoutRockRidge;
}

}  // namespace platform
