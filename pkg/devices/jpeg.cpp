// Photos come as pixels and go to the guests as JPEG files.
//
// The library reports an error by a call that must not return, so it jumps back. Nothing
// between the jump and its target has a destructor.

#include <csetjmp>
#include <cstdio>
#include <cstdlib>

#include "pkg/devices/devices.h"

#include <jpeglib.h>  // needs <cstdio> before it

namespace devices {
namespace {

struct Failure : jpeg_error_mgr {
  jmp_buf back;
  char text[JMSG_LENGTH_MAX];
};

void fail(j_common_ptr c) {
  auto* failure = static_cast<Failure*>(c->err);
  failure->format_message(c, failure->text);
  longjmp(failure->back, 1);
}

struct Encoded {
  unsigned char* bytes = nullptr;  // malloc's
  unsigned long size = 0;
};

bool encode(const runtime::Picture& picture, int quality, Encoded& out, Failure& failure) {
  jpeg_compress_struct c;
  c.err = jpeg_std_error(&failure);
  failure.error_exit = fail;
  jpeg_create_compress(&c);
  if (setjmp(failure.back)) {
    jpeg_destroy_compress(&c);
    return false;
  }
  jpeg_mem_dest(&c, &out.bytes, &out.size);
  c.image_width = picture.Width;
  c.image_height = picture.Height;
  c.input_components = 4;
  c.in_color_space = JCS_EXT_RGBA;
  jpeg_set_defaults(&c);
  jpeg_set_quality(&c, quality, TRUE);
  jpeg_start_compress(&c, TRUE);
  while (c.next_scanline < c.image_height) {
    const char* row = picture.Pixels.data() + size_t(c.next_scanline) * picture.Width * 4;
    JSAMPROW rows[] = {reinterpret_cast<JSAMPROW>(const_cast<char*>(row))};
    jpeg_write_scanlines(&c, rows, 1);
  }
  jpeg_finish_compress(&c);
  jpeg_destroy_compress(&c);
  return true;
}

}  // namespace

base::Result<std::string> JPEG(const runtime::Picture& picture, int quality) {
  Failure failure;
  Encoded out;
  const bool done = encode(picture, quality, out, failure);
  const std::unique_ptr<unsigned char, decltype(&free)> owned(out.bytes, free);
  if (!done) return base::Err(failure.text);
  return std::string(reinterpret_cast<char*>(out.bytes), out.size);
}

}  // namespace devices
