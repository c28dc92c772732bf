// Which routine paints what: the feature word becomes a set of features, and each set that exists has a number.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace kelvor {

enum class Target : uint8_t { None, Word, Float };
enum class Stencil : uint8_t { None, Test, Mark };  // the last one tests as well
enum class Texel : uint8_t { None, Image, Pattern, Gap };  // the last two: wide lines
enum class Colour : uint8_t { Flat, Vertex, Array };       // Array: thin lines and points
// Whether its alpha tells how much of a pixel is covered.
constexpr bool weighs(Texel t) { return t == Texel::Pattern || t == Texel::Gap; }
struct Features {
  Target target = Target::None;
  Stencil stencil = Stencil::None;
  Texel texel = Texel::None;
  Colour colour = Colour::Flat;
  bool blend = false, depthWrite = false, soft = false;  // soft: each pixel comes with a weight
  bool operator==(const Features&) const = default;
};

// Bits of the feature word: what a draw asks of its pixels.
namespace Ask {
constexpr uint32_t DepthWrite = 0x2, StencilTest = 0x4, StencilMark = 0x8;
constexpr uint32_t VertexColours = 0x200, Blend = 0x400, Words = 0x800, Floats = 0x1000, Colour = Words | Floats;
constexpr uint32_t TextureCutout = 0x4000;  // texels with little alpha leave the pixel as it was
constexpr uint32_t PatternCutout = 0x8000;  // likewise the gaps of a wide line
}  // namespace Ask
constexpr Target targetOf(uint32_t w) {
  return w & Ask::Words ? Target::Word : w & Ask::Floats ? Target::Float : Target::None;
}

// Feature word to routine; all exceptions to "one routine for each combination" stand in these lines.
constexpr Features faceFeatures(uint32_t w, Texel bound, bool multiplyPass) {
  const bool colour = w & Ask::Colour, vertex = w & Ask::VertexColours, blend = colour && (w & Ask::Blend);
  const Texel texel = colour || (w & Ask::TextureCutout) ? bound : Texel::None;
  const bool plain = !colour && texel == Texel::None, filter = multiplyPass && blend && texel != Texel::None;
  return {targetOf(w),
          w & Ask::StencilTest   ? Stencil::Test
          : w & Ask::StencilMark ? Stencil::Mark
                                 : Stencil::None,
          texel,
          colour && vertex && !filter ? Colour::Vertex : Colour::Flat,
          blend,
          (w & Ask::DepthWrite) || (!blend && (!plain || (w & Ask::StencilTest))),
          false};
}
constexpr Features lineFeatures(uint32_t w, bool colours, bool soft) {
  const bool colour = w & Ask::Colour, blend = colour && (w & Ask::Blend);
  return {targetOf(w),
          w & Ask::StencilTest   ? Stencil::Test
          : w & Ask::StencilMark ? Stencil::Mark
                                 : Stencil::None,
          Texel::None,
          colour && colours ? Colour::Array : Colour::Flat,
          blend,
          (w & Ask::DepthWrite) || (!blend && (colour || (w & Ask::StencilTest))),
          colour && soft};
}
// Wide lines are faces in one colour, unless they have a colour array. `patterned`: by a pattern or smoothed.
constexpr Features wideLineFeatures(uint32_t w, Texel bound, bool patterned, bool colours, bool multiplyPass) {
  Features f = faceFeatures(w, bound, multiplyPass);
  if (!colours) f.colour = Colour::Flat;  // a lit line has one colour, like a thin one
  const bool colour = f.target != Target::None;
  if (!patterned || (!colour && !(f.depthWrite && (w & (Ask::TextureCutout | Ask::PatternCutout))))) return f;
  f.texel = colour && !multiplyPass ? Texel::Pattern : Texel::Gap;
  if (f.texel == Texel::Gap) f.colour = Colour::Flat;
  f.blend = colour;  // the old pixel counts, also with blending off
  return f;
}
// One number for each feature set, and back.
constexpr size_t kinds = 3 * 3 * 4 * 3 * 2 * 2 * 2;
constexpr size_t number(const Features& f) {
  return (((((size_t(f.target) * 3 + size_t(f.stencil)) * 4 + size_t(f.texel)) * 3 + size_t(f.colour)) * 2 + f.blend) *
              2 +
          f.depthWrite) *
             2 +
         f.soft;
}
constexpr Features features(size_t n) {
  const auto next = [&n](size_t m) {
    const size_t v = n % m;
    n /= m;
    return v;
  };
  const bool soft = next(2), depthWrite = next(2), blend = next(2);
  const auto colour = Colour(next(3));
  const auto texel = Texel(next(4));
  const auto stencil = Stencil(next(3));
  return {Target(n), stencil, texel, colour, blend, depthWrite, soft};
}
// Which feature sets exist: those that a selection gives for some setting of the eight bits that choose a routine.
template <class Select>
constexpr std::array<bool, kinds> given(Select select) {
  std::array<bool, kinds> all{};
  const auto add = [&](const Features& f) { all[number(f)] = true; };
  for (uint32_t i = 0; i < 256; ++i) select((i & 7) << 1 | (i >> 3 & 15) << 9 | i >> 7 << 14, add);
  all[number({})] = false;  // writes nothing
  return all;
}
// The routines of the feature sets that exist, in a short list; a byte for each set tells the place there.
template <class Routine>
struct Routines {
  const uint8_t* place;
  const Routine* list;
  Routine operator[](size_t number) const { return list[place[number]]; }
};
// The place of each set in the list, from 1; 0 for those that do not exist.
template <const auto& exist>
constexpr std::array<uint8_t, kinds> places = [] {
  std::array<uint8_t, kinds> all{};
  uint8_t last = 0;
  for (size_t i = 0; i < kinds; ++i)
    if (exist[i]) all[i] = ++last;
  return all;
}();
template <const auto& exist, auto none, class Make>
constexpr auto routineList = []<size_t... I>(std::index_sequence<I...>) {
  constexpr auto set = [](size_t place) {
    return features(size_t(std::find(places<exist>.begin(), places<exist>.end(), place) - places<exist>.begin()));
  };
  return std::array<decltype(none), sizeof...(I) + 1>{none, Make().template operator()<set(I + 1)>()...};
}
(std::make_index_sequence<size_t(std::count(exist.begin(), exist.end(), true))>());
// `none` stands for the sets that do not exist; `make` gives the routine of a set.
template <const auto& exist, auto none, class Make>
constexpr Routines<decltype(none)> routines(Make) {
  return {places<exist>.data(), routineList<exist, none, Make>.data()};
}

}  // namespace kelvor
