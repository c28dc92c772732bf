// Switches from the environment: the variable RD_NOBRANGE is the member `nobrange`.
#pragma once

#include <cstdint>

struct Settings {
  bool timing = false;
  int32_t stopwatch = 0;  // interval of the step-wise paint's stopwatch, 0 off
  bool benchtest = false;
  bool matchd11 = false;
  bool matchknv8 = false;
  bool nobrange = false;
  bool testpdf = false;
  bool testphong = false;
  bool testhdri = false;
  bool testmetergeom = false;
  bool testfreehand = false;
  bool monochrome = false;
  bool testbackdrop = false;
  bool rasterclip = false;  // also from the host's configuration
  bool showocclusion = false;
  int32_t d3dversion = 11;
  bool swrasterizer = false;
  bool swmetering = false;  // Kelvor measures the light also where a device paints
  bool swdevice = false;    // devices that are programs themselves may paint
  bool nosilhouette = false;
  bool noshader = false;    // the forward back end says that it has no pixel shaders
  int32_t glstats = 0;      // level of back-end diagnostics in the log
  int32_t updstats = 0;     // which reports on updates by devices are logged: 1 a long one, 2 a short one
  bool noupdquery = false;  // without times and counts of the device
  bool defaultlights = false;
  int32_t dlights = -1;
  float dtol = 2.0f;  // display tolerance in pixels

  bool compatible = false;  // asked for by rd_init
};

// Read once, by the first call.
const Settings& settings();
// Stays for the life of the process.
void setCompatible();
// The deferred back end needs no match with itself.
void forgetMatchD11();
