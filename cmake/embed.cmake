# embed(out function file)
#
# Makes a source file, whose name it puts into `out`, that holds the bytes of `file`
# and gives them by `std::span<const uint8_t> function()`. Its user declares that.
function(embed out function file)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${function}.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
#include <cstdint>
#include <span>

asm(R"(
  .section .rodata
@function@_begin:
  .incbin "@file@"
@function@_end:
  .byte 0
  .text
)");
extern const uint8_t begin[] asm("@function@_begin"), end[] asm("@function@_end");

std::span<const uint8_t> @function@();
std::span<const uint8_t> @function@() { return {begin, end}; }
]])
  set_source_files_properties(${source} PROPERTIES
    OBJECT_DEPENDS ${file} SKIP_PRECOMPILE_HEADERS ON)
  set(${out} ${source} PARENT_SCOPE)
endfunction()
