// Each scene is painted by the software back end and by a device, in a process each, and the pictures are compared.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "tests/same_picture/scene.h"

namespace {

constexpr const char *software = "8", *devices[] = {"11", "9"};

struct Painted {
  Picture picture;
  int32_t painter = -1;
};
Painted paintedBy(const char* kind, const Scene& scene) {
  std::string file = "/tmp/same_picture.XXXXXX";
  close(mkstemp(file.data()));
  if (const pid_t child = fork(); child == 0) {
    setenv("RD_SWDEVICE", "1", 1), setenv("RD_D3DVERSION", kind, 1);
    execl("/proc/self/exe", "test_same_picture", "paint", scene.name.c_str(), file.c_str(), nullptr);
    _exit(127);
  } else {
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << scene.name << " painted by " << kind;
  }
  Painted painted;
  Picture& p = painted.picture;
  p.width = Stage::width, p.height = Stage::height, p.pixels.resize(size_t(p.width) * p.height);
  std::ifstream in(file, std::ios::binary);
  in.read(reinterpret_cast<char*>(&painted.painter), sizeof painted.painter);
  in.read(reinterpret_cast<char*>(p.pixels.data()), std::streamsize(p.pixels.size() * 4));
  EXPECT_TRUE(in.good());
  unlink(file.c_str());
  return painted;
}

int distance(uint32_t a, uint32_t b) {
  int most = 0;
  for (int shift = 0; shift < 24; shift += 8)
    most = std::max(most, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
  return most;
}

// Pixels of one picture without a like one in the other.
size_t unlike(const Picture& a, const Picture& b, const Tolerance& t) {
  size_t count = 0;
  const int around = t.beside ? 1 : 0;
  for (int y = 0; y < a.height; ++y)
    for (int x = 0; x < a.width; ++x) {
      int best = distance(a.at(x, y), b.at(x, y));
      for (int dy = -around; best > t.levels && dy <= around; ++dy)
        for (int dx = -around; dx <= around; ++dx)
          if (const uint32_t other = b.at(x + dx, y + dy); other != ~0u)
            best = std::min(best, distance(a.at(x, y), other));
      count += best > t.levels;
    }
  return count;
}

double meanDistance(const Picture& a, const Picture& b) {
  double sum = 0;
  for (int y = 0; y < a.height; ++y)
    for (int x = 0; x < a.width; ++x) sum += distance(a.at(x, y), b.at(x, y));
  return sum / double(a.pixels.size());
}

struct Case {
  const Scene* scene;
  const char* kind;  // of the device back end
  friend void PrintTo(const Case& c, std::ostream* out) { *out << c.scene->name; }
};
std::vector<Case> cases() {
  std::vector<Case> all;
  for (const char* kind : devices)
    for (const Scene* scene : Scene::all()) all.push_back({scene, kind});
  return all;
}
class SamePicture : public testing::TestWithParam<Case> {};

TEST_P(SamePicture, AsTheSoftwareBackEnd) {
  const auto [scene, kind] = GetParam();
  const Painted expected = paintedBy(software, *scene), painted = paintedBy(kind, *scene);
  EXPECT_EQ(expected.painter, 0);
  ASSERT_EQ(painted.painter, std::atoi(kind)) << "the device did not paint";
  Tolerance t = scene->tolerance;
  if (painted.painter == 9 && t.litAtCorners >= 0) t.levels = t.litAtCorners;
  const size_t there = unlike(expected.picture, painted.picture, t),
               back = unlike(painted.picture, expected.picture, t);
  const double mean = meanDistance(expected.picture, painted.picture);
  EXPECT_LE(double(std::max(there, back)), t.others * double(expected.picture.pixels.size()));
  EXPECT_LE(mean, t.mean);
  if (!HasFailure()) return;
  std::string name = "same_picture_" + scene->name + "_";
  std::ranges::replace(name, ' ', '_');
  expected.picture.writePng(name + software + ".png"), painted.picture.writePng(name + kind + ".png");
  ADD_FAILURE() << "the pictures lie in " << name << software << ".png and " << name << kind << ".png";
}

std::string nameOf(const testing::TestParamInfo<Case>& info) {
  std::string name = info.param.scene->name + "_" + info.param.kind;
  std::ranges::replace(name, ' ', '_');
  return name;
}
INSTANTIATE_TEST_SUITE_P(, SamePicture, testing::ValuesIn(cases()), nameOf);

}  // namespace
