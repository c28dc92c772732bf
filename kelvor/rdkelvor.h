// The software back end: it paints a view's points, lines and faces into the planes of a raster target.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <vector>

#include "base/function_ref.h"
#include "base/point_array.h"
#include "base/vec.h"
#include "draw/glyph_run.h"
#include "draw/pass_state.h"
#include "draw/project.h"
#include "kelvor/bands.h"
#include "kelvor/clip_faces.h"
#include "kelvor/detail.h"
#include "kelvor/face_work.h"
#include "kelvor/glyph_layout.h"
#include "kelvor/kept_margin.h"
#include "kelvor/late_turn.h"
#include "kelvor/lighting.h"
#include "kelvor/line_layout.h"
#include "kelvor/line_painter.h"
#include "kelvor/page_tile.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"
#include "kelvor/raster_view.h"
#include "kelvor/scratch_plane.h"
#include "kelvor/shadow_counts.h"
#include "kelvor/shadow_light.h"
#include "kelvor/tiles.h"
#include "kelvor/vertices.h"
#include "kelvor/waiting_lines.h"

struct TessLists;

// Triangles or quads in element coordinates, with normals or with one of all.
struct ElementFaces {
  size_t count = 0;  // of vertices
  const Vec3f *positions = nullptr, *normals = nullptr, *normal = nullptr;
  int corners = 3;
  size_t indexCount = 0;
  const uint16_t* indices = nullptr;
  bool areStored = false;  // they stay until all that waits was painted
};

class RDKelvor : public PassState, kelvor::Bands::Marker, kelvor::WaitingLines::Painting {
 public:
  static std::unique_ptr<RDKelvor> create();

  // The planes stay with their owner, who keeps them until the next call. With `tiles` of a picture in words, what is
  // painted is noted there, and what is clean is not cleared again.
  void setRasterTarget(const kelvor::RasterTarget& target, kelvor::Tiles* tiles = nullptr);
  // The target is a tile of a page, which has what was painted when a frame ends. Pixels are those of the page then.
  void setRasterTarget(const kelvor::RasterTarget& target, const kelvor::PageTile& on);

  // Vertices in view coordinates, used in place until the next load. What is missing is null.
  void setVertexArrays(size_t count, const Vec3f* positions, const Vec3f* normals = nullptr,
                       const Vec3f* colours = nullptr, const Vec2f* texCoords = nullptr);
  void setVerticesByteColours(size_t count, const Vec3f* positions, const uint8_t* rgb);
  // With texture coordinates s, t, q.
  void setPlainVertices(size_t count, const Vec3f* positions, const Vec3f* projective = nullptr);
  // Vertices in element coordinates.
  void loadMeshVertices(size_t count, const Vec3f* positions, const Vec3f* normals = nullptr,
                        const Vec3f* colours = nullptr, const Vec2f* texCoords = nullptr);
  void loadLineVertices(const PointArray& positions, const Vec3f* colours = nullptr);
  void loadPointVertices(const PointArray& positions, const uint8_t* rgb = nullptr);
  // One normal for all vertices, given before they are loaded; null for none. In view or in element coordinates.
  void setConstantNormal(const Vec3f* normal);
  void setConstantNormalTransformed(const Vec3f* normal);

  // Draw the loaded vertices. Flags are those of LineFlag.
  void drawPoints();
  void drawLineStrings(uint32_t flags);
  void drawIndexedLines(uint32_t flags, size_t indexCount, const uint16_t* indices);
  void drawIndexed(int corners, size_t indexCount, const uint16_t* indices);  // quads for 4 corners, else triangles
  // Characters, in the colour that faces have: each pixel as much as they cover of it.
  void drawGlyphs(const GlyphRun& run);
  // Load and draw.
  void drawElementFaces(const ElementFaces& faces);
  // In view coordinates and without textures. The first ring of a cone has no fewer segments than the second.
  void drawSolid(const ConeSet& cone);
  void drawSolid(const RingStack& stack);
  void drawMesh(uint32_t flags, const TessLists& lists);
  // Notes what is drawn until the next frame begins, and tells whether that is too much for the picture.
  void watchDetail() { detail_.emplace(seen_.viewport().w, seen_.viewport().h); }
  bool isBlur() const { return detail_ && detail_->isBlur(); }

  // Lit colours of random points in the view volume, three floats each: first bind a context and hand over its lights.
  void prepareSceneSampling(RDDrawContext* context);
  void prepareViewVolumeLighting();
  void sampleLitColours(size_t count, float* out);

  // While shadow volumes are drawn: the pixels that they are counted for.
  kelvor::ShadowCounts& shadowCounts() { return counts_; }

