#include "components/exe_delta/disassembler_dex.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <optional>

#include "base/diagnostics/logging.h"
#include "base/strings/stringprintf.h"
#include "components/exe_delta/dalvik_instructions.h"

namespace exe_delta {
namespace {

using Dex = DisassemblerDex;

constexpr size_t kHeaderSize = 112;
constexpr size_t kCodeItemHeaderSize = 16;
constexpr size_t kMapItemSize = 12;
constexpr uint32_t kMaxMapItems = 21;
// An index or a target with this value means that there is no reference.
constexpr uint32_t kNoReference = 0xFFFFFFFF;

// Returns the size of the items in a table, or the smallest possible size if it varies.
constexpr uint32_t ItemSize(uint16_t type) {
  switch (type) {
    case Dex::kStringIds:
    case Dex::kTypeIds:
    case Dex::kCallSiteIds:
    case Dex::kTypeLists:
    case Dex::kAnnotationSetRefLists:
    case Dex::kAnnotationSets:
      return 4;
    case Dex::kFieldIds:
    case Dex::kMethodIds:
    case Dex::kMethodHandles:
      return 8;
    case Dex::kProtoIds:
      return 12;
    case Dex::kCodeItems:
    case Dex::kAnnotationsDirectories:
      return 16;
    case Dex::kClassDefs:
      return 32;
    default:
      return 1;
  }
}

// Where a DEX file contains the references of one type:
//
// - `kTable`: in each item of a table, at the offset `field`
// - `kList`: in each item of a `Dex::List`, at the offset `field`
// - `kCode`: in an operand of instructions
struct Place {
  enum { kTable, kList, kCode } kind;
  uint16_t items = 0;
  uint8_t field = 0;
  const OpcodeTable* operand = nullptr;
};
constexpr Place In(Dex::ItemType table, uint8_t field) { return {Place::kTable, table, field}; }
constexpr Place In(Dex::List list, uint8_t field) { return {Place::kList, list, field}; }
constexpr Place In(const OpcodeTable& operand) { return {Place::kCode, 0, 0, &operand}; }

// What the number in a reference means: an index in a table, a file offset, or a distance in code.
// Method handles contain an index too, but the type of the handle decides to which table it
// belongs.
struct Meaning {
  enum { kIndex, kHandleIndex, kOffset, kBranch } kind;
  Dex::ItemType table = {};
  // Only method handles with a type in this range contain an index in `table`.
  uint16_t first_handle_type = 0;
  uint16_t last_handle_type = 0;
};
constexpr Meaning Index(Dex::ItemType table) { return {Meaning::kIndex, table}; }
constexpr Meaning HandleIndex(Dex::ItemType table, uint16_t first, uint16_t last) {
  return {Meaning::kHandleIndex, table, first, last};
}
constexpr Meaning kOffset = {Meaning::kOffset};
constexpr Meaning kBranch = {Meaning::kBranch};

// The types of references in DEX files. The index in this table is the type tag.
constexpr struct GroupRow {
  PoolTag pool;
  uint8_t width;
  Place place;
  Meaning meaning;
} kGroups[] = {
    // References to strings.
    {0, 4, In(Dex::kTypeIds, 0), Index(Dex::kStringIds)},
    {0, 4, In(Dex::kProtoIds, 0), Index(Dex::kStringIds)},
    {0, 4, In(Dex::kFieldIds, 4), Index(Dex::kStringIds)},
    {0, 4, In(Dex::kMethodIds, 4), Index(Dex::kStringIds)},
    {0, 4, In(Dex::kClassDefs, 16), Index(Dex::kStringIds)},
    {0, 2, In(kStringOperand), Index(Dex::kStringIds)},
    {0, 4, In(kLongStringOperand), Index(Dex::kStringIds)},
    // References to types.
    {1, 4, In(Dex::kProtoIds, 4), Index(Dex::kTypeIds)},
    {1, 2, In(Dex::kFieldIds, 0), Index(Dex::kTypeIds)},
    {1, 2, In(Dex::kFieldIds, 2), Index(Dex::kTypeIds)},
    {1, 2, In(Dex::kMethodIds, 0), Index(Dex::kTypeIds)},
    {1, 4, In(Dex::kClassDefs, 0), Index(Dex::kTypeIds)},
    {1, 4, In(Dex::kClassDefs, 8), Index(Dex::kTypeIds)},
    {1, 2, In(Dex::kTypeListItems, 0), Index(Dex::kTypeIds)},
    {1, 2, In(kTypeOperand), Index(Dex::kTypeIds)},
    // References to prototypes.
    {2, 2, In(kProtoOperand), Index(Dex::kProtoIds)},
    {2, 2, In(Dex::kMethodIds, 2), Index(Dex::kProtoIds)},
    // References to fields.
    {3, 2, In(kFieldOperand), Index(Dex::kFieldIds)},
    {3, 2, In(Dex::kMethodHandles, 4), HandleIndex(Dex::kFieldIds, 0, 3)},
    {3, 4, In(Dex::kFieldAnnotations, 0), Index(Dex::kFieldIds)},
    // References to methods.
    {4, 2, In(kMethodOperand), Index(Dex::kMethodIds)},
    {4, 2, In(Dex::kMethodHandles, 4), HandleIndex(Dex::kMethodIds, 4, 8)},
    {4, 4, In(Dex::kMethodAnnotations, 0), Index(Dex::kMethodIds)},
    {4, 4, In(Dex::kParameterAnnotations, 0), Index(Dex::kMethodIds)},
    // References to call sites and to method handles.
    {5, 2, In(kCallSiteOperand), Index(Dex::kCallSiteIds)},
    {6, 2, In(kMethodHandleOperand), Index(Dex::kMethodHandles)},
    // References to lists of types.
    {7, 4, In(Dex::kProtoIds, 8), kOffset},
    {7, 4, In(Dex::kClassDefs, 12), kOffset},
    // References to lists of annotation sets, and to annotation sets.
    {8, 4, In(Dex::kParameterAnnotations, 4), kOffset},
    {9, 4, In(Dex::kAnnotationSetRefItems, 0), kOffset},
    {9, 4, In(Dex::kDirectories, 0), kOffset},
    {9, 4, In(Dex::kFieldAnnotations, 4), kOffset},
    {9, 4, In(Dex::kMethodAnnotations, 4), kOffset},
    // References to class data.
    {10, 4, In(Dex::kClassDefs, 24), kOffset},
    // Branches in code.
    {11, 1, In(kBranch8Operand), kBranch},
    {11, 2, In(kBranch16Operand), kBranch},
    {11, 4, In(kBranch32Operand), kBranch},
    // References to string data, annotations, encoded arrays, annotations directories and call
    // sites.
    {12, 4, In(Dex::kStringIds, 0), kOffset},
    {13, 4, In(Dex::kAnnotationSetItems, 0), kOffset},
    {14, 4, In(Dex::kClassDefs, 28), kOffset},
    {15, 4, In(Dex::kClassDefs, 20), kOffset},
    {16, 4, In(Dex::kCallSiteIds, 0), kOffset},
};
static_assert(std::size(kGroups) == 42);

std::string Hex(ImageOffset offset) { return base::StringPrintf("%08X", offset); }

// Reads and writes the bytes of references of one type.
class Encoding {
 public:
  Encoding(const Dex& dex, const GroupRow& row)
      : width_(row.width),
        meaning_(row.meaning),
        table_(dex.table(row.meaning.table)),
        item_size_(ItemSize(row.meaning.table)) {}

