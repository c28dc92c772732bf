/*
 * Feeds random meshes to the mesh functions of an element, with counts, indices and optional
 * arrays that need not fit together. The lambda draws its arrays from the AnyInput it is given,
 * then picks one of seven calls and passes them on. The arrays are made before the choice, so each
 * call draws on the same stock of data. No result is checked here; that is left to
 * expectAnyInputIsHarmless.
 */
#include "tests/geometry/any_input.h"

namespace {

// A list of places in an array of n entries, now and then with one below.
std::vector<int32_t> places(AnyInput& in, int count, int n, int first) {
  // Holds at least one entry, so there is an array to point to even when count is 0.
  std::vector<int32_t> list(size_t(std::max(count, 1)));
  // With n = 30 and first = 1 this gives 1 to 30, and 0 about once in 50.
  for (int32_t& i : list) i = in.below(50) ? first + in.below(n) : first - 1;
  return list;
}

}  // namespace

TEST(Mesh, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    // Up to 30 points and 79 indices. The size runs from -1 to 6, so it also takes values that no
    // polygon has.
    const int n = 1 + in.below(30), indexCount = in.below(80), size = in.below(8) - 1;
    const std::vector<double> points = in.numbers(3 * n), normals = in.numbers(3 * n), uvs = in.numbers(2 * n);
    std::vector<float> colours(size_t(3 * n), 0.5f);
    for (float& c : colours) c = in.below(4) ? 0.5f : float(in.number());
    std::vector<int32_t> indices(size_t(indexCount) + 1);
    // From -n to n, zero included.
    for (int32_t& i : indices) i = in.below(2 * n + 1) - n;
    const std::vector<int32_t> others = places(in, indexCount, n, 1), plain = places(in, indexCount, n, 1);
    const double *normal = in.below(2) ? normals.data() : nullptr, *uv = in.below(3) ? nullptr : uvs.data();
    const float* colour = in.below(2) ? colours.data() : nullptr;
    const int32_t* other = in.below(2) ? others.data() : nullptr;
    switch (in.below(7)) {
      case 0:
        return rd_addPolys(e, size, in.below(2) ? indexCount : 0, indices.data(), n, points.data(), normal, uv, colour);
      case 1:
        return rd_addIndexPolys(e, 3, indexCount, plain.data(), plain.data(), plain.data(), points.data(),
                                normals.data(), uv, colour);
      case 2:
        return rd_addQuadMesh(e, in.below(9) - 1, n, points.data(), normal, uv);
      case 3:
        return rd_addIlluminatedTriMesh(e, indexCount, plain.data(), others.data(), other, points.data(),
                                        colours.data(), uv, uint32_t(in.below(2)));
      case 4:
        return rd_addColorFillTriMesh(e, indexCount, plain.data(), others.data(), points.data(), colours.data());
      case 5: {
        // Faces of random corners, whose twins fit or not.
        std::vector<uint32_t> records, ids;
        // Pairs of a face and a number. With n = 7 a face has 3 + 7 % 3 = 4 corners, so corner 9
        // belongs to face 2.
        for (int i = 0; i < indexCount; ++i)
          records.insert(records.end(), {uint32_t(i / (3 + n % 3)), uint32_t(in.below(99) ? i : in.below(200))});
        for (int i = 0; i <= indexCount; ++i) ids.push_back(uint32_t(1 + in.below(3)));
        std::vector<int32_t> twins(size_t(indexCount) + 1);
        // From -4 to indexCount + 4, so some lie outside the list at either end.
        for (int32_t& twin : twins) twin = in.below(indexCount + 9) - 4;
        // Counted from 0, unlike the lists above. The list index has n entries, one for each that
        // vertices can name.
        const auto vertices = places(in, indexCount, n, 0), index = places(in, n, n, 0);
        return rd_addFaceTriStrips(e, 0, 0, indexCount, indexCount, records.data(), twins.data(), vertices.data(),
                                   index.data(), index.data(), in.below(2) ? index.data() : nullptr, points.data(),
                                   normals.data(), uv, ids.data(), in.below(2));
      }
      default:
        return rd_addIndexedPolys(e, size, indexCount, indices.data(), other, other, points.data(), normal, uv, colour,
                                  in.below(2));
    }
  });
}
