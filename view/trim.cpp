#include "view/trim.h"

#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "resources/color_table.h"
#include "resources/definitions.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "view/view.h"

namespace {

void trimMaterials() {
  definitions<RenderMaterial>().trim([](Definitions<RenderMaterial>::Use use) {
    forEachSymbology([=](const MatSymb& s) { use(s.renderMaterial); });
    forEachView([=](const RDView& view) {
      use(view.renderState.monochromeMaterial);
      for (const ViewMode& mode : view.renderState.modes) use(mode.monochromeMaterial);
    });
  });
}

void trimExtSymbologies() {
  definitions<ExtSymbology>().trim(
      [](Definitions<ExtSymbology>::Use use) { forEachSymbology([=](const MatSymb& s) { use(s.extSymbology); }); });
}

void trimTextures() {
  definitions<TextureRecord>().trim([](Definitions<TextureRecord>::Use use) {
    forEachGeometry([=](const RDGeom& geometry) { geometry.visitTextures(use); });
    forEachView([=](const RDView& view) { use(view.renderState.backdrop); });
    definitions<RenderMaterial>().forEach([=](const RenderMaterial& m) { use(m.texture), use(m.geometryTexture); });
    definitions<ExtSymbology>().forEach([=](const ExtSymbology& e) { use(e.lineTexture), use(e.fillTexture); });
  });
}

void trimColorTables() {
  definitions<ColorTable>().trim([](Definitions<ColorTable>::Use use) {
    forEachView(
        [=](const RDView& view) { use(view.drawContext.colourTable), use(view.drawContext.resolvedList.colourTable); });
  });
}

// Whether a frame is open, or a paint has stopped: what it draws with may be deleted already.
bool isPainting() {
  bool painting = false;
  forEachDisplayList([&](DisplayList& list) { painting = painting || list.hasLaterPasses(); });
  forEachView([&](const RDView& view) { painting = painting || view.asked; });
  return painting;
}

}  // namespace

// Without memory for it nothing goes, until the next time.
void trimResources() noexcept try {
  if (ViewInUse::any()) return;
  trimSymbologies([](FunctionRef<void(const MatSymb*)> use) {
    const auto useRecords = [&](const ElementRecord* head) {
      for (const ElementRecord& record : records(head)) use(record.matSymb);
    };
    forEachView([&](const RDView& view) {
      use(view.drawContext.symbology);
      useRecords(view.drawContext.immediateElement);
    });
    forEachDisplayList([&](DisplayList& list) {
      list.forEachEntry([&](DisplayEntry& entry) { use(entry.matSymb), use(entry.record->matSymb); });
    });
  });
  // Materials and extended symbologies have textures, which go after them.
  const bool materials = definitions<RenderMaterial>().isFull(), extended = definitions<ExtSymbology>().isFull();
  const bool textures = definitions<TextureRecord>().isFull(), tables = definitions<ColorTable>().isFull();
  if (!(materials || extended || textures || tables) || isPainting()) return;
  if (materials) trimMaterials();
  if (extended) trimExtSymbologies();
  if (textures) trimTextures();
  if (tables) trimColorTables();
} catch (const std::bad_alloc&) {}
