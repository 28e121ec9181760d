#ifndef COMPONENTS_EXE_DELTA_DISASSEMBLER_DEX_H_
#define COMPONENTS_EXE_DELTA_DISASSEMBLER_DEX_H_

#include <stdint.h>

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "components/exe_delta/disassembler.h"

namespace exe_delta {

// Finds the references in Android's DEX files. Such a file has tables of strings, types, methods
// and so on. The items of these tables and the code of the methods refer to other items by index or
// by file offset.
class DisassemblerDex : public Disassembler {
 public:
  // The kinds of items in a DEX file, with the numbers that the file uses in its table of contents
  // (the map list).
  enum ItemType : uint16_t {
    kStringIds = 0x0001,
    kTypeIds = 0x0002,
    kProtoIds = 0x0003,
    kFieldIds = 0x0004,
    kMethodIds = 0x0005,
    kClassDefs = 0x0006,
    kCallSiteIds = 0x0007,
    kMethodHandles = 0x0008,
    kTypeLists = 0x1001,
    kAnnotationSetRefLists = 0x1002,
    kAnnotationSets = 0x1003,
    kCodeItems = 0x2001,
    kAnnotationsDirectories = 0x2006,
  };

  // A table that begins at `offset` and has `size` items. Both are 0 if the file has no such table.
  struct Table {
    uint32_t offset = 0;
    uint32_t size = 0;
  };

  // Kinds of items that don't lie at regular distances in the file. For each kind, the disassembler
  // has a list of the offsets of all items.
  enum List : uint16_t {
    kTypeListItems,
    kAnnotationSetRefItems,
    kAnnotationSetItems,
    kDirectories,
    kFieldAnnotations,
    kMethodAnnotations,
    kParameterAnnotations,
    kListCount,
  };

  DisassemblerDex() : Disassembler(4) {}
  ExecutableType GetExecutableType() const override;
  std::string GetDescription() const override;
  std::vector<ReferenceGroup> CollectReferenceGroups() override;
  bool Parse(ByteView image) override;

  Table table(ItemType type) const;
  const LocationList& list(List list) const { return lists_[list]; }
  const LocationList& code_items() const { return code_items_; }

 private:
  bool ParseHeader();
  bool ParseMapList();
  // Reads a table whose items are lists. Appends the offsets of all elements of these lists to
  // `lists_[out]`. An element has `width` bytes.
  bool ParseLists(ItemType type, size_t width, List out);
  bool ParseAnnotationsDirectories();
  bool ParseCodeItems();
  // Skips `count` items of `width` bytes, and appends their offsets to `lists_[out]`.
  bool ListItems(BufferCursor& cursor, uint32_t count, size_t width, List out);
  ImageOffset OffsetOf(const BufferCursor& cursor) const;

  int version_ = 0;
  uint32_t map_offset_ = 0;
  std::map<uint16_t, Table> tables_;
  std::array<LocationList, kListCount> lists_;
  LocationList code_items_;
  // The references in the code of all methods, by type. They are collected when the first reader
  // for a type is made. Applying a patch needs a reader for each copied piece of the file, and
  // would take far too long if each reader searched the code again.
  std::map<TypeTag, std::optional<std::vector<Reference>>> code_references_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_DEX_H_
