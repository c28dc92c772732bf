// The back end that draws a window: state, passes and frame control. What a back end does not need does nothing.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/vec.h"

struct LightRecord;
struct Look;
struct RDDrawContext;

// The lines of a picture whose paint was stopped, as long as they wait for the rest of its faces.
struct PausedLines {
  virtual ~PausedLines() = default;
};

class RDGlib {
 public:
  float byteToUnit[256] = {};  // of colour channels
  struct {
    int32_t width = 0;  // 0: they do not show
    uint32_t style = 0;
    float colour[4] = {};
  } hiddenLines;  // how the lines of a draw look where faces hide them
  int32_t depthWriteFlag = 0;
  int32_t pointShape = 0;      // 0 smooth, 1 hard edge
  bool keepsTogether = false;  // draws come right after each other, though lines may wait for others
  bool hasSoftSides = false;   // something was drawn whose sides mix with what is behind it

  virtual ~RDGlib() = default;

  virtual void init();
  virtual void applyLights(LightRecord*) {}
  virtual void setLook(const Look&) {}  // of the next draws
  virtual int setSceneAntialias(int) { return -1; }

  virtual void depthTestNormal() {}
  virtual void depthTestAlways() {}
  virtual void depthTestOn() {}
  virtual void depthTestOff() {}
  virtual void depthWriteOn() {}
  virtual void depthWriteOff() {}
  // Why draws leave the colours alone. While they do so for one reason, another one begins and ends nothing.
  enum class Colourless { No, DepthPass, Marks, FillDepth, BlankArea };
  virtual void endNoColorPass(Colourless) {}
  virtual void beginNoColorPass(Colourless) {}
  // 0 is the scene. All others lie before it, up to `mostLayers`, or behind it; what has a higher one hides the rest.
  static constexpr int mostLayers = 257;
  virtual void setLayer(int) {}
  virtual void setMatrix(const float* /*m*/) {}  // 16 floats; null: the view's own
  virtual void blendForceOff() {}
  virtual void blendRestore() {}
  virtual void setTransparencyOverride(int) {}
  virtual void scissorOn(int /*left*/, int /*top*/, int /*right*/, int /*bottom*/) {}  // the last two excluded
  virtual void scissorOff() {}
  virtual void setViewport(int x, int y, int width, int height) = 0;

  virtual void beginFrame(RDDrawContext*) {}
  virtual void endFrame() {}
  virtual int flushFrame() { return 1; }  // 0 when nothing was drawn
  virtual void beginScene() {}
  // A picture is shown, or its frame ends, before all faces are there that lines wait for: see draw/edge_rule.h. It has
  // the lines that came so far, until it goes on with them.
  virtual std::unique_ptr<PausedLines> pauseLines() { return nullptr; }
  // In an area, which becomes what it was: what a host has drawn there since goes. Tells around where that was.
  virtual Rect resumeLines(std::unique_ptr<PausedLines>, const Rect& /*area*/) { return {}; }
  // The lines that a view has got, for see-through areas that follow in a frame of their own: edges of those stay
  // behind what runs along before them.
  virtual std::unique_ptr<PausedLines> takePaintedLines() { return nullptr; }
  virtual void bringPaintedLines(std::unique_ptr<PausedLines>) {}
  // An area is painted in the next frames, and more around it for the sake of its lines: then that is put back.
  virtual void keepMargin(const Rect& /*area*/, const Rect& /*around*/) {}
  virtual void putMarginBack() {}
  virtual void resetDrawCounters() {}
  virtual int presentWithStats(int) { return 0; }

  // The picture itself. Areas may reach beyond it.
  static constexpr uint32_t Depth = 1, Stencil = 2, Colour = 4;  // planes; the colour becomes the word of packColor
  static constexpr Rect wholePicture{0, 0, 1 << 30, 1 << 30};
  virtual void clear(const Rect& /*area*/, uint32_t /*planes*/, const float* /*rgba*/) {}
  // Where nothing was drawn, and outside of a part that stays, one colour becomes another with this alpha. The two
  // exchanged and 0 take it back.
  virtual void recolourGround(const Rect& /*area*/, const Rect& /*stays*/, const float* /*from*/, const float* /*to*/,
                              float /*alpha*/) {}
  // What was drawn there lies farthest away from now on; only where the stencil has all the bits.
  virtual void clearDrawnDepth(const Rect& /*area*/, uint32_t /*bits*/) {}
  // What is drawn between them leaves the depths as they were, and is hidden by nothing that was there before, unless
  // it keeps the old ones, too.
  virtual void beginOwnDepth(bool /*keepsOld*/ = false) {}
  virtual void endOwnDepth() {}

  // See-through areas follow: they are to show under the soft edges of lines that were drawn.
  virtual void beginLaterPasses() {}
  virtual void beginSoftPass() {}
  virtual void beginMultiplyPass() {}
  virtual void beginDepthOnlyPass() {}
  virtual void beginEqualDepthBlendPass() {}
  virtual void endPass() {}
  // Draws clear these bits where they are seen, or set them, and paint nothing unless that is asked for, too.
  enum StencilFlag : int {
    Sets = 0x1,
    Within = 0x10,  // bits that are in force stay so: they decide where
    Paints = 0x20,
  };
  virtual void setupStencil(uint32_t /*bits*/, int /*flags*/) {}
  virtual void endStencil(int /*bits*/) {}
  virtual void addStencilBits(uint32_t) {}
  virtual void removeStencilBits(uint32_t) {}
  virtual void clearMarks(uint32_t /*bits*/) {}

  // Makes what shadows need. False without the memory for it: then there are none.
  virtual bool castsShadows() { return false; }
  // Whether pixels are lit when all is drawn. Else elements are drawn again for each light that casts shadows.
  virtual bool lightsInMerge() const { return false; }
  virtual void beginShadows() {}
  // What is drawn from now on are the shadow volumes of a light, which are counted.
  virtual void shadowVolumePass() {}
  // They are drawn: the pixels that the light reaches are marked.
  virtual void markLit(const LightRecord& /*light*/) {}
  // What is drawn between them is the picture in this light alone. In the end that is added to what was there.
  virtual void shadowFinalPass(LightRecord*) {}
  virtual void endShadowFinalPass() {}
  virtual void endShadows() {}

  // Clips of any shape, within each other: what is drawn from now on shows only where these triangles in view
  // coordinates lie, hidden or not. What waits until later keeps its areas.
  virtual void beginClipArea(std::span<const Vec3f> /*triangles*/) {}
  virtual void endClipArea() {}
};

// 0xAARRGGBB, each channel limited to its byte.
uint32_t packColor(const float* rgba);
