// The effects object: its binding to a paint, the drawing options and the draw operations.
#pragma once

#include <new>

#include "base/function_ref.h"
#include "base/left_out.h"
#include "base/line_chains.h"
#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "fx/area_sink.h"
#include "fx/cut_line.h"
#include "fx/deferred_lines.h"
#include "fx/device_sink.h"
#include "fx/helper.h"
#include "fx/kelvor_sink.h"
#include "fx/line_order_sink.h"
#include "fx/locate.h"
#include "fx/marking_sink.h"
#include "fx/mesh_sets.h"
#include "fx/ring_mesh.h"
#include "fx/shadow_sink.h"
#include "fx/shared_light.h"
#include "fx/texcoords/texcoord_drivers.h"
#include "fx/vector_output.h"

// Draws without blending for a while.
class BlendOff {
 public:
  BlendOff(const RDDrawContext& context, bool on) : glib_(on ? context.glib : nullptr) {
    if (glib_) glib_->blendForceOff();
  }
  ~BlendOff() {
    if (glib_) glib_->blendRestore();
  }
  BlendOff(const BlendOff&) = delete;
  BlendOff& operator=(const BlendOff&) = delete;

 private:
  RDGlib* glib_;
};

class RDFXImp final : public RDFX {
 public:
  void attach(RDDrawContext* context, int32_t mode) override;
  void detach() override;
  void updateViewTolerances() override { helper_.updateTolerances(); }

  void setTransformPoints(bool on) override { options.transformPoints = on; }
  void setTexture(TextureRecord* texture, Role role = Role::Area) override {
    options.texture = texture, options.role = role;
  }
  void setLineState(bool on) override { options.lineState = on; }
  void setSoftRims(bool on) override { options.softRims = on; }
  void setMeshFlag(bool on) override { options.meshFlag = on; }
  void setShadingParams(bool extractEdges, bool fillFaces) override {
    options.extractEdges = extractEdges;
    options.fillFaces = fillFaces;
  }
  void setOutlineMode(bool on) override { options.outlineMode = on; }
  void setSideFlag(bool on) override { options.sideFlag = on; }
  void setNormalsOut(bool on) override { options.normalsOut = on; }
  void setSolid(bool on) override;
  bool keepsLines() const override { return exports() && vectors_.keepsLines(); }
  bool keepsFills() const override { return exports() && vectors_.keepsFills(); }
  void setTurn(uint32_t inList) override { vectors_.turn = inList; }
  void keepPath(std::span<const uint8_t> ops, const Vec3f* points, double passed) override {
    vectors_.keep(ops, points, passed);
  }
  void sendLines() override {
    if (context_ && exports()) attempt([this] { vectors_.sendLines(); });
  }
  size_t linesKept() const override { return exports() ? vectors_.linesKept() : 0; }
  void sendLines(size_t first, size_t end) override {
    if (context_ && exports()) attempt([&] { vectors_.sendLines(first, end); });
  }
  void beginPicture() override {
    if (context_ && exports()) attempt([this] { vectors_.beginPicture(); });
  }
  std::vector<CoveredPicture> sendCoveredFills() override {
    std::vector<CoveredPicture> pictures;
    if (context_ && exports()) attempt([&] { pictures = vectors_.sendCoveredFills(); });
    return pictures;
  }
  void collectFaces(std::vector<Vec3f>& triangles, FunctionRef<void()> draw) override;
  void drawCutLines(SharesLeft left, FunctionRef<void()> draw) override;
  bool setDeferPolygons(bool on) override;
  void setTextureSpan(const TextureSpan& span) override { textureSpan_ = span; }
  void setShadowOption(bool on) override { shadows_.withCasters = on; }
  void beginShadowPass() override;
  void shadowVolumePass(LightRecord* light) override;
  void endShadowVolumes() override;
  void shadowFinalPass(LightRecord* light) override;
  void endShadows() override;
  bool testCasterBox(const Vec3f* corners) const override;

  void points(const PointArray& points, const uint8_t* colours) override;
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;
  void mesh(const MeshView& mesh) override;
  bool fillsGlyphs() const override { return context_ && sink_->fillsGlyphs(); }
  void glyphs(const GlyphRun& run) override;
  void ellipse(const EllipseSet& set) override;
  void filledEllipse(const EllipseSet& set) override;
  void filledCurves(const CurveBatch& batch) override;
  void cone(const ConeSet& set) override;
  void ringStack(const RingStack& stack) override;
  void surface(const TessLists& lists) override;

  // What the helper and the operations share.
  RDDrawContext* context() const { return context_; }
  const RDRenderState& view() const { return *context_->renderState; }
  bool castsShadows() const { return sink_ == &shadows_; }
  bool paints() const { return mode_ == FxMode::Paint && !castsShadows(); }
  bool exports() const { return mode_ == FxMode::Vectors; }
  bool wireframe() const { return !paints() || view().wireframeDisplay; }
  void paintLines(const LineSet& set);
  // Lines are drawn as edges of faces.
  bool drawsEdges() const { return options.outlineMode && !view().wireframeDisplay && (paints() || exports()); }
  // The contours of curved meshes are drawn, too.
  bool findsContours() const { return view().edge.silhouettes; }
  // Lines that wait for the faces wait for all their light: those of the first pass are painted after the last one.
  bool linesAreDone() const {
    return context_ && paints() && context_->shadowPass == ShadowPass::Lit && view().linesWait();
  }
  // Faces are blended with what is there, while their edges cover it.
  bool blendPass() const {
    return context_->passKind == PassKind::Blend || context_->shadowPass == ShadowPass::Lit ||
           context_->stencilDrawState;
  }

