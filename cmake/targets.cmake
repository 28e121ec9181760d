# One folder is one library, named after it with "_" for "/":
#
#   tarvel_library(SOURCES a.cc b.cc DEPS base_core OpenSSL::Crypto)
#   tarvel_test(SOURCES a_test.cc DEPS testing_child)
#
# A header-only library lists no sources. A folder may have a further library or test by
# giving NAME.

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

# One test program per folder, linked with the folder's library, if any, and the tests' main.
# Those that are SLOW start first, so that the others run beside them.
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
  # Ends only what hangs: a busy machine takes many times as long as a quiet one.
  set(timeout 3600)
  add_executable(${ARG_NAME} ${ARG_SOURCES} ${sanitizer_sources})
  target_link_libraries(${ARG_NAME} PRIVATE ${ARG_DEPS} testing_main)
  if(NOT ARG_SLOW)
    add_test(NAME ${ARG_NAME} COMMAND ${ARG_NAME})
    set_tests_properties(${ARG_NAME} PROPERTIES TIMEOUT ${timeout})
    return()
  endif()
  # These come first, and in two halves, or everything else would wait for them.
  foreach(half 0 1)
    add_test(NAME ${ARG_NAME}_${half} COMMAND ${ARG_NAME})
    set_tests_properties(${ARG_NAME}_${half} PROPERTIES TIMEOUT ${timeout} COST 1000
      ENVIRONMENT "GTEST_TOTAL_SHARDS=2;GTEST_SHARD_INDEX=${half}")
  endforeach()
endfunction()

# A benchmark that `tools/bench NAME` runs: BENCH_NAME is built from bench_NAME's sources,
# never as part of the default build. The target "benchmarks" builds them all.
add_custom_target(benchmarks)
function(tarvel_bench name)
  cmake_parse_arguments(ARG "" "" "SOURCES;DEPS" ${ARGN})
  add_executable(bench_${name} EXCLUDE_FROM_ALL ${ARG_SOURCES})
  target_link_libraries(bench_${name} PRIVATE ${ARG_DEPS} testing_bench)
  add_dependencies(benchmarks bench_${name})
endfunction()