  // Returns the target of the reference at `location`, or `kOffsetInvalid` if the bytes are
  // invalid. If there is no reference, returns `kNoReference` for an index and 0 for a file offset.
  ImageOffset Read(ByteView image, ImageOffset location) const {
    switch (meaning_.kind) {
      case Meaning::kIndex:
        return ReadIndex(image, location);
      case Meaning::kHandleIndex:
        return ReadHandleIndex(image, location);
      case Meaning::kOffset: {
        const uint32_t offset = image.Read<uint32_t>(location);
        return offset < image.size() ? offset : kOffsetInvalid;
      }
      case Meaning::kBranch:
        return ReadBranch(image, location);
    }
    NOTREACHED();
  }

  void Write(MutableByteView image, const Reference& reference) const {
    if (!image.Holds(reference.location, width_)) return;
    switch (meaning_.kind) {
      case Meaning::kIndex:
      case Meaning::kHandleIndex:
        WriteIndex(image, reference);
        break;
      case Meaning::kOffset:
        WriteValue(image, reference.location, reference.target);
        break;
      case Meaning::kBranch:
        WriteBranch(image, reference);
        break;
    }
  }

 private:
  ImageOffset ReadIndex(ByteView image, ImageOffset location) const {
    const uint32_t index =
        width_ == 2 ? image.Read<uint16_t>(location) : image.Read<uint32_t>(location);
    if (width_ == 4 && index == kNoReference) return kNoReference;
    return index < table_.size ? table_.offset + index * item_size_ : kOffsetInvalid;
  }

