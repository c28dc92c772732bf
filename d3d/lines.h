// Lines and points for a device, as Kelvor lays them on the raster: a record for each segment of a thin line, each
// piece of a wide one and each point. The shaders make a face of each, and pick its pixels by the rules of
// kelvor/raster.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "draw/rdfx.h"
#include "kelvor/line_receiver.h"
#include "platform/gpu/gpu.h"

class PassState;
class RDKelvor;
struct RDDrawContext;

namespace d3d {

struct LineRecords {
  // Bits of all flags; the upper half of a thin segment's has the number of its pixels.
  enum : uint32_t {
    AlongX = 1,
    Back = 2,
    Up = 4,
    Smooth = 8,
    Late = 16,
    Whole = 32,
    Hard = 64,
    Joint = 128,
    Darkens = 4096
  };

  struct Thin {
    float z, dz, m, dm;     // of the first pixel: the depth, the exact place across, and how they change
    int32_t along, across;  // its column and row, or the other way round
    uint32_t flags, error, slope, full;
    uint32_t pattern, bits, scale, phase;  // from the highest of so many bits on, pixels a bit, the first pixel
    uint32_t from, to;                     // colours
  };
  struct Piece {
    float x[4], y[4], z[4], u[4];  // corners; the place in the pattern, in periods
    float middle[6];
    float width;
    uint32_t pattern, flags;  // from bit 8 on: whether a corner lies on the line's second side
    uint32_t from, to;
  };
  struct Disc {
    float x, y, z, size;  // the first column and row
    uint32_t flags, colour;
  };
  std::vector<Thin> thin;
  std::vector<Piece> pieces;
  std::vector<Disc> discs;

  bool empty() const { return thin.empty() && pieces.empty() && discs.empty(); }
  void clear() { thin.clear(), pieces.clear(), discs.clear(); }
};

// How a depth of Kelvor becomes one of the device.
struct DepthOfLines {
  float base = 0, scale = 1;
  float operator()(float z) const { return base + scale * z; }
};

// Kelvor's line code without a picture: it follows the view and the state of a back end, and fills records.
class LinePlanner final : kelvor::LineReceiver {
 public:
  LinePlanner();
  ~LinePlanner();

  RDKelvor& view() { return *kelvor_; }  // gets matrix, viewport and scissor, as every back end does
  void setSize(int32_t width, int32_t height);
  void lines(const PassState& state, const LineSet& set, bool transform, DepthOfLines depth, LineRecords& out);
  // The same lines as they look where faces hide them.
  void hiddenLines(const PassState& state, LineSet set, bool transform, DepthOfLines depth, LineRecords& out);
  void points(const PassState& state, const PointArray& points, const uint8_t* colours, bool transform,
              DepthOfLines depth, LineRecords& out);

 private:
  void begin(const PassState& state, DepthOfLines depth, LineRecords& out);
  void draw(const LineSet& set, bool transform);
  void thin(const kelvor::KelvorDrawState& state, const kelvor::Steps& steps, const kelvor::Corner& from,
            const kelvor::Corner& to) override;
  void piece(const kelvor::KelvorDrawState& state, const Piece& piece) override;
  void point(const kelvor::KelvorDrawState& state, const kelvor::Corner& at, const kelvor::Disc& disc) override;
  // The colour of the state, or its alpha with another one.
  uint32_t colourOf(const kelvor::KelvorDrawState& state, const float* rgb) const;

  std::unique_ptr<RDKelvor> kelvor_;
  DepthOfLines depth_;
  LineRecords* out_ = nullptr;
  bool opaque_ = false, coloured_ = false;
  std::vector<Vec3f> widened_;
};

// Draws records; the draw has their state, and where they are tested, the depth that they are tested with at texture 0.
enum class LineTest : uint32_t { ByDepth, Seen, Hidden };  // the last two along their middle
bool drawLines(gpu::Device& device, gpu::Draw draw, const LineRecords& records, LineTest test);

}  // namespace d3d
