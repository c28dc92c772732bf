// Writes an export paint as a one-page PDF file, for tests of the vector output.
#pragma once

#include <cstdint>
#include <string>

struct ExportCallbacks;
struct RDView;

// Starts a page with a background colour (red in the low byte). 0, 1 when a file is being written already, 2 when it
// cannot be opened. One file at a time; between begin and end it takes what the callbacks receive.
int32_t pdfPlotBegin(const std::string& path, float width, float height, uint32_t background, RDView* view);
void pdfPlotEnd();
// The callbacks that write into the open file.
ExportCallbacks pdfPlotCallbacks();
