// Adds meshes to an open element.

#include <algorithm>

#include "displaylist/builder.h"
#include "geometry/meshes/face_strips.h"
#include "geometry/meshes/indexed_triangles.h"
#include "geometry/meshes/mesh_builder.h"
#include "geometry/meshes/overbright_mesh.h"
#include "geometry/meshes/polygon_fans.h"
#include "rendara/meshes.h"
#include "resources/texture.h"

namespace {

template <class T>
const T* as(const double* values) {
  return reinterpret_cast<const T*>(values);
}

MeshInput inputOf(const double* positions, const double* normals, const double* texCoords, const float* colours) {
  MeshInput input;
  input.positions = as<Vec3d>(positions);
  input.normals = as<Vec3d>(normals);
  input.texCoords = as<Vec2d>(texCoords);
  input.colours = reinterpret_cast<const Vec3f*>(colours);
  return input;
}

// Null also while a shape or a surface is begun in the element.
OpenElementState* meshBuilderOf(RDElement* element) {
  OpenElementState* builder = builderOf(element);
  return addTo(builder) == AddTo::Element ? builder : nullptr;
}

// Size 0 ends polygons with a 0 index; fewer than 3 corners are no polygon.
bool isPolygonSize(int32_t size) { return size == 0 || size > 2; }

uint32_t areasOf(int32_t polygonSize) { return polygonSize == 0 || polygonSize > 4 ? uint32_t(TriFace::Areas) : 0; }

TriFace* addIlluminated(RDElement* element, int32_t indexCount, const MeshInput& input, uint32_t textureId,
                        uint32_t flags) {
  OpenElementState* builder = meshBuilderOf(element);
  if (!builder || indexCount < 3 || !input.positionIndices || !input.colourIndices || !input.positions ||
      !input.colours)
    return nullptr;
  TextureRecord* texture = input.texCoords && textureId ? referToTexture(textureId) : nullptr;
  return buildOverbrightMesh(input, size_t(indexCount), texture, flags, *builder);
}

}  // namespace

void rd_addIndexedPolys(RDElement* element, int32_t polygonSize, int32_t indexCount, const int32_t* positionIndices,
                        const int32_t* normalIndices, const int32_t* textureOrColourIndices, const double* positions,
                        const double* normals, const double* textureCoordinates, const float* colours,
                        int32_t wireMode) {
  OpenElementState* builder = meshBuilderOf(element);
  if (!builder || !isPolygonSize(polygonSize) || indexCount < 1 || !positionIndices || !positions) return;
  MeshInput input = inputOf(positions, normals, textureCoordinates, colours);
  const std::span<const int32_t> indices(positionIndices, size_t(indexCount));
  const bool sameIndices = normalIndices == positionIndices &&
                           (textureOrColourIndices == positionIndices || (!textureCoordinates && !colours));
  const uint32_t flags = wireMode ? uint32_t(TriFace::WireMode) : 0;
  if (polygonSize == 3 && normals && sameIndices && std::ranges::all_of(indices, [](int32_t i) { return i > 0; }))
    return addIndexedTriangles(*builder, indices, input, flags);

  input.positionIndices = positionIndices;
  input.normalIndices = normalIndices;
  input.textureIndices = input.colourIndices = textureOrColourIndices;
  if (textureCoordinates) input.colours = nullptr;
  BuildMemory memory;
  TriFace* mesh =
      buildMeshTriFace(input, expandPolygonFans(input, size_t(polygonSize), indices.size(), &memory), *builder);
  if (mesh) mesh->flags |= flags | areasOf(polygonSize);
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
  OpenElementState* builder = meshBuilderOf(element);
  if (!builder || !isPolygonSize(polygonSize) || !positions || indexCount < 0) return;
  MeshInput input = inputOf(positions, normals, textureCoordinates, colours);
  BuildMemory memory;
  TriFace* mesh = nullptr;
  if (indexCount > 0) {
    if (!indices) return;
    input.positionIndices = indices;
    if (pointCount > 0) input.pointCount = uint32_t(pointCount);
    mesh =
        buildMeshTriFace(input, expandPolygonFans(input, size_t(polygonSize), size_t(indexCount), &memory), *builder);
  } else if (pointCount > 0) {
    mesh =
        buildMeshTriFace(input, expandFixedPolygons(input, size_t(polygonSize), size_t(pointCount), &memory), *builder);
  }
  if (mesh) mesh->flags |= areasOf(polygonSize);
}

void rd_addQuadMesh(RDElement* element, int32_t columns, int32_t pointCount, const double* positions,
                    const double* normals, const double* textureCoordinates) {
  OpenElementState* builder = meshBuilderOf(element);
  if (!builder || columns < 2 || pointCount <= columns || !positions) return;
  const MeshInput input = inputOf(positions, normals, textureCoordinates, nullptr);
  BuildMemory memory;
  TriFace* mesh =
      buildMeshTriFace(input, expandQuadGrid(input, size_t(columns), size_t(pointCount), &memory), *builder);
  if (mesh) mesh->flags |= TriFace::NoHiddenEdgePass;
}

void rd_addIlluminatedTriMesh(RDElement* element, int32_t indexCount, const int32_t* positionIndices,
                              const int32_t* colourIndices, const int32_t* textureIndices, const double* positions,
                              const float* colours, const double* textureCoordinates, uint32_t texture) {
  MeshInput input = inputOf(positions, nullptr, textureIndices ? textureCoordinates : nullptr, colours);
  input.positionIndices = positionIndices;
  input.colourIndices = colourIndices;
  input.textureIndices = input.texCoords ? textureIndices : nullptr;
  addIlluminated(element, indexCount, input, texture, 0);
}

void rd_addColorFillTriMesh(RDElement* element, int32_t indexCount, const int32_t* positionIndices,
                            const int32_t* colourIndices, const double* positions, const float* colours) {
  MeshInput input = inputOf(positions, nullptr, nullptr, colours);
  input.positionIndices = positionIndices;
  input.colourIndices = colourIndices;
  addIlluminated(element, indexCount, input, 0, TriFace::FillsInWireframe);
}

void rd_addFaceTriStrips(RDElement* element, int32_t, int32_t, int32_t cornerCount, int32_t recordCount,
                         const uint32_t* records, const int32_t* twins, const int32_t* vertices,
                         const int32_t* positionIndices, const int32_t* normalIndices, const int32_t* textureIndices,
                         const double* positions, const double* normals, const double* textureCoordinates,
                         const uint32_t* faceIds, int32_t flip) {
  OpenElementState* builder = meshBuilderOf(element);
  if (!builder || cornerCount < 1 || recordCount < 1 || !records || !twins || !vertices || !positionIndices ||
      !normalIndices || !positions || !normals || !faceIds)
    return;
  addFaceStrips(*builder, {.records = {reinterpret_cast<const StripCorner*>(records), size_t(recordCount)},
                           .cornerCount = size_t(cornerCount),
                           .twins = twins,
                           .vertices = vertices,
                           .positionIndices = positionIndices,
                           .normalIndices = normalIndices,
                           .textureIndices = textureIndices,
                           .positions = as<Vec3d>(positions),
                           .normals = as<Vec3d>(normals),
                           .texCoords = textureIndices ? as<Vec2d>(textureCoordinates) : nullptr,
                           .faceIds = faceIds,
                           .flips = flip != 0});
}
