#include "paint/pdf_plot.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "base/lasting.h"
#include "draw/render_state.h"
#include "platform/file.h"
#include "rendara/view.h"
#include "system/log.h"

namespace {

struct Closer {
  void operator()(std::FILE* file) const { std::fclose(file); }
};

struct Writer {
  std::unique_ptr<std::FILE, Closer> file;
  std::string path;
  RDView* view;
};

Lasting<std::unique_ptr<Writer>> lastingWriter;
std::unique_ptr<Writer>& writer = lastingWriter.value;

RD_PRINTF(1, 2) void put(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(writer->file.get(), format, arguments);
  va_end(arguments);
}

// A line of the page description: indented by four spaces.
RD_PRINTF(1, 2) void line(const char* format, ...) {
  std::fputs("    ", writer->file.get());
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(writer->file.get(), format, arguments);
  va_end(arguments);
}

// A number as files have it: with a decimal point in every country, and without an exponent.
struct Number {
  char text[64] = {};
  explicit Number(double value) { std::to_chars(text, std::end(text) - 1, float(value), std::chars_format::fixed); }
};

// Numbers and what is done with them.
void line(std::initializer_list<double> numbers, const char* operation) {
  put("   ");
  for (const double number : numbers) put(" %s", Number(number).text);
  put(" %s\n", operation);
}

void putColour(uint32_t colour, const char* operation) {
  line({(colour & 255) / 255.0, (colour >> 8 & 255) / 255.0, (colour >> 16 & 255) / 255.0}, operation);
}

enum class Path { Stroke, Fill, Clip };

template <Path kind>
void putPath(int32_t count, const uint8_t* ops, const float* points, int32_t id) {
  if (!writer) return;
  constexpr const char* names[] = {"Curve", "Poly", "Clip"};
  constexpr const char* closings[] = {"S", "f*", "W* n"};
  line("%% %s Element ID = %d\n", names[int(kind)], id);
  if (kind == Path::Clip) line("q\n");
  for (int32_t i = 0; i < count; ++i) {
    switch (ops[i]) {
      case 'm':
      case 'l':
        line({points[0], points[1]}, ops[i] == 'm' ? "m" : "l");
        points += 2;
        break;
      case 'c':
        line({points[0], points[1], points[2], points[3], points[4], points[5]}, "c");
        points += 6;
        break;
      case 'h':
        line("h\n");
        if (kind == Path::Fill && i + 1 < count) line("f*\n");  // each closed polygon is filled on its own
        break;
    }
  }
  line("%s\n", closings[int(kind)]);
  put("\n");
}

void putMaterial(uint32_t stroke, uint32_t fill, int32_t width, uint32_t style, int32_t extendedId,
                 int32_t materialId) {
  if (!writer) return;
  line("%% PlotMat Call, extSymbID = %d, rendMatID = %d\n", extendedId, materialId);
  putColour(stroke, "RG");
  putColour(fill, "rg");
  line("%d w\n", width);
  if (style == 0) {
    line("[] 0 d\n");
  } else {
    // Lengths of the runs of equal bits, the first one of set bits; a dash array takes 10 numbers.
    line("[");
    uint32_t current = 1;
    int written = 0, run = 0;
    for (int bit = 0; bit < 32; ++bit, ++run) {
      if ((style >> bit & 1) == current) continue;
      if (written == 9) break;
      put("%d ", run);
      ++written;
      run = 0;
      current ^= 1;
    }
    // With an odd count dashes and gaps would change places in every other cycle.
    put(written % 2 == 0 ? "%d 0] 0 d\n" : "%d] 0 d\n", run);
  }
  put("\n");
}

void putRaster(const double* corner0, const double* corner1, int32_t x, int32_t y, int32_t width, int32_t height,
               uint32_t, const void*, double, int32_t id) {
  if (!writer) return;
  line("%% Raster Element ID = %d\n", id);
  width = std::max(width, 0), height = std::max(height, 0);
  const size_t size = size_t(width) * size_t(height);
  std::vector<uint8_t> planes;
  try {
    planes.resize(size * 3);
  } catch (const std::exception&) {
    line("%% -- Error allocating memory - can't place image\n\n");
    return;
  }
  uint8_t* const red = planes.data();
  if (const int32_t error =
          rd_copyImageToBands(writer->view, x, y, 1, width, 1, width, height, red, red + size, red + 2 * size))
    line("%% -- Error %d calling rd_copyImageToBands - using unitialized data\n", error);
  line("q\n");
  line({corner1[0] - corner0[0], 0, 0, corner0[1] - corner1[1], corner0[0], corner1[1]}, "cm");
  line("BI\n");
  line("    /W %d\n", width);
  line("    /H %d\n", height);
  line("    /CS /RGB\n");
  line("    /BPC 8\n");
  line("    /F [/AHx]\n");
  line("    /I false   %% change to true for interpolate\n");
  constexpr int32_t perLine = 10;
  line("%% Start Image data - %d x %d pixels - RGB hex\n", width, height);
  line("%%   - %d pixels per line, %d lines per row, rows separated by blank lines\n", perLine, (width + 9) / perLine);
  line("ID\n");
  for (size_t row = 0; row < size_t(height); ++row) {
    for (int32_t column = 0; column < width; column += perLine) {
      line(" ");
      const size_t end = row * size_t(width) + size_t(std::min(column + perLine, width));
      for (size_t i = row * size_t(width) + size_t(column); i < end; ++i)
        put(" %.2x%.2x%.2x", red[i], red[size + i], red[2 * size + i]);
      put("\n");
    }
    put("\n");
  }
  line(">\n");
  line("EI\n");
  line("%% End Image data\n");
  line("Q\n\n");
}

}  // namespace

