/*
 * Collects edges and silhouettes until flushEdges draws them together and forgets them. Edges have
 * to be added before the silhouettes along them, since a silhouette is left out where its whole
 * edge is already in the list. Adding and looking up put the two ends in the same order, so it
 * does not matter which way a face runs along an edge.
 */
#include "fx/helper.h"

#include <algorithm>
#include <numeric>

#include "fx/effects.h"

void RDFXImpHelper::updateTolerances() {
  if (!fx_.context()) return;
  const ViewDefinition& def = fx_.view().def;
  // Doubles k until the mix of near and far rounds to another float than near. Between 1000 and
  // 1001 floats lie 2^-14 apart: k = 2^-15 is a tie that rounds back to 1000, and k = 2^-14 gives
  // the next float.
  nearDepth_ = -def.near;
  for (double k = 0x1p-24; k < 1 && nearDepth_ == -def.near && def.far > def.near; k *= 2)
    nearDepth_ = float(-(def.near * (1 - k) + def.far * k));
}

// Each segment begins on the left, so that the faces of two elements that share it draw the same pixels.
static bool isInOrder(const Vec3f& a, const Vec3f& b) { return a.x < b.x || (a.x == b.x && a.y <= b.y); }

bool RDFXImpHelper::hasEdge(const Vec3f& a, const Vec3f& b) const {
  return isInOrder(a, b) ? edges_.has(a, b) : edges_.has(b, a);
}

void RDFXImpHelper::addEdge(const Vec3f& a, const Vec3f& b, EndColours colours, WholeEdge whole) {
  const auto own = [&] {
    float rgba[4] = {};
    resolveEdgeColour(*fx_.context(), rgba, nullptr);
    return Vec3f{rgba[0], rgba[1], rgba[2]};
  };
  // A piece takes the order of its whole edge rather than its own, and its colours and whole ends
  // are swapped with its points. If whole.a is set, whole.b must be too.
  if (whole.a ? isInOrder(*whole.a, *whole.b) : isInOrder(a, b))
    edges_.add(a, b, colours, own, whole);
  else
    edges_.add(b, a, {colours.b, colours.a}, own, {whole.b, whole.a});
}

void RDFXImpHelper::findSilhouettes(FunctionRef<void(SilhouetteFinder&)> feed) {
  const auto add = [&](const Vec3f& a, const Vec3f& b, WholeEdge whole) {
    if (!whole.a || !hasEdge(*whole.a, *whole.b)) addEdge(a, b);
  };
  SilhouetteFinder finder(halfEdges_, fx_.view().def.perspective, add);
  feed(finder);
}

void RDFXImpHelper::flushEdges() {
  if (edges_.empty()) return edges_.clear();
  // Both limits are even, so no segment is split between calls: 10000 edges go out as 8192, 8192
  // and 3616 points.
  const size_t most = fx_.exports() ? 2 * edges_.size() : 8192;  // points in one call
  fx_.selectDrawState(true, false);
  const BlendOff opaque(*fx_.context(), fx_.blendPass() && !fx_.wireframe());
  const Restore transform(fx_.options.transformPoints, false);
  for (size_t first = 0; first < 2 * edges_.size(); first += most) {
    const size_t count = std::min(most, 2 * edges_.size() - first);
    if (const Vec3f* wholes = edges_.wholes()) {
      // One array holds the pieces and, after them, the ends of their whole edges, so the whole
      // end for index i is at i + count.
      cutPoints_.assign(edges_.points() + first, edges_.points() + first + count);
      cutPoints_.insert(cutPoints_.end(), wholes + first, wholes + first + count);
      cutIndices_.resize(2 * count);
      std::iota(cutIndices_.begin(), cutIndices_.end(), uint16_t(0));
      fx_.paintLines({.flags = LineFlag::ScaledPattern,
                      .points = {2 * count, cutPoints_.data()},
                      .indexCount = count,
                      .indices = cutIndices_.data(),
                      .wholes = cutIndices_.data() + count});
      continue;
    }
    const Vec3f* colours = edges_.colours();
    fx_.paintLines({LineFlag::Segments | LineFlag::ScaledPattern,
                    {count, edges_.points() + first},
                    colours ? colours + first : nullptr});
  }
  edges_.clear();
}
