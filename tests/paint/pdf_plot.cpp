#include "paint/pdf_plot.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "tests/support/bound_view.h"
#include "view/view.h"

namespace {

std::string readFile(const std::filesystem::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

class PdfPlot : public testing::Test {
 protected:
  const std::string path =
      (std::filesystem::temp_directory_path() / ("plot" + std::to_string(getpid()) + ".pdf")).string();
  ~PdfPlot() override {
    pdfPlotEnd();
    std::remove(path.c_str());
  }
  // What the callbacks write between header and trailer, with a white page.
  template <class Write>
  std::string page(Write write, RDView* view = nullptr) {
    EXPECT_EQ(pdfPlotBegin(path, 100, 50, 0xFFFFFF, view), 0);
    write(pdfPlotCallbacks());
    pdfPlotEnd();
    const std::string text = readFile(path);
    const size_t begin = text.find("stream\n") + 7;
    return text.substr(begin, text.find("endstream") - begin);
  }
};

TEST_F(PdfPlot, HasAHeaderAPageAndATrailer) {
  ASSERT_EQ(pdfPlotBegin(path, 100, 50, 0x0000FF, nullptr), 0);
  EXPECT_EQ(pdfPlotBegin(path, 1, 1, 0, nullptr), 1) << "one file at a time";
  pdfPlotEnd();
  const std::string text = readFile(path);
  EXPECT_TRUE(text.starts_with("%PDF-1.4\n1 0 obj\n"));
  EXPECT_TRUE(text.ends_with("/Root 1 0 R\n>>\n%%EOF\n"));
  EXPECT_NE(text.find("/MediaBox [0 0 100 50]"), std::string::npos);
  EXPECT_NE(text.find("    1 0 0 rg\n    0 0 100 50 re\n    f\n\n"), std::string::npos);
  EXPECT_EQ(pdfPlotBegin("/nowhere/plot.pdf", 1, 1, 0, nullptr), 2);
  pdfPlotCallbacks().popState();  // nothing is open: nothing happens
}

TEST_F(PdfPlot, WritesPaths) {
  const uint8_t ops[] = {'m', 'l', 'x', 'l', 'h', 'm', 'c', 'h'};
  const float points[] = {0, 0, 10, 0, 10, 5.5f, 1, 2, 3, 4, 5, 6, 7, 8};
  EXPECT_EQ(page([&](const ExportCallbacks& to) { to.polygons(8, ops, points, 7); }),
            "    % Poly Element ID = 7\n    0 0 m\n    10 0 l\n    10 5.5 l\n    h\n    f*\n"
            "    1 2 m\n    3 4 5 6 7 8 c\n    h\n    f*\n\n");
  EXPECT_EQ(page([&](const ExportCallbacks& to) {
              to.clip(2, ops, points, 1);
              to.popState();
              to.curves(2, ops, points, 2);
            }),
            "    % Clip Element ID = 1\n    q\n    0 0 m\n    10 0 l\n    W* n\n\n"
            "    % Pop graphics state\n    Q\n\n"
            "    % Curve Element ID = 2\n    0 0 m\n    10 0 l\n    S\n\n");
  const float extremes[] = {1234567, -0.00001f};
  EXPECT_EQ(page([&](const ExportCallbacks& to) { to.curves(1, ops, extremes, 2); }),
            "    % Curve Element ID = 2\n    1234567 -0.00001 m\n    S\n\n")
      << "no exponents";
}

TEST_F(PdfPlot, WritesLineStylesAsDashes) {
  const struct {
    uint32_t style;
    const char* dashes;
  } cases[] = {{0, "[] 0 d"},
               {0xF0F0F0F0, "[0 4 4 4 4 4 4 4 4 0] 0 d"},
               {0x55555555, "[1 1 1 1 1 1 1 1 1 1] 0 d"},
               {15, "[4 28] 0 d"},
               {0xFFFFFFFF, "[32 0] 0 d"}};
  for (const auto& [style, dashes] : cases)
    EXPECT_EQ(
        page([&](const ExportCallbacks& to) { to.symbology(0x0000FF, 0xFF0000, 3, style, 4, 5); }),
        std::string("    % PlotMat Call, extSymbID = 4, rendMatID = 5\n    1 0 0 RG\n    0 0 1 rg\n    3 w\n    ") +
            dashes + "\n\n");
}

TEST_F(PdfPlot, WritesRasterRowsOfTenPixels) {
  BoundView bound(40, 30);
  bound.paint();
  const double corner0[] = {5, 20}, corner1[] = {30, 18};
  const std::string text =
      page([&](const ExportCallbacks& to) { to.raster(corner0, corner1, 0, 0, 25, 2, 0, nullptr, 0, 3); }, bound.view);
  EXPECT_NE(text.find("    25 0 0 2 5 18 cm\n"), std::string::npos);
  EXPECT_NE(text.find("    %   - 10 pixels per line, 3 lines per row, rows separated by blank lines\n"),
            std::string::npos);
  std::string row;
  for (const int pixels : {10, 10, 5}) {
    row += "     ";
    for (int i = 0; i < pixels; ++i) row += " ffffff";
    row += "\n";
  }
  EXPECT_NE(text.find("    ID\n" + row + "\n" + row + "\n    >\n    EI\n"), std::string::npos);
}

}  // namespace
