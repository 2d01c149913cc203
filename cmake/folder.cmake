# folder(name SOURCES files... [USES folders and libraries...] [TESTS files...])
#
# Makes the object library `name` from one folder. Objects of an object library
# reach only those who name it, so each folder also records everything that it
# uses, directly or through others, and a program that uses a folder gets it all.
#
# Each file of TESTS becomes a program and a test of its own, run in a process
# of its own: a kernel starts once in a process.
function(folder name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES;TESTS" ${ARGN})
  add_library(${name} OBJECT ${ARG_SOURCES})
  target_link_libraries(${name} PUBLIC fmt::fmt Threads::Threads)
  everything(all ${ARG_USES})
  foreach(lib ${all})
    if(TARGET ${lib})
      target_include_directories(${name} PUBLIC $<TARGET_PROPERTY:${lib},INTERFACE_INCLUDE_DIRECTORIES>)
    endif()
  endforeach()
  set_property(GLOBAL PROPERTY uses_${name} ${all})
  foreach(file ${ARG_TESTS})
    get_filename_component(test ${file} NAME_WE)
    program(${name}_${test} SOURCES ${file} USES ${name} GTest::gtest_main)
    add_test(NAME ${name}_${test} COMMAND ${name}_${test})
    set_tests_properties(${name}_${test} PROPERTIES TIMEOUT 120)
  endforeach()
endfunction()

# program(name SOURCES files... USES folders and libraries...)
function(program name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  everything(all ${ARG_USES})
  target_link_libraries(${name} PRIVATE ${all} fmt::fmt Threads::Threads)
endfunction()

# everything(out names...): the names and all that they use, each once.
function(everything out)
  set(all ${ARGN})
  foreach(name ${ARGN})
    get_property(more GLOBAL PROPERTY uses_${name})
    list(APPEND all ${more})
  endforeach()
  list(REMOVE_DUPLICATES all)
  set(${out} ${all} PARENT_SCOPE)
endfunction()
