#include "frame/interface.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <exception>
#include <string_view>

#include "base/decimal_points.h"
#include "rendara/frame.h"

static void log(const char* call, const char* why) {
  ::rd_log("Rendara Error: %s left something out: %s\n", call, why);
}

// 12: not possible now. All others answer as if there was nothing.
static int32_t answerOf(const char* call) {
  constexpr int32_t notPossible = 12;
  constexpr std::string_view withStatus[] = {"rd_assignDC",
                                             "rd_assignPlot",
                                             "rd_attachViewlet",
                                             "rd_blankArea",
                                             "rd_calcLuminance",
                                             "rd_cloneView",
                                             "rd_copyBGRA",
                                             "rd_copyBuffer",
                                             "rd_copyHeal",
                                             "rd_copyImage32ToBands",
                                             "rd_copyImageTo",
                                             "rd_copyfRGB",
                                             "rd_defineGeometryTexture",
                                             "rd_init",
                                             "rd_paint",
                                             "rd_plotTile",
                                             "rd_readDepth",
                                             "rd_readHeal",
                                             "rd_readPixels",
                                             "rd_refresh",
                                             "rd_scroll",
                                             "rd_timedPaint",
                                             "rd_timedScroll",
                                             "rd_whiteOut",
                                             "rdi_beginPaint",
                                             "rdi_endPaint",
                                             "rdi_selectViewlet",
                                             "rdi_showProgress"};
  const auto begins = [=](std::string_view name) { return std::string_view(call).starts_with(name); };
  return std::ranges::any_of(withStatus, begins) ? notPossible : 0;
}

int32_t leaveOutRest(const char* call) noexcept {
  dropNewestGeometry();
  try {
    try {
      throw;
    } catch (const std::exception& why) { log(call, why.what()); } catch (...) {
      log(call, "a callback threw");
    }
  } catch (...) {}  // the log needs memory too
  return answerOf(call);
}

int32_t tellWhatWasLeftOut(const char* call) noexcept {
  try {
    log(call, std::bad_alloc().what());
  } catch (...) {}
  return answerOf(call);
}

namespace host {

// Arguments of any number cannot be handed on, their text can.
RD_HOST void rd_log(const char* format, ...) {
  const UsualFloats usual;
  const DecimalPoints points;
  char message[5120];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(message, sizeof message, format, arguments);
  va_end(arguments);
  ::rd_log("%s", message);
}

}  // namespace host
