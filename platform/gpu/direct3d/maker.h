// Makes shaders, and what else draws need of them. Threads may do so at once.
#pragma once

#include <map>
#include <mutex>

#include "platform/gpu/direct3d/bytecode.h"
#include "platform/gpu/direct3d/core.h"
#include "platform/gpu/families.h"

namespace gpu {

struct Pipeline {
  Ref<ID3D11VertexShader> vertex;
  Ref<ID3D11PixelShader> pixel;
  Ref<ID3D11InputLayout> layout;
  Ref<ID3D11BlendState> blend;
  uint32_t vertexBindings = 0, pixelBindings = 0;               // as in Interface
  uint32_t bindings = 0, wholeTextures = 0, arrayTextures = 0;  // of both shaders
  bool readsVertices = false;                                   // of the draw's own buffer
  explicit operator bool() const { return vertex && blend; }
};

class Maker {
 public:
  explicit Maker(Core& of) : core_(of) {}
  bool start() { return true; }
  void end() {}

  bool prepare(const Shader& shader) { return find(shader) != nullptr; }
  Pipeline make(const DrawFamily& draw);  // empty when it cannot be
  void destroy(Pipeline&) {}

 private:
  struct Program {
    std::span<const uint32_t> code;
    Interface does;
    Ref<ID3D11VertexShader> vertex;
    Ref<ID3D11PixelShader> pixel;
  };
  Core& core_;
  std::mutex lock_;  // of these, which stay where they are
  std::map<std::pair<const uint32_t*, uint32_t>, Program> programs_;

  const Program* find(const Shader& shader);  // made when it is new
  bool makeLayout(const Layout* layout, const Program& vertex, Pipeline& made);
  bool makeBlend(const DrawFamily& draw, uint32_t outputs, Pipeline& made);
  bool isMade(HRESULT result);
};

}  // namespace gpu
