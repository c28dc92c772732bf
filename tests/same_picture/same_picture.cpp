// Paints scenes for others to compare:
//   test_same_picture list                     their names
//   test_same_picture paint SCENE FILE ...     who painted it and the pixels, or a picture when the name ends with .png
// With RD_SWDEVICE=1, RD_D3DVERSION says who paints: 8 the software back end, 9 or 11 a device.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>

#include "tests/same_picture/scene.h"

static int paintScene(const std::string& name, const std::string& file) {
  const auto found = std::ranges::find(Scene::all(), name, &Scene::name);
  if (found == Scene::all().end()) return 2;
  Stage stage;
  (*found)->paint(stage);
  const Picture picture = stage.picture();
  if (file.ends_with(".png")) return !picture.writePng(file);
  std::ofstream out(file, std::ios::binary);
  const int32_t painter = stage.painter;
  out.write(reinterpret_cast<const char*>(&painter), sizeof painter);
  out.write(reinterpret_cast<const char*>(picture.pixels.data()), std::streamsize(picture.pixels.size() * 4));
  return !out.flush();
}

int main(int count, char** words) {
  if (count > 3 && !std::strcmp(words[1], "paint")) {
    int wrong = 0;
    for (int i = 2; !wrong && i + 1 < count; i += 2) wrong = paintScene(words[i], words[i + 1]);
    return wrong;
  }
  if (count == 2 && !std::strcmp(words[1], "list")) {
    for (const Scene* scene : Scene::all()) std::puts(scene->name.c_str());
    return 0;
  }
  testing::InitGoogleTest(&count, words);
  return RUN_ALL_TESTS();
}
