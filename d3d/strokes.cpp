#include "d3d/strokes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <tuple>
#include <utility>

#include "d3d/cover.h"
#include "d3d/face_batch.h"

namespace d3d {
namespace {

constexpr uint32_t vertexCode[] = {
#include "d3d/shaders/stroke.vert.inc"
};
constexpr uint32_t pixelCode[] = {
#include "d3d/shaders/stroke.frag.inc"
};
// By the number that tells them what they draw: a LineTest, eight times a Part and 32 times an Alike.
constexpr auto familyOf(const char* name, std::span<const uint32_t> code) {
  std::array<gpu::Shader, 5 * 32> all{};
  for (uint32_t i = 0; i < all.size(); ++i) all[i] = {name, code, i};
  return all;
}
constexpr auto vertexShaders = familyOf("stroke.vert", vertexCode), pixelShaders = familyOf("stroke.frag", pixelCode);

}  // namespace

void Strokes::add(const FaceBatch& faces, bool opaque) {
  const std::vector<uint16_t>& i = faces.indices();
  for (size_t k = 0; k < i.size();) {
    const bool quad = k + 6 <= i.size() && i[k + 4] == i[k] && i[k + 5] == i[k + 2];
    const uint16_t corners[] = {i[k], i[k + 1], i[k + 2], i[quad ? k + 3 : k + 2]};
    Face face;
    for (size_t c = 0; c < 4; ++c) {
      const FaceBatch::Vertex& v = faces.vertices()[corners[c]];
      face.x[c] = v.position.x, face.y[c] = v.position.y, face.z[c] = v.position.z;
      face.colours[c] = v.colour | (opaque ? 0xFF000000 : 0);
    }
    add(face);
    k += quad ? 6 : 3;
  }
}

Reach Strokes::reachOf(uint32_t stroke, const View& view) const {
  const auto around = [](std::span<const float> x, std::span<const float> y, std::span<const float> z, float beside) {
    const auto [left, right] = std::ranges::minmax(x);
    const auto [top, bottom] = std::ranges::minmax(y);
    const auto [far, near] = std::ranges::minmax(z);
    return Reach{left - beside, top - beside, right + beside, bottom + beside, far, near};
  };
  switch (stroke >> 29) {
    case Thin::kind: {
      const Thin t = recordOf<Thin>(stroke);
      const float n = float(t.flags >> 16), turn = t.flags & Up ? -1 : 1, first = float(t.along);
      const float u[] = {first, t.flags & Back ? first - n : first + n};
      const float row = float(t.across), moved = (float(t.error) + n * float(t.slope)) / float(t.full);
      const float v[] = {t.flags & Smooth ? t.m : row, t.flags & Smooth ? t.m + n * t.dm : row + turn * moved};
      const float z[] = {t.z, t.z + (n - 1) * t.dz};
      return t.flags & AlongX ? around(u, v, z, 2) : around(v, u, z, 2);
    }
    case Piece::kind: {
      const Piece p = recordOf<Piece>(stroke);
      return around(p.x, p.y, p.z, 1);
    }
    case Disc::kind: {
      const Disc d = recordOf<Disc>(stroke);
      return {d.x, d.y, d.x + d.size, d.y + d.size, d.z, d.z};
    }
    case Mask::kind: {
      const Mask m = recordOf<Mask>(stroke);
      const float w = float(m.width), h = float(m.height), dx = m.dzdx * w, dy = m.dzdy * h;
      return {float(m.x),
              float(m.y),
              float(m.x) + w,
              float(m.y) + h,
              m.z + std::min(dx, 0.0f) + std::min(dy, 0.0f),
              m.z + std::max(dx, 0.0f) + std::max(dy, 0.0f)};
    }
    default: {
      const Face f = recordOf<Face>(stroke);
      const auto [left, right] = std::ranges::minmax(f.x);
      const auto [top, bottom] = std::ranges::minmax(f.y);
      const auto [far, near] = std::ranges::minmax(f.z);
      const gpu::Area a = pixelsOf(view, {left, top, far}, {right, bottom, near});
      return {float(a.x),        float(a.y),        float(a.x + a.width), float(a.y + a.height),
              view.depthOf(far), view.depthOf(near)};
    }
  }
}

gpu::Area Strokes::place(const View& view) {
  for (; measured_ < order_.size(); ++measured_) {
    const Reach r = reachOf(order_[measured_], view);
    around_.left = std::min(around_.left, r.left), around_.top = std::min(around_.top, r.top);
    around_.right = std::max(around_.right, r.right), around_.bottom = std::max(around_.bottom, r.bottom);
  }
  const auto pixel = [](float at) { return int32_t(std::clamp(at, -1e8f, 1e8f)); };
  const int32_t x = pixel(around_.left) - 1, y = pixel(around_.top) - 1;
  return {x, y, pixel(around_.right) + 2 - x, pixel(around_.bottom) + 2 - y};
}

bool Strokes::meet(const gpu::Area& area, const View& view) {
  const gpu::Area own = place(view);
  return own.x < area.x + area.width && area.x < own.x + own.width && own.y < area.y + area.height &&
         area.y < own.y + own.height;
}

void Strokes::append(const Strokes& later) {
  const auto begin = uint32_t(words_.size());
  words_.insert(words_.end(), later.words_.begin(), later.words_.end());
  for (const uint32_t stroke : later.order_) order_.push_back(stroke + begin);
  if (later.has_.alike != has_.alike) has_.alike = Alike::None;
  has_.characters |= later.has_.characters, has_.faces |= later.has_.faces, has_.softLines |= later.has_.softLines;
  has_.slopingFaces |= later.has_.slopingFaces;
  has_.slopes |= later.has_.slopes, has_.space |= later.has_.space || later.has_.level != has_.level;
  has_.nearest = std::max(has_.nearest, later.has_.nearest), next_ = std::min(next_, later.next_);
  glassComes_ |= later.glassComes_;
}

uint64_t Strokes::coverOf(uint32_t stroke, const View& view) const {
  if (stroke >> 29 == Piece::kind) {
    const Piece p = recordOf<Piece>(stroke);
    const float most = view.viewport[2] * view.viewport[3];
    const float area = d3d::coverOf(p.x, p.y);
    return area > 0 ? uint64_t(std::min(area, most)) : 0;
  }
  if (stroke >> 29 != Face::kind) return 0;
  const Face f = recordOf<Face>(stroke);
  const auto corner = [&](size_t i) { return Vec3f{f.x[i], f.y[i], f.z[i]}; };
  return uint64_t(d3d::coverOf(view, corner(0), corner(1), corner(2)) +
                  d3d::coverOf(view, corner(0), corner(2), corner(3)));
}

bool Strokes::differ() const {
  const auto colours = [this](uint32_t stroke) {
    if (stroke >> 29 == Thin::kind) return std::pair(recordOf<Thin>(stroke).from, recordOf<Thin>(stroke).to);
    if (stroke >> 29 == Mask::kind) return std::pair(recordOf<Mask>(stroke).colour, recordOf<Mask>(stroke).colour);
    return std::pair(recordOf<Piece>(stroke).from, recordOf<Piece>(stroke).to);
  };
  return std::ranges::any_of(order_, [&](uint32_t stroke) { return colours(stroke) != colours(order_[0]); });
}

Reach Strokes::reachOver(const Mask& slope, uint32_t stroke, const View& view) const {
  const float x = slope.dzdx, y = slope.dzdy;
  Reach r = reachOf(stroke, view);
  if (x == 0 && y == 0) return r;
  if (isSoft(stroke)) {
    constexpr float rounding = 0x1p-17f;
    const Mask m = recordOf<Mask>(stroke);
    const float z = m.z - x * float(m.x) - y * float(m.y);
    const float across = (m.dzdx - x) * float(m.width), down = (m.dzdy - y) * float(m.height);
    r.far = z + std::min(across, 0.0f) + std::min(down, 0.0f) + rounding;
    r.near = z + std::max(across, 0.0f) + std::max(down, 0.0f);
    return r;
  }
  const auto [left, right] = std::minmax({x * r.left, x * r.right});
  const auto [top, bottom] = std::minmax({y * r.top, y * r.bottom});
  r.far -= right + bottom, r.near -= left + top;
  return r;
}

bool Strokes::maySwap(uint32_t stroke) const {
  const auto areOpaque = [](uint32_t from, uint32_t to) { return (from & to) >> 24 == 255; };
  switch (stroke >> 29) {
    case Thin::kind:
      return areOpaque(recordOf<Thin>(stroke).from, recordOf<Thin>(stroke).to);
    case Piece::kind:
      return areOpaque(recordOf<Piece>(stroke).from, recordOf<Piece>(stroke).to);
    case Disc::kind:
      return recordOf<Disc>(stroke).colour >> 24 == 255;
    case Mask::kind:
      return recordOf<Mask>(stroke).colour >> 24 == 255;
    default: {
      const Face f = recordOf<Face>(stroke);
      return areOpaque(f.colours[0] & f.colours[1], f.colours[2] & f.colours[3]);
    }
  }
}

constexpr float slopingFace = -1, slopingLine = 2;

float Strokes::levelOf(uint32_t stroke, const View& view) const {
  constexpr float flat = 0x1p-22f;
  const auto level = [](const float(&z)[4], float sloping) {
    const auto [far, near] = std::ranges::minmax(z);
    return near - far <= flat ? far : sloping;
  };
  switch (stroke >> 29) {
    case Thin::kind: {
      const Thin t = recordOf<Thin>(stroke);
      return std::abs(t.dz) * float(t.flags >> 16) <= flat ? t.z : slopingLine;
    }
    case Piece::kind:
      return level(recordOf<Piece>(stroke).z, slopingLine);
    case Disc::kind:
      return recordOf<Disc>(stroke).z;
    case Mask::kind: {
      const Mask m = recordOf<Mask>(stroke);
      return m.dzdx == 0 && m.dzdy == 0 ? m.z : slopingLine;
    }
    default: {
      const Face f = recordOf<Face>(stroke);
      return level({view.depthOf(f.z[0]), view.depthOf(f.z[1]), view.depthOf(f.z[2]), view.depthOf(f.z[3])},
                   slopingFace);
    }
  }
}

void Strokes::sortByDepth(const View& view) {
  struct Placed {
    uint32_t run;  // of things that may swap, or one that may not
    float level;
    uint32_t plane, stroke;
    size_t end;
  };
  std::vector<Placed> placed;
  placed.reserve(order_.size());
  // Among lines that slope, those that lie in no plane of faces belong to them: the ends of an arc may be level.
  std::vector<float> planes;
  if (has_.slopes && has_.faces)
    for (const uint32_t stroke : order_) {
      const float level = stroke >> 29 == Face::kind ? levelOf(stroke, view) : slopingFace;
      if (level != slopingFace && (planes.empty() || planes.back() != level)) planes.push_back(level);
    }
  std::ranges::sort(planes);
  const auto isAlone = [&](float level) {
    const auto near = std::ranges::lower_bound(planes, level - samePlane);
    return has_.slopes && (near == planes.end() || *near > level + samePlane);
  };
  bool sorted = true;
  for (uint32_t run = 0; const uint32_t stroke : order_) {
    const bool stays = !maySwap(stroke);
    float level = levelOf(stroke, view);
    if (stroke >> 29 < Face::kind && isAlone(level)) level = slopingLine;
    run += stays;
    if (!placed.empty()) {
      placed.back().end = placeOf(stroke);
      sorted &= run != placed.back().run || level >= placed.back().level - samePlane;
    }
    placed.push_back({run, level, 0, stroke, words_.size()});
    run += stays;
  }
  if (!sorted) {
    // What lies in one plane keeps its order, whatever rounding makes of its depths.
    std::ranges::sort(placed, {}, &Placed::level);
    for (size_t i = 1; i < placed.size(); ++i)
      placed[i].plane = placed[i - 1].plane + (placed[i].level - placed[i - 1].level > samePlane);
    std::ranges::sort(placed, {}, [](const Placed& p) { return std::tuple(p.run, p.plane, placeOf(p.stroke)); });
    std::vector<uint32_t> words;
    words.reserve(words_.size()), order_.clear();
    for (const Placed& p : placed) {
      order_.push_back(uint32_t(words.size()) | p.stroke >> 29 << 29);
      words.insert(words.end(), words_.begin() + ptrdiff_t(placeOf(p.stroke)), words_.begin() + ptrdiff_t(p.end));
    }
    words_ = std::move(words);
  }
  while (loose_ && placed[loose_ - 1].level == slopingLine) --loose_;
}

void Strokes::draw(gpu::Device& device, const gpu::Draw& draw, LineTest test, const View& view, Vec2<int32_t> pageEnd) {
  const bool keepsNearest = test == LineTest::ByDepth && draw.depth.write &&
                            !(draw.depth.stencil && draw.depth.writeMask) &&
                            draw.depth.compare == gpu::Compare::GreaterEqual;
  opens_ = keepsNearest && has_.softLines && has_.nearest > next_ + samePlane;
  const bool inOrder = has_.faces || opens_;
  loose_ = has_.space && !inOrder && draw.depth.test ? 0 : order_.size();
  if (inOrder && has_.softLines && keepsNearest && draw.blend == gpu::Blend::Over) sortByDepth(view);

  // Each takes two triangles. The records of so many fit into what any shader can read.
  const size_t together = std::clamp<size_t>(device.portion() / 2, 1, 0x10000 / 4);  // so that indices reach them all
  gpu::Draw part = draw;
  for (size_t from = 0, to; from < order_.size(); from = to) {
    part.pixels = 0;
    for (to = from; to < order_.size() && to - from < together && part.pixels < device.portionPixels(); ++to)
      part.pixels += coverOf(order_[to], view);
    drawPortion(device, part, test, view, pageEnd, from, to);
    device.flushPortion();
  }
}

void Strokes::drawPortion(gpu::Device& device, gpu::Draw draw, LineTest test, const View& view, Vec2<int32_t> pageEnd,
                          size_t first, size_t last) {
  const size_t begin = placeOf(order_[first]), end = last < order_.size() ? placeOf(order_[last]) : words_.size();
  const size_t records = (end - begin) * sizeof words_[0], count = last - first;
  const gpu::TextureInfo& picture = gpu::infoOf(*draw.targets.depth);
  draw.records = device.room(records + 2 * count * sizeof order_[0]);  // in order, then kind by kind
  if (!draw.records.data) return;
  std::memcpy(draw.records.data, &words_[begin], records);
  auto* const order = reinterpret_cast<uint32_t*>(draw.records.data + records);
  const auto uploaded = [&](uint32_t stroke) { return stroke - uint32_t(begin); };
  std::transform(order_.begin() + ptrdiff_t(first), order_.begin() + ptrdiff_t(last), order, uploaded);
  const auto use = [&](gpu::Draw& part, Part pixels, Alike alike = Alike::None) {
    part.vertex = &vertexShaders[8 * size_t(pixels) + 32 * size_t(alike)];
    part.pixel = &pixelShaders[size_t(test) + 8 * size_t(pixels) + 32 * size_t(alike)];
  };
  use(draw, Part::All);

  // The four corners of each stroke, for two triangles.
  draw.indices = device.room(6 * (last - first) * sizeof(uint16_t));
  if (!draw.indices.data) return;
  for (size_t i = 0; i < last - first; ++i) {
    const auto c = uint16_t(4 * i);
    const uint16_t corners[] = {c, uint16_t(c + 1), uint16_t(c + 2), c, uint16_t(c + 2), uint16_t(c + 3)};
    std::memcpy(draw.indices.data + i * sizeof corners, corners, sizeof corners);
  }

  const auto drawAt = [&](size_t place, size_t strokes, gpu::Draw part) {
    const int32_t constants[] = {int32_t(end - begin + place), 0, pageEnd.x, pageEnd.y};
    part.constants[1] = device.room(sizeof constants), part.count = uint32_t(6 * strokes);
    if (!part.constants[1].data) return;
    std::memcpy(part.constants[1].data, constants, sizeof constants);
    device.draw(part);
  };
  const auto drawPart = [&](size_t from, size_t to, const gpu::Draw& part) { drawAt(from - first, to - from, part); };
  // Many faces one after the other take less time alone. Few draws are enough for those at both ends.
  const auto drawInOrder = [&](size_t from, size_t to) {
    constexpr size_t few = 16, many = 500;
    for (size_t i = from, next; i < to; i = std::max(i + 1, next)) {
      for (next = i; next < to && order_[next] >> 29 == Face::kind;) ++next;
      if (next - i < (i == from || next == to ? few : many)) continue;
      if (from < i) drawPart(from, i, draw);
      gpu::Draw faces = draw;
      const bool opaque = std::all_of(order_.begin() + ptrdiff_t(i), order_.begin() + ptrdiff_t(next),
                                      [this](uint32_t stroke) { return maySwap(stroke); });
      if (opaque && draw.blend == gpu::Blend::Over) faces.blend = gpu::Blend::Off;
      use(faces, Part::All, Alike::Faces), drawPart(i, next, faces);
      from = next;
    }
    if (from < to) drawPart(from, to, draw);
  };
  // Marks can be made only once.
  const bool once = !draw.depth.write || (draw.depth.stencil && draw.depth.writeMask);
  gpu::Draw depths = draw;
  depths.blend = gpu::Blend::NoColour, use(depths, Part::Depth);
  if (test != LineTest::ByDepth) {
    const bool opens = has_.softLines && (next_ < 1 || glassComes_);
    if (once || !opens || draw.blend == gpu::Blend::NoColour) return drawPart(first, last, draw);
    draw.depth.write = false;  // soft edges hide nothing that comes later
    return drawPart(first, last, draw), drawPart(first, last, depths);
  }
  if (once) return drawInOrder(first, last);
  // Where lines may cross at different depths, soft edges come last, and leave the depth as it was: so they hide
  // nothing, and lie over what is behind them.
  const auto drawLines = [&](size_t from, size_t to) {
    const size_t loose = has_.softLines ? std::clamp(loose_, from, to) : to;
    drawInOrder(from, loose);
    if (loose == to) return;
    from = loose;
    gpu::Draw part = draw;
    use(part, Part::Deep, has_.alike), drawPart(from, to, part);
    if (!draw.targets.colours[0].texture) return;  // what shows through is hidden by no more
    part.depth.write = false, use(part, Part::Soft, has_.alike), drawPart(from, to, part);
    part = depths, use(part, Part::Depth, has_.alike);
    const bool glass = glassComes_ && has_.softLines && has_.alike != Alike::Pieces;
    if (opens_ || glass) drawPart(from, to, part);  // so that no later area breaks thin ones into dashes
  };
  if (!has_.characters && !opens_)
    return draw.blend == gpu::Blend::NoColour ? drawPart(first, last, depths) : drawLines(first, last);
  if (draw.blend == gpu::Blend::NoColour) return drawPart(first, last, depths);

  // Characters come without their depths, then those follow: as long as nothing has to go behind one of them. So do
  // lines before faces behind them that have a draw of their own.
  const auto isOpen = [&](size_t i) {
    if (isSoft(order_[i])) return true;
    return opens_ && i < loose_ && order_[i] >> 29 != Face::kind && levelOf(order_[i], view) > next_ + samePlane;
  };
  gpu::Draw colours = draw;
  colours.depth.write = false;
  if (!has_.faces && !has_.characters) use(colours, Part::All, has_.alike), use(depths, Part::Depth, has_.alike);
  // Of depths the order does not matter: many take less time kind by kind.
  const auto drawDepths = [&](size_t from, size_t to) {
    constexpr size_t many = 500;
    if (to - from < many) return drawPart(from, to, depths);
    constexpr Alike alike[] = {Alike::Thin, Alike::Pieces, Alike::None, Alike::Faces, Alike::None};
    size_t place = count + from - first;
    for (uint32_t kind = 0; kind < std::size(alike); ++kind) {
      const size_t begins = place;
      for (size_t i = from; i < to; ++i)
        if (order_[i] >> 29 == kind) order[place++] = uploaded(order_[i]);
      gpu::Draw part = depths;
      use(part, Part::Depth, alike[kind]);
      if (place > begins) drawAt(begins, place - begins, part);
    }
  };
  size_t from = first;
  bool soft = false;
  Mask slope{};
  const auto finish = [&](size_t to) {
    if (from == to) return;
    soft ? drawPart(from, to, colours), drawDepths(from, to) : drawLines(from, to);
    from = to;
  };
  for (size_t i = first; i < last; ++i) {
    const bool begins = !soft && isOpen(i);
    if (!soft && !begins) continue;
    if (!begins && grid_.add(reachOver(slope, order_[i], view))) continue;
    finish(i);
    soft = isOpen(i);
    if (!soft) continue;
    slope = isSoft(order_[i]) ? recordOf<Mask>(order_[i]) : Mask{};
    grid_.begin(picture.width, picture.height), grid_.add(reachOver(slope, order_[i], view));
  }
  finish(last);
}

}  // namespace d3d
