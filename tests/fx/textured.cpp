// A drawing on a face, where stencils mark what is drawn: its lines are drawn for the marks once more.
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "tests/fx/fx_fixture.h"

TEST_F(FxFixture, DrawingsMarkTheirLinesOnly) {
  TextureRecord drawing;
  drawing.kind = TextureKind::Geometry;
  drawing.load({.width = 8, .height = 8, .storageWidth = 8, .storageHeight = 8, .format = 7});
  RenderMaterial material;
  material.geometryTexture = &drawing;
  MatSymb symbology = MatSymb::ofColor(0x0000FF);
  symbology.renderMaterial = &material;
  context.symbology = &symbology;
  context.textures = ModeBit::SecondTextures;
  context.setDrawSymbology();
  const Vec3f corners[] = {{10, 10, -5}, {50, 10, -5}, {10, 50, -5}};
  const uint16_t indices[] = {0, 1, 2};
  for (const uint32_t clip : {0x2000, 0x4000}) {
    context.markMode = clip;
    fx.attach(&context, FxMode::Paint);
    glib.calls.clear();
    fx.faces({FaceKind::Triangles, 3, indices, 3, corners});
    std::string stencil;
    for (const std::string& call : glib.calls)
      if (call.find("tencil") != std::string::npos || call.find("setLook") != std::string::npos) stencil += call + "; ";
    EXPECT_EQ(stencil, clip == 0x2000 ? "setLook; setupStencil 4 49; endStencil 4; removeStencilBits 4; "
                                      : "setLook; setupStencil 4 48; endStencil 4; removeStencilBits 4; "
                                        "setLook; setupStencil 4 17; endStencil 4; removeStencilBits 4; setLook; ");
    EXPECT_EQ(drawing.alphaMode, 0);
    fx.detach();
  }
}
