#include "resources/symbology.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <mutex>
#include <new>
#include <unordered_map>
#include <unordered_set>

#include "resources/color_table.h"
#include "resources/gradient.h"
#include "resources/material.h"

constinit const MatSymb defaultMatSymb = MatSymb::ofColor(0x7F7FFF);
constinit const MatSymb occlusionMatSymb = MatSymb::ofColor(0x7F7F003F);
constinit const MatSymb emptyMatSymb = [] {
  MatSymb s = MatSymb::ofColor(0x7F7FFF);
  s.flags = symb::Empty | symb::WireframeOnly | symb::FillInvisible;
  s.fillColor = 0;
  for (int i = 0; i < 4; ++i) s.fillRgba[i] = 0;
  s.lineRgba[0] = 1;
  s.lineRgba[1] = s.lineRgba[2] = 0.5f;
  return s;
}();

namespace {

constexpr uint32_t rgbMask = 0xFFFFFF, transparencyMask = 0xFF000000;

bool sameBits(float a, float b) { return std::bit_cast<uint32_t>(a) == std::bit_cast<uint32_t>(b); }

void mix(uint64_t& seed, uint64_t word) {
  seed = (seed ^ word) * 0x9E3779B97F4A7C15;
  seed ^= seed >> 32;
}

struct SymbologyHash {
  size_t operator()(const MatSymb& s) const {
    uint64_t seed = 0;
    mix(seed, uint64_t(s.flags) << 32 | s.lineColor);
    mix(seed, uint64_t(s.fillColor) << 32 | uint32_t(s.width));
    mix(seed,
        uint64_t(std::bit_cast<uint32_t>(s.startHalfWorldWidth)) << 32 | std::bit_cast<uint32_t>(s.endHalfWorldWidth));
    for (const void* p : {static_cast<const void*>(s.lineStyle), static_cast<const void*>(s.fillWord),
                          static_cast<const void*>(s.extSymbology), static_cast<const void*>(s.renderMaterial)})
      if (p) mix(seed, reinterpret_cast<uintptr_t>(p));
    return size_t(seed);
  }
};

struct Merge {
  const MatSymb *base, *override;
  uint32_t mode;
  bool operator==(const Merge&) const = default;
};

struct MergeHash {
  size_t operator()(const Merge& m) const {
    uint64_t seed = m.mode;
    mix(seed, reinterpret_cast<uintptr_t>(m.base));
    mix(seed, reinterpret_cast<uintptr_t>(m.override));
    return size_t(seed);
  }
};

struct Symbologies {
  std::mutex mutex;
  std::unordered_set<MatSymb, SymbologyHash> records;
  std::unordered_map<Merge, const MatSymb*, MergeHash> merges;
  size_t derived = 0, mostDerived = leastTrimmed;  // how many there are, and may be before they are looked through
  // From the first deletion on: those that were defined since.
  std::unordered_set<const MatSymb*> handles;
  std::atomic<bool> deleted = false;