  // Paints what waits. Planes that this back end paints on are complete then.
  void settle() { bands_.complete(); }
  // Fills depth, stencil and perhaps colours of the target.
  void clear(const kelvor::Clearing& clearing);
  // The ground is changed where draws follow, and changed back in the same places: nobody looks at the rest in between.
  // Lines that wait come after that.
  void changeGround(const kelvor::Clearing& change);
  void changeGroundBack(const kelvor::Clearing& change);
  // Calls show(part) for all that is new to a window, on any thread and as soon as it is painted; then all is. False
  // for a picture that this back end does not paint on.
  bool paintAndShow(const kelvor::Tiles& tiles, const kelvor::ClipRect& area, kelvor::Tiles::Part show);
  // Between frames: gives back what is as large as a picture. The next one makes it anew.
  void releaseMemory();
  // Work in ns for which other threads are woken.
  void shareFrom(float work) { bands_.worthSharing = work; }

  void init() override;
  void applyLights(LightRecord* lights) override { lighting_.setList(lights); }
  void setLayer(int layer) override { depthOffset_ = float(layer); }
  void setMatrix(const float* m) override { seen_.setMatrix(m); }
  void scissorOn(int left, int top, int right, int bottom) override;
  void scissorOff() override { seen_.endScissor(); }
  void setViewport(int x, int y, int width, int height) override;
  void beginFrame(RDDrawContext* context) override;
  void endFrame() override;
  void beginSoftPass() override { endLines(); }
  void beginClipArea(std::span<const Vec3f> triangles) override;
  void endClipArea() override { areas_.end(); }
  int flushFrame() override;
  void beginScene() override { resumeLines(std::move(paused_), wholePicture); }
  // All faces of the scene are there that lines wait for. Paints some of these lines when there are many; true as long
  // as others wait.
  bool paintSomeLines();
  // A paint that ran out of memory left lines, with planes and textures that may be gone.
  void forgetLines() { waiting_.lines.clear(), waiting_.painted.clear(), bands_.forgetLate(); }
  std::unique_ptr<PausedLines> pauseLines() override;
  Rect resumeLines(std::unique_ptr<PausedLines> paused, const Rect& area) override;
  std::unique_ptr<PausedLines> takePaintedLines() override;
  void bringPaintedLines(std::unique_ptr<PausedLines> lines) override;
  void keepMargin(const Rect& area, const Rect& around) override;
  void putMarginBack() override;
  void clear(const Rect& area, uint32_t planes, const float* rgba) override;
  void recolourGround(const Rect& area, const Rect& stays, const float* from, const float* to, float alpha) override;
  void clearDrawnDepth(const Rect& area, uint32_t bits) override;
  void clearMarks(uint32_t bits) override;
  void beginOwnDepth(bool keepsOld) override;
  void endOwnDepth() override;
  bool castsShadows() override;
  void beginDepthOnlyPass() override;
  void beginShadows() override;
  void shadowVolumePass() override;
  void markLit(const LightRecord& light) override;
  void shadowFinalPass(LightRecord* light) override;
  void endShadowFinalPass() override;
  void endShadows() override;

 private:
  RDKelvor() = default;
  // Runs a load or a draw. Without memory it ends there, and a warning is logged.
  void guarded(const FunctionRef<void()>& work);

  // ground.cpp
  // All but what waits for other draws is in the planes.
  void settleFaces() { bands_.settle(), bands_.writeDepths(); }
  kelvor::ClipRect within(const Rect& area) const;
  // Somebody needs the planes there, which may wait to be cleared.
  void completeTiles(const kelvor::ClipRect& area, bool onlyColours = false);

  // state.cpp
  void bindView(RDDrawContext* context);
  // Weights of edge pixels: of lines and of small discs.
  const float* coverage() const;
  const float* discCoverage() const;
  void setRamp(const float* weights);  // of the draw

  // load.cpp
  void load(const kelvor::VertexSet& set);
  // Draws that load leave nothing to the next one, whichever thread makes their faces.
  void unload() { vertices_.load({}), hasConstantNormal_ = false; }
  void load(const PointArray& points, const Vec3f* normals, const kelvor::VertexSet& set);
  void project();

  bool loadLists(const TessLists& lists);

  // draw_state.cpp
  using enum kelvor::DrawnKind;
  // `area`: what the draw can reach, where its vertices do not tell.
  bool prepareDraw(int kind = Faces, const kelvor::ClipRect* area = nullptr);
  bool meetsLate(kelvor::LateTurn::Where where, const kelvor::ClipRect* area) const;
  bool isBeside() const;
  PaintingOrder::Place placeOfDraw(int kind);
  float depthRounding() const;
  bool liesAmongLate(size_t count, const Vec3f* positions) const;
  bool setClip() { return seen_.clip(draw_.state, target_, page_); }
  bool coversWholly();
  kelvor::ClipRect reach() const;
  void noteDraw(const kelvor::ClipRect* area);
  void clearPart(kelvor::Clearing clearing, const kelvor::ClipRect& part);
  uint32_t prepareColours();
  uint32_t prepareTexels();
  void prepareLighting(const kelvor::KelvorLighting& light);
  void setColourTerms(const float* rgba);
  float dashScale(bool anchored) const;

