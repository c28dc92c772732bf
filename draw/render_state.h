// The render settings of a view: they live as long as the view and outlast a paint.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/handles.h"
#include "base/vec.h"
#include "draw/list_order.h"
#include "draw/paint_mode.h"
#include "resources/tone.h"

struct RDDrawContext;
struct RenderMaterial;
struct TextureRecord;

// World to view: rows and origin, and the view box or frustum that is seen.
struct ViewDefinition {
  bool perspective = false;
  Mat3d rows{{{}, {}, {}}};
  Vec3d origin;
  float xMin = 0, yMin = 0, near = 0, xMax = 0, yMax = 0, far = 0;  // near and far: positive distances along -z
  float distance = 0;                                               // projection distance of a perspective view
};

// What a host asks of edges. An option says which part of the symbology beside it replaces the element's.
struct EdgeOverride {
  const MatSymb *visible = nullptr, *hidden = nullptr;
  uint16_t visibleOptions = 0, hiddenOptions = 0;
  uint16_t flags = 0;
  bool operator==(const EdgeOverride&) const = default;
};

// How edges are drawn, in pixels, and where faces hide them; a width of 0 does not show.
struct EdgeStyle {
  uint16_t width = 0, hiddenWidth = 0;
  uint32_t style = 0, hiddenStyle = 0;
};

// A point turned by one of the matrices of a turned plot, y upward.
template <class T>
constexpr Vec2<T> turned(const float (&m)[4], Vec2<T> p) {
  return {m[0] * p.x + m[2] * p.y, m[1] * p.x + m[3] * p.y};
}

// One row of the table of view modes; display entries carry an index into it.
struct ViewMode {
  uint16_t attributes = ModeBit::Textures | ModeBit::Materials;
  EdgeOverride edge;
  uint32_t monochromeColour = 0;
  RenderMaterial* monochromeMaterial = nullptr;
  uint32_t viewAttributes = 0;
  bool operator==(const ViewMode&) const = default;
};

// What an export tells of the paths that follow.
struct ExportLooks {
  uint32_t line = 0, fill = 0;
  int32_t width = 0;
  uint32_t style = 0;
  int32_t extendedId = 0, materialId = 0;
  float bit = 1;          // of the style, in pixels
  bool inDashes = false;  // a line each: hosts know no bits of this length

  bool isDashed() const { return style != 0 && style != ~0u; }
  // Of a line that begins so many pixels after its pattern.
  ExportLooks after(double pixels) const {
    ExportLooks looks = *this;
    looks.style = std::rotl(style, int(std::lround(std::fmod(pixels / bit, 32)) & 31));
    return looks;
  }
  bool operator==(const ExportLooks&) const = default;
};

// What the host receives during exports and vector output. A missing entry may be called and does nothing.
struct ExportCallbacks {
  // A plain function pointer that does nothing while it is null.
  template <class Signature>
  struct Callback;
  template <class R, class... A>
  struct Callback<R(A...)> {
    R (*function)(A...) = nullptr;
    R operator()(A... a) const { return function ? function(a...) : R(); }
    explicit operator bool() const { return function != nullptr; }
  };
  using Path = Callback<void(int32_t count, const uint8_t* ops, const float* points, int32_t id)>;

  uint32_t flags = 0;
  Path clip;
  Callback<void()> popState;
  Callback<void(uint32_t line, uint32_t fill, int32_t width, uint32_t style, int32_t extendedId, int32_t materialId)>
      symbology;
  Path curves, polygons, curves2, polygons2;
  Callback<int32_t(int32_t font, const uint16_t* string, int32_t n, const uint16_t* codes, const float* points,
                   const float* xs, const float* ys, const uint8_t* flags, int32_t id)>
      text;
  Callback<void(uintptr_t, uintptr_t, uintptr_t, uintptr_t, int32_t id)> mesh;
  Callback<void(const double* corner0, const double* corner1, int32_t x, int32_t y, int32_t w, int32_t h,
                uint32_t format, const void* rows, double transparency, int32_t id)>
      raster;

