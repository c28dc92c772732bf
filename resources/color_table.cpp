#include "resources/color_table.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <string_view>
#include <unordered_map>

#include "resources/definitions.h"

namespace {

struct CIFormats {
  std::mutex mutex;
  std::deque<CIFormat> all;                           // the first is named -1
  std::unordered_multimap<size_t, size_t> byColours;  // places of those with this hash
};

CIFormats& formats() {
  static auto& all = *new CIFormats;
  return all;
}

}  // namespace

ColorTable* findColorTable(uint32_t id) {
  ColorTable* table = definitions<ColorTable>().find(id);
  return table && table->defined ? table : nullptr;
}

int32_t defineCIFormat(int32_t kind, int32_t count, const uint32_t* colors) {
  if (!colors || !((kind == 2 && count == 2) || (kind == 1 && count >= 2 && count <= 256))) return 0;
  CIFormat format;
  format.kind = kind;
  format.minOpacity = 255;
  for (const uint32_t* c = colors; c != colors + count; ++c) {
    const uint32_t opacity = 255 - (*c >> 24);
    format.minOpacity = std::min(format.minOpacity, opacity);
    format.maxOpacity = std::max(format.maxOpacity, opacity);
    if (opacity != 0 && opacity != 255) format.binaryOpacity = false;
    format.colors.push_back(opacity << 24 | (*c & 255) << 16 | (*c & 0xFF00) | (*c >> 16 & 255));
  }
  std::lock_guard guard(formats().mutex);
  std::deque<CIFormat>& all = formats().all;
  const std::string_view bytes(reinterpret_cast<const char*>(format.colors.data()), 4 * format.colors.size());
  const size_t hash = std::hash<std::string_view>()(bytes);
  const auto [first, last] = formats().byColours.equal_range(hash);
  const auto found = std::find_if(first, last, [&](const auto& known) { return all[known.second] == format; });
  if (found != last) return -int32_t(found->second + 1);
  all.push_back(std::move(format));
  formats().byColours.emplace(hash, all.size() - 1);
  return -int32_t(all.size());
}

const CIFormat* findCIFormat(int32_t index) {
  std::lock_guard guard(formats().mutex);
  const size_t place = index < 0 ? size_t(-(int64_t(index) + 1)) : SIZE_MAX;
  return place < formats().all.size() ? &formats().all[place] : nullptr;
}

void deleteCIFormats() {
  std::lock_guard guard(formats().mutex);
  formats().all.clear();
  formats().byColours.clear();
}
