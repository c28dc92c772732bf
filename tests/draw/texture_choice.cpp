// Which textures an element shows in which display.
#include "draw/texture_choice.h"

#include <gtest/gtest.h>

#include "resources/gradient.h"
#include "resources/material.h"
#include "tests/draw/drawing_state.h"

namespace {

struct Texture : TextureRecord {
  explicit Texture(uint16_t bytes, uint16_t alpha = 0) {
    storageWidth = storageHeight = 4;
    bytesPerTexel = bytes, alphaMode = alpha;
  }
};

TEST(TextureChoice, followsTheDisplay) {
  enum : uint32_t { All = ModeBit::Textures, Both = All | ModeBit::SecondTextures, Second = ModeBit::SecondTextures };
  enum Display { Smooth, Wire, HiddenLine };
  Texture pattern(4), wall(4), ownFill(4), line(4), drawing(4), mask(1, 2);
  GradientFill gradient;
  gradient.texture = std::make_unique<TextureRecord>();
  gradient.texture->storageWidth = gradient.texture->storageHeight = 4;
  TextureRecord* const blend = gradient.texture.get();
  ExtSymbology extended;
  extended.lineTexture = &line, extended.fillTexture = &pattern;
  RenderMaterial material, monochromeMaterial;
  material.texture = &wall, material.geometryTexture = &drawing;
  monochromeMaterial.texture = &mask;

  const struct {
    const char* what;
    Display display;
    uint32_t textures;
    bool materials, monochrome;
    uint32_t flags;
    const TextureRecord *fill, *line, *hiddenLine;
  } cases[] = {
      {"no textures", Smooth, 0, true, false, 0, nullptr, nullptr, nullptr},
      {"a material", Smooth, All, true, false, 0, &wall, &line, nullptr},
      {"no materials", Smooth, All, false, false, 0, blend, &line, nullptr},
      {"a colour of its own", Smooth, All, true, false, symb::FillOverridden, blend, &line, nullptr},
      {"and a material", Smooth, All, true, false, symb::FillOverridden | symb::MaterialOverridden, &wall, &line,
       nullptr},
      {"second textures only", Smooth, Second, true, false, 0, &drawing, &line, nullptr},
      {"both", Smooth, Both, true, false, 0, &wall, &line, nullptr},
      {"both without materials", Smooth, Both, false, false, 0, &drawing, &line, nullptr},
      {"monochrome", Smooth, All, true, true, 0, &mask, nullptr, nullptr},
      {"wireframe", Wire, All, false, false, 0, blend, &line, nullptr},
      {"hidden lines", HiddenLine, All, true, false, 0, nullptr, &line, &wall},
      {"hidden lines with drawings", HiddenLine, Both, true, false, 0, &drawing, &line, &wall},
  };
  for (const auto& c : cases) {
    DrawingState s;
    s.symbology.fillWord = &gradient, s.symbology.extSymbology = &extended, s.symbology.renderMaterial = &material;
    s.symbology.flags = c.flags;
    s.state.wireframeDisplay = c.display == Wire, s.state.hiddenLineDisplay = c.display == HiddenLine;
    s.state.monochromeMaterial = &monochromeMaterial;
    s.context.textures = c.textures, s.context.materials = c.materials, s.context.monochrome = c.monochrome;
    const TextureChoice choice = chooseTextures(s.context, s.symbology);
    EXPECT_EQ(choice.fill, c.fill) << c.what;
    EXPECT_EQ(choice.line, c.line) << c.what;
    EXPECT_EQ(choice.hiddenLine, c.hiddenLine) << c.what;
    EXPECT_EQ(choice.fillMapping != nullptr, c.fill != nullptr) << c.what;
  }
  // Without a gradient, wireframe display shows the pattern of fills.
  DrawingState s;
  s.context.textures = All, s.state.wireframeDisplay = 1, s.symbology.extSymbology = &extended;
  EXPECT_EQ(chooseTextures(s.context, s.symbology).fill, &pattern);
}

// Shapes are cut out by textures with alpha that lie on them as they are.
TEST(TextureChoice, outlinesNeedAlphaAndAPlainMapping) {
  DrawingState s;
  RenderMaterial material;
  s.context.textures = ModeBit::Textures, s.symbology.renderMaterial = &material;
  for (const bool alpha : {false, true}) {
    Texture texture(4, alpha);
    material.texture = &texture;
    for (const bool plain : {false, true}) {
      material.mapping.simpleUv = plain;
      EXPECT_EQ(chooseTextures(s.context, s.symbology).outline, alpha && plain ? &texture : nullptr);
    }
  }
}

}  // namespace
