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

// The formats of executables. A patch consists of elements, and each element states the format of
// its image with one of these numbers.
enum class ExecutableType : uint32_t {
  kNoOp = FourCharacters("NoOp"),  // Raw bytes, without references.
  kWin32X86 = FourCharacters("Px86"),
  kWin32X64 = FourCharacters("Px64"),
  kElfX86 = FourCharacters("Ex86"),
  kElfX64 = FourCharacters("Ex64"),
  kElfArm32 = FourCharacters("EA32"),
  kElfArm64 = FourCharacters("EA64"),
  kDex = FourCharacters("DEX "),
  kZtf = FourCharacters("ZTF "),  // Allowed in patches, but can't be applied.
};

// All references of one type in an image, and functions that make readers and writers for them. The
// group and its readers and writers must not outlive the disassembler that made the group.
class ReferenceGroup {
 public:
  // Makes a reader for the references with lo <= location < hi in the disassembler's image.
  using ReaderFactory =
      std::function<std::unique_ptr<ReferenceReader>(ImageOffset lo, ImageOffset hi)>;
  // Makes a writer that changes `image`. The sections and tables of `image` must lie at the same
  // offsets as in the disassembler's image.
  using WriterFactory = std::function<std::unique_ptr<ReferenceWriter>(MutableByteView image)>;
  // Makes a `ReferenceMixer` from the two images that a patch generator compares. Applying a patch
  // needs no mixer.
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
  // Returns null if this type of reference needs no mixer.
  std::unique_ptr<ReferenceMixer> MakeMixer(ByteView old_image, ByteView new_image) const {
    return make_mixer_ ? make_mixer_(old_image, new_image) : nullptr;
  }

 private:
  ReferenceTraits traits_;
  ReaderFactory make_reader_;
  WriterFactory make_writer_;
  MixerFactory make_mixer_;
};

// Finds the references in images of one executable format. `Parse` must be called first, and only
// once. Images may come from attackers. If an image is invalid, either `Parse` fails, or the
// invalid references are skipped.
//
// The bytes of the image may change after `Parse`, when references are written. So readers and
// writers can't rely on what `Parse` has checked. They use copies that `Parse` has made, or check
// the bytes again.
//
// A disassembler and the objects that it makes must be used by one thread at a time.
class Disassembler {
 public:
  Disassembler(const Disassembler&) = delete;
  Disassembler& operator=(const Disassembler&) = delete;
  virtual ~Disassembler() = default;

  virtual ExecutableType GetExecutableType() const = 0;
  virtual std::string GetDescription() const = 0;

  // Returns the groups of references, sorted by type tag. All images of a format have the same
  // groups. The function isn't const, because a group may store data in the disassembler when it is
  // first used.
  virtual std::vector<ReferenceGroup> CollectReferenceGroups() = 0;

  // Returns whether `image` has the format of this disassembler. Keeps a view of `image`, without
  // the bytes at the end that don't belong to the format. After a failure, the disassembler can't
  // be used.
  virtual bool Parse(ByteView image) = 0;

  ByteView image() const { return image_; }
  size_t size() const { return image_.size(); }

  // How many times a patch generator should search for better matches between two images. Applying
  // a patch doesn't need this number.
  int equivalence_iterations() const { return equivalence_iterations_; }

 protected:
  explicit Disassembler(int equivalence_iterations)
      : equivalence_iterations_(equivalence_iterations) {}

  ByteView image_;

 private:
  const int equivalence_iterations_;
};

// Accepts any image, and finds no references in it.
class DisassemblerNoOp : public Disassembler {
 public:
  DisassemblerNoOp() : Disassembler(1) {}
  ExecutableType GetExecutableType() const override;
  std::string GetDescription() const override;
  std::vector<ReferenceGroup> CollectReferenceGroups() override;
  bool Parse(ByteView image) override;
};

// Makes a disassembler for `type` and lets it parse `image`. Returns null if `image` doesn't have
// this format, or if there is no disassembler for `type`.
std::unique_ptr<Disassembler> MakeDisassemblerOfType(ByteView image, ExecutableType type);

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_H_
