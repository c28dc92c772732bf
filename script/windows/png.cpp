#include "png.h"

#include <windows.h>
// After it.
#include <gdiplus.h>

#include <algorithm>
#include <cstddef>
#include <memory>
#include <string>

namespace {

std::wstring wide(const char* path) {
  std::wstring text(size_t(MultiByteToWideChar(CP_UTF8, 0, path, -1, nullptr, 0)), 0);
  MultiByteToWideChar(CP_UTF8, 0, path, -1, text.data(), int(text.size()));
  return text;
}

// Stays to the end of the process.
void start() {
  [[maybe_unused]] static const ULONG_PTR session = [] {
    const Gdiplus::GdiplusStartupInput input;
    ULONG_PTR token = 0;
    Gdiplus::GdiplusStartup(&token, &input, nullptr);
    return token;
  }();
}

}  // namespace

int png_image_write_to_file(png_image* image, const char* path, int, const void* pixels, int32_t, const void*) {
  start();
  const int width = int(image->width), height = int(image->height);
  Gdiplus::Bitmap bitmap(width, height, PixelFormat24bppRGB);
  const Gdiplus::Rect all(0, 0, width, height);
  Gdiplus::BitmapData rows;
  if (bitmap.LockBits(&all, Gdiplus::ImageLockModeWrite, PixelFormat24bppRGB, &rows) != Gdiplus::Ok) return 0;
  const size_t row = size_t(width) * 3;
  for (int y = 0; y < height; ++y)
    std::copy_n(static_cast<const std::byte*>(pixels) + size_t(y) * row, row,
                static_cast<std::byte*>(rows.Scan0) + ptrdiff_t(y) * rows.Stride);
  bitmap.UnlockBits(&rows);
  constexpr CLSID png{0x557CF406, 0x1A04, 0x11D3, {0x9A, 0x73, 0x00, 0x00, 0xF8, 0x1E, 0xF3, 0x2E}};
  return bitmap.Save(wide(path).c_str(), &png, nullptr) == Gdiplus::Ok;
}

int png_image_begin_read_from_file(png_image* image, const char* path) {
  start();
  auto bitmap = std::make_unique<Gdiplus::Bitmap>(wide(path).c_str());
  if (bitmap->GetLastStatus() != Gdiplus::Ok) return 0;
  image->width = bitmap->GetWidth(), image->height = bitmap->GetHeight();
  image->opaque = bitmap.release();
  return 1;
}

int png_image_finish_read(png_image* image, const void*, void* pixels, int32_t, void*) {
  const std::unique_ptr<Gdiplus::Bitmap> bitmap(static_cast<Gdiplus::Bitmap*>(image->opaque));
  const Gdiplus::Rect all(0, 0, int(image->width), int(image->height));
  Gdiplus::BitmapData rows;
  rows.Width = image->width, rows.Height = image->height, rows.PixelFormat = PixelFormat32bppARGB;
  rows.Stride = INT(image->width * 4), rows.Scan0 = pixels;
  constexpr UINT how = Gdiplus::ImageLockModeRead | Gdiplus::ImageLockModeUserInputBuf;
  if (bitmap->LockBits(&all, how, PixelFormat32bppARGB, &rows) != Gdiplus::Ok) return 0;
  bitmap->UnlockBits(&rows);
  return 1;
}
