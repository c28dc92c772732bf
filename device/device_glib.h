// What all back ends on graphics devices do alike: they follow the view and its state, gather faces into large draws,
// and keep the tables that their shaders read.
#pragma once

#include <cstring>
#include <vector>

#include "base/settle.h"
#include "device/draw_kind.h"
#include "device/face_batches.h"
#include "device/face_order.h"
#include "device/kept_picture.h"
#include "device/line_planner.h"
#include "device/overlaps.h"
#include "device/scratch.h"
#include "device/table.h"
#include "device/turns.h"
#include "device/view.h"
#include "device/volumes.h"
#include "draw/painting_order.h"
#include "draw/rdglib_d3d.h"
#include "kelvor/lighting.h"
#include "platform/gpu/families.h"

namespace device {
// The faces that fill the area of a filled clip.
struct ClipFaces {
  gpu::Area viewport;
  std::optional<gpu::Area> scissor;
  View view;  // through which they are seen
  Entry inverse;
  std::vector<Vec3f> triangles;
  bool operator==(const ClipFaces&) const = default;
};
}  // namespace device

class DeviceGlib : public RDGlibD3D, protected Waiting, device::Player, protected device::AreaMarker {
 public:
  // Makes all shaders that a back end cannot do without. False when one fails.
  bool makeShaders(std::initializer_list<gpu::Shader> shaders, const char* backEnd);
  gpu::Device& device() override { return *device_; }
  bool bind(DeviceFrame& frame) override;
  void finish() override;
  bool lacksDraws() override;
  std::shared_ptr<gpu::Samples> countSeen(std::span<const Vec3f> faces, std::span<const Vec3f> edges) override;

  void beginFrame(RDDrawContext* context) override;
  void endFrame() override;
  void setMatrix(const float* m) override;
  void setLayer(int layer) override;
  void setupStencil(uint32_t bits, int flags) override;
  void beginClipArea(std::span<const Vec3f> triangles) override;
  void endClipArea() override { areas_.end(); }
  void setViewport(int x, int y, int width, int height) override;
  void scissorOn(int left, int top, int right, int bottom) override;
  void scissorOff() override;
  void applyLights(LightRecord* lights) override;
  void beginLaterPasses() override;
  void beginSoftPass() override;
  void beginDepthOnlyPass() override;
  void endNoColorPass(Colourless why) override;

  void clear(const Rect& area, uint32_t planes, const float* rgba) override;
  void recolourGround(const Rect& area, const Rect& stays, const float* from, const float* to, float alpha) override;
  void clearDrawnDepth(const Rect& area, uint32_t bits) override;
  std::unique_ptr<PausedLines> pauseLines() override;
  void resumeLines(std::unique_ptr<PausedLines> paused) override;
  std::unique_ptr<PausedLines> takePaintedLines() override;
  void bringPaintedLines(std::unique_ptr<PausedLines> lines) override;
  int flushFrame() override;
  void beginScene() override { resumeLines(std::move(shown_)); }
  void keepMargin(const Rect& area, const Rect& around) override;
  void putMarginBack() override;
  void beginOwnDepth() override;
  void endOwnDepth() override;

  void points(const PointArray& points, const uint8_t* colours, bool transform) override;
  void lines(const LineSet& set, bool transform) override;
  void faces(const FaceSet& set, bool transform) override;
  void lists(const TessLists& lists) override;
  void glyphs(const GlyphRun& run) override;
  void endVolume() override { volumes_.end(); }

 protected:
  ~DeviceGlib() override;
  explicit DeviceGlib(device::Turns& turns) : device_(turns, *this), table_(device_), volumes_(device_) {}

  // All draws that may be asked for: the back end's own, and those that all have.
  static std::vector<gpu::DrawFamily> withShared(std::span<const gpu::DrawFamily> own);

  // Draws faces that have a look in common, those with these corners.
  struct Corners {
    std::span<const uint16_t> indices;
    uint64_t pixels;  // that they cover, about
  };
  virtual void paint(const device::DrawKind& kind, const device::FaceBatch& faces, const Corners& corners) = 0;
  // Of a back end that lights faces later.
  virtual void finishLayers() {}
  // All faces that were drawn are in the picture afterwards,
  void finishFaces() { flushFaces(), finishLayers(); }
  // and all else, too: no faces come that its lines are tested with.
  void finishDraws(bool more = true) { finishFaces(), flushLines(more); }

