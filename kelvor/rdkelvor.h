// The software back end: it paints a view's points, lines and faces into the planes of a raster target.
#pragma once

#include <array>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <utility>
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
#include "kelvor/kept_margin.h"
#include "kelvor/late_lines.h"
#include "kelvor/lighting.h"
#include "kelvor/page_tile.h"
#include "kelvor/project.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"
#include "kelvor/raster/line_pattern.h"
#include "kelvor/shadow_counts.h"
#include "kelvor/tiles.h"
#include "kelvor/view_input.h"
#include "kelvor/wide_line.h"
#include "platform/zeroed_array.h"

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

class RDKelvor : public PassState, kelvor::Bands::AreaMarker {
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
  void watchDetail() { detail_.emplace(viewport_.w, viewport_.h); }
  bool isBlur() const { return detail_ && detail_->isBlur(); }

  // Lit colours of random points in the view volume, three floats each: first bind a context and hand over its lights.
  void prepareSceneSampling(RDDrawContext* context);
  void prepareViewVolumeLighting();
  void sampleLitColours(size_t count, float* out);

  // While shadow volumes are drawn: the pixels that they are counted for.
  kelvor::ShadowCounts& shadowCounts() { return counts_; }

  // Lines and points go there from now on, laid out for a page of this size as far as they touch a part of it, and
  // nothing is painted. Returns where on the page their raster begins.
  Vec2<int32_t> planLines(kelvor::LineReceiver& receiver, const Rect& part, int32_t pageWidth, int32_t pageHeight);
  // Where patterns go on in the next lines of an element.
  struct PatternPlace {
    kelvor::LinePattern thin;
    float wide;
  };
  PatternPlace patternPlace() const { return {pattern_, wideLine_.patternPlace()}; }
  void setPatternPlace(const PatternPlace& p) { pattern_ = p.thin, wideLine_.restartPattern(p.wide); }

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
  // Work in ns for which other threads are woken.
  void shareFrom(float work) { bands_.worthSharing = work; }

  void init() override;
  void applyLights(LightRecord* lights) override { lighting_.setList(lights); }
  void setLayer(int layer) override { depthOffset_ = float(layer); }
  void setMatrix(const float* m) override;
  void scissorOn(int left, int top, int right, int bottom) override;
  void scissorOff() override { scissor_ = everywhere; }
  void setViewport(int x, int y, int width, int height) override;
  void beginFrame(RDDrawContext* context) override;
  void endFrame() override;
  void beginSoftPass() override { endLines(); }
  void beginClipArea(std::span<const Vec3f> triangles) override;
  void endClipArea() override { areas_.end(); }
  int flushFrame() override;
  void beginScene() override { resumeLines(std::move(paused_)); }
  // A paint that ran out of memory left lines, with planes and textures that may be gone.
  void forgetLines() { late_.clear(), painted_.clear(), bands_.forgetLate(); }
  std::unique_ptr<PausedLines> pauseLines() override;
  void resumeLines(std::unique_ptr<PausedLines> paused) override;
  std::unique_ptr<PausedLines> takePaintedLines() override;
  void bringPaintedLines(std::unique_ptr<PausedLines> lines) override;
  void keepMargin(const Rect& area, const Rect& around) override;
  void putMarginBack() override;
  void clear(const Rect& area, uint32_t planes, const float* rgba) override;
  void recolourGround(const Rect& area, const Rect& stays, const float* from, const float* to, float alpha) override;
  void clearDrawnDepth(const Rect& area, uint32_t bits) override;
  void beginOwnDepth() override;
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
  // The loaded vertices. Pointers lead to the caller's arrays or to the stores below.
  struct VertexSet {
    size_t count = 0;
    const Vec3f *positions = nullptr, *normals = nullptr, *colours = nullptr;
    const Vec2f* texCoords = nullptr;
    const Vec3f* projectiveTexCoords = nullptr;
    bool isProjected = false;
    bool clipCodesValid = false;  // else all vertices lie in the view, and are on the raster
  };

  // A plane that all targets share; 0 where nobody has written.
  template <class T>
  struct Scratch {
    size_t size = 0;
    ZeroedArray<T> values;
  };

  RDKelvor() = default;
  // Runs a load or a draw. Without memory it ends there, and a warning is logged.
  void guarded(FunctionRef<void()> work);

  // ground.cpp
  kelvor::ClipRect within(const Rect& area) const;
  // Somebody needs the planes there, which may wait to be cleared.
  void completeTiles(const kelvor::ClipRect& area, bool onlyColours = false);
  // Of as many channels as the pixels of the target have; null without memory for it.
  template <class T>
  T* reserve(Scratch<T>& scratch, size_t channels = 1);
  uint32_t* restsOfLight();

