// A picture that is shown before all its faces are there has the lines that came so far, and goes on without them.
#include "device/device_glib.h"

// Lines that outlast a frame.
struct DeviceGlib::KeptLines {
  std::vector<LineGroup> groups;
  std::vector<Projection> projections;  // theirs

  KeptLines(std::vector<LineGroup> all, const DeviceGlib& glib) : groups(std::move(all)) {
    for (const LineGroup& group : groups) projections.push_back(glib.projections_[group.kind.projection]);
  }
  std::vector<LineGroup> bringTo(DeviceGlib& glib) {
    for (size_t i = 0; i < groups.size(); ++i)
      groups[i].kind.projection = glib.projectionOf(projections[i].view, projections[i].inverse);
    return std::move(groups);
  }
};

struct DeviceGlib::Painted final : PausedLines {
  KeptLines lines;
  explicit Painted(KeptLines all) : lines(std::move(all)) {}
};

struct DeviceGlib::Paused final : PausedLines {
  KeptLines lines, painted;  // that wait, and that came before them
  device::KeptPicture picture;
  PaintingOrder order;
  Pass pass = Pass::Solid;  // in which they came
  Margin margin;

  Paused(KeptLines all, KeptLines before) : lines(std::move(all)), painted(std::move(before)) {}
};

std::unique_ptr<PausedLines> DeviceGlib::takePaintedLines() {
  if (painted_.empty()) return nullptr;
  return std::make_unique<Painted>(KeptLines(std::exchange(painted_, {}), *this));
}

void DeviceGlib::bringPaintedLines(std::unique_ptr<PausedLines> lines) {
  if (auto* const brought = dynamic_cast<Painted*>(lines.get())) painted_ = brought->lines.bringTo(*this);
}

std::unique_ptr<PausedLines> DeviceGlib::pauseLines() {
  if (!frame_ || (!lineGroups_ && painted_.empty() && margin_.picture.empty())) return nullptr;
  DeviceGlib::settle();  // textures may change until it goes on
  paintGlyphs(std::span(lines_).first(lineGroups_));
  auto paused = std::make_unique<Paused>(KeptLines({lines_.begin(), lines_.begin() + ptrdiff_t(lineGroups_)}, *this),
                                         KeptLines(painted_, *this));
  paused->order = order_;
  paused->pass = pass_;

  const size_t groups = std::exchange(lineGroups_, 0);
  completePicture();
  const bool kept = paused->picture.keep(*device_, *frame_, {0, 0, frame_->width, frame_->height});
  lineGroups_ = groups;
  if (!kept) return lacksDraws_ = true, nullptr;
  if (groups) wait();
  paused->margin = std::exchange(margin_, {});
  return paused;
}

void DeviceGlib::resumeLines(std::unique_ptr<PausedLines> lines) {
  auto* const paused = dynamic_cast<Paused*>(lines.get());
  if (!paused || !frame_) return;
  completePicture();
  if (!paused->picture.putBack(*device_, *frame_, paused->picture.area())) return;
  lines_ = paused->lines.bringTo(*this), lineGroups_ = lines_.size();
  painted_ = paused->painted.bringTo(*this);
  order_ = std::move(paused->order);
  pass_ = paused->pass;
  margin_ = std::move(paused->margin);
  if (lineGroups_) wait();
}

int DeviceGlib::flushFrame() {
  shown_ = pauseLines();
  return 1;
}

void DeviceGlib::keepMargin(const Rect& area, const Rect& around) {
  if (!frame_) return;
  completePicture();
  margin_.inner = within(area);
  margin_.picture.keep(*device_, *frame_, within(around));
}

void DeviceGlib::putMarginBack() {
  if (!frame_ || margin_.picture.empty()) return;
  completePicture();
  const auto [picture, in] = std::exchange(margin_, {});
  const gpu::Area& out = picture.area();
  const int32_t right = in.x + in.width, bottom = in.y + in.height;
  for (const gpu::Area& strip :
       {gpu::Area{out.x, out.y, out.width, in.y - out.y},
        gpu::Area{out.x, bottom, out.width, out.y + out.height - bottom},
        gpu::Area{out.x, in.y, in.x - out.x, in.height}, gpu::Area{right, in.y, out.x + out.width - right, in.height}})
    picture.putBack(*device_, *frame_, strip);
}
