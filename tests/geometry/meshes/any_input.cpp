#include "tests/geometry/any_input.h"

TEST(Mesh, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    const int n = 1 + in.below(30), indexCount = in.below(80), size = in.below(8) - 1;
    const std::vector<double> points = in.numbers(3 * n), normals = in.numbers(3 * n), uvs = in.numbers(2 * n);
    const std::vector<float> colours(size_t(3 * n), 0.5f);
    std::vector<int32_t> indices(size_t(indexCount) + 1), others;
    for (int32_t& i : indices) i = in.below(2 * n + 1) - n;
    for (const int32_t i : indices) others.push_back(i ? i : 1);
    const double *normal = in.below(2) ? normals.data() : nullptr, *uv = in.below(3) ? nullptr : uvs.data();
    const float* colour = in.below(2) ? colours.data() : nullptr;
    if (in.below(3))
      rd_addIndexedPolys(e, size, indexCount, indices.data(), in.below(2) ? others.data() : nullptr,
                         in.below(2) ? others.data() : nullptr, points.data(), normal, uv, colour, in.below(2));
    else
      rd_addPolys(e, size, in.below(2) ? indexCount : 0, indices.data(), n, points.data(), normal, uv, colour);
  });
}