  // clip_areas.cpp
  void limitTo(const kelvor::ClipAreas::Area& area);
  void mark(const kelvor::ClipAreas::Area& area) override;
  void markArea(const ClipArea<kelvor::ClipFaces>& area, ClipMark mark);
  // Takes all marks away.
  void hideAreas();

  // draw_lines.cpp
  int kindOfLines() const { return look_.smoothing == Look::Smooth ? Lines | Soft : Lines; }
  void prepareLines(bool coloured);
  void layOut(uint32_t flags);
  void noteLine(size_t a, size_t b);

  // draw_late_lines.cpp
  kelvor::LineLook lineLook() const;
  uint32_t hiddenLook();
  struct KeptLooks {
    uint32_t seen, hidden;
  };
  std::optional<KeptLooks> looksToKeep();
  void keepStroke(const kelvor::GlyphItem& stroke);
  void keepText();  // of `glyphs_`
  void thinOutLines();
  void paintLateLines();
  // Nothing that waits comes later than this.
  void endLines() { bands_.endLate(), paintLateLines(); }
  void paintWaiting(bool onlyNew);
  void useState(const kelvor::LineLook& look);
  void use(const kelvor::LineLook& look, bool coloured) override;
  void paint(const kelvor::LineLook& look, const kelvor::GlyphItem& stroke) override;
  kelvor::Bands::Kept& use(kelvor::LateTexts::Look& look);
  void paint(kelvor::LateTexts::Look& look, const kelvor::GlyphItem& character) override;
  void paint(kelvor::LateTexts::Look& look, std::span<const kelvor::Mask> characters) override;

  // draw_glyphs.cpp
  void prepareMasks();

  // draw_faces.cpp
  kelvor::FaceSource prepareFaces();  // without vertices
  void drawFaces(const kelvor::FaceList& faces);
  bool leavesFaces();
  bool leave(kelvor::FaceWork& work, FunctionRef<FloatBox()> boxOf);
  template <class Solid>
  void makeSolid(const Solid& solid, std::span<const Ring> rings, const Solid* kelvor::FaceWork::*kind);

  kelvor::RasterTarget target_;
  kelvor::Tiles* tiles_ = nullptr;
  kelvor::TilePlanes page_;                 // when the target is a tile of one
  std::optional<kelvor::Clearing> ground_;  // another one, which tiles get when they are drawn on
  kelvor::ScratchPlane<float> depthAside_;  // while something has depths of its own
  std::optional<kelvor::Clearing> ownDepth_;
  kelvor::ShadowCounts counts_;
  kelvor::ShadowLight light_;

  kelvor::RasterView seen_;
  const float* ramp_ = nullptr;  // how much an edge pixel counts on this background
  float depthOffset_ = 0;
  kelvor::Lighting lighting_;
  std::optional<kelvor::Detail> detail_;

  kelvor::Vertices vertices_;
  Vec3f constantNormal_, seenNormal_;  // as given; and of length 1, towards the eye, while it is lit
  bool hasConstantNormal_ = false;

  // Of the current draw.
  kelvor::Draw draw_;
  uint32_t featureWord_ = 0;
  const Vec3f* colours_ = nullptr;  // of the vertices, as far as they count
  bool lit_ = false;
  kelvor::Texel texel_ = kelvor::Texel::None;
  kelvor::SampledTexture sampled_;
  kelvor::Rgba lastTerms_;  // that were packed
  uint32_t lastWord_ = 0;   // into this

  kelvor::Bands bands_{*this};
  kelvor::Bands::Kept faceDraw_, glyphDraw_, areaDraw_;
  kelvor::Features faceFeatures_;  // of faceDraw_
  kelvor::SolidFaces solids_;
  std::vector<uint32_t> faceVertices_;
  kelvor::ClipAreas areas_;
  std::vector<uint32_t> areaVertices_;  // in order

  kelvor::LinePainter linePainter_{bands_};
  kelvor::LineLayout lines_{linePainter_};
  kelvor::GlyphLayout glyphs_;
  kelvor::WaitingLines waiting_{lines_, linePainter_};
  // Made before, for the next time; and that of a picture that is shown just now.
  std::unique_ptr<PausedLines> pausedBefore_, paused_;
  kelvor::KeptMargin margin_;

  struct {
    Vec3f corners[8];  // of the view volume
    std::minstd_rand random;
  } lightSamples_;
};
