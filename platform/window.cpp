// Windows in memory, device contexts, copies between them, and the monitor that shows a window.

#include "platform/window.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>
#include <unordered_map>
#include <utility>

#include "platform/machine.h"
#include "platform/os.h"
#include "platform/screen.h"
#include "platform/zeroed_array.h"

namespace {

enum class State { Hidden, Shown, Minimised };

// A device context: that of a window, or one in memory.
struct Output {
  HWND window = 0;
  int32_t x = 0, y = 0;  // on the desktop
  State state = State::Shown;
  Shown shown;
  uint64_t changes = 0;  // of the pixels
  DCPicture picture;
  ZeroedArray<uint8_t> pixels;
};

HDC dcOf(HWND window) { return HDC(uintptr_t(window) + 2); }
// Others must not reach it.
template <class Handle>
bool isSystems(Handle handle) {
  return screen::isSystems(uintptr_t(handle));
}

struct Desktop {
  std::mutex lock;
  std::unordered_map<HDC, Output> outputs;
  uint32_t next = 0;

  Output* output(HDC dc) {
    const auto found = outputs.find(dc);
    return found == outputs.end() ? nullptr : &found->second;
  }
  Output* ofWindow(HWND window) {
    Output* const found = output(dcOf(window));
    return found && found->window && found->window == window ? found : nullptr;
  }
  // 0 when the numbers are used up.
  HDC add(Output output, bool isWindow) {
    const HWND window = HWND(screen::unusedHandle(next));
    if (!window) return 0;
    if (isWindow) output.window = window;
    outputs.emplace(dcOf(window), std::move(output));
    ++next;
    return dcOf(window);
  }
};

// Never destroyed: pictures of other objects go after it.
Desktop& desktop() {
  static Desktop& all = *new Desktop;
  return all;
}

// False without the memory; the output is unchanged then.
bool givePixels(Output& output, int32_t width, int32_t height, int32_t bits, bool topDown) {
  DCPicture picture{std::max(width, 0), std::max(height, 0), bits, 0, topDown, nullptr};
  const uint64_t pitch = (uint64_t(picture.width) * uint64_t(bits / 8) + 3) & ~uint64_t(3);
  if (pitch > INT32_MAX || pitch * uint64_t(picture.height) > PTRDIFF_MAX) return false;
  picture.pitch = size_t(pitch);
  ZeroedArray<uint8_t> pixels;
  if (picture.width == 0 || picture.height == 0) {
    picture = {};
  } else {
    pixels = makeZeroedArray<uint8_t>(picture.pitch * size_t(picture.height), picture.pitch);
    if (!pixels) return false;
    picture.pixels = pixels.get();
  }
  output.picture = picture;
  output.pixels = std::move(pixels);
  ++output.changes;
  return true;
}

// The part of a copy that lies in both pictures; false when there is none.
bool clipCopy(const DCPicture& to, int64_t& x, int64_t& y, int64_t& width, int64_t& height, const DCPicture& from,
              int64_t& fromX, int64_t& fromY) {
  const auto clip = [](int64_t& a, int64_t& b, int64_t& count, int64_t endA, int64_t endB) {
    const int64_t skip = std::max({int64_t(0), -a, -b});
    a += skip, b += skip;
    count = std::min({count - skip, endA - a, endB - b});
    return count > 0;
  };
  return clip(x, fromX, width, to.width, from.width) && clip(y, fromY, height, to.height, from.height);
}

// The last picture in a window has left the cache when the next one comes, so its place is fetched ahead.
void copyBytes(uint8_t* to, const uint8_t* from, size_t size) {
  constexpr size_t piece = 1024, ahead = 2 * piece, line = 64;
  const bool overlap = to < from + size && from < to + size;
  for (; size > ahead && !overlap; size -= piece, to += piece, from += piece) {
    for (size_t i = 0; i < piece; i += line) __builtin_prefetch(to + ahead + i, 1);
    std::memcpy(to, from, piece);
  }
  std::memmove(to, from, size);
}

void copyRow(uint8_t* to, int32_t toBits, const uint8_t* from, int32_t fromBits, size_t count) {
  if (toBits == fromBits) return copyBytes(to, from, count * size_t(toBits / 8));
  for (; count; --count, to += toBits / 8, from += fromBits / 8) {
    std::copy_n(from, 3, to);
    if (toBits == 32) to[3] = 0;
  }
}

// Returns the rectangle that was written.
Rect copyPixels(Output& target, int64_t x, int64_t y, int64_t width, int64_t height, const DCPicture& from,
                int64_t fromX, int64_t fromY, const CopyParts* copyParts = nullptr) {
  const DCPicture& to = target.picture;
  if (!clipCopy(to, x, y, width, height, from, fromX, fromY)) return {};
  ++target.changes;
  const int64_t right = fromX - x, down = fromY - y;
  const auto copy = [&](const Rect& part, int32_t row) {
    copyRow(to.row(row) + part.x * int64_t(to.bits / 8), to.bits,
            from.row(int32_t(row + down)) + (part.x + right) * (from.bits / 8), from.bits, size_t(part.w));
  };
  const auto copyPart = [&](const Rect& part) {
    for (int32_t row = part.y; row < part.y + part.h; ++row) copy(part, row);
  };
  const Rect area{int32_t(x), int32_t(y), int32_t(width), int32_t(height)};
  // Within one picture the rows still to be read must not be written.
  if (to.pixels == from.pixels && down < 0)
    for (int32_t row = area.y + area.h; row-- > area.y;) copy(area, row);
  else if (copyParts && to.pixels != from.pixels)
    (*copyParts)(area, target.changes, copyPart);
  else
    copyPart(area);
  return area;
}

void resize(Output& output, int32_t width, int32_t height) {
  width = std::max(width, 0), height = std::max(height, 0);
  if (width == output.picture.width && height == output.picture.height) return;
  Output old;
  old.picture = output.picture;
  old.pixels = std::move(output.pixels);
  if (!givePixels(output, width, height, 32, true)) {
    output.pixels = std::move(old.pixels);
    return;
  }
  if (output.pixels && old.pixels) copyPixels(output, 0, 0, width, height, old.picture, 0, 0);
}

// Takes an overlap as a number of pixels, 0 for none.
int64_t overlap(const Rect& a, const Rect& b) {
  const auto along = [](int64_t p, int64_t n, int64_t q, int64_t m) { return std::min(p + n, q + m) - std::max(p, q); };
  const int64_t w = along(a.x, a.w, b.x, b.w), h = along(a.y, a.h, b.y, b.h);
  return w > 0 && h > 0 ? w * h : 0;
}

Rect placeOf(const Output& output) { return {output.x, output.y, output.picture.width, output.picture.height}; }

// No lock is held meanwhile, for the system may call the host. Others draw there too, so all is copied each time.
bool copyToScreen(HDC to, int64_t x, int64_t y, int64_t width, int64_t height, HDC from, int64_t fromX, int64_t fromY,
                  const CopyParts* copyParts) {
  const std::optional<DCPicture> picture = pictureOf(from);
  constexpr DCPicture endless{INT32_MAX, INT32_MAX, 32, 0, true, nullptr};
  if (!picture || !clipCopy(endless, x, y, width, height, *picture, fromX, fromY)) return false;
  const Rect area{int32_t(x), int32_t(y), int32_t(width), int32_t(height)};
  constexpr uint64_t unknown = 0;
  if (copyParts) (*copyParts)(area, unknown, [](const Rect&) {});
  return screen::show(to, area, *picture, int32_t(fromX), int32_t(fromY));
}

}  // namespace

