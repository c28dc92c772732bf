// A picture that is shown before all its faces are there has the lines that came so far, and goes on without them.
#include "device/device_glib.h"

using device::LineGroup;

// Lines that outlast a frame.
struct DeviceGlib::KeptLines {
  std::vector<LineGroup> groups;
  std::vector<device::Views::Known> views;  // theirs

  KeptLines(std::vector<LineGroup> all, const DeviceGlib& glib) : groups(std::move(all)) {
    for (const LineGroup& group : groups) views.push_back(glib.views_[group.kind.projection]);
  }
  std::vector<LineGroup> bringTo(DeviceGlib& glib) {
    for (size_t i = 0; i < groups.size(); ++i)
      groups[i].kind.projection = glib.views_.numberOf(views[i].view, views[i].inverse);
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
  if (painter_.painted().empty()) return nullptr;
  return std::make_unique<Painted>(KeptLines(painter_.takePainted(), *this));
}

void DeviceGlib::bringPaintedLines(std::unique_ptr<PausedLines> lines) {
  if (auto* const brought = dynamic_cast<Painted*>(lines.get())) painter_.setPainted(brought->lines.bringTo(*this));
}

std::unique_ptr<PausedLines> DeviceGlib::pauseLines() {
  if (!frame_ || (lines_.empty() && painter_.painted().empty() && margin_.picture.empty())) return nullptr;
  provide(Need::Textures);  // until it goes on
  paintGlyphs(lines_.all());
  const std::span<LineGroup> all = lines_.all();
  auto paused =
      std::make_unique<Paused>(KeptLines({all.begin(), all.end()}, *this), KeptLines(painter_.painted(), *this));
  paused->order = lines_.order;
  paused->pass = pass_;

  bool kept = false;
  lines_.take(0, [&](std::span<LineGroup>) {  // they go on waiting
    provide(Need::Picture);
    kept = paused->picture.keep(*device_, *frame_, frame_.all());
  });
  if (!kept) return frame_.missDraw(), nullptr;
  if (!lines_.empty()) wait();
  paused->margin = std::exchange(margin_, {});
  return paused;
}

Rect DeviceGlib::resumeLines(std::unique_ptr<PausedLines> lines, const Rect& area) {
  auto* const paused = dynamic_cast<Paused*>(lines.get());
  if (!paused || !frame_) return {};
  provide(Need::Picture);
  if (!paused->picture.putBack(*device_, *frame_, frame_.partIn(area))) return {};
  lines_.set(paused->lines.bringTo(*this));
  lines_.order = std::move(paused->order);
  painter_.setPainted(paused->painted.bringTo(*this));
  pass_ = paused->pass;
  margin_ = std::move(paused->margin);
  if (!lines_.empty()) wait();
  return area;  // nobody has compared
}

int DeviceGlib::flushFrame() {
  shown_ = pauseLines();
  return 1;
}

void DeviceGlib::keepMargin(const Rect& area, const Rect& around) {
  if (!frame_) return;
  provide(Need::Picture);
  margin_.inner = frame_.partIn(area);
  margin_.picture.keep(*device_, *frame_, frame_.partIn(around));
}

void DeviceGlib::putMarginBack() {
  if (!frame_ || margin_.picture.empty()) return;
  provide(Need::Picture);
  const auto [picture, in] = std::exchange(margin_, {});
  const gpu::Area& out = picture.area();
  const int32_t right = in.x + in.width, bottom = in.y + in.height;
  for (const gpu::Area& strip :
       {gpu::Area{out.x, out.y, out.width, in.y - out.y},
        gpu::Area{out.x, bottom, out.width, out.y + out.height - bottom},
        gpu::Area{out.x, in.y, in.x - out.x, in.height}, gpu::Area{right, in.y, out.x + out.width - right, in.height}})
    picture.putBack(*device_, *frame_, strip);
}
