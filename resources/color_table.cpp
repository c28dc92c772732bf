#include "resources/color_table.h"

#include <algorithm>
#include <deque>
#include <mutex>

#include "resources/definitions.h"

namespace {

struct CIFormats {
  std::mutex mutex;
  std::deque<CIFormat> all;  // the first is named -1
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
  const auto found = std::find(all.begin(), all.end(), format);
  const auto index = found - all.begin();
  if (found == all.end()) all.push_back(std::move(format));
  return -int32_t(index + 1);
}

const CIFormat* findCIFormat(int32_t index) {
  std::lock_guard guard(formats().mutex);
  const size_t place = index < 0 ? size_t(-(int64_t(index) + 1)) : SIZE_MAX;
  return place < formats().all.size() ? &formats().all[place] : nullptr;
}

void deleteCIFormats() {
  std::lock_guard guard(formats().mutex);
  formats().all.clear();
}
