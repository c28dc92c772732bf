// The back end that draws a window: state, passes and frame control. What a back end does not need does nothing.
#pragma once

#include <cstdint>

struct LightRecord;
struct RDDrawContext;
struct RDView;
struct TextureRecord;

class RDGlib {
 public:
  float byteToUnit[256] = {};                      // of colour channels
  RDView* ownerView = nullptr;                     // the view whose shadow passes run
  enum : int32_t { Smooth = 1, WholePixels = 2 };  // the second: all pixels that a smooth line touches, entirely
  int32_t lineSmoothing = 0;
  int32_t blendingFlag = 0;  // as far as ensureBlendOn and ensureBlendOff know
  int32_t depthWriteFlag = 0;
  int32_t shaderModel3 = 0;
  int32_t pointShape = 0;  // 0 smooth, 1 hard edge

  virtual ~RDGlib() = default;

  virtual void init();
  virtual void releaseDeviceObjects() {}
  virtual void lightingOn() {}
  virtual void lightingOff() {}
  virtual void setLightList(LightRecord*) {}
  virtual void setLightListFrom3(LightRecord*) {}
  virtual void applyLights(LightRecord*) {}  // with a list, also lighting on
  virtual void setColor(const float* /*rgba*/) {}
  virtual void setLineWidth(int /*width*/) {}         // of points too
  virtual void setLineStyle(uint32_t /*pattern*/) {}  // 0 solid
  virtual void applyMaterial() {}
  virtual void setMode(int) {}
  virtual void setTexture(TextureRecord*, int /*forceBlend*/) {}
  virtual int prepareTexture(int /*on*/) { return 0; }
  virtual int setSceneAntialias(int) { return -1; }

  virtual void depthTestNormal() {}
  virtual void depthTestAlways() {}
  virtual void depthTestOn() {}
  virtual void depthTestOff() {}
  virtual void depthWriteOn() {}
  virtual void depthWriteOff() {}
  virtual void endNoColorPass(int /*id*/) {}
  virtual void beginNoColorPass(int /*id*/) {}
  virtual void setDepthRange(float /*near*/, float /*far*/) {}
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
  virtual void resetDrawCounters() {}
  virtual void flush() {}
  virtual int presentWithStats(int) { return 0; }
  virtual int setBufferSize(int /*width*/, int /*height*/) { return 0; }
  virtual void getBufferSize(int* width, int* height) { *width = *height = 0; }
  // Flags: 1 depth, 2 stencil, 4 colour.
  virtual void clear(int /*x*/, int /*y*/, int /*width*/, int /*height*/, const float* /*rgba*/, int /*flags*/) {}

  virtual void beginAdditivePass() {}
  virtual void beginMultiplyPass() {}
  virtual void beginDepthOnlyPass() {}
  virtual void beginEqualDepthBlendPass() {}
  virtual void setOpaqueDepth() {}
  virtual void endPass() {}
  virtual int beginStencilOnlyPass() { return 0; }
  virtual void endStencilOnlyPass() {}
  // Low four bits of the flags: the operation; 16 keeps the bits already set, 32 leaves depth and colour writing alone.
  virtual void setupStencil(uint32_t /*bits*/, int /*flags*/) {}
  virtual void endStencil(int /*bits*/) {}
  virtual void addStencilBits(uint32_t) {}
  virtual void removeStencilBits(uint32_t) {}
  virtual void beginGreaterDepthPass() {}
  virtual void endGreaterDepthPass() {}

  virtual void markShadowBits(LightRecord*) {}
  virtual void beginShadows() {}
  virtual void shadowVolumePass() {}
  virtual void shadowFinalPass(LightRecord*) {}  // the light of this pass
  virtual void endShadows() {}

  virtual void blendOn() {}
  virtual void blendOff() {}

  // Call the above only when blending is not in that state yet.
  void ensureBlendOn();
  void ensureBlendOff();
};

// 0xAARRGGBB, each channel limited to its byte.
uint32_t packColor(const float* rgba);
