// The paint context: what every draw operation receives.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "base/handles.h"
#include "base/vec.h"
#include "base/vertex_arena.h"
#include "draw/look.h"
#include "draw/paint_mode.h"
#include "draw/render_state.h"
#include "resources/light.h"

class DisplayContext;
class KeptSurfaces;
class PictureRun;
class RDFX;
class RDGlib;
class RDGlibD3D;
class RDKelvor;
struct ClipSetEntry;
struct ColorTable;
struct DamageRecord;
struct LineStyle;
struct MappingRecord;
struct PlaneSet;

// The back ends that a paint draws to; copied whole to a viewlet.
struct BoundTarget {
  RDGlib* glib = nullptr;
  RDGlibD3D* deviceGlib = nullptr;
  RDKelvor* softTarget = nullptr;
  std::shared_ptr<const void> deviceOwner;  // what the graphics device needs stays, even when it is lost
  int16_t luminanceRequest = 0;
};

// From an element to the view. The float form takes points relative to the element's origin, the double form
// points of the clip set's world.
struct Placement {
  uint32_t stamp = 0;  // raise it with every change
  Vec3d origin;        // of the element, in the clip set's world
  Vec3d originView;    // a double: corners that elements share come out as the same floats
  Mat3f rotation;
  Vec3d translation;
  Mat3d rotationD;
  Mat3f normalMatrix;
  bool orthonormal = false;
  Mat3d shape;  // stretches and shears like the rotation, without its size, turn or mirror
  float meanScale2 = 0, maxScale = 0, maxScaleXY = 0, minScale2 = 0;
  float lineScale = 1;  // of world widths beside all else: the lines of a character are as wide as the element's

  Vec3f toView(const Vec3f& p) const { return to<float>(rotationD * to<double>(p) + originView); }
};

// What an element draws in this pass: 1 now, 0 not, -k in later pass k.
struct PassSwitches {
  int32_t raster = 0, filledOutline = 0, hiddenEdges = 0, visibleEdges = 0, hiddenEdgeDefault = 0;
  int32_t outline = 0, fill = 0, line = 0, boundary = 0, text = 0;
  uint32_t requests[4] = {};
};

// When lines come, and texts.
enum class LineOrder : uint8_t {
  AsDrawn,
  AfterLight,  // in a pass after that of the areas, which have all their light then
  Marked,      // all come in their order, and leave nothing but marks where areas cover lines
  Kept         // after the light, but for what is marked of the lines
};

// What belongs to one pass of a frame.
struct PaintPass {
  uint32_t passKind = PassKind::None, shadowPass = ShadowPass::None;
  uint32_t deferredPass = 0, shadowSlot = 0;
  LineOrder lineOrder = LineOrder::AsDrawn;
  bool meterPass = false;
  DamageRecord* damageRecord = nullptr;
  PassSwitches pass;
};

// The clips in force, and what is drawn for them.
struct ClipsInForce {
  ClipSetEntry *preparedEntry = nullptr, *activeClipSet = nullptr;
  uint32_t preparedStamp = 0;  // other views may have seen a change before
  bool skipDrawing = false;
  // The filled clips in force, each within the one before it.
  struct OpenClip {
    enum Form : uint8_t {
      None,
      Area,    // of the back end
      Planes,  // that cut what is drawn
      Path,    // of the host
    };
    const ClipSetEntry* entry;
    Form form;
    PlaneSet* around;  // the planes of those before it
  };
  std::vector<OpenClip> openClips;
  PlaneSet *openPlanes = nullptr, *lastOpenPlanes = nullptr;  // the first and the last of their planes
  bool clipDirty = true;
  uint32_t clipStamp = 0;  // of the planes that the display context cuts with
  bool rasterClipOn = false;
  bool drawingClipMask = false, drawingFrame = false;
  uint32_t stencilDrawState = 0;  // 1 blank record met, 2 opaque after it, 3 mask, 4 through the mask
};

// The element that is drawn.
struct DrawnElement {
  ElementRecord* element = nullptr;
  uint32_t entryGroup = 0;
  bool insideView = false, subPixel = false;
  bool betweenPixels = false;  // no face of it can cover one
  bool partAlone = false;      // highlighted, without the other parts of its element
  int32_t depthOffset = 0;
  bool ignoreDepthOffset = true;
};

// Who draws lines: the stroker as areas, or the back end, thin ones or any.
namespace LineMethod {
enum : int32_t { Stroker, Thin, BackEnd };
}

// What is looked for: bits of RDDrawContext::locate.mode.
namespace LocateBit {
enum : uint32_t {
  Edges = 0x1,
  Faces = 0x4,    // as bare triangles
  Normals = 0x8,  // of surfaces
};
}

// What the view makes of a symbology.
struct SymbologyInView {
  int32_t lineMethod = LineMethod::Thin, edgeMethod = LineMethod::Thin;  // of lines, and of the edges of areas
  LineStyle* lineStyle = nullptr;
  TextureRecord* lineTexture = nullptr;
  TextureRecord* fillTexture = nullptr;
  MappingRecord* textureMapping = nullptr;
  TextureRecord* outlineTexture = nullptr;
  MappingRecord* outlineMapping = nullptr;
  TextureRecord* materialTexture2 = nullptr;
  EdgeStyle edge;
  bool lightingAllowed = false;
  bool fillHidden = false;
};