  void limitTo(const device::ClipAreas::Area& area, gpu::DepthStencil& draw) override;
  // All that was drawn is in the picture, and no area is marked: it can be cleared, kept and put back.
  void completePicture();
  void hideAreas();

  // Paints all that needs textures as they are now.
  void settle() override;
  // Paints the faces that were gathered.
  void flushFaces();
  void paintSteps();
  // Paints the lines, which wait for the faces. Where `more` comes in this picture, it may lie behind them.
  void flushLines(bool more) { flushLines(more, lineGroups_); }
  // Marks in the stencil that something waits for.
  virtual uint8_t awaitedMarks() const;
  // How something is drawn in the state that the setters left. Lines may ask where faces leave them to be seen.
  device::DrawKind kindNow(device::LineTest test = device::LineTest::ByDepth);
  // Vertices, indices, and what the shaders need to know of the look; false when there is no memory for them. Then they
  // are lost, and no others.
  bool load(gpu::Draw& draw, const device::DrawKind& kind, const device::FaceBatch& faces, const Corners& corners,
            gpu::Until until);
  template <class T>
  gpu::Slice put(const T* data, size_t count, gpu::Until until);
  // A draw into the view, viewport and layer of a look.
  gpu::Draw drawIn(const device::DrawKind& kind);
  uint32_t projectionNow();
  const device::View& viewOf(const device::DrawKind& kind) const { return projections_[kind.projection].view; }
  gpu::Area pixelsOf(const device::DrawKind& kind, const device::FaceBatch& faces) const {
    return device::pixelsOf(viewOf(kind), faces.low(), faces.high());
  }
  // Makes the device's scratch textures large enough for the frame. Without the memory something will be missing.
  bool growScratch(std::initializer_list<DeviceScratch::Use> uses);
  // A texture of the picture as it is now, for draws that read what they change. Null without the memory for it.
  gpu::Texture* copyOf(gpu::Texture& picture, DeviceScratch::Use use);
  // Which lights the next draws have.
  void setLightPass(uint32_t pass);
  uint32_t lightPass() const { return lightPass_; }

  const device::Turn device_;
  DeviceFrame* frame_ = nullptr;  // that is drawn on
  device::Table table_;
  device::Volumes volumes_;
  gpu::Area whole_, viewport_;  // of the view, and what of it the device is given
  std::optional<gpu::Area> scissor_;
  bool inShadows_ = false;  // lights are being counted in textures of the device

 private:
  // Strokes, or faces between them that need a draw of their own.
  struct LineGroup {
    device::DrawKind kind;
    device::LineTest test;
    bool amongGlass = false;  // characters, over which glass may come; lines come last
    device::Strokes strokes;
    device::FaceBatch faces;
    gpu::Area pixelsOfFaces;

    bool empty() const { return strokes.empty() && faces.empty(); }
    bool hasFaces() const { return strokes.hasFaces() || !faces.empty(); }
    void clear() { strokes.clear(), faces = {}; }
    // What is tested by depth in the scene is there before lines ask for the picture's depths.
    static bool isInScene(const device::DrawKind& k, device::LineTest t) {
      return k.pass == Pass::Solid && t == device::LineTest::ByDepth;
    }
    bool isInScene() const { return isInScene(kind, test); }
    // Whether it needs the depths of faces: of characters alone the depth test tells where they are seen.
    bool asksFaces() const { return test != device::LineTest::ByDepth && strokes.hasLines(); }
    // Whether strokes that look like this may follow.
    bool takes(const device::DrawKind& k, device::LineTest t) const { return faces.empty() && kind == k && test == t; }
    gpu::Area place(const device::View& view) { return faces.empty() ? strokes.place(view) : pixelsOfFaces; }
  };
  LineGroup& addGroup(const device::DrawKind& kind, device::LineTest test);
  static bool anyAsks(std::span<const LineGroup> groups);  // whether it is seen
  static std::vector<LineGroup> inOrder(std::span<const LineGroup> groups);
  void joinGroups(std::span<LineGroup> groups);
  // What is drawn from now on belongs to this pass.
  void enter(Pass pass);
  // Where strokes go that look like this, or in the present state.
  device::Strokes& strokesFor(device::DrawKind kind, device::LineTest test, bool amongGlass = false);
  device::DrawKind kindOfStrokes(device::LineTest test, bool pixelsAsk = false);
  device::Strokes& strokesNow(device::LineTest test, bool pixelsAsk = false, bool amongGlass = false);

