#include "ferry/public/wire/wire.h"

#include <algorithm>

namespace ferry {

// The elements of a `std::vector<bool>` are single bits, which have no addresses. So they are
// copied to or from an array of bool.

uint64_t Wire<std::vector<bool>>::Measure(std::vector<bool>& value) {
  return wire::ArraySize(wire::kCodec<bool>, value.size());
}

void Wire<std::vector<bool>>::Write(std::vector<bool>& value, Message& message, size_t at) {
  const auto plain = std::make_unique<bool[]>(value.size());
  std::copy(value.begin(), value.end(), plain.get());
  wire::WriteArray(wire::ElementsOf(plain.get(), value.size()), message);
}

bool Wire<std::vector<bool>>::Validate(const uint8_t* at, ValidationContext& context) {
  return wire::ValidateArray(wire::kCodec<bool>, std::nullopt, at, context);
}

bool Wire<std::vector<bool>>::Read(const uint8_t* at, Message& message, std::vector<bool>& value) {
  const size_t count = wire::ArrayCount(at);
  const auto plain = std::make_unique<bool[]>(count);
  if (!wire::ReadArray(at, message, wire::ElementsOf(plain.get(), count))) return false;
  value.assign(plain.get(), plain.get() + count);
  return true;
}

}  // namespace ferry