  // state.cpp
  void bindView(RDDrawContext* context);
  // Weights of edge pixels: of lines and of small discs.
  const float* coverage() const;
  const float* discCoverage() const;
  void setRamp(const float* weights);  // of the draw

  // vertices.cpp
  void load(const VertexSet& set);
  // Draws that load leave nothing to the next one, whichever thread makes their faces.
  void unload() { set_ = {}, hasConstantNormal_ = false; }
  void loadTransformed(const PointArray& points, VertexSet set);
  const Vec3f* expandByteColours(size_t count, const uint8_t* rgb);
  void project();

  bool loadLists(const TessLists& lists);

  // draw_state.cpp
  // What is soft fades into what lies behind it. Solids hardly lie in a plane with lines. Characters that slope lie in
  // no plane along the screen, whatever their places tell.
  enum Kind : int { Faces, Lines = 1, Soft = 2, HardPoints = 4, Solids = 8, Slopes = 16 };
  // `area`: what the draw can reach, where its vertices do not tell.
  bool prepareDraw(uint32_t lineFlags, const kelvor::ClipRect* area = nullptr, int kind = Faces);
  bool isInScene() const;
  bool isBeside() const;
  kelvor::LateDraws::Place placeOfDraw(int kind);
  bool liesAmongLate(size_t count, const Vec3f* positions) const;
  bool setClip();
  bool coversWholly() const;
  kelvor::ClipRect reach() const;
  void noteDraw(const kelvor::ClipRect* area);
  void clearPart(kelvor::Clearing clearing, const kelvor::ClipRect& part);
  uint32_t prepareColours();
  uint32_t prepareTexels();
  void prepareLighting(const kelvor::KelvorLighting& light);
  void setColourTerms(const float* rgba);
  float dashScale(bool anchored) const;

  void setPlace();

  // clip_areas.cpp
  void limitTo(const kelvor::ClipAreas::Area& area);
  void mark(const kelvor::ClipAreas::Area& area) override;
  void markArea(const ClipArea<kelvor::ClipFaces>& area, ClipMark mark);
  // Takes all marks away.
  void hideAreas();

  // draw_lines.cpp
  int kindOfLines() const { return look_.smoothing == Look::Smooth ? Lines | Soft : Lines; }
  void prepareLines(uint32_t flags);
  void useDisc(kelvor::Disc& disc);
  void drawSegment(size_t a, size_t b, bool strip);
  void drawStrip();
  void noteLine(size_t a, size_t b);
  void drawSeparateSegment(size_t a, size_t b);
  void drawPiece();
  kelvor::Corner lineCorner(size_t vertex) const;
  void divide(kelvor::Corner& corner) const;
  // A segment of a wide line on the raster; `whole` when neither end was cut in front of the eye.
  struct WideSegment {
    kelvor::Corner from, to;
    bool drawn = false, whole = false, endIsCut = false;
  };
  bool isWide() const { return look_.width != 1; }
  void prepareWideLines();
  WideSegment wideSegment(size_t a, size_t b) const;
  Vec3f stripPlace(size_t vertex) const;
  void thinWideStrip();
  void findStripEnds();
  bool drawWholeWideStrip(uint32_t flags);
  void drawWideStrip(uint32_t flags);

  // draw_late_lines.cpp
  bool keepsLines() const;
  bool endsWaiting(bool isLines) const;
  kelvor::LineLook lineLook() const;
  uint32_t hiddenLook();
  void keepLines(uint32_t flags, size_t indexCount, const uint16_t* indices);
  void keepStroke(const kelvor::GlyphItem& stroke);
  bool keepsText() const;
  void keepCharacter(kelvor::GlyphItem character);
  void paintTextBelow(const kelvor::ClipRect& area);
  void thinOutLines();
  void paintLateLines();
  // Nothing that waits comes later than this.
  void endLines() { bands_.endLate(), paintLateLines(); }
  using Place = kelvor::LineParts::Place;
  using PartsOfLine = std::span<const kelvor::LineParts::Part>;
  void paintLinesFrom(size_t first);
  std::span<const kelvor::LineParts> findLateLines(size_t first);
  bool ordersLines() const;
  void paintLateLine(PartsOfLine parts, Place place, uint32_t& look);
  void paintLateStroke(PartsOfLine parts, Place place, uint32_t look);
  void useState(const kelvor::LineLook& look);
  void useLook(const kelvor::LineLook& look);
  void paintThinPart(const kelvor::LateLines::Line& line, const kelvor::LineParts::Part& part,
                     const kelvor::LineJoint& start);
  void paintLatePart(const kelvor::LateLines::Line& line, const kelvor::LineParts::Part& part,
                     const kelvor::LineJoint& start);
  void paintBySegments(const kelvor::LateLines::Line& line, PartsOfLine parts, Place place);
  // draw_glyphs.cpp
  bool placeGlyphs(const GlyphRun& run, kelvor::ClipRect& area, bool withMasks);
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
  Scratch<float> depthAside_;               // while something has depths of its own
  kelvor::ShadowCounts counts_;
  Scratch<uint32_t> lightWords_;
  Scratch<float> lightColours_;
  kelvor::RasterTarget light_;  // where the picture in one light is painted; no planes at other times
  int doublings_ = 0;           // of the light there, when it is weak; then the sum has rests that bytes do not hold
  uint32_t* rests_ = nullptr;
  Scratch<uint32_t> lightRests_;
  bool hasRests_ = false;       // since the first weak light
  size_t lightsAdded_ = 0;      // of those that cast shadows
  bool showsThrough_ = false;   // something is seen behind pictures that are lit
  Scratch<float> lightDepths_;  // then: of the picture in one light
  std::optional<kelvor::Clearing> ownDepth_;
  Rect viewport_;
  static constexpr kelvor::ClipRect everywhere{0, 0, INT_MAX, INT_MAX};
  kelvor::ClipRect scissor_ = everywhere;
  int subpixelScale_ = 1;
  RDDrawContext* context_ = nullptr;
  float matrixStore_[16] = {};
  bool ownMatrix_ = false;       // matrixStore_ is in force, not the view's matrix
  const float* ramp_ = nullptr;  // how much an edge pixel counts on this background