  static constexpr size_t leastTrimmed = 4096;
};

Symbologies& symbologies() {
  alignas(Symbologies) static std::byte place[sizeof(Symbologies)];  // they are there, whatever memory is left
  static auto& all = *new (place) Symbologies;
  return all;
}

// Fills in what follows from the ten words.
void complete(MatSymb& s) {
  s.colorIndex = -1;
  if (s.flags & symb::LineIndex) s.colorIndex = int32_t(s.lineColor & rgbMask);
  if (s.flags & symb::FillIndex) s.colorIndex = std::max(s.colorIndex, int32_t(s.fillColor & rgbMask));
  constexpr float indexColour[] = {1, 0.5f, 0.5f};
  for (int i = 0; i < 3; ++i) {
    s.lineRgba[i] = s.flags & symb::LineIndex ? indexColour[i] : float(s.lineColor >> 8 * i & 255) / 255;
    s.fillRgba[i] = s.flags & symb::FillIndex ? s.lineRgba[i] : float(s.fillColor >> 8 * i & 255) / 255;
  }
  s.lineRgba[3] = float(s.lineColor >> 24) / 255;
  s.fillRgba[3] = float(s.fillColor >> 24) / 255;
}

const MatSymb* intern(const MatSymb& record, bool derived) {
  Symbologies& all = symbologies();
  std::lock_guard guard(all.mutex);
  // Looked up first: a set makes its node before it compares.
  auto place = all.records.find(record);
  if (place == all.records.end()) {
    MatSymb s = record;
    complete(s);
    s.derived = derived;
    place = all.records.insert(s).first;
    all.derived += derived;
    if (all.deleted && !derived) all.handles.insert(&*place);
  } else if (place->derived && !derived) {
    place->derived = false;
    --all.derived;
    if (all.deleted) all.handles.insert(&*place);
  }
  return &*place;
}

// The flags that say what the colours are like.
uint32_t colourFlags(const MatSymb& s) {
  uint32_t flags = 0;
  if (s.lineColor & transparencyMask) flags |= symb::LineTransparent;
  if (s.fillColor & transparencyMask) flags |= symb::FillTransparent;
  if ((s.fillColor & transparencyMask) == transparencyMask) flags |= symb::FillInvisible;
  if (!(s.flags & symb::LineIndex) && (s.lineColor & rgbMask) == rgbMask) flags |= symb::LineWhite;
  if (!(s.flags & symb::FillIndex) && (s.fillColor & rgbMask) == rgbMask) flags |= symb::FillWhite;
  return flags;
}

uint32_t colourOrIndex(uint32_t color, int32_t index) {
  return index < 0 ? color : (color & transparencyMask) | (uint32_t(index) & rgbMask);
}

// The transparency of one colour over the rest of another.
uint32_t joinColour(uint32_t transparency, uint32_t rgb) { return (transparency & transparencyMask) | (rgb & rgbMask); }

MatSymb mergedBlank(const MatSymb& base, const MatSymb& override, uint32_t mode) {
  const bool takesColour = override.flags & symb::Blank && mode & merge::FillColor;
  const MatSymb& source = takesColour ? override : base;
  const bool takesTransparency = mode & merge::FillTransparency;
  MatSymb s;
  s.flags = symb::Blank;
  s.flags |= source.flags & symb::FillIndex ? symb::LineIndex | symb::FillIndex
                                            : source.flags & (symb::LineTableWhite | symb::FillTableWhite);
  if (takesTransparency) s.flags |= symb::FillTransparencyOverridden;
  if (mode & merge::IntoBlank) s.flags |= symb::BlankMerged;
  s.lineColor = s.fillColor = joinColour((takesTransparency ? override : base).fillColor, source.fillColor);
  return s;
}

MatSymb merged(const MatSymb& base, const MatSymb& override, uint32_t mode) {
  const auto from = [&](uint32_t bit) -> const MatSymb& { return mode & bit ? override : base; };
  MatSymb s;
  s.flags = base.flags & (symb::Light | symb::WireframeOnly);

  const MatSymb& line = from(merge::LineColor);
  s.flags |= line.flags & symb::LineIndex ? symb::LineIndex : line.flags & symb::LineTableWhite;
  const bool lineOverridden = mode & merge::LineColor ? !(base.flags & symb::Empty) : base.flags & symb::LineOverridden;
  if (lineOverridden) s.flags |= symb::LineOverridden;
  s.lineColor = joinColour(from(merge::LineTransparency).lineColor, line.lineColor);

  const MatSymb& fill = from(merge::FillColor);
  s.flags |= fill.flags & symb::FillIndex ? symb::FillIndex : fill.flags & symb::FillTableWhite;
  if (mode & merge::FillColor) {
    s.flags |= symb::FillOverridden;
  } else {
    s.flags |= base.flags & (symb::FillOverridden | symb::FillInvisible);
    s.fillWord = base.fillWord;
  }
  if (mode & merge::FillTransparency) s.flags |= symb::FillTransparencyOverridden;
  s.fillColor = joinColour(from(merge::FillTransparency).fillColor, fill.fillColor);

  s.width = from(merge::Width).width;
  s.flags |= from(merge::Width).flags & symb::WidthDefaulted;
  s.lineStyle = from(merge::Style).lineStyle;
  const MatSymb& world = from(merge::WorldWidths);
  s.startHalfWorldWidth = world.startHalfWorldWidth;
  s.endHalfWorldWidth = world.endHalfWorldWidth;
  s.flags |= world.flags & (symb::WorldWidth | symb::WorldWidthOption);
  // Where one has a width in pixels, the other one in the world, neither may be left.
  if (s.width < 1 && !(s.flags & symb::WorldWidth)) s.width = 1, s.flags |= symb::WidthDefaulted;
  s.extSymbology = from(merge::Extended).extSymbology;
  s.renderMaterial = from(merge::Material).renderMaterial;
  s.flags |= mode & merge::Material ? symb::MaterialOverridden : base.flags & symb::MaterialOverridden;
  return s;
}

// Looks an index up; one that the table does not have stays as it is.
void resolveIndex(const ColorTable& table, uint32_t& color, uint32_t& flags, uint32_t transparent, uint32_t white) {
  const uint32_t index = color & rgbMask;
  if (index >= table.colors.size()) return;
  const uint32_t entry = table.colors[index];
  color = flags & transparent ? joinColour(color, entry) : entry;
  if (color & transparencyMask) flags |= transparent;
  if (int32_t(index) != table.exemptIndex && (color & rgbMask) == rgbMask) flags |= white;
}

}  // namespace

