/* The few functions of libpng that the example and the tests call, made with what Windows has: Debian's toolchain for
   it comes without that library. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { PNG_IMAGE_VERSION = 1, PNG_FORMAT_BGR = 3, PNG_FORMAT_BGRA = 4 }; /* bytes a pixel */

typedef struct {
  uint32_t version, width, height, format;
  void* opaque; /* the bitmap that is being read */
} png_image;

int png_image_write_to_file(png_image* image, const char* path, int to_8_bit, const void* pixels, int32_t pitch,
                            const void* colours);
int png_image_begin_read_from_file(png_image* image, const char* path);
int png_image_finish_read(png_image* image, const void* background, void* pixels, int32_t pitch, void* colours);

#ifdef __cplusplus
}
#endif
