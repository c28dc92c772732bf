#include "geometry/surfaces/solids/ring_band.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "base/clip_params.h"
#include "display/display_context.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "draw/project.h"

float reachOf(Vec3f a, Vec3f b) {
  const double aa = dot(to<double>(a), to<double>(a)), bb = dot(to<double>(b), to<double>(b));
  const double ab = dot(to<double>(a), to<double>(b));
  return float(std::sqrt((aa + bb) / 2 + std::sqrt((aa - bb) * (aa - bb) / 4 + ab * ab)));
}

// The largest root of the characteristic polynomial of the axes' products.
float reachOf(Vec3f a, Vec3f b, Vec3f c) {
  const Vec3d x = to<double>(a), y = to<double>(b), z = to<double>(c);
  const double mean = (dot(x, x) + dot(y, y) + dot(z, z)) / 3;
  const double p = dot(x, x) - mean, q = dot(y, y) - mean, r = dot(z, z) - mean, xy = dot(x, y), yz = dot(y, z),
               zx = dot(z, x);
  const double spread = std::sqrt((p * p + q * q + r * r) / 6 + (xy * xy + yz * yz + zx * zx) / 3);
  if (!(spread > 0)) return float(std::sqrt(mean));
  const double volume = p * q * r + 2 * xy * yz * zx - p * yz * yz - q * zx * zx - r * xy * xy;
  const double turn = std::acos(std::clamp(volume / (2 * spread * spread * spread), -1.0, 1.0)) / 3;
  return float(std::sqrt(mean + 2 * spread * std::cos(turn)));
}

uint32_t sidesBeyond(const RDDrawContext& context, Vec3f centre, Vec3f a, Vec3f b, Vec3f c) {
  const RDRenderState& view = *context.renderState;
  const ViewMargin margin = lineMargin(context);
  uint32_t sides = 0;
  for (uint32_t k = 0; k < 6; ++k) {
    const Vec3f n = to<float>(view.planes[k].normal);
    const float none = margin.at(k, Vec3f());  // the margin, too, is another one on the way to the border
    const auto along = [&](Vec3f v) { return dot(v, n) + margin.at(k, v) - none; };
    const float reach = std::hypot(along(a), along(b), along(c));
    if (viewBoxDistance(view.planes, k, centre, margin) + reach < 0) sides |= 1u << k;
  }
  return sides;
}

float projectedSize(const RDDrawContext& context, float z, float size) {
  const RDRenderState& view = *context.renderState;
  if (view.def.perspective) size *= view.def.distance / std::max(-z, view.def.near);
  return size * std::max(view.pixelsPerUnit[0], view.pixelsPerUnit[1]);
}

float projectedSize(const RDDrawContext& context, const Ring& ring) {
  const float nearer = context.renderState->def.perspective ? std::hypot(ring.a.z, ring.b.z) : 0;
  return projectedSize(context, ring.centre.z + nearer, reachOf(ring.a, ring.b));
}

float largestRing(const RDRenderState& view) { return std::min(float(view.viewport.w + view.viewport.h), 1e5f); }

static double segmentsPerRadian(float pixels) { return pixels > 0.65f ? std::sqrt(pixels) * 0.5 : 0.5; }

size_t arcSegments(float pixels, double sweep) {
  return std::max<size_t>(size_t(std::fabs(sweep) * segmentsPerRadian(pixels) + 0.5), 1);
}

double cornersOfTurn(float pixels) {
  return 4 * std::ceil(std::floor(Ring::FullTurn * segmentsPerRadian(pixels) + 0.5) / 4);
}

size_t ringSegments(float pixels) { return pixels > 0 ? size_t(cornersOfTurn(std::min(pixels, 1e5f))) : 0; }

bool haveLengthOne(const Ring& normals) {
  const auto isOne = [](Vec3f n) { return std::fabs(dot(n, n) - 1) < 1e-4f; };
  return isOne(normals.centre + normals.a) && isOne(normals.centre - normals.a) && isOne(normals.centre + normals.b) &&
         isOne(normals.centre + (normals.a + normals.b) * float(std::numbers::sqrt2 / 2));
}