HDC windowDC(HWND window) {
  const std::lock_guard hold(desktop().lock);
  return desktop().ofWindow(window) ? dcOf(window) : HDC();
}

HWND windowOfDC(HDC dc) {
  if (isSystems(dc)) return screen::windowOf(dc);
  const std::lock_guard hold(desktop().lock);
  const Output* const output = desktop().output(dc);
  return output ? output->window : HWND();
}

// The system gives a released device context to the next who asks, maybe for another window.
ShownIn::ShownIn(HWND window, HDC dc) : window_(window), dc_(dc) {
  if (window && isSystems(window) && screen::windowOf(dc) != window) borrowed_ = screen::borrowDC(window);
}
ShownIn::~ShownIn() {
  if (borrowed_) screen::giveBack(window_, borrowed_);
}

MemoryDC::MemoryDC(int32_t width, int32_t height, int32_t bits, bool topDown) {
  Output output;
  if (!givePixels(output, width, height, bits == 24 ? 24 : 32, topDown)) throw std::bad_alloc();
  picture_ = output.picture;
  const std::lock_guard hold(desktop().lock);
  dc_ = desktop().add(std::move(output), false);
  if (!dc_) throw std::bad_alloc();
}

MemoryDC::~MemoryDC() {
  if (dc_) rdw_releaseDC(dc_);
}

MemoryDC::MemoryDC(MemoryDC&& other) noexcept
    : dc_(std::exchange(other.dc_, HDC())), picture_(std::exchange(other.picture_, {})) {}

MemoryDC& MemoryDC::operator=(MemoryDC&& other) noexcept {
  std::swap(dc_, other.dc_);
  std::swap(picture_, other.picture_);
  return *this;
}

std::optional<DCPicture> pictureOf(HDC dc) {
  const std::lock_guard hold(desktop().lock);
  const Output* const output = desktop().output(dc);
  if (!output || !output->pixels) return std::nullopt;
  return output->picture;
}