  // steps.cpp: what keeps its order where it overlaps on the screen, after all faces that came before.
  struct Step : LineGroup {
    bool underLines = false;  // those that wait go on waiting; else it keeps its order with them
  };
  // What is drawn together waits for the rest of it.
  void addStep(const device::DrawKind& kind, size_t vertices, FunctionRef<void(device::FaceBatch&)> add);
  void addStep(FunctionRef<void(device::Strokes&)> add);
  // Whether lines come by turns with faces that need draws of their own, and keep their order with them.
  bool comeBetweenFaces();
  void endTogether();
  void place(Step& part);
  // Makes strokes of an area with its outline, which need no order with others in their plane. False where it has to be
  // drawn part by part.
  bool placeOutlined(std::span<Step> parts);
  // The first one in which something may be painted that lies there, of those that take it.
  Step& stepFor(const device::DrawKind& kind, const gpu::Area& pixels, FunctionRef<bool(const Step&)> takes,
                const device::Plane* plane = nullptr);
  gpu::Area pixelsAt(const device::DrawKind& kind, const Vec3f& low, const Vec3f& high) const;
  void countInSteps(size_t triangles);
  // Faces of one kind wait as all others do, until another one comes that keeps its order with them.
  void beginSteps();

  // Adds what `plan` makes of the points.
  template <class Plan>
  void draw(device::LineTest test, const PointArray& points, bool transform, Plan plan, bool amongGlass = false);
  // Makes strokes of the faces, which come after lines that wait. False when they have to be drawn as they are.
  bool joinLines(const device::DrawKind& kindOfFaces, const device::FaceBatch& faces, float number = 0);
  // Has faces wait among the lines, in a draw of their own.
  bool waitAmongLines(const device::DrawKind& kind, const device::FaceBatch& faces);
  // Of the lines that wait, the first groups.
  bool linesMeet(const device::DrawKind& kind, const device::FaceBatch& faces, size_t groups);
  void flushLines(bool more, size_t groups);
  static size_t bringSceneForward(std::span<LineGroup> groups);  // how many are in the scene
  void paintWaiting(std::span<LineGroup> groups, bool more);
  // Faces through which lines show wait, too: between the groups that came before them and those that came later.
  size_t linesBeforeFaces() const { return faces_.lieOverLines() ? linesBeforeFaces_ : 0; }
  // Whether more such faces may lie over the later ones.
  bool meetLaterLines(const device::DrawKind& kind, size_t vertices, FunctionRef<void(device::FaceBatch&)> add);
  device::DepthOfLines depthOfLines() const;
  // The numbers of lines and points that wait for the faces, and of faces that lie over them.
  float numberOf(const PointArray& points, bool transform);
  float numberOf(PaintingOrder::Place place);
  // Whether faces lie over lines that wait, in their plane.
  bool lieOverLines(const PointArray& points, bool transform);
  // Makes strokes of such faces, or draws the lines and then them. False where they are beside the lines.
  bool drawOverLines(device::DrawKind kind, FunctionRef<void(device::FaceBatch&)> add);
  // Characters among glass wait for it, too, but glass that comes later in their plane lies over them.
  void noteGlyphs(const GlyphRun& run);
  void paintGlyphsUnder(const device::DrawKind& glass, size_t vertices, FunctionRef<void(device::FaceBatch&)> add);
  void paintGlyphs(std::span<LineGroup> groups);
  // The depth of points that are seen, when they lie in a plane along the screen.
  std::optional<float> levelOf(const PointArray& points, bool transform);
  bool isOrdered(const LineGroup& group) const;
  Vec2<int32_t> endOfPage() const;
  const gpu::Texture* depthsOfLines(std::span<LineGroup> groups);
  const gpu::Texture* depthsOfPainted(std::span<const LineGroup> groups);
  const gpu::Texture* gatherDepths(std::span<LineGroup> groups, DeviceScratch::Use use,
                                   FunctionRef<bool(const LineGroup&)> counts);
  void forgetPaintedLines();
  struct AskedDepths {  // in which lines find out where they are seen
    const gpu::Texture *picture = nullptr, *lines = nullptr, *painted = nullptr;
  };
  void paint(LineGroup& group, device::LineTest test, const device::DrawKind& kind, const AskedDepths& asked,
             bool more);