Vec3f capAcross(const Ring& cap, Vec3f inward) { return dot(cross(cap.a, cap.b), inward) > 0 ? cap.b : -cap.b; }

SolidPass::SolidPass(RDDrawContext& context)
    : parts(surfacePass(context)),
      bare(context.fx->wanted().triangles),
      shaped(!bare || context.fx->wanted().normals),
      textured(context.fillTexture && parts.faces && !bare),
      context_(context) {
  context.fx->setTransformPoints(false);
  context.fx->setNormalsOut(true);
  if (parts.hiddenEdges) context.fx->setShadingParams(true, parts.faces);
}

SolidPass::~SolidPass() {
  context_.fx->setNormalsOut(false);
  if (parts.hiddenEdges) context_.fx->setShadingParams(false, true);
}

void SolidPass::prepare(RingSurface& surface) const {
  surface.edges = parts.edges && !bare;
  surface.texCoords = textured;
  if (!caps()) surface.caps[0] = surface.caps[1] = false;
}

void SolidPass::drawRims(const Ring& first, const Ring& last) const {
  for (const Ring* ring : {&first, &last})
    if (ring->segments > 2) context_.fx->ellipse({*ring, true});
}

// The rings are loaded.
void SolidPass::drawClipped(const RingSurface& surface, std::span<const Ring> rings, bool closed,
                            FunctionRef<void()> drawWhole) const {
  DisplayContext& display = *context_.displayContext;
  const bool fill = parts.faces || parts.hiddenEdges;
  const auto drawCap = [&](size_t ring, size_t next) {
    const Ring& cap = rings[ring];
    display.drawDisc(surface.edges, fill, ring, cap.a, capAcross(cap, rings[next].centre - cap.centre));
  };
  const size_t last = rings.size() - 1;
  if (surface.caps[0]) drawCap(0, 1);
  if (surface.caps[1]) drawCap(last, last - 1);
  // With the rims, which meet the contours here.
  display.drawRingRows(surface.edges, fill, surface.edges && !closed);
  display.drawWholeEdges(drawWhole);
}

// Where faces narrow, their halves have the texture aslant. So many rows of them keep that within half a pixel.
size_t SolidPass::rowsOf(const ConeSet& cone) const {
  constexpr double most = 32;
  const float first = length(cone.rings[0].a), last = length(cone.rings[1].a), larger = std::max(first, last);
  if (!textured || context_.fx->wanted().paths || !(larger > 0)) return 1;
  // A ring has the fewer segments for a pixel the larger it is.
  const size_t segments = std::max(cone.rings[0].segments, cone.rings[1].segments);
  const double narrows = double(segments) / std::numbers::pi * double(std::fabs(first - last) / larger);
  return size_t(std::clamp(std::ceil(narrows), 1.0, most));
}

void SolidPass::drawInRows(const ConeSet& cone, size_t rows) const {
  std::vector<Ring> rings(rows + 1, cone.rings[0]), normals;
  std::vector<float> v(rows + 1);
  const Ring &first = cone.rings[0], &last = cone.rings[1];
  const size_t segments = std::max(first.segments, last.segments);
  for (size_t i = 0; i <= rows; ++i) {
    const float t = float(i) / float(rows), rest = 1 - t;
    rings[i] = {first.centre * rest + last.centre * t, first.a * rest + last.a * t, first.b * rest + last.b * t,
                segments};
    v[i] = cone.v[0] * rest + cone.v[1] * t;
  }
  RingStack stack;
  static_cast<RingSurface&>(stack) = cone;
  if (cone.normals) normals.assign(rows + 1, *cone.normals), stack.normals = normals.data();
  stack.rings = rings, stack.v = v.data();
  draw(stack);
}