  void send(const ExportLooks& l) const {
    symbology(l.line, l.fill, l.width, l.inDashes ? 0 : l.style, l.extendedId, l.materialId);
  }
};

// What a clone of the view takes over.
struct ViewSettings {
  // Background.
  float background[4] = {0.3f, 0.15f, 0.35f, 0};  // the fourth is alpha: 0 of paper, 1 of a viewlet's own ground
  uint32_t backgroundKind = 0;                    // 2 given, with 1 inherited
  TextureRecord* backdrop = nullptr;
  uint16_t backdropKind = 0;  // of TextureKind
  GradientFill* backdropGradient = nullptr;

  // View definition, place of a viewlet.
  ViewDefinition def;
  int32_t viewDefined = 0;
  bool view2d = false, axisAligned = false;
  Vec3d viewletOrigin;
  float viewletSize[2] = {};
  std::shared_ptr<ElementRecord*> viewletFrame;  // null without one; its element is null once that is deleted
  bool collapseDepth = false;

  // Display.
  uint16_t attributes = ModeBit::Textures | ModeBit::Materials, savedAttributes = attributes;
  uint32_t viewAttributes = ViewBit::Fills | ViewBit::LineStyles | ViewBit::LineWidths | ViewBit::Underlines |
                            ViewBit::SmoothLines | ViewBit::SmoothText;
  uint32_t listAttributes = ListBit::Unset;
  float lineScale = 0.5f, minLineWidth = 0.5f;
  float edgePatternScale = 1.0f;
  float exportCurveTolerance = 1.0f;
  float hiddenLineOpacity = 0, shadowOpacity = 0;
  struct : EdgeOverride, EdgeStyle {  // the style of an element with thin lines; SymbologyInView has that of each
    bool silhouettes = false, ownColour = false;
  } edge;
  uint32_t monochromeColour = 0xC2EBFF;
  float monochromeColourF[3] = {1, 0.92f, 0.76f};
  bool monochromeBlack = false;
  RenderMaterial* monochromeMaterial = nullptr;
  const MatSymb* highlightSymbology = nullptr;
  uint32_t highlightMerge = 0;
  bool highlightToOverlay = false, highlightOpaque = false;
};

struct RDRenderState : ViewSettings {
  RDDrawContext* drawContext = nullptr;
  uint32_t gridFlags = 0;  // 1 and 2: there is such a grid; 0x100: behind the elements
  double gridPoints[4][2] = {};
  float fixedColour[4] = {};

  // Viewport and plot.
  Rect viewport;
  bool needsPaint = false;  // in this frame
  Rect savedViewport, sidePlaneRect;
  float plotCentre[2] = {};
  double plotScale = 1.0;
  float pixelsPerTexel = 1;  // of icons, which a coarser picture has as large as others
  bool plotBound = false, plotRotated = false;
  float plotMatrix[4] = {}, plotInverse[4] = {};
  float plotAspect = 1.0f;
  bool plotMirror = false;  // by the matrix, also where that is a stretch below 0
  int32_t deviceOrigin[2] = {};
  // What a viewlet's view leaves of its box, as parts of it that count from the top left.
  struct {
    Vec2f from{0, 0}, to{1, 1};
  } seen;
  bool subRectOn = false;
  float subRect[4][4] = {};
  bool attachedInCapture = false;

  // What follows from the definition.
  ViewDefinition savedDef, frameDef;
  uint32_t frameFlags = 0;
  float scrollShift[2] = {};
  struct {
    Vec3d p0, p1, p2, p3;
    double fraction = 0;
  } lastFrustum;                    // as it was given
  Plane planes[6], savedPlanes[6];  // right, left, top, bottom, near, far; working volume and full view
  float pixelsPerUnit[2] = {};
  float pixelTol[4] = {}, savedPixelTol[4] = {};
  float depthEpsilon = 0;
  double depthScale = 0;
  float projection[4][4] = {};