  float depthOffset_ = 0;
  kelvor::Lighting lighting_;

  VertexSet set_;
  uint32_t load_ = 0;  // tells one set from another
  std::optional<kelvor::Detail> detail_;
  Vec3f constantNormal_, seenNormal_;  // as given; and of length 1, towards the eye, while it is lit
  bool hasConstantNormal_ = false;
  std::vector<Vec3f> positionStore_, normalStore_, colourStore_, projected_;
  std::vector<Vec2f> texCoordStore_;
  std::vector<uint8_t> clipCodes_;

  // Of the current draw.
  kelvor::KelvorView view_;
  kelvor::Projection projection_;
  kelvor::Draw draw_;
  uint32_t featureWord_ = 0;
  const Vec3f* colours_ = nullptr;  // of the vertices, as far as they count
  bool lit_ = false;
  kelvor::LinePattern pattern_;
  std::vector<float> planesOfDraw_;
  kelvor::Bands bands_{*this};
  kelvor::Bands::Kept faceDraw_, lineDraw_, pointDraw_, glyphDraw_;
  kelvor::Features faceFeatures_;  // of faceDraw_
  kelvor::ClipAreas areas_;
  kelvor::Bands::Kept areaDraw_;
  std::vector<uint32_t> areaVertices_;  // in order
  uint32_t lineLook_ = ~0u;             // what lineDraw_ was made of, beside the state
  kelvor::WideLineBuilder wideLine_{bands_};
  bool plans_ = false;              // lines, for another back end
  std::vector<size_t> wideStrip_;   // vertices
  std::vector<Vec3f> stripPlaces_;  // theirs on the raster
  std::vector<kelvor::LateLines::Ends> stripEnds_;
  WideSegment closing_;         // the first segment of a closed outline, kept for its last piece
  std::optional<Vec3f> begun_;  // the same of an outline that waits: where that segment leads
  kelvor::LateLines late_;
  kelvor::LateLines painted_;  // those that waited before, for the edges of glass
  struct {
    bool multiplies = false, equalDepth = false;
  } latePass_;  // in which they came
  // Made before, for the next time; and that of a picture that is shown just now.
  std::unique_ptr<PausedLines> pausedBefore_, paused_;
  kelvor::KeptMargin margin_;
  std::array<kelvor::LineParts, 32> lateParts_;
  LineDepths lineDepths_, paintedDepths_;
  std::vector<kelvor::SegmentPart> segmentParts_, nextParts_;  // that show, of a segment and of the next one
  kelvor::GlyphPlaces glyphPlaces_;
  std::vector<kelvor::PlacedGlyph> glyphs_;
  std::vector<kelvor::Mask> masks_;  // of those that show
  struct BareGlyph {
    size_t glyph, before;  // without a mask: comes after so many of them
    kelvor::ClipRect box;
  };
  std::vector<BareGlyph> bareGlyphs_;
  kelvor::Texel texel_ = kelvor::Texel::None;
  kelvor::SampledTexture sampled_;
  std::vector<uint32_t> faceVertices_;
  kelvor::SolidFaces solids_;
  std::vector<float> discWeights_;
  kelvor::Disc disc_;  // that they are of
  const float* discRamp_ = nullptr;

  struct {
    Vec3f corners[8];  // of the view volume
    std::minstd_rand random;
  } lightSamples_;
};
