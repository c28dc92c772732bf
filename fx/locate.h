// Primitives tested against the pick aperture; the best hit stays in the draw context.
#pragma once

#include "base/clip_params.h"
#include "fx/sink.h"

class LocateSink : public Sink {
 public:
  void points(const PointArray&, const uint8_t*) override {}  // points are not located
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;

 private:
  // Finds which planes of the aperture each point lies beyond; false when all lie beyond one.
  bool isNear(size_t count, const Vec3f* points, const ViewMargin& margin = {});
  bool segment(const Vec3f& a, const Vec3f& b);
  // The same for one that may lie beside the aperture, by no more than the margin.
  bool wideSegment(const Vec3f& a, const Vec3f& b, const ViewMargin& margin);
  bool endsBefore(const Vec3f& from, const Vec3f& end) const;
  // What the edges of faces reach beyond these where they are painted.
  ViewMargin edgeMargin() const;
  // `normals` are those of the corners, or null.
  void polygon(const Vec3f* corners, const Vec3f* normals, size_t count, const ViewMargin& edges);
  bool triangle(const Vec3f* corners);

  float handicap_ = 1;  // of two faces at an edge the one that is seen tells the normal
  std::vector<Vec3f> view_;
  std::vector<uint8_t> codes_;
};
