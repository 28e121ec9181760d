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

// Reads Android's DEX files: tables of strings, types, methods and so on, whose items name each
// other by index or by file offset, and code that names them as well.
class DisassemblerDex : public Disassembler {
 public:
  // What the file's own list of contents names, with the numbers used there.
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

  // `size` items from `offset` on; none, at offset 0, if the file does not have the type.
  struct Table {
    uint32_t offset = 0;
    uint32_t size = 0;
  };

  // Items that follow no fixed stride, so that the location of each is listed.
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
  // Lists the elements, `width` bytes each, of all the lists that a table of lists holds.
  bool ParseLists(ItemType type, size_t width, List out);
  bool ParseAnnotationsDirectories();
  bool ParseCodeItems();
  // Takes `count` items off the cursor and lists them.
  bool ListItems(BufferCursor& cursor, uint32_t count, size_t width, List out);
  ImageOffset OffsetOf(const BufferCursor& cursor) const;

  int version_ = 0;
  uint32_t map_offset_ = 0;
  std::map<uint16_t, Table> tables_;
  std::array<LocationList, kListCount> lists_;
  LocationList code_items_;
  // The references in code, by their type. A patch reads them for each piece that it copies, so the
  // instructions are walked over only once for each type, when its first reader is made.
  std::map<TypeTag, std::optional<std::vector<Reference>>> code_references_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_DEX_H_
