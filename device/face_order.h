// Which faces have to keep their order where depths decide what is seen: those that lie in one plane, one over the
// other. There the later one is seen.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <vector>

#include "base/packed.h"
#include "device/face_batch.h"
#include "device/view.h"

namespace device {

// Faces that came together, and wait in a batch.
struct FaceGroup {
  size_t batch = 0;  // its number: they are drawn in this order
  const FaceBatch* faces = nullptr;
  FaceBatch::End begin{}, end{};
  bool hasHoles = false;  // in their textures
};

// Tells a plane by a face in it. Places that are not further from each other than `near` are one.
struct Plane {
  std::array<Vec3f, 3> corners;
  float near;
};
// Whether one of the faces lies in the plane of the other.
bool areOne(const Plane& a, const Plane& b);
// The plane of faces that lie in one, where a pixel of the view is so wide.
std::optional<Plane> planeOf(const FaceBatch& faces, const View& view, float pixel);

class FaceOrder {
 public:
  // How the faces are seen that come from now on. `place` has an element's axes, for most faces stand along them; a
  // pixel is so wide in the view.
  void begin(const View& view, const Mat3f& place, float pixel);
  void add(const FaceGroup& group) { noted_.push_back({group}); }
  // Whether some lie in one plane with noted ones of later batches, and both may be seen. When that takes too long to
  // find out, they do.
  bool meetsLater(const FaceGroup& group);

 private:
  struct Box {
    Packed low, high;
    float near;  // places that are not further from each other are one
  };
  struct Noted {
    FaceGroup group;
    std::optional<Box> box{};
    // Of closed ones, whose corners run alike, those that face away are hidden: 1 or -1 as they run. 0: all may be
    // seen.
    std::optional<float> turn{};
  };
  struct Face {
    Plane plane;
    Box box;
  };
  struct Many {
    Box box;
    size_t batch;  // the last one
  };

  static Box united(const Box& a, const Box& b);
  static bool shareAnArea(const Box& a, const Box& b);
  const Box& boxOf(Noted& noted) const;
  float turnOf(const FaceGroup& group) const;
  bool meet(Noted& a, Noted& b);
  // Those that may be seen in a part of space.
  void collect(Noted& noted, const Box& part, std::vector<Face>& faces) const;

  std::vector<Noted> noted_;
  std::vector<Many> many_;  // of `together` noted ones each
  size_t gathered_ = 0;     // the first ones, which are in there
  std::vector<Face> faces_[2];
  View view_{};
  Mat3f axes_;
  float near_ = 0;
};

}  // namespace device