bool copyToDC(HDC to, int32_t x, int32_t y, int32_t width, int32_t height, HDC from, int32_t fromX, int32_t fromY,
              const CopyParts* copyParts) {
  if (isSystems(to)) return copyToScreen(to, x, y, width, height, from, fromX, fromY, copyParts);
  const std::lock_guard hold(desktop().lock);
  Output* const target = desktop().output(to);
  const Output* const source = desktop().output(from);
  if (!target || !source || !target->pixels || !source->pixels) return false;
  const Rect area = copyPixels(*target, x, y, width, height, source->picture, fromX, fromY, copyParts);
  if (target->window && area.w) target->shown = {target->shown.count + 1, false, area};
  return true;
}

bool showLayered(HWND window, int32_t width, int32_t height, HDC from) {
  if (isSystems(window)) {
    const std::optional<DCPicture> picture = pictureOf(from);
    return picture && width > 0 && height > 0 && screen::showLayered(window, width, height, *picture);
  }
  const std::lock_guard hold(desktop().lock);
  Output* const target = desktop().ofWindow(window);
  const Output* const source = desktop().output(from);
  if (!target || !source || !source->pixels || width <= 0 || height <= 0) return false;
  resize(*target, width, height);
  if (target->picture.width != width || target->picture.height != height) return false;
  copyPixels(*target, 0, 0, width, height, source->picture, 0, 0);
  target->shown = {target->shown.count + 1, true, {0, 0, width, height}};
  return true;
}

bool isOpaque(HWND window) { return window && isSystems(window) && screen::isOpaque(window); }

Shown lastShown(HWND window) {
  const std::lock_guard hold(desktop().lock);
  const Output* const output = desktop().ofWindow(window);
  return output ? output->shown : Shown{};
}

MonitorHandle monitorOfWindow(HWND window) {
  if (isSystems(window)) return screen::monitorOf(window);
  const std::lock_guard hold(desktop().lock);
  const Output* const output = desktop().ofWindow(window);
  if (!output || output->state == State::Minimised) return 0;
  MonitorHandle best = 0;
  int64_t most = 0;
  for (const Machine::Adapter& adapter : machine().adapters) {
    for (const Machine::Monitor& monitor : adapter.monitors) {
      const int64_t pixels = monitor.attached ? overlap(placeOf(*output), monitor.area) : 0;
      if (pixels > most) most = pixels, best = monitor.handle;
    }
  }
  return best;
}

std::optional<Rect> placeOfWindow(HWND window) {
  if (isSystems(window)) return screen::placeOf(window);
  const std::lock_guard hold(desktop().lock);
  const Output* const output = desktop().ofWindow(window);
  return output ? std::optional(placeOf(*output)) : std::nullopt;
}

HWND rdw_create(int x, int y, int width, int height) {
  Output output;
  output.x = x, output.y = y;
  if (!givePixels(output, width, height, 32, true)) return 0;
  const std::lock_guard hold(desktop().lock);
  const HDC dc = desktop().add(std::move(output), true);
  return dc ? HWND(uintptr_t(dc) - 2) : HWND();
}

void rdw_destroy(HWND window) {
  const std::lock_guard hold(desktop().lock);
  if (desktop().ofWindow(window)) desktop().outputs.erase(dcOf(window));
}

void rdw_place(HWND window, int x, int y, int width, int height) {
  const std::lock_guard hold(desktop().lock);
  Output* const output = desktop().ofWindow(window);
  if (!output) return;
  output->x = x, output->y = y;
  resize(*output, width, height);
}

void rdw_show(HWND window, int state) {
  const std::lock_guard hold(desktop().lock);
  Output* const output = desktop().ofWindow(window);
  if (output && state >= 0 && state <= 2) output->state = State(state);
}

HDC rdw_dc(HWND window) { return windowDC(window); }

HDC rdw_memoryDC(int width, int height, int bits, int topDown) {
  Output output;
  if ((bits != 24 && bits != 32) || !givePixels(output, width, height, bits, topDown != 0)) return 0;
  const std::lock_guard hold(desktop().lock);
  return desktop().add(std::move(output), false);
}

void rdw_releaseDC(HDC dc) {
  const std::lock_guard hold(desktop().lock);
  const Output* const output = desktop().output(dc);
  if (output && !output->window) desktop().outputs.erase(dc);
}

const void* rdw_pixels(HDC dc, int* width, int* height, int* pitch) {
  const DCPicture picture = pictureOf(dc).value_or(DCPicture{});
  if (width) *width = picture.width;
  if (height) *height = picture.height;
  if (pitch) *pitch = int(picture.pitch);
  return picture.pixels;
}

void rdw_provide(const char* module, const char* name, void (*function)(void)) {
  provideHostFunction(module, name, function);
}
