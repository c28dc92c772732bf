// Lines of vector output, which wait for the faces that may hide them. What is seen of them is sent in few whole
// pieces.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "base/line_chains.h"
#include "base/vec.h"
#include "draw/render_state.h"
#include "page/face_cover.h"
#include "page/line_marks.h"
#include "page/line_pieces.h"
#include "page/line_rows.h"

class HiddenLines {
 public:
  FaceCover faces;
  FaceCover glass;       // hides nothing, but covers the lines
  FaceCover picture;     // that one sees through, and that comes next
  bool isLeaky = false;  // the picture: later lines behind it are seen

  // A path of the steps "m", "l" and "c". Points are pixels of the page with their seenDepth. `hidden`: how it looks
  // behind faces, or null. Edges that are seen run on into each other. The lines begin so many pixels after their
  // pattern. `turn` is that of their element in the list.
  void add(const ExportLooks& looks, const ExportLooks* hidden, int32_t id, bool areEdges, std::span<const uint8_t> ops,
           const Vec3f* points, double passed = 0, uint32_t turn = 0);
  // Of faces, since the layer began.
  size_t size() const;
  void dropHidden();
  void forgetFaces() { faces.clear(), before_.clear(); }
  // Puts the lines that wait into the order of displays with edges: see draw/edge_rule.h.
  void orderAsDrawn();
  // Sends the lines in the order in which they came, what is hidden before all that is seen, and forgets them. The
  // faces go on hiding what comes later.
  void send(const ExportCallbacks& host);
  // The paths that wait, and some of them, which are not sent again.
  size_t count() const { return paths_.size(); }
  void send(const ExportCallbacks& host, size_t first, size_t end);
  // What lies behind the picture comes before it, and not again.
  void sendBehind(const ExportCallbacks& host);
  // What lies in another one does not meet the faces so far.
  void enterLayer(int32_t layer);
  // After the glass: once more the lines that are in front of it.
  void sendAhead(const ExportCallbacks& host);

 private:
  struct Path {
    size_t looks, hidden, firstOp, opCount, firstPoint;
    int32_t id;
    bool areEdges;
    double passed;
    uint32_t turn;
    PageBox box;
    bool isSent = false;
    size_t firstRow = 0;
  };
  // A line from the first point to the last, or a cubic.
  struct Step {
    Vec3f points[4];
    bool curve;
  };
  using Part = FaceCover::Part;
  // A straight part of the line, which is measured in steps and in pixels.
  struct Chord {
    Vec3f a, b;
    double t, dt, from, length;
    double end() const { return from + length; }
    // What was found of the chord, as a part of the line.
    Part ofLine(const Part& found) const { return {from + found.from * length, from + found.to * length, found.close}; }
  };

  void clear();
  void keepFaces();
  enum class Behind { Faces, Glass };
  void hide(Behind what, const Vec3f& a, const Vec3f& b, Vec2f aside);
  // Calls back with the steps of each line of a path, and with its first point.
  template <class Visit>
  void forEachLine(const Path& path, Visit visit);
  // Makes pieces of the steps.
  void cutLine(const Path& path, size_t firstPoint);
  bool isClosed() const;
  void measure();
  void findHidden(Behind what, std::span<const Part> parts, float pixelsAside, std::vector<Part>& close,
                  std::vector<Part>& far);
  void dropContours(Behind what, bool closed);
  // What is hidden of the line, but for contours. Only these parts of it are looked at.
  void findBehind(Behind what, std::span<const Part> parts, bool closed);
  // Only these parts of the line are looked at.
  void findSeen(std::span<const Part> parts, bool closed);
  uint32_t numberOf(const Path& path) const { return uint32_t(&path - paths_.data()); }
  void layBelow(const Path& path);
  void dropDrawn(size_t looks);
  void findAhead(const Path& path);
  // Adds a part of the line in these looks.
  void addPart(const Part& part, const Path& path, size_t looks, StyledPieces& pieces);
  void append(const Part& part, bool begins, LinePieces& lines);

  static constexpr size_t noLooks = ~size_t(0);
  // Faces that were there when lines were cut: each has more of them than the next, so that few are sorted anew.
  std::vector<FaceCover> before_;
  int32_t layer_ = 0;
  std::vector<ExportLooks> looks_;
  std::vector<Path> paths_;
  std::vector<uint8_t> ops_;
  std::vector<Vec3f> points_;
  std::vector<PageBox> around_;                 // a few paths each
  std::map<size_t, std::vector<Part>> behind_;  // what was sent before pictures, by the first point of its line
  std::optional<LineRows> rows_;                // where lines lie below others that they run along
  size_t row_ = 0;                              // of the next chord

  // The line that is being cut.
  std::vector<Step> steps_;
  std::vector<Chord> chords_;
  std::vector<Part> hidden_, close_, beside_, seen_, found_;
  StyledPieces seenPieces_, lowPieces_, hiddenPieces_;
  LineChains chains_;
  LineMarks drawn_;   // of what is hidden
  double asked_ = 0;  // how often they were looked for

  struct Ahead {
    ExportLooks looks;
    int32_t id;
    StyledPieces pieces;
  };
  std::vector<Ahead> ahead_;
};
