#include "platform/gpu/direct3d/bytecode.h"

#include <cstring>
#include <string_view>

namespace gpu {
namespace {

// Four letters, as a file has them.
constexpr uint32_t tag(const char (&name)[5]) {
  return uint32_t(name[0]) | uint32_t(name[1]) << 8 | uint32_t(name[2]) << 16 | uint32_t(name[3]) << 24;
}
constexpr uint32_t bit(uint32_t place) { return place < 32 ? 1u << place : 0; }

// Of inputs or outputs: bytes, and its name lies in the same part.
struct Value {
  uint32_t name, number, system, type, place, mask;
};

void readValues(std::span<const uint32_t> part, std::string_view wanted, uint32_t& found, uint32_t& whole,
                std::array<uint8_t, 32>* links = nullptr) {
  const char* const text = reinterpret_cast<const char*>(part.data());
  for (uint32_t i = 0; i < part[0]; ++i) {
    Value value;
    std::memcpy(&value, &part[2 + 6 * i], sizeof value);
    constexpr uint32_t real = 3;
    if (wanted != text + value.name) continue;
    found |= bit(value.number);
    if (value.type != real) whole |= bit(value.number);
    if (links && value.number < links->size()) (*links)[value.number] = uint8_t(value.place + 1);
  }
}

// Its instructions begin with what it declares.
void readDeclarations(std::span<const uint32_t> part, Interface& to) {
  enum Instruction : uint32_t { CustomData = 53, Resource = 88, Constants = 89, RawResource = 161 };
  enum Dimension : uint32_t { Array = 8 };
  for (size_t at = 2; at < part.size();) {
    const uint32_t word = part[at], kind = word & 0x7FF;
    const uint32_t length = kind == CustomData ? part[at + 1] : word >> 24 & 0x7F;
    if (!length) return;
    if (kind == Resource || kind == Constants || kind == RawResource) {
      const uint32_t binding = bit(part[at + 2]);
      to.bindings |= binding;
      constexpr uint32_t real = 5, normalized = 1, signedNormalized = 2;
      if (kind == Resource) {
        const uint32_t type = part[at + 3] & 15;
        if (type != real && type != normalized && type != signedNormalized) to.wholeTextures |= binding;
        if ((word >> 11 & 31) == Array) to.arrayTextures |= binding;
      }
    }
    at += length;
  }
}

}  // namespace

std::span<const uint32_t> programOf(std::span<const uint32_t> code, uint32_t variant) {
  // How many there are, then of each its variant, where it begins, and its words.
  for (size_t i = 0; !code.empty() && i < code[0]; ++i)
    if (code[1 + 3 * i] == variant) return code.subspan(code[2 + 3 * i], code[3 + 3 * i]);
  return {};
}

Interface readInterface(std::span<const uint32_t> program) {
  constexpr size_t header = 8;  // the last word of it: how many parts there are; then where each begins
  Interface found;
  const auto part = [&](uint32_t name) -> std::span<const uint32_t> {
    for (uint32_t i = 0; i < program[header - 1]; ++i) {
      const std::span<const uint32_t> all = program.subspan(program[header + i] / 4);
      if (all[0] == name) return all.subspan(2, all[1] / 4);
    }
    return {};
  };
  const std::span<const uint32_t> inputs = part(tag("ISGN")), outputs = part(tag("OSGN"));
  std::span<const uint32_t> code = part(tag("SHDR"));
  if (code.empty()) code = part(tag("SHEX"));  // with instructions that are new
  if (code.empty() || inputs.empty() || outputs.empty()) return found;
  found.isPixel = !(code[0] >> 16);
  readDeclarations(code, found);
  constexpr const char *own = "TEXCOORD", *target = "SV_Target";
  uint32_t unused = 0;
  readValues(inputs, own, found.inputs, found.wholeInputs, found.isPixel ? &found.links : nullptr);
  if (found.isPixel)
    readValues(outputs, target, found.outputs, unused);
  else
    readValues(outputs, own, unused, unused, &found.links);
  return found;
}

}  // namespace gpu
