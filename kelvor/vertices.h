// The vertices of a draw: in every form that callers have them, in view coordinates, and on the raster.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/point_array.h"
#include "base/vec.h"
#include "kelvor/raster_view.h"

struct RDDrawContext;

namespace kelvor {

// Pointers lead to the caller's arrays or to the stores of Vertices. What is missing is null.
struct VertexSet {
  size_t count = 0;
  const Vec3f *positions = nullptr, *normals = nullptr, *colours = nullptr;
  const Vec2f* texCoords = nullptr;
  const Vec3f* projectiveTexCoords = nullptr;
};

class Vertices : public VertexSet {
 public:
  void load(const VertexSet& set) { static_cast<VertexSet&>(*this) = set, onRaster_ = false, codes = nullptr; }
  // With positions and perhaps normals in element coordinates, and the colours and texture coordinates of a set.
  void load(const PointArray& points, const Vec3f* itsNormals, const VertexSet& rest, const RDDrawContext& context);
  // Colours of bytes, red, green and blue, which stay until the next call. `values`: of each byte.
  const Vec3f* expand(size_t n, const uint8_t* rgb, const float (&values)[256]);
  // Room for vertices that the caller fills, until the next load.
  struct Room {
    Vec3f *positions, *normals;
    Vec2f* texCoords;
  };
  Room makeRoom(size_t n, bool forFaces);

  bool areOnRaster() const { return onRaster_; }
  void project(RasterView& view);

  std::span<const Vec3f> places() const { return {places_.data(), count}; }  // undivided in perspective with codes
  const uint8_t* codes = nullptr;  // of ClipCode; null: all vertices lie in the view, and are on the raster
  uint32_t number = 0;             // tells one set on the raster from another

 private:
  bool onRaster_ = false;
  std::vector<Vec3f> positionStore_, normalStore_, colourStore_, places_;
  std::vector<Vec2f> texCoordStore_;
  std::vector<uint8_t> codeStore_;
};

}  // namespace kelvor
