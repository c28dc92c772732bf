// Pictures on faces where lights cast shadows: corners of faces tell how much of their colour comes with the light that
// is painted, so faces are divided until these lie close together.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "draw/rdfx.h"

struct LightRecord;
struct RDDrawContext;
struct RDRenderState;

class SharedLight {
 public:
  // Whether some light brings less than others, or less to some places.
  static bool isUneven(const RDDrawContext& context);

  // Divides faces with texture coordinates, in view coordinates. `light` is the one that is painted, null in the first
  // pass, which has all the rest; passes without colours have none here either.
  void draw(const RDDrawContext& context, const FaceSet& set, const LightRecord* light,
            FunctionRef<void(const FaceSet&)> sink);

 private:
  struct Corner {
    Vec3f place;
    Vec2f texel;
  };
  using AddFace = FunctionRef<void(const Corner& a, const Corner& b, const Corner& c)>;
  static void divide(const RDRenderState& view, const std::array<Corner, 3>& face, int level, AddFace add);
  void colour(const RDDrawContext& context, const LightRecord* light);

  std::vector<Vec3f> positions_, colours_;
  std::vector<Vec2f> texCoords_;
  std::vector<uint16_t> indices_;
};