  struct Projection {
    device::View view;
    uint32_t entry = 0;  // of its inverse
    device::Entry inverse;
    gpu::Slice slice;
  };

  // paused.cpp
  struct KeptLines;
  struct Paused;
  struct Painted;
  struct Margin {
    device::KeptPicture picture;
    gpu::Area inner;  // that stays as it is painted
  };
  std::unique_ptr<PausedLines> shown_;  // of a picture that is shown just now
  Margin margin_;

  // ground.cpp
  static void addGroundFamilies(std::vector<gpu::DrawFamily>& all);
  gpu::Area within(const Rect& area) const;
  void fill(const Rect& area, gpu::Draw draw);
  bool ownDepth_ = false;  // what is drawn has depths of its own, and that is the picture's

  bool leave() override;
  void comeBack() override;
  // The device has taken back what it lent until the frame's end.
  void forgetLoans();
  DeviceScratch away_;  // the counts of shadows, while another back end draws

  uint32_t projectionOf(const device::View& view, const device::Entry& inverse);
  void markArea(const ClipArea<device::ClipFaces>& area, ClipMark mark);
  // What a scissor leaves of them.
  gpu::Area within(const gpu::Area& scissor, const Rect& pixels) const;
  const device::Lights& lightsNow();
  device::FaceStyle styleOf(bool hasNormals, const Vec3f* flatNormal, bool hasTexels, const Vec3f* colours);
  // The colour of a flat face on which light falls alike everywhere. In drawings they need no light from the device,
  // and share draws with lines.
  uint32_t litColour(Vec3f normal, float alpha);
  // How the next faces look, before which all is drawn that cannot wait for them.
  struct FaceLook {
    device::DrawKind kind;
    device::FaceStyle style;
  };
  FaceLook lookNow(bool hasNormals, const Vec3f* flatNormal, bool hasTexels, const Vec3f* colours);
  // `add` puts so many vertices into a batch.
  void gather(const device::DrawKind& kind, size_t vertices, FunctionRef<void(device::FaceBatch&)> add);
  void paintFaces(const device::DrawKind& kind, const device::FaceBatch& faces);
  void paintNow(const device::DrawKind& kind, const device::FaceBatch& faces);

  float matrix_[16] = {};
  int layer_ = 0;
  bool ownMatrix_ = false, projectionChanged_ = true;
  uint32_t projection_ = 0;
  std::vector<Projection> projections_;
  std::vector<device::Entry> lights_, nextLights_;  // the first one for all of them
  device::Lights placedLights_;
  kelvor::Lighting lighting_;
  bool isLitEvenly_ = false;
  uint32_t lightPass_ = 0;

  device::FaceBatches faces_;
  device::ClipAreas areas_;
  std::vector<device::ClipAreas::Area> lastAreas_;  // elements by turns begin the same ones again
  std::vector<Vec3f> seenCorners_;
  device::LinePlanner planner_;
  Pass pass_ = Pass::Solid;
  std::vector<LineGroup> lines_;
  size_t lineGroups_ = 0;                  // in use
  std::vector<LineGroup> painted_;         // those that waited before, for the edges of glass
  PaintingOrder order_;                    // of lines that wait
  std::vector<float> planes_;              // of a draw
  size_t linesBeforeFaces_ = 0;            // groups that waited before the first of the faces that wait
  std::vector<gpu::Area> linesOverFaces_;  // that came later: where they lie
  device::FaceBatch glyphAreas_;           // of characters among glass that wait
  device::FaceOrder glyphOrder_;
  std::vector<Vec3f> listed_;
  device::FaceBatch over_;   // faces on their way to the lines
  Step part_;                // on its way to a step
  std::vector<Step> parts_;  // of what is drawn together
  std::vector<Step> steps_;
  device::Overlaps overlaps_;              // of the steps
  std::vector<device::Plane> areaPlanes_;  // of areas there
  size_t trianglesInSteps_ = 0;

  void noteRefusals();
  uint64_t refusals_ = 0;  // of the device, when they were last noted
  bool lacksDraws_ = false;
};

template <class T>
gpu::Slice DeviceGlib::put(const T* data, size_t count, gpu::Until until) {
  const gpu::Slice slice = device_->room(sizeof(T) * count, until);
  if (slice.data) std::memcpy(slice.data, data, sizeof(T) * count);
  return slice;
}
