// Forgets all definitions, as if the library was newly loaded.
#include "resources/color_table.h"
#include "resources/definitions.h"
#include "resources/gradient.h"
#include "resources/image.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"

void deleteAllDefinitions() {
  deleteSymbologies();
  definitions<ColorTable>().clear();
  deleteImages();
  deleteCIFormats();
  definitions<RenderMaterial>().clear();
  definitions<ExtSymbology>().clear();
  deleteGradients();
  definitions<TextureRecord>().clear();
}