int32_t pdfPlotBegin(const std::string& path, float width, float height, uint32_t background, RDView* view) {
  if (writer) return 1;
  std::unique_ptr<std::FILE, Closer> file(createFile(path));
  if (!file) {
    rd_log("Rendara Error: cannot open %s: %s\n", path.c_str(), std::strerror(errno));
    return 2;
  }
  writer = std::make_unique<Writer>(std::move(file), path, view);
  put("%%PDF-1.4\n1 0 obj\n<< /Type /Catalog\n/Outlines 2 0 R\n/Pages 3 0 R\n>>\nendobj\n"
      "2 0 obj\n<< /Type /Outlines\n/Count 0\n>>\nendobj\n"
      "3 0 obj\n<< /Type /Pages\n/Kids [4 0 R]\n/Count 1\n>>\nendobj\n"
      "4 0 obj\n<< /Type /Page\n/Parent 3 0 R\n/MediaBox [0 0 %s %s]\n/Contents 5 0 R\n"
      "/Resources << /ProcSet 6 0 R >>\n>>\nendobj\n"
      "5 0 obj\n<<  >>\nstream\n",
      Number(width).text, Number(height).text);
  if ((background & 0xFFFFFF) != 0xFFFFFF) {
    line("%% Draw Rectangle for Background Color\n");
    putColour(background, "rg");
    line({0, 0, width, height}, "re");
    line("f\n\n");
  }
  return 0;
}

void pdfPlotEnd() {
  if (!writer) return;
  put("endstream\nendobj\n6 0 obj\n[/PDF]\nendobj\ntrailer\n<< /Size 0\n/Root 1 0 R\n>>\n%%%%EOF\n");
  const bool failed = std::ferror(writer->file.get()) != 0;
  if (std::fclose(writer->file.release()) != 0 || failed)
    rd_log("Rendara Error: cannot write %s\n", writer->path.c_str());
  writer.reset();
}

ExportCallbacks pdfPlotCallbacks() {
  ExportCallbacks callbacks;
  callbacks.flags = 2;
  callbacks.clip.function = putPath<Path::Clip>;
  callbacks.popState.function = [] {
    if (!writer) return;
    line("%% Pop graphics state\n");
    line("Q\n\n");
  };
  callbacks.symbology.function = putMaterial;
  callbacks.curves.function = callbacks.curves2.function = putPath<Path::Stroke>;
  callbacks.polygons.function = callbacks.polygons2.function = putPath<Path::Fill>;
  callbacks.text.function = [](int32_t font, const uint16_t*, int32_t, const uint16_t*, const float*, const float*,
                               const float*, const uint8_t*, int32_t id) -> int32_t {
    if (writer) line("%% Text Element ID = %d, fontID = %d\n\n", id, font);
    return 1;
  };
  callbacks.mesh.function = [](uintptr_t, uintptr_t, uintptr_t, uintptr_t, int32_t id) {
    if (writer) line("%% Mesh Element ID = %d\n\n", id);
  };
  callbacks.raster.function = putRaster;
  return callbacks;
}