  ImageOffset ReadHandleIndex(ByteView image, ImageOffset location) const {
    constexpr uint16_t kLastHandleType = 8;
    const uint16_t type = image.Read<uint16_t>(location - 4);
    if (type > kLastHandleType) return kOffsetInvalid;
    const bool counts = type >= meaning_.first_handle_type && type <= meaning_.last_handle_type;
    return counts ? ReadIndex(image, location) : kNoReference;
  }

  void WriteIndex(MutableByteView image, const Reference& reference) const {
    const uint32_t index = (reference.target - table_.offset) / item_size_;
    if (index >= table_.size || (width_ == 2 && index > 0xFFFF)) {
      LOG(ERROR) << "Target index out of bounds at: " << Hex(reference.location) << ".";
      return;
    }
    WriteValue(image, reference.location, index);
  }

  // A branch contains the distance from the start of the instruction to its target, in units of 16
  // bits. The calculation assumes that the distance is stored 2 bytes after the start of the
  // instruction. A distance of 8 bits is stored after 1 byte, so the calculated target is one byte
  // too low. This must stay so, because programs that generate patches calculate the same targets.
  ImageOffset ReadBranch(ByteView image, ImageOffset location) const {
    switch (width_) {
      case 1:
        return location + 2 * image.Read<int8_t>(location) - 2;
      case 2:
        return location + 2 * image.Read<int16_t>(location) - 2;
      default: {
        const int64_t target = int64_t{location} + 2 * int64_t{image.Read<int32_t>(location)} - 2;
        return target >= 0 && target < kOffsetLimit ? static_cast<ImageOffset>(target)
                                                    : kOffsetInvalid;
      }
    }
  }

  void WriteBranch(MutableByteView image, const Reference& reference) const {
    const int64_t distance = (int64_t{reference.target} - int64_t{reference.location}) / 2 + 1;
    const int64_t limit = int64_t{1} << (8 * width_ - 1);
    if (distance < -limit || distance >= limit) {
      LOG(ERROR) << "Invalid reference at: " << Hex(reference.location) << ".";
      return;
    }
    WriteValue(image, reference.location, static_cast<uint32_t>(distance));
  }

  void WriteValue(MutableByteView image, ImageOffset location, uint32_t value) const {
    memcpy(image.SubView(location, width_).data(), &value, width_);
  }

  const uint32_t width_;
  const Meaning meaning_;
  const Dex::Table table_;
  const uint32_t item_size_;
};

class DexWriter : public ReferenceWriter {
 public:
  DexWriter(MutableByteView image, const Encoding& encoding) : image_(image), encoding_(encoding) {}
  void Write(Reference reference) override { encoding_.Write(image_, reference); }

 private:
  const MutableByteView image_;
  const Encoding encoding_;
};

// Returns false and logs a warning if the target is invalid. Readers of tables and lists then stop.
bool IsValidItemTarget(const Reference& reference) {
  if (reference.target != kOffsetInvalid) return true;
  LOG(WARNING) << "Invalid item target at " << Hex(reference.location) << ".";
  return false;
}

class TableReader : public ReferenceReader {
 public:
  TableReader(ByteView image, const Encoding& encoding, const Dex::Table& table, uint32_t item_size,
              uint32_t field, ImageOffset lo, ImageOffset hi)
      : image_(image), encoding_(encoding), item_size_(item_size), hi_(hi) {
    if (table.offset == 0) return;
    uint32_t first = 0;
    if (lo > table.offset) {
      first = (lo - table.offset) / item_size;
      if (table.offset + first * item_size + field < lo) ++first;
    }
    if (first >= table.size) return;
    location_ = table.offset + first * item_size + field;
    items_left_ = table.size - first;
  }

