// Primitives sent to the host's export callbacks, as batches of points in device coordinates.
#pragma once

#include "draw/render_state.h"
#include "fx/sink.h"
#include "page/fill_order.h"
#include "page/hidden_lines.h"

class VectorSink : public Sink {
 public:
  void points(const PointArray& points, const uint8_t* colours) override;
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;

  // Lines wait for the faces that may hide them, and for fills that are sent once more.
  bool keepsLines() const;
  // Fills in the colour of the paper need no order among themselves.
  bool keepsFills() const;
  void keep(std::span<const uint8_t> ops, const Vec3f* points, double passed);
  void sendLines();
  size_t linesKept() const { return hidden_.count(); }
  void sendLines(size_t first, size_t end) { hidden_.send(context_->renderState->exports, first, end); }
  void beginPicture();
  std::vector<CoveredPicture> sendCoveredFills();
  void releaseMemory() { hidden_ = {}, fills_ = {}; }

  uint32_t turn = 0;  // in the list, of the element that is sent

 private:
  // Steps "m" (move), "l" (line) and "h" (close, without a point) with their points.
  class Batch {
   public:
    static constexpr size_t MaxPoints = 200;

    Batch(const RDDrawContext& context, const ExportCallbacks::Path& callback) : context_(context), send_(callback) {}
    Batch(const Batch&) = delete;
    Batch& operator=(const Batch&) = delete;

    VectorSink* keeper = nullptr;  // takes the lines in place of the host
    // These take the polygons, too.
    FaceCover* cover = nullptr;
    FillOrder* order = nullptr;
    FillOrder::Source source;

    // Lines that come now begin so many pixels after their pattern.
    void beginAfter(double passed) {
      if (passed != passed_) send(), passed_ = passed;
    }
    // From the last point to p.
    void lineTo(const Vec3f& p);
    void segment(const Vec3f& a, const Vec3f& b);
    // What the view shows of it.
    void polygon(const Vec3f* corners, size_t count);
    // What came since the last time. Who fills a batch ends with it.
    void send();
    bool isFull() const { return pointCount_ == MaxPoints; }

   private:
    void step(char op, const Vec3f& p);
    // Whether what came after so many points and steps holds numbers that no page has; then that is taken back.
    bool dropEndless(size_t points, size_t ops);
    bool isOnPage(std::span<const Vec2f> polygon) const;

    const RDDrawContext& context_;
    const ExportCallbacks::Path& send_;
    double passed_ = 0;
    size_t opCount_ = 0, pointCount_ = 0;
    uint8_t ops_[MaxPoints + MaxPoints / 3 + 1];
    Vec2f points_[MaxPoints];
    float depths_[MaxPoints];
  };

  bool coversLines() const;
  FaceCover& coverOfLines();
  bool isKeptGlass() const;
  // Whether it counts where lines begin in their pattern.
  bool hasDashes() const;
  void limitFaces();
  // The batch is of faces that look like this.
  void noteFills(Batch& batch, const ExportLooks& looks);

  std::vector<Vec3f> view_;
  double passed_ = 0;  // of the pattern that runs on, in pixels
  HiddenLines hidden_;
  FillOrder fills_;
};
