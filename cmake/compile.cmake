# The options with which all code is compiled and linked.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)
set(THREADS_PREFER_PTHREAD_FLAG ON)
find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)

set(TARVEL_SANITIZE "" CACHE STRING "Value of -fsanitize=, empty for none")

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
endif()

set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")
set(CMAKE_C_FLAGS_RELWITHDEBINFO "-O2 -g1")

include_directories(${CMAKE_SOURCE_DIR})
add_compile_options(
  -Wall -Wextra -Werror -Wno-unused-parameter -Wno-missing-field-initializers
  # Stack traces and profiles are made by following the frame pointers.
  -fno-omit-frame-pointer
  # Lets g++ inline functions in spite of -fPIC. No library replaces them when a program is loaded.
  -fno-semantic-interposition
  # In log lines and the patterns of "--vmodule", the paths of sources begin with "../../".
  -fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=../../
)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # Level 2 gives false warnings where a weak pointer checks whether its object still exists.
  add_compile_options(-Wuse-after-free=1)
endif()
# Debian 13 hardens its own packages with the same options.
add_compile_options(-fstack-protector-strong -fstack-clash-protection)
add_compile_definitions(_GLIBCXX_ASSERTIONS)
add_link_options(-Wl,-z,relro,-z,now)
add_link_options(-rdynamic -Wl,--build-id -Wl,--as-needed)

if(TARVEL_SANITIZE)
  # -O1 compiles much faster than -O2, and lets the sanitizers find more errors.
  add_compile_options(-O1 -fsanitize=${TARVEL_SANITIZE} -fno-sanitize-recover=all)
  add_link_options(-fsanitize=${TARVEL_SANITIZE})
  add_compile_definitions(TARVEL_SANITIZE=1)
  # With sanitizers, g++ gives these warnings also for correct code.
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options(-Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-array-bounds
                        -Wno-tsan)
  endif()
else()
  add_compile_options(-U_FORTIFY_SOURCE -D_FORTIFY_SOURCE=2)
endif()
