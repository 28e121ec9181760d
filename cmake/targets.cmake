# Each folder is one library. The library of "base/core" is called "base_core":
#
#   tarvel_library(SOURCES a.cc b.cc DEPS base_core OpenSSL::Crypto)
#   tarvel_test(SOURCES a_test.cc DEPS testing_child)
#
# A library that consists only of headers has no SOURCES. Further libraries and tests in the same
# folder need a NAME.

function(tarvel_folder_target out)
  file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "_" name "${name}")
  set(${out} ${name} PARENT_SCOPE)
endfunction()

function(tarvel_library)
  cmake_parse_arguments(ARG "" "NAME" "SOURCES;DEPS" ${ARGN})
  if(NOT ARG_NAME)
    tarvel_folder_target(ARG_NAME)
  endif()
  if(ARG_SOURCES)
    add_library(${ARG_NAME} STATIC ${ARG_SOURCES})
    target_link_libraries(${ARG_NAME} PUBLIC ${ARG_DEPS} Threads::Threads)
  else()
    add_library(${ARG_NAME} INTERFACE)
    target_link_libraries(${ARG_NAME} INTERFACE ${ARG_DEPS} Threads::Threads)
  endif()
endfunction()

set(sanitizer_sources)
if(TARVEL_SANITIZE STREQUAL "thread")
  set(sanitizer_sources ${CMAKE_SOURCE_DIR}/cmake/thread_sanitizer.cc)
endif()

function(tarvel_program name)
  cmake_parse_arguments(ARG "" "" "SOURCES;DEPS" ${ARGN})
  add_executable(${name} ${ARG_SOURCES} ${sanitizer_sources})
  target_link_libraries(${name} PRIVATE ${ARG_DEPS})
endfunction()

# Declares a folder's test program. It is linked with the folder's library, if there is one, and
# with the main function that all tests share. SLOW tests start before the others.
function(tarvel_test)
  cmake_parse_arguments(ARG "SLOW" "NAME" "SOURCES;DEPS" ${ARGN})
  tarvel_folder_target(folder)
  if(NOT ARG_NAME)
    set(ARG_NAME ${folder}_test)
  endif()
  if(TARGET ${folder})
    get_target_property(type ${folder} TYPE)
    if(NOT type STREQUAL "EXECUTABLE")
      list(PREPEND ARG_DEPS ${folder})
    endif()
  endif()
  # This is only for tests that hang. On a busy machine, a test can take many times as long as
  # usual.
  set(timeout 3600)
  add_executable(${ARG_NAME} ${ARG_SOURCES} ${sanitizer_sources})
  target_link_libraries(${ARG_NAME} PRIVATE ${ARG_DEPS} testing_main)
  if(NOT ARG_SLOW)
    add_test(NAME ${ARG_NAME} COMMAND ${ARG_NAME})
    set_tests_properties(${ARG_NAME} PROPERTIES TIMEOUT ${timeout})
    return()
  endif()
  # Slow tests start first, and in two halves that run at the same time. Otherwise they would still
  # be running when all other tests have ended.
  foreach(half 0 1)
    add_test(NAME ${ARG_NAME}_${half} COMMAND ${ARG_NAME})
    set_tests_properties(${ARG_NAME}_${half} PROPERTIES TIMEOUT ${timeout} COST 1000
      ENVIRONMENT "GTEST_TOTAL_SHARDS=2;GTEST_SHARD_INDEX=${half}")
  endforeach()
endfunction()

# Declares the benchmark that `tools/bench NAME` builds and runs. It isn't part of the default
# build. The target "benchmarks" builds all benchmarks.
add_custom_target(benchmarks)
function(tarvel_bench name)
  cmake_parse_arguments(ARG "" "" "SOURCES;DEPS" ${ARGN})
  add_executable(bench_${name} EXCLUDE_FROM_ALL ${ARG_SOURCES})
  target_link_libraries(bench_${name} PRIVATE ${ARG_DEPS} testing_bench)
  add_dependencies(benchmarks bench_${name})
endfunction()
