// What all back ends on graphics devices do alike: they follow the view and its state, gather faces into large draws,
// and keep the tables that their shaders read.
#pragma once

#include <cstring>
#include <vector>

#include "base/settle.h"
#include "device/face_batches.h"
#include "device/frame.h"
#include "device/glyph_areas.h"
#include "device/kept_picture.h"
#include "device/lights.h"
#include "device/line_planner.h"
#include "device/steps.h"
#include "device/stroke_painter.h"
#include "device/volumes.h"
#include "device/waiting_strokes.h"
#include "draw/rdglib_d3d.h"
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
  void setLayer(int layer) override { views_.setLayer(layer); }
  void setupStencil(uint32_t bits, int flags) override;
  void beginClipArea(std::span<const Vec3f> triangles) override;
  void endClipArea() override { areas_.end(); }
  void setViewport(int x, int y, int width, int height) override;
  void scissorOn(int left, int top, int right, int bottom) override;
  void scissorOff() override { setScissor({}); }
  void applyLights(LightRecord* lights) override;
  void beginLaterPasses() override;
  void beginSoftPass() override;
  void beginDepthOnlyPass() override;
  void endNoColorPass(Colourless why) override;

  void clear(const Rect& area, uint32_t planes, const float* rgba) override;
  void recolourGround(const Rect& area, const Rect& stays, const float* from, const float* to, float alpha) override;
  void clearDrawnDepth(const Rect& area, uint32_t bits) override;
  void clearMarks(uint32_t bits) override;
  std::unique_ptr<PausedLines> pauseLines() override;
  Rect resumeLines(std::unique_ptr<PausedLines> paused, const Rect& area) override;
  std::unique_ptr<PausedLines> takePaintedLines() override;
  void bringPaintedLines(std::unique_ptr<PausedLines> lines) override;
  int flushFrame() override;
  void beginScene() override { resumeLines(std::move(shown_), wholePicture); }
  void keepMargin(const Rect& area, const Rect& around) override;
  void putMarginBack() override;
  void beginOwnDepth(bool keepsOld) override;
  void endOwnDepth() override;

  void points(const PointArray& points, const uint8_t* colours, bool transform) override;
  void lines(const LineSet& set, bool transform) override;
  void faces(const FaceSet& set, bool transform) override;
  void lists(const TessLists& lists) override;
  void glyphs(const GlyphRun& run) override;
  void endVolume() override { volumes_.end(); }

 protected:
  ~DeviceGlib() override;
  explicit DeviceGlib(device::Turns& turns) : device_(turns, *this), volumes_(device_) {}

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
  // What somebody needs of all that was drawn. Each takes along what stands before it, but for lines that need
  // textures.
  enum class Need : uint8_t {
    Faces,     // are painted: a back end may light them later
    Textures,  // may change: nothing waits that reads them
    Light,     // is on all faces
    Lines,     // are there, too, though faces may come that they are tested with
    Picture    // is complete, and no area is marked: it can be cleared, kept and put back
  };
  void provide(Need what);

  void limitTo(const device::ClipAreas::Area& area, gpu::DepthStencil& draw) override;
  void hideAreas();

  void settle() override { provide(Need::Textures); }
  void paintSteps();
  // Paints the lines, which wait for the faces. Where `more` comes in this picture, it may lie behind them.
  void flushLines(bool more) { flushLines(more, lines_.all().size()); }
  // Marks in the stencil that something waits for.
  virtual uint8_t awaitedMarks() const { return lines_.awaitedMarks(); }
  // How something is drawn in the state that the setters left.
  device::DrawKind kindNow();
  // Vertices, indices, and what the shaders need to know of the look; false when there is no memory for them. Then they
  // are lost, and no others.
  bool load(gpu::Draw& draw, const device::DrawKind& kind, const device::FaceBatch& faces, const Corners& corners,
            gpu::Until until);
  template <class T>
  gpu::Slice put(const T* data, size_t count, gpu::Until until);

  const device::Turn device_;
  device::Frame frame_{device_};
  device::Table table_;
  device::Views views_{table_};
  device::ViewLights lights_;
  device::Volumes volumes_;
  bool inShadows_ = false;  // lights are being counted in textures of the device

 private:
  void setScissor(const std::optional<gpu::Area>& scissor);

  // How the next faces look, before which all is drawn that cannot wait for them.
  struct FaceLook {
    device::DrawKind kind;
    device::FaceStyle style;
  };
  FaceLook lookNow(bool hasNormals, const Vec3f* flatNormal, bool hasTexels, const Vec3f* colours);
  device::FaceStyle styleOf(bool hasNormals, const Vec3f* flatNormal, bool hasTexels, const Vec3f* colours);
  // Before the current draw what cannot wait for it is painted.
  void takeTurn();
  // `add` puts so many vertices into a batch.
  using AddFaces = FunctionRef<void(device::FaceBatch&)>;
  void gather(const device::DrawKind& kind, size_t vertices, AddFaces add);
  void paintFaces(const device::DrawKind& kind, const device::FaceBatch& faces);
  void paintNow(const device::DrawKind& kind, const device::FaceBatch& faces);

  // device_lines.cpp: lines and points wait until the faces are there that they are tested with.
  // Adds what `plan` makes of the points.
  template <class Plan>
  void draw(Drawn what, const PointArray& points, bool transform, Plan plan);
  device::DrawKind kindOfStrokes(device::LineTest test, bool pixelsAsk = false);
  device::Strokes& strokesNow(device::LineTest test, bool pixelsAsk = false, bool amongGlass = false);
  void flushLines(bool more, size_t groups);
  void paintWaiting(std::span<device::LineGroup> groups, bool more);
  // Characters among glass wait for it, too, but glass that comes later in their plane lies over them.
  void paintGlyphsUnder(const device::DrawKind& glass, size_t vertices, AddFaces add);
  void paintGlyphs(std::span<device::LineGroup> groups);
  // Where lines and points lie that wait for the faces.
  PaintingOrder::Place placeOf(Drawn what, const PointArray& points, bool transform);
  // Whether faces lie over lines that wait, in their plane.
  bool mayLieOverLines() const;
  bool lieOverLines(const FloatBox& box);
  bool lieOverLines(const FaceSet& set, bool transform);
  bool lieOverLines(const TessLists& lists);
  // Makes strokes of such faces, or draws the lines and then them. False where they are beside the lines.
  bool drawOverLines(device::DrawKind kind, size_t vertices, AddFaces add);
  // Whether faces through which lines show may lie over some that came after the last ones.
  bool meetLaterLines(const device::DrawKind& kind, size_t vertices, AddFaces add);
  void forgetPaintedLines() { lines_.reuse(painter_.takePainted()); }

  // device_steps.cpp: what keeps its order where it overlaps on the screen comes after all faces before it.
  using Step = device::Steps::Step;
  // What is drawn together waits for the rest of it.
  void addStep(const device::DrawKind& kind, size_t vertices, AddFaces add);
  void addStep(FunctionRef<void(device::Strokes&)> add);
  bool stepsFollow() const { return pass_ != Pass::InOrder && steps_.lieOverLines(); }
  bool meetSteps(const device::DrawKind& kind, size_t vertices, AddFaces add);
  // Whether strokes come by turns with faces that need draws of their own, or with lines that ask, and keep their order
  // with them.
  bool comeBetweenFaces();
  void endTogether();
  void place(Step& part) { place(part, {steps_.pixelsOf(part)}); }
  void place(Step& part, const device::Steps::Place& place);
  // Faces of one kind wait as all others do, until another one comes that keeps its order with them.
  void beginSteps();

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
  void fill(const Rect& area, gpu::Draw draw);
  bool ownDepth_ = false;  // what is drawn has depths of its own, and that is the picture's

  bool leave() override;
  void comeBack() override;
  // The device has taken back what it lent until the frame's end.
  void forgetLoans();

  void markArea(const ClipArea<device::ClipFaces>& area, ClipMark mark);
  device::ClipAreas areas_;

  device::FaceBatches faces_;
  device::FaceBatch over_;   // faces on their way to the lines
  Pass pass_ = Pass::Solid;  // to which all belongs that waits
  device::LinePlanner planner_;
  device::WaitingStrokes lines_{views_};
  device::StrokePainter painter_{device_, frame_, views_, *this};
  device::GlyphAreas glyphs_;
  device::Steps steps_{views_};
  Step part_;                // on its way to a step
  std::vector<Step> parts_;  // of what is drawn together
};

template <class T>
gpu::Slice DeviceGlib::put(const T* data, size_t count, gpu::Until until) {
  const gpu::Slice slice = device_->room(sizeof(T) * count, until);
  if (slice.data) std::memcpy(slice.data, data, sizeof(T) * count);
  return slice;
}