  // What follows from the display, and what a paint has of its own.
  int32_t wireframeDisplay = 0;  // a count: raised for a while by the fill state
  bool hiddenLineDisplay = false, hiddenLineFill = false;
  bool phongDisplay = false;
  float lightShare = 1.0f;
  std::vector<ViewMode> modes;
  uint8_t mode = 0;
  bool modeChanged = true;
  struct OwnMode : ViewMode {
    uint8_t row;
  };
  std::optional<OwnMode> ownMode;  // as the host set it, while entries are drawn in theirs
  bool smoothLines = false, smoothText = false, anchorPatterns = false;
  ListOrder order = ListOrder::ByDepth;
  float displayTolerance2 = 4.0f;
  bool noBoundingRanges = false;  // RD_NOBRANGE, copied when the view is made
  bool rangeCulling = true;
  ToneTerms tone;
  ExportCallbacks exports;

  // Whether the display of the view has edges over faces; between paints as well.
  bool showsEdges() const { return (attributes & (ModeBit::Edges | ModeBit::Wireframe)) == ModeBit::Edges; }
  // Whether lines wait for the faces: see draw/edge_rule.h.
  bool linesWait() const { return edge.width && !wireframeDisplay && order != ListOrder::InTurn; }
  // Whether texts do so, too, by turns with the lines.
  bool textsWait() const { return order == ListOrder::Sorted && linesWait(); }
  // Whether what one sees through waits for the rest of a plan, and comes from behind then.
  bool sortsGlass() const { return view2d && order == ListOrder::ByDepth; }

  // The definition of the view, from the back rectangle (corner, along x, along y) and the front corner. Returns what
  // changed since the last frame (0, 110 to 114), or 15 for a frustum that cannot be used: then nothing changes.
  int32_t defineFrustum(const Vec3d& p0, const Vec3d& p1, const Vec3d& p2, const Vec3d& p3, double fraction, bool flat,
                        bool plot);
  // World coordinates become window pixels, for a view that was never defined.
  void installDefaultView();
  // The same in the middle of a frame, until restoreDefinition. Both do nothing while the context's pixelMode is on.
  void enterPixelView();
  void restoreDefinition();
  // Follows a change of the viewport or of the view box.
  void updatePixelScales();
  // Places the viewport around the plot centre.
  void placeByPlotCentre();
  // Pixels along and down that a budget for what is painted counts. However large the viewport of a small part, they
  // are those of a small window; a whole one has its own.
  struct Extent {
    size_t w, h;
  };
  Extent paintedExtent() const;
  // Halvings of one curve that its picture can show.
  size_t mostSplits() const {
    const Extent painted = paintedExtent();
    return 100 + painted.w + painted.h;
  }
  // Narrows the side planes to a rectangle of pixels; restoreViewBounds widens them again.
  void setSidePlanes(Rect pixels);
  void restoreViewBounds();
  // Maps a pixel rectangle of the viewport onto the whole target.
  void pixelRectToView(int32_t x, int32_t y, int32_t width, int32_t height);
  // What the next definition is compared with.
  void recordDefinition(uint32_t flags);
  // Moves the view by a part of a pixel, after a scroll by whole ones.
  void shiftByPixels(float x, float y);

  // By how much dashes that are measured in pixels are longer.
  float dashScale() const { return 2 * lineScale; }
  // How many pixels wide a line of width 1 is; 1 for what is less, or no number.
  void setLineScale(double scale) { lineScale = scale > 1 && std::isfinite(float(scale)) ? float(scale / 2) : 0.5f; }
  // Grey that stands out against the background and, when given, a second colour.
  float contrastGrey(const float* colour = nullptr) const;
};

// The last viewport width that a view was bound with: the size of viewports that were never given one.
extern int32_t referenceWidth;