bool RDMatSymb::operator==(const MatSymb& o) const {
  return flags == o.flags && lineColor == o.lineColor && fillColor == o.fillColor && width == o.width &&
         sameBits(startHalfWorldWidth, o.startHalfWorldWidth) && sameBits(endHalfWorldWidth, o.endHalfWorldWidth) &&
         lineStyle == o.lineStyle && fillWord == o.fillWord && extSymbology == o.extSymbology &&
         renderMaterial == o.renderMaterial;
}

const MatSymb* internMatSymb(const MatSymb& record) { return intern(record, false); }

const MatSymb* liveMatSymb(const MatSymb* handle) {
  Symbologies& all = symbologies();
  if (!all.deleted || !handle || handle == &emptyMatSymb) return handle;
  std::lock_guard guard(all.mutex);
  return all.handles.contains(handle) ? handle : nullptr;
}

const MatSymb* mergeMatSymb(const MatSymb* base, const MatSymb* override, uint32_t mode) {
  if (!base) return override;
  if (!override) return base;
  if (base == override && !(mode & (merge::IntoBlank | merge::LineColor | merge::FillColor))) return base;
  const bool blank = base->flags & symb::Blank, overrideBlank = override->flags & symb::Blank;
  if (overrideBlank && !blank) return base;
  if (blank && !(mode & merge::IntoBlank) && !(overrideBlank && mode & merge::FillColor)) return base;

  Symbologies& all = symbologies();
  const Merge merge{base, override, mode};
  {
    std::lock_guard guard(all.mutex);
    if (const auto found = all.merges.find(merge); found != all.merges.end()) return found->second;
  }
  MatSymb s = blank ? mergedBlank(*base, *override, mode) : merged(*base, *override, mode);
  s.flags |= colourFlags(s);
  const MatSymb* result = intern(s, true);
  std::lock_guard guard(all.mutex);
  all.merges.emplace(merge, result);
  return result;
}

