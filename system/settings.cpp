// Reads the environment.

#include "system/settings.h"

#include <algorithm>
#include <cstdio>
#include <variant>

#include "base/decimal_points.h"
#include "platform/environment.h"
#include "platform/floats.h"
#include "platform/os.h"
#include "system/startup.h"

namespace {

struct Variable {
  const char* name;
  std::variant<bool Settings::*, int32_t Settings::*, float Settings::*> member;
  float unreadable = 0;  // a number's value when the text is none
};

// Flags are on when the variable exists, whatever its value.
constexpr Variable variables[] = {
    {"RD_TIMING", &Settings::timing},
    {"RD_STOPWATCH", &Settings::stopwatch, 1},
    {"RD_BENCHTEST", &Settings::benchtest},
    {"RD_MATCHD11", &Settings::matchd11},
    {"RD_MATCHKNV8", &Settings::matchknv8},
    {"RD_NOBRANGE", &Settings::nobrange},
    {"RD_TESTPDF", &Settings::testpdf},
    {"RD_TESTPHONG", &Settings::testphong},
    {"RD_TESTHDRI", &Settings::testhdri},
    {"RD_TESTMETERGEOM", &Settings::testmetergeom},
    {"RD_TESTFREEHAND", &Settings::testfreehand},
    {"RD_MONOCHROME", &Settings::monochrome},
    {"RD_TESTBACKDROP", &Settings::testbackdrop},
    {"RD_RASTERCLIP", &Settings::rasterclip},
    {"RD_SHOWOCCLUSION", &Settings::showocclusion},
    {"RD_D3DVERSION", &Settings::d3dversion, 11},
    {"RD_SWRASTERIZER", &Settings::swrasterizer},
    {"RD_SWDEVICE", &Settings::swdevice},
    {"RD_SWMETERING", &Settings::swmetering},
    {"RD_NOSILHOUETTE", &Settings::nosilhouette},
    {"RD_NOSHADER", &Settings::noshader},
    {"RD_GLSTATS", &Settings::glstats, 1},
    {"RD_UPDSTATS", &Settings::updstats},
    {"RD_NOUPDQUERY", &Settings::noupdquery},
    {"RD_DEFAULTLIGHTS", &Settings::defaultlights},
    {"RD_DLIGHTS", &Settings::dlights, -1},
    {"RD_DTOL", &Settings::dtol, 1},
};

struct Reader {
  Settings& settings;
  const char* text;
  float unreadable;

  void operator()(bool Settings::*member) const { settings.*member = true; }
  void operator()(int32_t Settings::*member) const {
    int value = 0;
    settings.*member = std::sscanf(text, "%d", &value) == 1 ? value : int32_t(unreadable);
  }
  void operator()(float Settings::*member) const {
    float value = 0;
    settings.*member = std::sscanf(text, "%f", &value) == 1 ? value : unreadable;
  }
};

bool hostAsksForRasterClip() {
  using CopyVariable = int(char16_t*, int, const char16_t*);
  CopyVariable* const copy = findHostFunction<CopyVariable>("corvale.dll", "cvlSystem_copyCfgVar");
  char16_t value[8] = {};
  return copy && callHost(copy, value, 8, u"RD_RASTERCLIP") == 0 && value[0];
}

Settings readEnvironment() {
  const DecimalPoints points;
  Settings settings;
  for (const Variable& variable : variables)
    if (const auto text = environmentVariable(variable.name))
      std::visit(Reader{settings, text->c_str(), variable.unreadable}, variable.member);
  if (environmentVariable("RD_STOPWATCH")) settings.stopwatch = std::max(settings.stopwatch, 1);
  settings.dlights = std::max(settings.dlights, -1);
  settings.dtol = settings.dtol > 1 ? settings.dtol : 1;  // also for NaN
  if (!settings.rasterclip && startUp().hostIntegration) settings.rasterclip = hostAsksForRasterClip();
  return settings;
}

Settings& environment() {
  static Settings settings = readEnvironment();
  return settings;
}

}  // namespace

const Settings& settings() { return environment(); }
void setCompatible() { environment().compatible = true; }
void forgetMatchD11() { environment().matchd11 = false; }
