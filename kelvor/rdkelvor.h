// The software back end: it paints a view's points, lines and faces into the planes of a raster target.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/rdglib.h"

struct RDDeviceCaps;
struct TessLists;

// One ring of vertices: centre + first, centre + second, and each further offset k times the last less the one before.
struct KelvorRing {
  size_t total = 0;  // vertices of the whole set; 0 adds the ring to the set begun earlier
  size_t start = 0, count = 0;
  Vec3f centre, first, second;
  float k = 0;
  // Normals by the same rule, around a centre of their own or none; without `secondNormal` the set has none.
  const Vec3f *normalCentre = nullptr, *firstNormal = nullptr, *secondNormal = nullptr;
  bool rawNormals = false;  // not brought to length 1
  float v = 0, uStep = 0;   // texture coordinates, unless uStep is 0
};

class RDKelvor : public RDGlib {
 public:
  static std::unique_ptr<RDKelvor> create(const RDDeviceCaps& caps);
  ~RDKelvor() override;

  // The planes stay with their owner, who keeps them until the next call.
  void setRasterTarget(const kelvor::RasterTarget& target);

  // Vertices in view coordinates, used in place until the next load. What is missing is null.
  void setVertexArrays(size_t count, const Vec3f* positions, const Vec3f* normals = nullptr,
                       const Vec3f* colours = nullptr, const Vec2f* texCoords = nullptr);
  void setVerticesByteColours(size_t count, const Vec3f* positions, const uint8_t* rgb);
  // With texture coordinates s, t, q.
  void setPlainVertices(size_t count, const Vec3f* positions, const Vec3f* projective = nullptr);
  // Vertices in element coordinates.
  void loadMeshVertices(size_t count, const Vec3f* positions, const Vec3f* normals = nullptr,
                        const Vec3f* colours = nullptr, const Vec2f* texCoords = nullptr);
  void loadPointVertices3d(size_t count, const Vec3d* positions, const uint8_t* rgb = nullptr);
  void loadPointVertices2d(size_t count, const Vec2d* positions, const uint8_t* rgb = nullptr);
  void loadPointVerticesFloat(size_t count, const Vec3f* positions, const uint8_t* rgb = nullptr);
  void loadPointVerticesFloat2d(size_t count, const Vec2f* positions, const uint8_t* rgb = nullptr);
  void loadLineVertices3d(size_t count, const Vec3d* positions, const Vec3f* colours = nullptr);
  void loadLineVertices2d(size_t count, const Vec2d* positions, const Vec3f* colours = nullptr);
  void loadLineVerticesFloat(size_t count, const Vec2f* positions, const Vec3f* colours = nullptr);
  // Rings of cones and surfaces of revolution.
  void setMesh(const KelvorRing& ring);
  // Spreads m points of a ring over n vertices from `start` on, matching a first ring of n vertices.
  void offsetVertexRange(size_t start, size_t n, size_t m, const Vec3f& centre, const Vec3f& first, const Vec3f& second,
                         float k, float v);
  // One normal for all vertices, given before they are loaded; null for none. In view or in element coordinates.
  void setConstantNormal(const Vec3f* normal);
  void setConstantNormalTransformed(const Vec3f* normal);

  // Draw the loaded vertices. Flags are those of LineFlag.
  void drawPoints();
  void drawLineStrings(uint32_t flags);
  void drawIndexedLines(uint32_t flags, size_t indexCount, const uint16_t* indices);
  void drawIndexed(int corners, size_t indexCount, const uint16_t* indices);  // quads for 4 corners, else triangles
  void drawPolygonFan(size_t start, size_t n, const Vec3f& centre, const Vec3f& a, const Vec3f& b);
  void drawQuadStrip();
  void drawStitchedRows(size_t rows, const int32_t* counts);
  // Loads and draws numbered lists.
  void drawMesh(uint32_t flags, const TessLists& lists);

  // Lit colours of random points in the view volume, three floats each: first bind a context and hand over its lights.
  void prepareSceneSampling(RDDrawContext* context);
  void prepareViewVolumeLighting();
  void sampleLitColours(size_t count, float* out);

  void init() override;
  void releaseDeviceObjects() override;
  void lightingOn() override;
  void lightingOff() override;
  void applyLights(LightRecord* lights) override;
  void setColor(const float* rgba) override;
  void setLineWidth(int width) override;
  void setLineStyle(uint32_t pattern) override;
  void applyMaterial() override;
  void setMode(int mode) override;
  void setTexture(TextureRecord* texture, int forceBlend) override;
  void depthTestNormal() override;
  void depthTestAlways() override;
  void depthTestOn() override;
  void depthTestOff() override;
  void depthWriteOn() override;
  void depthWriteOff() override;
  void endNoColorPass(int id) override;
  void beginNoColorPass(int id) override;
  void setDepthRange(float near, float far) override;
  void setMatrix(const float* m) override;
  void blendForceOff() override;
  void blendRestore() override;
  void setTransparencyOverride(int on) override;
  void setViewport(int x, int y, int width, int height) override;
  void beginFrame(RDDrawContext* context) override;
  void endFrame() override;
  void beginAdditivePass() override;
  void beginMultiplyPass() override;
  void beginDepthOnlyPass() override;
  void beginEqualDepthBlendPass() override;
  void endPass() override;
  void setupStencil(uint32_t bits, int flags) override;
  void endStencil(int bits) override;
  void addStencilBits(uint32_t bits) override;
  void removeStencilBits(uint32_t bits) override;
  void beginShadows() override;
  void shadowVolumePass() override;
  void shadowFinalPass(LightRecord* light) override;
  void endShadows() override;
  void blendOn() override;
  void blendOff() override;

 private:
  explicit RDKelvor(double depthStep);
};