// Faces between ends of far different segments lie aslant, and so does their light. One more ring leaves that to a
// narrow band beside the coarse end, which keeps the corners that what joins it has.
void SolidPass::drawWithBand(const ConeSet& cone) const {
  const bool turned = cone.rings[0].segments < cone.rings[1].segments;
  const Ring &fine = cone.rings[turned], &coarse = cone.rings[!turned];
  const Vec3f along = fine.centre - coarse.centre, a = fine.a - coarse.a, b = fine.b - coarse.b;
  const float t = std::min(0.01f * length(coarse.a) / std::max(length(along), length(a)), 0.5f);
  const Ring rings[] = {fine, {coarse.centre + along * t, coarse.a + a * t, coarse.b + b * t, fine.segments}, coarse};
  RingStack stack;
  static_cast<RingSurface&>(stack) = cone;
  if (turned) std::swap(stack.caps[0], stack.caps[1]);
  const Ring side = cone.normals ? *cone.normals : Ring(), normals[] = {side, side, side};
  if (cone.normals) stack.normals = normals;
  stack.rings = rings;
  draw(stack);
}

void SolidPass::draw(ConeSet cone) const {
  if (const size_t rows = rowsOf(cone); rows > 1) return drawInRows(cone, rows);
  const auto [fewer, more] = std::minmax(cone.rings[0].segments, cone.rings[1].segments);
  if (fewer && more > std::max<size_t>(2 * fewer, 40) && !textured && !parts.hiddenEdges) return drawWithBand(cone);
  prepare(cone);
  if (!shaped) cone.normals = nullptr;
  // Its silhouettes run straight from one ring to the other, so both have their points at the same angles. Within a
  // thin tube of four sides they would be hidden.
  constexpr size_t fewest = 8;
  size_t &first = cone.rings[0].segments, &last = cone.rings[1].segments;
  if (parts.hiddenEdges && first && last) first = last = std::max({first, last, fewest});
  const auto drawWhole = [&] {
    parts.faces || parts.hiddenEdges ? context_.fx->cone(cone) : drawRims(cone.rings[0], cone.rings[1]);
  };
  if (!context_.displayContext->clipPathMode()) return drawWhole();
  if (cone.rings[0].segments < cone.rings[1].segments) {
    std::swap(cone.rings[0], cone.rings[1]);
    std::swap(cone.caps[0], cone.caps[1]);
    std::swap(cone.v[0], cone.v[1]);
  }
  DisplayContext& display = *context_.displayContext;
  const auto v = [&](size_t ring) { return textured ? std::optional(cone.v[ring]) : std::nullopt; };
  display.generateRing(true, cone.rings[0], cone.normals, v(0));
  const bool blends = !cone.edges && !parts.hiddenEdges && blendsNormals(context_);
  display.generateMatchedRing(cone.rings[1], cone.v[1], blends ? cone.normals : nullptr);
  drawClipped(cone, cone.rings, false, drawWhole);
}

void SolidPass::draw(RingStack stack) const {
  const auto fitsFloat = [](const Ring& r) { return isFinite(r.centre) && isFinite(r.a) && isFinite(r.b); };
  if (!std::ranges::all_of(stack.rings, fitsFloat)) return;
  prepare(stack);
  if (!shaped) stack.normals = nullptr;
  const Ring &first = stack.rings.front(), &last = stack.rings.back();
  const auto drawWhole = [&] {
    if (parts.faces || parts.hiddenEdges)
      context_.fx->ringStack(stack);
    else if (!stack.closed)
      drawRims(first, last);
  };
  if (!context_.displayContext->clipPathMode()) return drawWhole();
  DisplayContext& display = *context_.displayContext;
  for (size_t i = 0; i < stack.rings.size(); ++i)
    display.generateRing(i == 0, stack.rings[i], stack.normals ? stack.normals + i : nullptr,
                         textured ? std::optional(stack.v[i]) : std::nullopt);
  drawClipped(stack, stack.rings, stack.closed, drawWhole);
}
