// A grid of cells, each under a texture of its own.
#pragma once

#include <algorithm>
#include <cstddef>

#include "base/handles.h"
#include "base/vec.h"
#include "displaylist/geom.h"

struct TextureRecord;

struct Mosaic : RDGeom {
  size_t rows = 0, columns = 0;
  Vec3f* points = nullptr;             // the corners of the cells, row by row
  TextureRecord** textures = nullptr;  // row by row; null ones leave their cell free

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override;
  void visitTextures(FunctionRef<void(const TextureRecord*)> visit) const override {
    std::for_each_n(textures, rows * columns, visit);
  }
  void releaseStorage(GenericPool& pool) override;
};

// Null when nothing is added. The cells are free until they get textures.
template <class In>
Mosaic* addMosaic(ElementRecord* element, int32_t columns, int32_t rows, const In* points);
