// Finds what of straight lines lies behind faces.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "base/vec.h"
#include "page/face_ceiling.h"
#include "page/face_cells.h"
#include "page/face_pixels.h"
#include "page/seen_faces.h"
#include "platform/os.h"

// Points are pixels with their seenDepth.
class FaceCover {
 public:
  struct Part {
    double from, to;    // 0 is the start of the line, 1 its end
    bool close = true;  // the face is hardly in front of it; others may be far in front there
  };

  // A convex polygon.
  void add(std::span<const Vec3f> corners);
  void add(const FaceCover& other) {
    faces_.insert(faces_.end(), other.faces_.begin(), other.faces_.end()), nodes_.clear();
  }
  size_t size() const { return faces_.size(); }
  PageBox box() const;
  // Those that lie behind others hide nothing that these don't.
  void dropHidden() { ::dropHidden(faces_), nodes_.clear(); }
  void clear() { faces_.clear(), nodes_.clear(), visits_ = 0; }

  // Adds the parts of the line that single faces hide, in no order. A line that lies in a face is seen. With `aside`
  // those count that reach as far beside the line, where they would be in front of it, and none as close.
  void find(const Vec3f& a, const Vec3f& b, std::vector<Part>& hidden, Vec2f aside = {});

 private:
  // Some faces, or two halves, of which the first is the next node.
  struct Node {
    Vec2f low, high;
    float nearest;
    uint32_t first, count;  // no count: the second half
  };
  void divide(uint32_t first, uint32_t end);
  // The same for half of a line, which starts there.
  void findHalf(const Vec3f& a, const Vec3f& b, double start, std::vector<Part>& hidden, Vec2f aside);

  void findInCells(const Vec3f& a, const Vec3f& b, std::vector<Part>& hidden, Vec2f aside);

  std::pmr::vector<PageFace> faces_{largePages()};
  std::vector<Node> nodes_;               // none: faces were added since
  size_t visits_ = 0;                     // of nodes
  std::optional<FaceCeiling> ceiling_;    // once as many visits were made as it takes time
  std::optional<FaceCells> cells_;        // the same
  std::optional<FacePixels> pixelsSeen_;  // once a line passes a crowd
  double passed_ = 0;                     // pixels by lines, since there are cells
  size_t spared_ = 0;                     // visits before that
  size_t pixels_ = 0;                     // of the page, around all faces
  Vec3f scale_;                           // at which the faces are as deep as they are wide
};
