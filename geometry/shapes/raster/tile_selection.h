// Which tiles of an image a view needs: those whose texels are about as large as its pixels.
#pragma once

#include <array>

#include "base/function_ref.h"
#include "base/vec.h"
#include "resources/image.h"

struct Placement;
struct RDRenderState;

using TileCorners = std::array<Vec3d, 4>;

// Where so many texels of a tile lie, the corners in the order of the image's.
TileCorners computeTileRect(const MultiResImage& image, const TileId& tile, Vec2d size);

// Visits them from the coarsest level on, a tile's quarters row by row.
void selectTiles(const RDRenderState& view, const Placement& placement, const MultiResImage& image,
                 FunctionRef<void(const TileId&)> select);
