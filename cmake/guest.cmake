# guest_program(name sources...)
#
# Makes the ARM executable `name` in the current binary folder, from these sources
# and GUEST_LIB. Whoever uses the file names it among its dependencies.
#
# The flags give code that the guest's processor executes; check.py makes sure.
# Without the cross compiler GUEST_CXX is not set: then do not call it.
find_program(GUEST_CXX arm-none-eabi-g++)
find_program(GUEST_OBJCOPY arm-none-eabi-objcopy)
find_package(Python3 COMPONENTS Interpreter)

set(guest_dir ${CMAKE_SOURCE_DIR}/guest)
set(guest_flags
  -std=c++20 -Os -Wall -Wextra -Wno-missing-field-initializers -Wno-psabi
  -I${CMAKE_SOURCE_DIR} -include ${guest_dir}/lib/vfp.h
  -marm -march=armv5te+fp -mfloat-abi=softfp -fno-auto-inc-dec
  -ffp-contract=off -fno-math-errno -fno-tree-loop-distribute-patterns
  -fno-exceptions -fno-rtti -fno-threadsafe-statics
  -ffunction-sections -fdata-sections)
if(CMAKE_COMPILE_WARNING_AS_ERROR)
  list(APPEND guest_flags -Werror)
endif()

# guest_objects(out sources...): compiles the sources.
function(guest_objects out)
  foreach(source ${ARGN})
    get_filename_component(path ${source} ABSOLUTE)
    set(object ${CMAKE_CURRENT_BINARY_DIR}/${source}.o)
    get_filename_component(dir ${object} DIRECTORY)
    file(MAKE_DIRECTORY ${dir})
    add_custom_command(OUTPUT ${object}
      COMMAND ${CMAKE_CXX_COMPILER_LAUNCHER} ${GUEST_CXX} ${guest_flags}
              -MD -MF ${object}.d -c ${path} -o ${object}
      DEPENDS ${path} DEPFILE ${object}.d VERBATIM)
    list(APPEND objects ${object})
  endforeach()
  set(${out} ${objects} PARENT_SCOPE)
endfunction()

function(guest_program name)
  guest_objects(objects ${ARGN})
  set(file ${CMAKE_CURRENT_BINARY_DIR}/${name})
  add_custom_command(OUTPUT ${file}
    COMMAND ${GUEST_CXX} ${guest_flags} -nostdlib -static
            -Wl,--gc-sections,-T,${guest_dir}/lib/guest.ld ${objects} ${GUEST_LIB} -lgcc -o ${file}.elf
    COMMAND ${Python3_EXECUTABLE} ${guest_dir}/check.py ${file}.elf
    COMMAND ${GUEST_OBJCOPY} -O binary ${file}.elf ${file}
    DEPENDS guest_lib ${objects} ${GUEST_LIB} ${guest_dir}/lib/guest.ld ${guest_dir}/check.py
    VERBATIM)
endfunction()

# guest_programs(target): the host's program `target`, a test, loads those of tests/guest.
function(guest_programs target)
  if(TESTS)
    add_dependencies(${target} guest_tests)
    target_compile_definitions(${target} PRIVATE GUEST_PROGRAMS="${CMAKE_BINARY_DIR}/tests/guest")
  endif()
endfunction()
