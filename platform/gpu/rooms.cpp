#include "platform/gpu/rooms.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace gpu {
namespace {

constexpr uint32_t roomSize = 8 << 20, alignment = 256;  // no device asks for more
constexpr uint64_t mostUnderWay = 256 << 20;             // then the GPU has to catch up
constexpr uint64_t keptFrames = 100;

}  // namespace

bool Rooms::start() {
  all.push_back(Room::make(core, zeroBytes));
  if (all[0].data) std::memset(all[0].data, 0, zeroBytes);
  return all[0].data;
}

void Rooms::end() {
  for (Room& room : all) room.drop(core);
}

Slice Rooms::lend(size_t bytes, Until until) {
  if (bytes > 1u << 30 || !core.allows(0)) return {};
  const uint32_t size = (std::max(uint32_t(bytes), 1u) + alignment - 1) / alignment * alignment;
  const auto fits = [&](const Room& room) { return room.data && room.size - room.used >= size; };
  uint32_t& index = open[size_t(until)];
  if (!index || !fits(all[index])) {
    index = 0;
    uint64_t underWay = 0, oldest = ~uint64_t(0);
    for (uint32_t i = 1; i < all.size() && !index; ++i) {
      Room& room = all[i];
      if (room.size < size || room.given < room.used || i == open[0] || i == open[1]) continue;
      if (core.isThrough(room.until)) {
        room.empty();
        index = i;
      } else {
        underWay += room.size;
        oldest = std::min(oldest, room.until);
      }
    }
    all.reserve(all.size() + 1);  // before there is a buffer that needs the place
    Room made;
    if (!index && underWay < mostUnderWay) made = Room::make(core, std::max(roomSize, size));
    if (made.data) {
      const auto place = std::find_if(all.begin() + 1, all.end(), [](const Room& room) { return !room.data; });
      index = uint32_t(place - all.begin());
      if (place == all.end())
        all.push_back(std::move(made));
      else
        *place = std::move(made);
    } else if (!index) {
      if (!underWay || !core.wait(oldest)) return {};
      return lend(bytes, until);
    }
  }
  Room& room = all[index];
  room.lentUntil = until;
  room.frame = frame;
  const Slice slice{room.data + room.used, index, room.used, uint32_t(bytes)};
  room.used += size;
  if (core.provoked.patternedMemory) std::memset(slice.data, 0xA5, size);
  return slice;
}

bool Rooms::isLent(const Slice& slice) const {
  if (slice.buffer >= all.size()) return false;
  const Room& room = all[slice.buffer];
  return slice.offset >= room.given && slice.offset <= room.used && slice.size <= room.used - slice.offset;
}

void Rooms::flushed() {
  for (Room& room : all) {
    if (room.given == room.used) continue;
    room.until = core.submitted;
    if (room.lentUntil == Until::Flush) room.given = room.used;
  }
}

void Rooms::frameEnded() {
  ++frame;
  for (uint32_t i = 1; i < all.size(); ++i) {
    Room& room = all[i];
    room.given = room.used;
    if (!room.data || room.frame + keptFrames > frame || !core.isThrough(room.until)) continue;
    room.drop(core);
    for (uint32_t& index : open)
      if (index == i) index = 0;
  }
}

}  // namespace gpu