  // Tells how the next primitive looks. Areas in the stroke state can be mapped.
  void selectDrawState(bool isLine, bool isSurface, bool isMapped = false);
  Sink& sink() { return *sink_; }

  // Runs something that is left out when there is no memory for it.
  template <class Operation>
  static void attempt(Operation operation) {
    try {
      operation();
    } catch (const std::bad_alloc&) { leftSomethingOut = true; }
  }

  DrawOptions options;

 private:
  void enterShadowPass(uint32_t pass);
  // Runs a draw operation. The options are afterwards as the caller set them; without memory nothing more is drawn.
  template <class Operation>
  void draw(Operation operation) {
    if (!context_ || (paints() && !context_->glib)) return;
    // The window may have got another back end since, and the view another display.
    if (paints()) sink_ = painter();
    const Restore keep(options);
    attempt(operation);
  }
  // The points of a float array in view coordinates, in `store` when they are not there yet.
  const Vec3f* inView(size_t count, const Vec3f* points, std::vector<Vec3f>& store) const;
  // The normals likewise, of length 1.
  const Vec3f* normalsInView(size_t count, const Vec3f* normals, std::vector<Vec3f>& store) const;

  // Faces get the coordinates of the material's mapping.
  bool mapsFaces() const;
  MappedDraw mappedDraw() const;
  void drawMapped(const FaceSet& set);
  void drawMapped(const TessLists& lists);
  template <class Draw>
  void drawTextured(Draw draw);

  // Pictures have a part of their colour from each light.
  bool sharesLight(const FaceSet& set) const;
  void drawInSharedLight(const FaceSet& set);

  bool collectLines(const LineSet& set);
  void submitLines(LineSet set);
  void orderSegments(LineSet& set);
  bool joinsSegments(const LineSet& set) const;
  void paintCutLines(const LineSet& set);
  void paintPartsLeft(const LineSet& set);
  void paintPartsLeft(std::span<const Vec3f> string, bool closed, uint32_t flags);
  void paintCutLine(size_t count, bool closed, uint32_t flags);
  void findFaceSilhouettes(const FaceSet& set);
  void drawLists(TessLists lists);

  // Draw the faces and edges of a set as the options ask.
  void drawMeshSet(const MeshSet& set, bool edges, bool faces);
  // Edges as lines, in one call.
  void drawSegments(const Vec3f* points, FunctionRef<void(MeshSet::VisitEdge)> forEachEdge);
  bool isOpaque();
  bool hidesFarSide(const MeshSet& set);
  void dropFacesBehind(const MeshSet& set);
  void findSilhouettes(const MeshSet& set);
  bool showsEdge(bool seen) const;
  bool isPatterned(const MeshSet& set) const;
  void collectEdges(const MeshSet& set, bool findsContour);
  void findFacings(const MeshSet& set);
  void findSeenEdges(const MeshSet& set);
  void collectFromTables(const MeshSet& set, bool edges, bool silhouettes);

  bool isPlain(const MeshView& mesh);
  // Whether the back end can make a solid from its rings.
  bool isPlain(const RingSurface& surface) const;
  void drawRingMesh(bool edges);

  RDDrawContext* context_ = nullptr;
  int32_t mode_ = FxMode::Paint;

  // Where the primitives of a paint go.
  Sink* painter() {
    Sink* const plain = context_ && context_->deviceGlib ? static_cast<Sink*>(&device_) : &kelvor_;
    if (!context_) return plain;
    const bool marks = context_->lineOrder == LineOrder::Marked;
    const bool keepsOut = context_->lineOrder == LineOrder::Kept && context_->passKind == PassKind::Soft;
    if (marks || keepsOut) return lineOrder_.paintInto(*plain, marks), &lineOrder_;
    return context_->markMode ? marks_.paintInto(*plain), &marks_ : plain;
  }

  KelvorSink kelvor_;
  DeviceSink device_;
  MarkingSink marks_;
  LineOrderSink lineOrder_;
  LocateSink locate_;
  VectorSink vectors_;
  ShadowSink shadows_;
  AreaSink area_;
  Sink* sink_ = &kelvor_;
  TextureSpan textureSpan_{};
  RDFXImpHelper helper_{*this};
  DeferredLines deferred_;
  RingMesh ringMesh_;
  TexCoordDrivers texCoords_;
  SharedLight sharedLight_;
  const LightRecord* paintedLight_ = nullptr;  // alone

  std::vector<uint64_t> seenEdges_;  // of the faces of a solid that turn to the eye, by their hashes, in order

  // Scratch, one for each use.
  LineChains chains_;
  CutLine cutLine_;
  const SharesLeft* left_ = nullptr;  // of the lines that are drawn
  std::vector<SeenPart> seenParts_;
  std::vector<Vec3f> segmentPoints_, linePoints_, stripPoints_, flatPoints_, facePoints_, meshPoints_, meshNormals_,
      edgePoints_, surfacePoints_, surfaceNormals_, ellipsePoints_, curvePoints_;
  std::vector<Vec2f> ellipseTexCoords_;
  std::vector<uint16_t> lineIndices_, lineWholes_, ellipseIndices_;
  // Of the mesh that is drawn: how its faces turn to the eye; of a solid, the sign of those that are seen, and what is
  // left without the others.
  std::vector<float> facings_;
  float outward_ = 0;
  std::vector<TriFaceGroup> frontGroups_;
  std::vector<uint16_t> frontIndices_;
};

// The object to attach for a context: the one bound to it, else the first that is free. All views share one as long as
// no two frames are open at once.
RDFX* effects(const RDDrawContext* context = nullptr);

// Whether a triangle in element coordinates is so thin on screen that only its outline would show: one of its heights
// is below a pixel, or below the edge width where edges are displayed.
bool isThinTriangleOnScreen(const RDDrawContext& context, const PointArray& corners);
