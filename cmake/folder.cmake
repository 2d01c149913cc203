# folder(name SOURCES files... [USES folders and libraries...] [TESTS files...])
#
# Makes the object library `name` from one folder. Objects of an object library
# reach only those who name it, so each folder also records everything that it
# uses, directly or through others, and a program that uses a folder gets it all.
#
# All share a precompiled header. The sanitizers' builds do without, and so notice an
# #include that is missing.
function(folder name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES;TESTS" ${ARGN})
  add_library(${name} OBJECT ${ARG_SOURCES})
  target_link_libraries(${name} PUBLIC fmt::fmt Threads::Threads)
  target_precompile_headers(${name} REUSE_FROM headers)
  if(NOT CMAKE_DISABLE_PRECOMPILE_HEADERS)
    # The standard library silences these for itself, which a precompiled header forgets.
    target_compile_options(${name} PRIVATE
      -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread)
  endif()
  everything(all ${ARG_USES})
  foreach(lib ${all})
    target_include_directories(${name} PUBLIC
      $<TARGET_PROPERTY:${lib},INTERFACE_INCLUDE_DIRECTORIES>)
  endforeach()
  set_property(GLOBAL PROPERTY uses_${name} ${all})
  record(folder ${name} SOURCES ${ARG_SOURCES} USES ${all})
  if(ARG_TESTS)
    tests(${name} ${ARG_TESTS})
  endif()
endfunction()

# tests(folder files... [USES folders and libraries...] [DATA path])
#
# Each file becomes a program and a test of its own, run in a process of its own: a
# kernel starts once in a process. USES names what the tests need beside the folder.
# They find the file or folder at `path` by the macro TESTDATA.
#
# Their speed is not tested, so they are compiled quickly: with a precompiled header,
# and little optimisation. The folders that they test are the program's own.
#
# A name_peer_test.cpp compares with a program of others and gets the label `peer`.
function(tests folder)
  if(NOT TESTS)  # there is nothing to build them with
    return()
  endif()
  cmake_parse_arguments(ARG "" "DATA" "USES" ${ARGN})
  foreach(file ${ARG_UNPARSED_ARGUMENTS})
    get_filename_component(test ${file} NAME_WE)
    set(test ${folder}_${test})
    program(${test} SOURCES ${file} USES ${folder} ${ARG_USES} GTest::gtest_main)
    target_link_libraries(${test} PRIVATE test_options)
    target_precompile_headers(${test} REUSE_FROM test_headers)
    if(ARG_DATA)
      get_filename_component(path ${ARG_DATA} ABSOLUTE)
      target_compile_definitions(${test} PRIVATE TESTDATA="${path}")
    endif()
    add_test(NAME ${test} COMMAND ${test})
    set_tests_properties(${test} PROPERTIES TIMEOUT 600)  # the thread sanitizer is slow
    if(test MATCHES "_peer_test$")
      set_tests_properties(${test} PROPERTIES LABELS peer)
    endif()
  endforeach()
endfunction()

add_library(headers OBJECT ${CMAKE_CURRENT_LIST_DIR}/headers.cpp)
target_link_libraries(headers PRIVATE fmt::fmt Threads::Threads)
target_precompile_headers(headers PRIVATE ${CMAKE_CURRENT_LIST_DIR}/headers.h)

if(TESTS)
  add_library(test_options INTERFACE)
  target_compile_options(test_options INTERFACE $<$<CONFIG:Release>:-Og>)
  add_library(test_headers OBJECT ${CMAKE_CURRENT_LIST_DIR}/test_headers.cpp)
  target_link_libraries(test_headers PRIVATE test_options fmt::fmt GTest::gtest Threads::Threads)
  set_target_properties(test_headers PROPERTIES POSITION_INDEPENDENT_CODE OFF)
  target_compile_options(test_headers PRIVATE -fPIE)  # as programs are
  target_precompile_headers(test_headers PRIVATE ${CMAKE_CURRENT_LIST_DIR}/test_headers.h)
endif()

# program(name SOURCES files... USES folders and libraries...)
function(program name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  everything(all ${ARG_USES})
  target_link_libraries(${name} PRIVATE ${all} fmt::fmt Threads::Threads)
  record(program ${name} SOURCES ${ARG_SOURCES} USES ${all})
endfunction()

# everything(out names...): the names and all that they use, each once.
function(everything out)
  set(all ${ARGN})
  foreach(name ${ARGN})
    if(NOT TARGET ${name})
      message(FATAL_ERROR "There is no \"${name}\" yet: a folder uses only what stands before it")
    endif()
    get_property(more GLOBAL PROPERTY uses_${name})
    list(APPEND all ${more})
  endforeach()
  list(REMOVE_DUPLICATES all)
  set(${out} ${all} PARENT_SCOPE)
endfunction()

# record(kind name SOURCES files... USES names...): a line for cmake/includes_test.py.
function(record kind name)
  file(RELATIVE_PATH dir ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  list(JOIN ARGN " " words)
  set_property(GLOBAL APPEND PROPERTY records "${kind} ${name} ${dir} ${words}\n")
endfunction()