  std::optional<Reference> Next() override {
    for (; items_left_ > 0 && location_ < hi_; --items_left_) {
      const Reference reference = {location_, encoding_.Read(image_, location_)};
      if (!IsValidItemTarget(reference)) break;
      location_ += item_size_;
      if (reference.target == 0 || reference.target == kNoReference) continue;
      --items_left_;
      return reference;
    }
    items_left_ = 0;
    return std::nullopt;
  }

 private:
  const ByteView image_;
  const Encoding encoding_;
  const uint32_t item_size_;
  const ImageOffset hi_;
  ImageOffset location_ = 0;
  uint32_t items_left_ = 0;
};

class ListReader : public ReferenceReader {
 public:
  ListReader(ByteView image, const Encoding& encoding, const LocationList& items, uint32_t field,
             ImageOffset lo, ImageOffset hi)
      : image_(image),
        encoding_(encoding),
        field_(field),
        hi_(hi),
        next_(std::ranges::upper_bound(items, lo)),
        end_(items.end()) {
    if (next_ != items.begin() && *std::prev(next_) + field >= lo) --next_;
  }

  std::optional<Reference> Next() override {
    while (next_ != end_ && *next_ + field_ < hi_) {
      const ImageOffset location = *next_++ + field_;
      const Reference reference = {location, encoding_.Read(image_, location)};
      if (!IsValidItemTarget(reference)) break;
      if (reference.target != 0) return reference;
    }
    next_ = end_;
    return std::nullopt;
  }

 private:
  const ByteView image_;
  const Encoding encoding_;
  const uint32_t field_;
  const ImageOffset hi_;
  LocationList::const_iterator next_;
  const LocationList::const_iterator end_;
};

// Reads the references in [lo, hi) from a list. The list must be sorted by location and outlive the
// reader.
class CollectedReader : public ReferenceReader {
 public:
  CollectedReader(const std::vector<Reference>& references, ImageOffset lo, ImageOffset hi)
      : next_(std::ranges::lower_bound(references, lo, {}, &Reference::location)),
        end_(std::ranges::lower_bound(references, hi, {}, &Reference::location)) {
    CHECK(lo <= hi);
  }

  std::optional<Reference> Next() override {
    if (next_ == end_) return std::nullopt;
    return *next_++;
  }

 private:
  std::vector<Reference>::const_iterator next_;
  const std::vector<Reference>::const_iterator end_;
};

// Finds the references in the instructions of all code items, which are the methods of a DEX file.
// After an invalid instruction, continues with the next code item.
class CodeWalker {
 public:
  CodeWalker(const Dex& dex, const GroupRow& row)
      : image_(dex.image()),
        encoding_(dex, row),
        operand_(*row.place.operand),
        next_item_(dex.code_items().begin()),
        items_end_(dex.code_items().end()) {}

  // Returns all references of the type that `row` describes, sorted by location. May be called only
  // once.
  std::vector<Reference> CollectReferences() {
    std::vector<Reference> references;
    while (EnterInstructions()) {
      const ImageOffset instruction = position_;
      const uint8_t opcode = image_[instruction];
      if (!StepOver(opcode)) {
        position_ = end_;
        continue;
      }
      const ImageOffset location = instruction + operand_[opcode];
      if (location == instruction) continue;
      const ImageOffset target = encoding_.Read(image_, location);
      if (target != kOffsetInvalid) {
        references.push_back({location, target});
      } else {
        LOG(WARNING) << "Invalid target at " << Hex(location) << ".";
      }
    }
    references.shrink_to_fit();
    return references;
  }

 private:
  // If the current code item has no instructions left, moves on to the next code item that has
  // some. Returns false if there is none.
  bool EnterInstructions() {
    while (position_ == end_) {
      if (next_item_ == items_end_) return false;
      const ImageOffset item = *next_item_++;
      position_ = item + kCodeItemHeaderSize;
      end_ = item_end_ = position_ + 2 * image_.Read<uint32_t>(item + 12);
    }
    return true;
  }

  bool StepOver(uint8_t opcode) {
    const uint32_t length = kInstructionLengths[opcode];
    if (length == 0) {
      LOG(WARNING) << "Unknown Dalvik instruction detected at " << Hex(position_) << ".";
      return false;
    }
    const uint32_t units_left = (end_ - position_) / 2;
    if (length > units_left) return false;
    if (HasPayload(opcode)) {
      const int32_t payload = image_.Read<int32_t>(position_ + 2);
      if (payload < static_cast<int32_t>(length) ||
          static_cast<uint32_t>(payload) >= (item_end_ - position_) / 2) {
        LOG(WARNING) << "Invalid payload found.";
        return false;
      }
      end_ = std::min(end_, position_ + 2 * payload);
    }
    position_ += 2 * length;
    return true;
  }