// How it looks.
struct DrawnLooks : SymbologyInView {
  uint32_t requestedState = 0;
  const MatSymb* symbology = nullptr;
  struct {  // what the symbology of immediate geometry was made of
    const MatSymb *symbology = nullptr, *override = nullptr;
    uint32_t merge = 0;
    const ColorTable* colourTable = nullptr;
    uint32_t tableChanges = 0;
  } resolvedList;
  Look look;  // of what is drawn now
  TextureRecord* passTexture = nullptr;
  float passTransparency = 0;  // of its picture, as a whole

  // What is drawn next finds its symbology anew.
  void forgetSymbology() { symbology = nullptr, resolvedList = {}; }
};

struct RDDrawContext : BoundTarget, PaintPass, ClipsInForce, DrawnElement, DrawnLooks {
  RDRenderState* renderState = nullptr;
  RDFX* fx = nullptr;
  DisplayContext* displayContext = nullptr;
  std::shared_ptr<VertexArena> drawMemory;  // take it as DrawMemory

  // For one paint or frame.
  uint16_t lightMode = 0;  // 1 the default light, 2 white ones, 3 others: the picture is tone-mapped
  float ambient[4] = {0.2f, 0.2f, 0.2f, 1.0f};
  LightList lights;          // as they lie in the view
  int32_t overlayLevel = 0;  // not 0: draw in order,
  bool liesInDepth = false;  // unless it has depths of its own
  bool linesMayWait = true;  // for what lies behind them and comes later
  bool depthsWait = false;   // those of thin lines, for other lines behind them
  bool drawsAgain = false;   // the next pass draws the same elements
  std::shared_ptr<KeptSurfaces> keptSurfaces;
  PictureRun* pictures = nullptr;  // takes those of elements that are nothing else
  uint32_t whites = 0;             // bits of ColorBlock: those of a drawing that becomes a texture

  Placement placement;
  ElementRecord* immediateElement = nullptr;
  const ColorTable* colourTable = nullptr;

  // View switches: copies made when the attribute word is applied.
  uint32_t textures = 1, materials = 1;
  bool edgesOn = true;
  bool monochrome = false, outlinedFills = false;
  uint32_t markMode = 0;  // ModeBit::MarkLines or MarkAll
  bool hasMarks = false;  // left by this frame
  bool textAsGeometry = false;
  bool lightingOn = true, pixelMode = false;
  bool immediateHighlight = false;

  struct {
    uint32_t mode = 0;  // of LocateBit; 0 while nothing is looked for
    Vec3f aperture, ray, hitPoint, hitNormal;
    float reach = 0;  // from there to the farthest pixel that is searched
    float hitDistance2 = 0;
    ElementRecord* hitElement = nullptr;
  } locate;

  // Vector output.
  bool vectorMode = false;
  bool fillsSent = false;  // as a picture: only the outlines and edges of the element follow
  bool textSent = false;   // as a string, which the host draws itself
  uint32_t exportFlags = 0, exportState = 0, clipStateDepth = 0;
  ExportLooks looks;  // of what is drawn now
  struct {
    std::vector<Vec2f> points;
    std::vector<uint8_t> ops;
    bool open = false;
  } plot;

  // Whether a part of the element is drawn now: a positive switch, else 0; a later pass gets its request counted.
  int32_t passNow(int32_t sw) {
    if (sw < 0 && sw > -4) ++pass.requests[-sw];
    return std::max(sw, 0);
  }
  // Whether what is drawn now lies over all before it that is not nearer.
  bool keepsOrder() const { return !liesInDepth && (overlayLevel || renderState->order != ListOrder::ByDepth); }
  float unitScale() const { return renderState->view2d ? placement.maxScaleXY : placement.maxScale; }
  float widthScale() const { return unitScale() * placement.lineScale; }
  // Whether faces are drawn now with the texels of `fillTexture`.
  bool showsTexels() const;
  // Whether their mapping measures in units of the view: then the lengths of TextureSpan count.
  bool hasWorldSizeTexture() const;
  // Of lines in this view, in pixels.
  float halfWidth() const;
  // Clip masks and viewlet frames are drawn as bare areas.
  bool solidOnly() const { return drawingClipMask || drawingFrame; }

  // What comes next is this, perhaps under a texture of its own.
  void use(Role role, TextureRecord* picture = nullptr);

  // Fills `pass` for the current symbology. Returns 1 when something is drawn now, 0 when nothing is, -1 to -3 when all
  // of it belongs to that later pass, -16 when its parts belong to different ones.
  int32_t choosePasses();
  // The answer for an icon or image: 1 now, 0 not, -1 to -3 in a later pass.
  int32_t acceptRasterElement(const TextureRecord* texture) const;

  void resetDrawState(uint32_t word);
  // Follows a change of `symbology`.
  void setDrawSymbology();
  // Defaults of everything that one frame changes.
  void resetPaint();
};

// Edges of an element with lines so many pixels wide, from which they take what the view leaves open.
EdgeStyle edgeStyleOf(const RDRenderState& view, const MatSymb& symbology, int32_t width);
// Colour of edges, and of hidden ones when a second place is given.
int32_t resolveEdgeColour(const RDDrawContext& context, float* colour, float* hiddenColour);