const MatSymb* makeOverrideMatSymb(const MatSymb* symbology, const ColorTable* table) {
  if (!table || !table->defined || !symbology) return &defaultMatSymb;
  MatSymb s = *symbology;
  s.flags &= ~(symb::LineIndex | symb::FillIndex);
  if (symbology->flags & symb::LineIndex)
    resolveIndex(*table, s.lineColor, s.flags, symb::LineTransparent, symb::LineWhite | symb::LineTableWhite);
  if (symbology->flags & symb::FillIndex) {
    resolveIndex(*table, s.fillColor, s.flags, symb::FillTransparent, symb::FillWhite | symb::FillTableWhite);
    if ((s.fillColor & transparencyMask) == transparencyMask) s.flags |= symb::FillInvisible;
  }
  return intern(s, true);
}

const MatSymb* defineSymbology(const SymbologyArgs& args) {
  MatSymb s;
  s.lineColor = colourOrIndex(args.lineColor, args.lineIndex);
  s.fillColor = colourOrIndex(args.fillColor, args.fillIndex);
  if (args.lineIndex >= 0) s.flags |= symb::LineIndex;
  if (args.fillIndex >= 0) s.flags |= symb::FillIndex;
  if (args.form == SymbologyArgs::Blank) {
    s.flags |= symb::Blank | (colourFlags(s) & ~symb::LineTransparent);
    return internMatSymb(s);
  }

  if (args.width >= 1) {
    s.width = args.width;
  } else if (args.worldWidth1 + args.worldWidth2 > 1e-6) {
    s.flags |= symb::WorldWidth;
    if (args.worldOption) s.flags |= symb::WorldWidthOption;
    s.startHalfWorldWidth = float(args.worldWidth1 * 0.5);
    s.endHalfWorldWidth = float(args.worldWidth2 * 0.5);
  } else {
    s.flags |= symb::WidthDefaulted;
    s.width = 1;
  }
  if (args.style != 0 && args.style != 0xFFFFFFFF) s.lineStyle = referToLineStyle(args.style);
  if (args.gradient) s.fillWord = liveGradient(args.gradient);
  if (args.extended) s.extSymbology = referToExtSymbology(args.extended);
  if (args.material) s.renderMaterial = referToRenderMaterial(args.material);

  const bool hasFillTexture = s.extSymbology && s.extSymbology->defined && s.extSymbology->fillTexture;
  if (args.lineTakesFill && !hasFillTexture && args.form == SymbologyArgs::Full &&
      (s.lineColor & transparencyMask) == transparencyMask && (s.fillColor & transparencyMask) != transparencyMask) {
    s.lineColor = s.fillColor;
    s.flags &= ~symb::LineIndex;
    if (s.flags & symb::FillIndex) s.flags |= symb::LineIndex;
  }
  s.flags |= colourFlags(s);
  if (args.form == SymbologyArgs::Wireframe) s.flags |= symb::WireframeOnly | symb::FillInvisible;
  return internMatSymb(s);
}

void forEachSymbology(FunctionRef<void(const MatSymb&)> visit) {
  Symbologies& all = symbologies();
  std::lock_guard guard(all.mutex);
  for (const MatSymb& s : all.records) visit(s);
}

void deleteSymbologies() {
  Symbologies& all = symbologies();
  std::lock_guard guard(all.mutex);
  all.merges.clear();
  all.records.clear();
  all.handles.clear();
  all.deleted = true;
  all.derived = 0;
}

void trimSymbologies(FunctionRef<void(FunctionRef<void(const MatSymb*)>)> visitUsed) {
  Symbologies& all = symbologies();
  std::lock_guard guard(all.mutex);
  if (all.derived < all.mostDerived) return;
  for (const MatSymb& s : all.records) s.used = !s.derived;
  visitUsed([](const MatSymb* s) {
    if (s) s->used = true;
  });
  std::erase_if(all.merges, [](const auto& entry) {
    const auto& [merge, result] = entry;
    return !merge.base->used || !merge.override->used || !result->used;
  });
  std::erase_if(all.records, [](const MatSymb& s) { return !s.used; });
  all.derived = size_t(std::ranges::count_if(all.records, &MatSymb::derived));
  all.mostDerived = std::max(2 * all.derived, Symbologies::leastTrimmed);
}
