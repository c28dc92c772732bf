#include "platform/gpu/vulkan/interface.h"

#include <vector>

namespace gpu {
namespace {

// Of SPIR-V.
enum Op : uint32_t {
  TypeInt = 21,
  TypeVector = 23,
  TypeImage = 25,
  TypeSampledImage = 27,
  TypePointer = 32,
  Variable = 59,
  Decorate = 71
};
enum Decoration : uint32_t { Location = 30, Binding = 33 };
enum Storage : uint32_t { Input = 1, Output = 3 };

struct Id {
  bool whole = false, array = false;
  int location = -1, binding = -1;
  uint32_t of = 0;  // the type that a pointer points to
};

constexpr uint32_t bit(int place) { return place >= 0 && place < 32 ? 1u << place : 0; }

}  // namespace

Interface readInterface(std::span<const uint32_t> code) {
  constexpr size_t header = 5;
  Interface found;
  if (code.size() < header) return found;
  std::vector<Id> ids(code[3]);
  // Decorations come before types, and these before variables.
  for (size_t at = header; at < code.size();) {
    const uint32_t length = code[at] >> 16, op = code[at] & 0xFFFF;
    if (!length || length > code.size() - at) break;
    const std::span<const uint32_t> words = code.subspan(at + 1, length - 1);
    at += length;
    switch (op) {
      case Decorate:
        if (words[1] == Location) ids[words[0]].location = int(words[2]);
        if (words[1] == Binding) ids[words[0]].binding = int(words[2]);
        break;
      case TypeInt:
        ids[words[0]].whole = true;
        break;
      case TypeVector:
        ids[words[0]].whole = ids[words[1]].whole;
        break;
      case TypeImage:
        ids[words[0]].whole = ids[words[1]].whole;
        ids[words[0]].array = words[4];
        break;
      case TypeSampledImage:
        ids[words[0]] = ids[words[1]];
        break;
      case TypePointer:
        ids[words[0]].of = words[2];
        break;
      case Variable: {
        const Id& variable = ids[words[1]];
        const Id& type = ids[ids[words[0]].of];
        found.bindings |= bit(variable.binding);
        if (type.whole) found.wholeTextures |= bit(variable.binding);
        if (type.array) found.arrayTextures |= bit(variable.binding);
        if (words[2] == Output) found.outputs |= bit(variable.location);
        if (words[2] != Input) break;
        found.inputs |= bit(variable.location);
        if (type.whole) found.wholeInputs |= bit(variable.location);
        break;
      }
      default:
        break;
    }
  }
  return found;
}

}  // namespace gpu
