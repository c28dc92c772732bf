// Adds polygon meshes to an open element.

#include "displaylist/builder.h"
#include "geometry/meshes/mesh_builder.h"
#include "rendara/meshes.h"

namespace {

template <class T>
const T* as(const double* values) {
  return reinterpret_cast<const T*>(values);
}

// Size 0 ends polygons with a 0 index; fewer than 3 corners are no polygon.
bool isPolygonSize(int32_t size) { return size == 0 || size > 2; }

}  // namespace

void rd_addIndexedPolys(RDElement* element, int32_t polygonSize, int32_t indexCount, const int32_t* positionIndices,
                        const int32_t* normalIndices, const int32_t* textureOrColourIndices, const double* positions,
                        const double* normals, const double* textureCoordinates, const float* colours,
                        int32_t wireMode) {
  OpenElementState* builder = builderOf(element);
  if (!builder || !isPolygonSize(polygonSize) || indexCount < 1 || !positionIndices || !positions) return;
  MeshInput input;
  input.positionIndices = positionIndices;
  input.normalIndices = normalIndices;
  input.textureIndices = input.colourIndices = textureOrColourIndices;
  input.positions = as<Vec3d>(positions);
  input.normals = as<Vec3d>(normals);
  input.texCoords = as<Vec2d>(textureCoordinates);
  if (!textureCoordinates) input.colours = reinterpret_cast<const Vec3f*>(colours);
  TriFace* mesh = buildMeshTriFace(input, expandPolygonFans(input, size_t(polygonSize), size_t(indexCount)), *builder);
  if (mesh && wireMode) mesh->flags |= TriFace::WireMode;
}

void rd_addIndexPolys(RDElement* element, int32_t polygonSize, int32_t indexCount, const int32_t* positionIndices,
                      const int32_t* normalIndices, const int32_t* textureOrColourIndices, const double* positions,
                      const double* normals, const double* textureCoordinates, const float* colours) {
  rd_addIndexedPolys(element, polygonSize, indexCount, positionIndices, normalIndices, textureOrColourIndices,
                     positions, normals, textureCoordinates, colours, 0);
}

void rd_addPolys(RDElement* element, int32_t polygonSize, int32_t indexCount, const int32_t* indices,
                 int32_t pointCount, const double* positions, const double* normals, const double* textureCoordinates,
                 const float* colours) {
  OpenElementState* builder = builderOf(element);
  if (!builder || !isPolygonSize(polygonSize) || !positions || indexCount < 0) return;
  MeshInput input;
  input.positions = as<Vec3d>(positions);
  input.normals = as<Vec3d>(normals);
  input.texCoords = as<Vec2d>(textureCoordinates);
  input.colours = reinterpret_cast<const Vec3f*>(colours);
  if (indexCount > 0) {
    if (!indices) return;
    input.positionIndices = indices;
    buildMeshTriFace(input, expandPolygonFans(input, size_t(polygonSize), size_t(indexCount)), *builder);
  } else if (pointCount > 0) {
    buildMeshTriFace(input, expandFixedPolygons(size_t(polygonSize), size_t(pointCount)), *builder);
  }
}
