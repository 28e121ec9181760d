#ifndef COMPONENTS_EXE_DELTA_DISASSEMBLER_H_
#define COMPONENTS_EXE_DELTA_DISASSEMBLER_H_

#include <stdint.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

namespace exe_delta {

constexpr uint32_t FourCharacters(const char (&text)[5]) {
  uint32_t value = 0;
  for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<uint8_t>(text[i]);
  return value;
}

// The kinds of content that an element of a patch can have, with the values used there.
enum class ExecutableType : uint32_t {
  kNoOp = FourCharacters("NoOp"),  // Raw bytes, without references.
  kWin32X86 = FourCharacters("Px86"),
  kWin32X64 = FourCharacters("Px64"),
  kElfX86 = FourCharacters("Ex86"),
  kElfX64 = FourCharacters("Ex64"),
  kElfArm32 = FourCharacters("EA32"),
  kElfArm64 = FourCharacters("EA64"),
  kDex = FourCharacters("DEX "),
  kZtf = FourCharacters("ZTF "),  // Patches may name it, but nothing reads it.
};

// One reference type of a disassembler, and what reads and writes it. Belongs to the
// disassembler that made it and must not outlive it; the same holds for readers and writers.
class ReferenceGroup {
 public:
  // Reads the disassembler's own image: the references with lo <= location < hi.
  using ReaderFactory =
      std::function<std::unique_ptr<ReferenceReader>(ImageOffset lo, ImageOffset hi)>;
  // Writes into `image`, which has the layout of the disassembler's image.
  using WriterFactory = std::function<std::unique_ptr<ReferenceWriter>(MutableByteView image)>;
  // May be absent: most encoded references hold nothing else.
  using MixerFactory =
      std::function<std::unique_ptr<ReferenceMixer>(ByteView old_image, ByteView new_image)>;

  ReferenceGroup(const ReferenceTraits& traits, ReaderFactory make_reader,
                 WriterFactory make_writer, MixerFactory make_mixer = nullptr)
      : traits_(traits),
        make_reader_(std::move(make_reader)),
        make_writer_(std::move(make_writer)),
        make_mixer_(std::move(make_mixer)) {}

  const ReferenceTraits& traits() const { return traits_; }
  uint32_t width() const { return traits_.width; }
  TypeTag type_tag() const { return traits_.type_tag; }
  PoolTag pool_tag() const { return traits_.pool_tag; }

  std::unique_ptr<ReferenceReader> MakeReader(ImageOffset lo, ImageOffset hi) const {
    return make_reader_(lo, hi);
  }
  std::unique_ptr<ReferenceWriter> MakeWriter(MutableByteView image) const {
    return make_writer_(image);
  }
  // Null if the type has none.
  std::unique_ptr<ReferenceMixer> MakeMixer(ByteView old_image, ByteView new_image) const {
    return make_mixer_ ? make_mixer_(old_image, new_image) : nullptr;
  }

 private:
  ReferenceTraits traits_;
  ReaderFactory make_reader_;
  WriterFactory make_writer_;
  MixerFactory make_mixer_;
};

// Knows one executable format: whether an image has it, and where its references are. It is
// parsed once, right after it was made, and only asked questions after that. Images come from
// outside: whatever they hold, a disassembler refuses them or skips what makes no sense.
//
// The bytes of an image may change after `Parse`, when references are written into it. What
// readers and writers rely on is therefore copied out of the image or checked when it's used.
//
// One thread at a time uses a disassembler and what it made.
class Disassembler {
 public:
  Disassembler(const Disassembler&) = delete;
  Disassembler& operator=(const Disassembler&) = delete;
  virtual ~Disassembler() = default;

  virtual ExecutableType GetExecutableType() const = 0;
  virtual std::string GetDescription() const = 0;

  // The groups in the order of their type tags; the same for every image of the format. Not
  // const, since what a group needs may be collected when it's first used.
  virtual std::vector<ReferenceGroup> CollectReferenceGroups() = 0;

  // Whether `image` has the format. Keeps the view, cut to the part that belongs to the format.
  // The disassembler is of no use after a failure.
  virtual bool Parse(ByteView image) = 0;

  ByteView image() const { return image_; }
  size_t size() const { return image_.size(); }

  // How often a maker of patches looks for better matches.
  int equivalence_iterations() const { return equivalence_iterations_; }

 protected:
  explicit Disassembler(int equivalence_iterations)
      : equivalence_iterations_(equivalence_iterations) {}

  ByteView image_;

 private:
  const int equivalence_iterations_;
};

// Takes any image and knows no references.
class DisassemblerNoOp : public Disassembler {
 public:
  DisassemblerNoOp() : Disassembler(1) {}
  ExecutableType GetExecutableType() const override;
  std::string GetDescription() const override;
  std::vector<ReferenceGroup> CollectReferenceGroups() override;
  bool Parse(ByteView image) override;
};

// A disassembler of `type` that has parsed `image`, or null: for types that nothing reads and
// for images that don't have the format.
std::unique_ptr<Disassembler> MakeDisassemblerOfType(ByteView image, ExecutableType type);

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_H_
