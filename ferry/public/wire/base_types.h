#ifndef FERRY_PUBLIC_WIRE_BASE_TYPES_H_
#define FERRY_PUBLIC_WIRE_BASE_TYPES_H_

#include <stdint.h>

#include <optional>
#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "base/time/time.h"
#include "ferry/public/wire/wire.h"

// Lets messages carry paths, times and open files.
namespace ferry {

// If the peer has sent a path that contains a NUL character, the path is cut off before this
// character.
template <>
struct Wire<base::FilePath> : Conversion<base::FilePath, BoxedText> {
  static BoxedText ToRecord(const base::FilePath& path) { return {path.value()}; }
  static bool FromRecord(const BoxedText& record, base::FilePath* path) {
    *path = base::FilePath(TextOf(record));
    return true;
  }
};

template <>
struct Wire<base::Time> : Conversion<base::Time, Boxed<int64_t>> {
  static Boxed<int64_t> ToRecord(base::Time time) { return {time.ToInternalValue()}; }
  static bool FromRecord(Boxed<int64_t> record, base::Time* time) {
    *time = base::Time::FromInternalValue(record.value);
    return true;
  }
};

template <>
struct Wire<base::TimeDelta> : Conversion<base::TimeDelta, Boxed<int64_t>> {
  static Boxed<int64_t> ToRecord(base::TimeDelta delta) { return {delta.InMicroseconds()}; }
  static bool FromRecord(Boxed<int64_t> record, base::TimeDelta* delta) {
    *delta = base::TimeDelta::FromInternalValue(record.value);
    return true;
  }
};

namespace wire {
struct FileRecord {
  std::optional<ScopedHandle> descriptor;
  bool async = false;
};
}  // namespace wire

template <>
struct Record<wire::FileRecord> : Fields<&wire::FileRecord::descriptor, &wire::FileRecord::async> {
};

// An invalid file arrives as an invalid file, but without its error. If the peer has sent a handle
// that isn't a file descriptor, the file is invalid as well.
template <>
struct Wire<base::File> : Conversion<base::File, wire::FileRecord> {
  static wire::FileRecord ToRecord(base::File& file);
  static bool FromRecord(wire::FileRecord record, base::File* file);
};

// A file that the peer can only read. Sending an invalid file, or one that is open for writing,
// ends the process.
struct ReadOnlyFile {
  base::File file;
};

template <>
struct Wire<ReadOnlyFile> : Conversion<ReadOnlyFile, wire::FileRecord> {
  static wire::FileRecord ToRecord(ReadOnlyFile& read_only);
  static bool FromRecord(wire::FileRecord record, ReadOnlyFile* read_only);
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WIRE_BASE_TYPES_H_
