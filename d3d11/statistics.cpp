#include "d3d11/statistics.h"

#include <algorithm>
#include <string>
#include <thread>
#include <utility>

#include "device/screen.h"
#include "system/settings.h"

namespace d3d11 {

namespace {

template <class T>
std::string number(T value) {
  if constexpr (std::is_floating_point_v<T>)
    return formatThousands("%11.3lf", double(value));
  else
    return formatThousands("%llu", static_cast<unsigned long long>(value));
}

// A text with the place of a number in it.
void print(const char* format, auto value) { rd_log(format, number(value).c_str()); }

void printLong(const UpdateRecord& u) {
  rd_log("\n--------------------------------\n");
  rd_log("--------- Update Stats ---------\n");
  print("CPU Time          %s ms\n", u.cpuTime);
  print("Time (from CPU)   %s ms\n", u.timeFromCpu);
  if (u.timeFromQuery > 0) print("Time (from Query) %s ms\n", u.timeFromQuery);
  rd_log("\nCurrent RT size       %4d x%4d\n", u.targetWidth, u.targetHeight);
  rd_log("Current view size     %4d x%4d\n", u.viewWidth, u.viewHeight);
  rd_log("Current viewport  %d,%d %4d x%4d\n", u.viewport.x, u.viewport.y, u.viewport.w, u.viewport.h);
  rd_log("\nUpdate Type      %15s\n", updateTypeNames[u.type]);
  print("\nPaint Prims      %15s\n", u.paintPrimitives);
  print("Paint FlushPrims %15s\n", u.flushedPrimitives);
  print("Operation Prims  %15s\n", u.operationPrimitives);
  print("\nNum D3D Flushes  %15s\n", u.flushes);
  print("Occl Num Draws   %15s\n", u.occlusion.draws);
  print("Occl Prims       %15s\n", u.occlusion.primitives);
  print("Occl VB Bytes    %15s\n", u.occlusion.vertexBytes);
  print("Occl IB Bytes    %15s\n", u.occlusion.indexBytes);
  print("Total Num Draws  %15s\n", u.total.draws);
  print("Total Prims      %15s\n", u.total.primitives);
  print("Total VB Bytes   %15s\n", u.total.vertexBytes);
  print("Total IB Bytes   %15s\n", u.total.indexBytes);
  if (u.work) {
    print("\nIA   Verts In  %17s\n", u.work->vertices);
    print("IA   Prims In  %17s\n", u.work->primitives);
    print("GS   Prims Out %17s\n", u.work->geometryPrimitives);
    print("Rast Prims In  %17s\n", u.work->rasterIn);
    print("Rast Prims Out %17s\n\n", u.work->rasterOut);
    print("VS runs        %17s\n", u.work->vertexRuns);
    print("GS runs        %17s\n", u.work->geometryRuns);
    print("PS runs        %17s\n", u.work->pixelRuns);
    print("CS runs        %17s\n", u.work->computeRuns);
    print("HS runs        %17s\n", u.work->hullRuns);
    print("DS runs        %17s\n", u.work->domainRuns);
  }
  rd_log("---------------------------------\n\n");
}

void printShort(const UpdateRecord& u) {
  const auto printDraws = [](const char* name, const UpdateRecord::Draws& d) {
    rd_log(name, number(d.draws).c_str());
    print("%15s Prms", d.primitives);
    print("%15s VBbyt", d.vertexBytes);
    print("%15s IBbytes\n", d.indexBytes);
  };
  rd_log(
      "\n--------------------------------------------- Update Stats, Type - %12s "
      "------------------------------------------------\n",
      updateTypeNames[u.type]);
  print("Time (ms)%s CPU", u.cpuTime);
  print("     %s Upd (from CPU)", u.timeFromCpu);
  if (u.timeFromQuery > 0)
    print("               %s Upd (from Query)", u.timeFromQuery);
  else
    rd_log("               %28s", " ");
  print("  D3D Flushes: %9s\n", u.flushes);
  rd_log("Size      %4d x%4d View     %4d x%4d RT   %d,%d %4d x%4d VPrt", u.viewWidth, u.viewHeight, u.targetWidth,
         u.targetHeight, u.viewport.x, u.viewport.y, u.viewport.w, u.viewport.h);
  if (u.work) print(" %15s IA Verts In", u.work->vertices);
  print("       Prims: %15s Flsh\n", u.flushedPrimitives);
  print("Prims%15s Op", u.operationPrimitives);
  print("  %15s Pnt", u.paintPrimitives);
  if (u.work) {
    print(" %15s IAIn", u.work->primitives);
    print(" %15s GSO", u.work->geometryPrimitives);
    print(" %15s RasI", u.work->rasterIn);
    print(" %15s RasO", u.work->rasterOut);
  }
  rd_log("\n");
  printDraws("Occl %15s Drws", u.occlusion);
  printDraws("Total%15s Drws", u.total);
  if (u.work) {
    print("Runs %15s VS", u.work->vertexRuns);
    print("  %15s GS", u.work->geometryRuns);
    print("  %15s PS", u.work->pixelRuns);
    print("   %15s CS", u.work->computeRuns);
    print("  %15s HS", u.work->hullRuns);
    print("   %15s DS\n", u.work->domainRuns);
  }
  rd_log("%s\n\n", std::string(128, '-').c_str());
}

UpdateRecord::Draws between(const gpu::Drawn& before, const gpu::Drawn& now) {
  return {uint32_t(now.draws - before.draws), uint32_t(now.indexBytes - before.indexBytes),
          uint32_t(now.vertexBytes - before.vertexBytes), uint32_t(now.primitives - before.primitives)};
}

}  // namespace

void Statistics::begin(const UpdateRecord& update) {
  if (std::exchange(open_, true)) return;
  now_ = update;
  before_ = device_->totals();
  if (settings().updstats && !settings().noupdquery) {
    counting_ = !workIsLate_ && device_->startWork();
    timing_ = !timesAreLate_;
    if (timing_) start_ = device_->mark();
  }
  watch_.start();
}

void Statistics::end(bool shown) {
  if (!std::exchange(open_, false)) return;
  if (!shown) now_.type = now_.type == UpdateRecord::Tiled ? UpdateRecord::TiledBufCopy : UpdateRecord::BufCopy;
  const gpu::Totals totals = device_->totals();
  now_.total = between(before_.all, totals.all), now_.occlusion = between(before_.sampled, totals.sampled);
  now_.flushes = uint32_t(totals.flushes - before_.flushes);
  now_.operationPrimitives = uint32_t(totals.screens - before_.screens);
  now_.paintPrimitives = now_.flushedPrimitives =
      now_.total.primitives - now_.occlusion.primitives - now_.operationPrimitives;
  now_.cpuTime = watch_.elapsedMs();
  if (timing_ || counting_) awaitQueries(shown);
  now_.timeFromCpu = watch_.elapsedMs();
  std::shift_right(records_.begin(), records_.end(), 1);
  records_[0] = now_;
  count_ = std::min(count_ + 1, records_.size());
  if (settings().updstats & 1) printLong(now_);
  if (settings().updstats & 2) printShort(now_);
}

// The GPU ends its work within a minute, and its counts follow at once: what is later is not waited for again.
void Statistics::awaitQueries(bool shown) {
  constexpr double longest = 100;
  const bool timing = std::exchange(timing_, false), counting = std::exchange(counting_, false);
  const uint32_t end = timing ? device_->mark() : 0;
  if (counting) device_->endWork();
  if (!device_->finish()) return;
  const Stopwatch wait;
  std::optional<double> time;
  gpu::Device::Told told;
  for (;; std::this_thread::yield()) {
    if (timing && !time) time = device_->milliseconds(start_, end, &told);
    if (counting && !now_.work) now_.work = device_->work();
    if (time.has_value() == timing && now_.work.has_value() == counting) break;
    if (wait.elapsedMs() < longest) continue;
    timesAreLate_ |= timing && !time, workIsLate_ |= counting && !now_.work;
    if (settings().glstats)
      rd_log(
          "Query Timeout in PresentCalled (%9.3lf ms) - actual %d haveTS1 %d haveTS2 %d haveTSDJ %d "
          "havePipeStats %d  firstMS %9.3f  delta %9.3f\n\n",
          watch_.elapsedMs(), shown, told.from, told.to, told.rate, now_.work.has_value(),
          watch_.elapsedMs() - now_.cpuTime - wait.elapsedMs(), wait.elapsedMs());
    break;
  }
  now_.timeFromQuery = time.value_or(0);
}

DrawSpeed Statistics::measure(int32_t width, int32_t height) {
  DrawSpeed speed{100, 500, 0, 0};  // until measured
  const bool tells = settings().glstats;
  gpu::TextureRef colour, depth;
  for (int tries = 0; tries < 4 && !(colour && depth); ++tries) {
    if (tries) width /= 2, height /= 2;
    colour = device_->texture({.format = gpu::Format::BGRA8, .width = width, .height = height, .target = true});
    depth = device_->texture({.format = gpu::Format::DepthStencil, .width = width, .height = height, .target = true});
  }
  if (!colour || !depth) {
    if (tells)
      rd_log(
          "GetDrawSpeed could not create buffers at %d x %d, defaulting pixDrawSpeed to %lf, pixShdwVolSpeed to "
          "%lf\n",
          width, height, double(speed.pixels), double(speed.shadowVolumes));
    return speed;
  }
  speed.width = width, speed.height = height;

  // Pixels a microsecond; none when the GPU takes too long.
  const auto time = [&](const gpu::Draw& draw, int count, const char* test) -> std::optional<float> {
    constexpr double longest = 2000;
    const Stopwatch watch;
    const uint32_t start = device_->mark();
    for (int i = 0; i < count; ++i) device_->draw(draw);
    const uint32_t end = device_->mark();
    gpu::Device::Told told;
    device_->flush();
    for (; device_->loss() == gpu::Loss::None; std::this_thread::yield()) {
      if (const std::optional<double> ms = device_->milliseconds(start, end, &told); ms && *ms > 0)
        return float(double(width) * height * count / (*ms * 1000));
      if (watch.elapsedMs() < longest) continue;
      if (tells)
        rd_log("Query Timeout in GetDrawSpeed%s (%11.3lf ms) - haveTS1 %d haveTS2 %d haveTSDJ %d\n", test,
               watch.elapsedMs(), told.from, told.to, told.rate);
      break;
    }
    return std::nullopt;
  };
  gpu::Draw draw;
  draw.vertex = &device::screen::vertex, draw.count = 3;
  draw.viewport = {0, 0, width, height};
  gpu::Draw volumes = draw;
  draw.pixel = &device::screen::pixel, draw.targets.colours[0] = {colour.get()};
  const std::optional<float> pixels = time(draw, 10, "");
  if (pixels)
    speed.pixels = *pixels;
  else if (tells)
    rd_log("GetDrawSpeed could not get query data, defaulting pixDrawSpeed to %lf\n", double(speed.pixels));

  volumes.targets.depth = depth.get(), volumes.blend = gpu::Blend::NoColour;
  volumes.depth.test = volumes.depth.stencil = true, volumes.depth.compare = gpu::Compare::Always;
  volumes.depth.front.pass = gpu::StencilOp::Increment, volumes.depth.back.pass = gpu::StencilOp::Decrement;
  const std::optional<float> counted = pixels ? time(volumes, 100, " (ShdwVol)") : std::nullopt;
  if (counted)
    speed.shadowVolumes = *counted;
  else if (tells)
    rd_log("GetDrawSpeed could not get query data, defaulting pixShdwVolSpeed to %lf\n", double(speed.shadowVolumes));
  return speed;
}

}  // namespace d3d11
