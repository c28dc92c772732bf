// The vertices, faces and lines that a surface becomes in one draw, handed on whenever there are enough.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

#include "draw/tess_lists.h"
#include "geometry/surfaces/kept_surfaces.h"
#include "geometry/surfaces/records.h"
#include "geometry/surfaces/surface_pass.h"

class TessOutput {
 public:
  // Sends these parts of what is made. With a place to keep it, all of that stays in the memory.
  TessOutput(RDDrawContext& context, VertexArena& memory, const SurfaceParts& parts, const SurfaceParts& made,
             KeptSurface* kept);

  TessVertex* newVertex() { return ++vertexCount_, vertices_.take(); }
  void addSegment(TessVertex* a, TessVertex* b) { add<2>(segments_, lists_.segments, lists_.segmentCount, {a, b}); }
  void addTriangle(TessVertex* a, TessVertex* b, TessVertex* c) {
    add<3>(triangles_, lists_.triangles, lists_.triangleCount, {a, b, c});
  }
  void addQuad(TessVertex* a, TessVertex* b, TessVertex* c, TessVertex* d) {
    add<4>(quads_, lists_.quads, lists_.quadCount, {a, b, c, d});
  }
  // After each patch: its vertices are not named again.
  void endPatch() {
    if (!whole_ && vertexCount_ > enough) send();
  }
  void send();
  // What an earlier pass has kept.
  void sendKept() const {
    std::ranges::for_each(kept_->lists, [this](const TessLists& lists) { handOn(lists); });
  }

 private:
  static constexpr size_t enough = 2000;  // vertices for one call

  template <size_t N>
  static void add(Records<TessNode<N>>& records, const TessNode<N>*& first, size_t& count,
                  std::array<TessVertex*, N> corners) {
    TessNode<N>* node = records.take();
    std::copy(corners.begin(), corners.end(), node->vertex);
    node->next = const_cast<TessNode<N>*>(first), first = node, ++count;
  }

  void handOn(TessLists lists) const;

  RDDrawContext& context_;
  const SurfaceParts parts_;
  KeptSurface* const kept_;
  const bool whole_;  // lines and faces of all patches belong together
  Records<TessVertex> vertices_;
  Records<TessSegment> segments_;
  Records<TessTriangle> triangles_;
  Records<TessQuad> quads_;
  TessLists lists_;
  size_t vertexCount_ = 0;
};