  const ByteView image_;
  const Encoding encoding_;
  const OpcodeTable& operand_;
  LocationList::const_iterator next_item_;
  const LocationList::const_iterator items_end_;
  // The remaining instructions of the current code item lie between `position_` and `end_`. After
  // them, up to `item_end_`, the code item can have payloads: the data of arrays and the tables of
  // switches.
  ImageOffset position_ = 0;
  ImageOffset end_ = 0;
  ImageOffset item_end_ = 0;
};

// Makes a reader for the references that `row` describes. If they are in code, the first call
// collects them in `code_references`, and later calls use this list.
std::unique_ptr<ReferenceReader> MakeReader(const Dex& dex, const GroupRow& row,
                                            std::optional<std::vector<Reference>>& code_references,
                                            ImageOffset lo, ImageOffset hi) {
  const Encoding encoding(dex, row);
  const Place& place = row.place;
  switch (place.kind) {
    case Place::kTable: {
      const auto type = static_cast<Dex::ItemType>(place.items);
      return std::make_unique<TableReader>(dex.image(), encoding, dex.table(type), ItemSize(type),
                                           place.field, lo, hi);
    }
    case Place::kList:
      return std::make_unique<ListReader>(dex.image(), encoding,
                                          dex.list(static_cast<Dex::List>(place.items)),
                                          place.field, lo, hi);
    case Place::kCode:
      if (!code_references) code_references = CodeWalker(dex, row).CollectReferences();
      return std::make_unique<CollectedReader>(*code_references, lo, hi);
  }
  NOTREACHED();
}

// Skips the exception handlers of a method. A hostile file could state huge counts to keep the
// loops busy, so a count must not be greater than the number of bytes left.
bool SkipHandlers(BufferCursor& cursor) {
  uint32_t handler_count;
  if (!cursor.ReadUleb128(handler_count) || handler_count > cursor.size()) return false;
  for (; handler_count > 0; --handler_count) {
    int32_t size;
    if (!cursor.ReadSleb128(size)) return false;
    const uint64_t pairs = size < 0 ? -int64_t{size} : size;
    if (pairs > cursor.size()) return false;
    const uint64_t numbers = 2 * pairs + (size <= 0 ? 1 : 0);
    for (uint64_t i = 0; i < numbers; ++i) {
      if (!cursor.SkipLeb128()) return false;
    }
  }
  return true;
}

}  // namespace

ExecutableType DisassemblerDex::GetExecutableType() const { return ExecutableType::kDex; }

std::string DisassemblerDex::GetDescription() const {
  return base::StringPrintf("DEX (version %d)", version_);
}

std::vector<ReferenceGroup> DisassemblerDex::CollectReferenceGroups() {
  std::vector<ReferenceGroup> groups;
  for (const GroupRow& row : kGroups) {
    const auto type_tag = static_cast<TypeTag>(groups.size());
    groups.emplace_back(
        ReferenceTraits{row.width, type_tag, row.pool},
        [this, &row, type_tag](ImageOffset lo, ImageOffset hi) {
          return MakeReader(*this, row, code_references_[type_tag], lo, hi);
        },
        [this, &row](MutableByteView image) {
          return std::make_unique<DexWriter>(image, Encoding(*this, row));
        });
  }
  return groups;
}

bool DisassemblerDex::Parse(ByteView image) {
  image_ = image;
  return ParseHeader() && ParseMapList() && ParseLists(kTypeLists, 2, kTypeListItems) &&
         ParseLists(kAnnotationSetRefLists, 4, kAnnotationSetRefItems) &&
         ParseLists(kAnnotationSets, 4, kAnnotationSetItems) && ParseAnnotationsDirectories() &&
         ParseCodeItems();
}

DisassemblerDex::Table DisassemblerDex::table(ItemType type) const {
  const auto found = tables_.find(type);
  return found == tables_.end() ? Table() : found->second;
}

bool DisassemblerDex::ParseHeader() {
  constexpr uint8_t kMagic[] = {'d', 'e', 'x', '\n'};
  if (image_.size() < kHeaderSize || !BufferCursor(image_).PeekBytes(kMagic)) return false;
  for (int i = 4; i < 7; ++i) {
    if (image_[i] < '0' || image_[i] > '9') return false;
    version_ = 10 * version_ + (image_[i] - '0');
  }
  constexpr int kVersions[] = {35, 37, 38, 39};
  if (image_[7] != 0 || std::ranges::find(kVersions, version_) == std::end(kVersions)) return false;

  const uint32_t file_size = image_.Read<uint32_t>(32);
  map_offset_ = image_.Read<uint32_t>(52);
  if (file_size < kHeaderSize || file_size > image_.size() || map_offset_ < kHeaderSize) {
    return false;
  }
  image_ = image_.SubView(0, file_size);
  return true;
}

bool DisassemblerDex::ParseMapList() {
  BufferCursor cursor(image_, map_offset_);
  uint32_t count;
  if (!cursor.ReadValue(count) || count > kMaxMapItems) return false;
  for (; count > 0; --count) {
    ByteView item;
    if (!cursor.ReadRegion(kMapItemSize, item)) return false;
    const uint16_t type = item.Read<uint16_t>(0);
    const Table table = {.offset = item.Read<uint32_t>(8), .size = item.Read<uint32_t>(4)};
    if (!image_.Holds(table.offset, uint64_t{table.size} * ItemSize(type))) return false;
    if (!tables_.emplace(type, table).second) return false;
  }
  return true;
}

bool DisassemblerDex::ParseLists(ItemType type, size_t width, List out) {
  const Table lists = table(type);
  BufferCursor cursor(image_, lists.offset);
  for (uint32_t i = 0; i < lists.size; ++i) {
    uint32_t count;
    if (!cursor.AlignTo(image_, 4) || !cursor.ReadValue(count)) return false;
    if (!ListItems(cursor, count, width, out)) return false;
  }
  return true;
}

bool DisassemblerDex::ParseAnnotationsDirectories() {
  const Table directories = table(kAnnotationsDirectories);
  BufferCursor cursor(image_, directories.offset);
  for (uint32_t i = 0; i < directories.size; ++i) {
    if (!cursor.AlignTo(image_, 4)) return false;
    lists_[kDirectories].push_back(OffsetOf(cursor));
    uint32_t class_annotations, fields, methods, parameters;
    if (!cursor.ReadValue(class_annotations) || !cursor.ReadValue(fields) ||
        !cursor.ReadValue(methods) || !cursor.ReadValue(parameters)) {
      return false;
    }
    if (!ListItems(cursor, fields, 8, kFieldAnnotations) ||
        !ListItems(cursor, methods, 8, kMethodAnnotations) ||
        !ListItems(cursor, parameters, 8, kParameterAnnotations)) {
      return false;
    }
  }
  return true;
}

bool DisassemblerDex::ParseCodeItems() {
  const Table items = table(kCodeItems);
  BufferCursor cursor(image_, items.offset);
  for (uint32_t i = 0; i < items.size; ++i) {
    if (!cursor.AlignTo(image_, 4)) return false;
    code_items_.push_back(OffsetOf(cursor));
    ByteView header;
    if (!cursor.ReadRegion(kCodeItemHeaderSize, header)) return false;
    const uint16_t try_count = header.Read<uint16_t>(6);
    const uint32_t instruction_units = header.Read<uint32_t>(12);
    if (!cursor.Skip(uint64_t{instruction_units} * 2)) return false;
    if (try_count == 0) continue;
    if (!cursor.AlignTo(image_, 4) || !cursor.Skip(size_t{try_count} * 8) ||
        !SkipHandlers(cursor)) {
      return false;
    }
  }
  return !code_items_.empty();
}

bool DisassemblerDex::ListItems(BufferCursor& cursor, uint32_t count, size_t width, List out) {
  ByteView items;
  if (!cursor.ReadRegion(uint64_t{count} * width, items)) return false;
  const size_t first = items.data() - image_.data();
  for (uint32_t i = 0; i < count; ++i) {
    lists_[out].push_back(static_cast<ImageOffset>(first + i * width));
  }
  return true;
}

ImageOffset DisassemblerDex::OffsetOf(const BufferCursor& cursor) const {
  return static_cast<ImageOffset>(cursor.remaining().data() - image_.data());
}

}  // namespace exe_delta
