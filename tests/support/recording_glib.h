// A back end that draws nothing and writes down its calls.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include "draw/look.h"
#include "draw/rdglib.h"

class RecordingGlib : public RDGlib {
 public:
  // One line a call: "setColor 1 0.5 0 1", "setTexture 1 0"; pointers are 1, or 0 for null.
  std::vector<std::string> calls;
  std::vector<Look> looks;  // that it was told

  // All calls, a line each.
  std::string text() const {
    std::string all;
    for (const std::string& call : calls) all += call + '\n';
    return all;
  }
  // How many calls begin with a name.
  size_t count(const std::string& name) const {
    return std::count_if(calls.begin(), calls.end(),
                         [&](const std::string& call) { return call.substr(0, call.find(' ')) == name; });
  }

  void applyLights(LightRecord* lights) override { add("applyLights", lights != nullptr); }
  void setLook(const Look& look) override { looks.push_back(look), add("setLook"); }
  int setSceneAntialias(int flag) override { return add("setSceneAntialias", flag), RDGlib::setSceneAntialias(flag); }
  void depthTestNormal() override { add("depthTestNormal"); }
  void depthTestAlways() override { add("depthTestAlways"); }
  void depthTestOn() override { add("depthTestOn"); }
  void depthTestOff() override { add("depthTestOff"); }
  void depthWriteOn() override { add("depthWriteOn"); }
  void depthWriteOff() override { add("depthWriteOff"); }
  void endNoColorPass(Colourless why) override { add("endNoColorPass", int(why)); }
  void beginNoColorPass(Colourless why) override { add("beginNoColorPass", int(why)); }
  void setLayer(int layer) override { add("setLayer", layer); }
  void setMatrix(const float* m) override { add("setMatrix", m != nullptr); }
  void blendForceOff() override { add("blendForceOff"); }
  void blendRestore() override { add("blendRestore"); }
  void setTransparencyOverride(int on) override { add("setTransparencyOverride", on); }
  void scissorOn(int left, int top, int right, int bottom) override { add("scissorOn", left, top, right, bottom); }
  void scissorOff() override { add("scissorOff"); }
  void setViewport(int x, int y, int width, int height) override { add("setViewport", x, y, width, height); }
  void beginFrame(RDDrawContext*) override { add("beginFrame"); }
  void endFrame() override { add("endFrame"); }
  int flushFrame() override { return add("flushFrame"), RDGlib::flushFrame(); }
  void beginScene() override { add("beginScene"); }
  void resetDrawCounters() override { add("resetDrawCounters"); }
  int presentWithStats(int word) override { return add("presentWithStats", word), RDGlib::presentWithStats(word); }
  void clear(const Rect& a, uint32_t planes, const float* rgba) override {
    add("clear", a.x, a.y, a.w, a.h, planes, rgba != nullptr);
  }
  void recolourGround(const Rect& a, const Rect&, const float*, const float*, float) override {
    add("recolourGround", a.x, a.y, a.w, a.h);
  }
  void clearDrawnDepth(const Rect& a, uint32_t bits) override { add("clearDrawnDepth", a.x, a.y, a.w, a.h, bits); }
  void beginOwnDepth(bool) override { add("beginOwnDepth"); }
  void endOwnDepth() override { add("endOwnDepth"); }
  void beginSoftPass() override { add("beginSoftPass"); }
  void beginMultiplyPass() override { add("beginMultiplyPass"); }
  void beginDepthOnlyPass() override { add("beginDepthOnlyPass"); }
  void beginEqualDepthBlendPass() override { add("beginEqualDepthBlendPass"); }
  void endPass() override { add("endPass"); }
  void setupStencil(uint32_t bits, int flags) override { add("setupStencil", bits, flags); }
  void endStencil(int bits) override { add("endStencil", bits); }
  void addStencilBits(uint32_t bits) override { add("addStencilBits", bits); }
  void removeStencilBits(uint32_t bits) override { add("removeStencilBits", bits); }
  void markLit(const LightRecord&) override { add("markLit"); }
  void beginShadows() override { add("beginShadows"); }
  void shadowVolumePass() override { add("shadowVolumePass"); }
  void shadowFinalPass(LightRecord* light) override { add("shadowFinalPass", light != nullptr); }
  void endShadowFinalPass() override { add("endShadowFinalPass"); }
  void endShadows() override { add("endShadows"); }

 private:
  template <class... Values>
  void add(const char* name, Values... values) {
    std::ostringstream out;
    out << name;
    ((out << ' ' << values), ...);
    calls.push_back(out.str());
  }
};
