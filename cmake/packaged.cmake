# Packaged libraries that the programs carry in themselves, because their files change their names from
# one release of the distribution to the next: an updater that misses one can't start, nor get the
# update that would cure it.
#
# Those that have kept their names for many years stay the system's, which gets their security
# updates: OpenSSL and libcurl, and zlib, liblzma and brotli, which read what was downloaded; libstdc++
# too, which every machine has. A program still needs libraries as new as those that it was built with,
# so build on the oldest release that it is for. (double-conversion has changed its name only once, but
# gets no security updates worth a package.)
#
#   tarvel_static_library(target file DEPS others)      for /usr/lib/.../libfile.a

# Keeps what is in an archive to the program: a library of the system may want the same names from a
# library of its own.
function(tarvel_export_nothing target archive)
  target_link_options(${target} INTERFACE LINKER:--exclude-libs,${archive})
endfunction()

function(tarvel_static_library target file)
  cmake_parse_arguments(ARG "" "" "DEPS" ${ARGN})
  find_library(lib${file}_archive lib${file}.a REQUIRED)
  mark_as_advanced(lib${file}_archive)
  add_library(${target} STATIC IMPORTED GLOBAL)
  set_target_properties(${target} PROPERTIES IMPORTED_LOCATION ${lib${file}_archive})
  target_link_libraries(${target} INTERFACE ${ARG_DEPS})
  tarvel_export_nothing(${target} lib${file}.a)
endfunction()

# Of ICU's 31 MB of data only what icu_data.txt lists.
function(tarvel_icu_data)
  pkg_check_modules(ICU REQUIRED icu-uc)
  string(REGEX MATCH "^[0-9]+" version ${ICU_VERSION})
  find_library(libicudata_archive libicudata.a REQUIRED)
  find_program(ICUPKG icupkg REQUIRED)
  find_program(GENCCODE genccode REQUIRED)
  mark_as_advanced(libicudata_archive ICUPKG GENCCODE)

  set(name icudt${version}l)
  set(list ${CMAKE_SOURCE_DIR}/cmake/icu_data.txt)
  set(folder ${CMAKE_BINARY_DIR}/icu)
  file(MAKE_DIRECTORY ${folder}/whole)
  add_custom_command(
    OUTPUT ${folder}/${name}_dat.c
    COMMAND ${CMAKE_AR} x ${libicudata_archive} ${name}_dat.o
    COMMAND ${CMAKE_OBJCOPY} -O binary -j .rodata ${name}_dat.o ${name}.dat
    COMMAND ${ICUPKG} -x ${list} ${name}.dat
    COMMAND ${ICUPKG} -a ${list} new ${folder}/${name}.dat
    COMMAND ${GENCCODE} -q -d ${folder} ${folder}/${name}.dat
    COMMAND rm ${name}_dat.o ${name}.dat
    DEPENDS ${list}
    WORKING_DIRECTORY ${folder}/whole
    VERBATIM)
  add_library(icu_data STATIC ${folder}/${name}_dat.c)
  # The name by which the library looks for its data.
  target_compile_definitions(icu_data PRIVATE ${name}_dat=icudt${version}_dat)
  tarvel_export_nothing(icu_data libicu_data.a)
endfunction()

tarvel_icu_data()
tarvel_static_library(icu_uc icuuc DEPS icu_data)
tarvel_static_library(icu_i18n icui18n DEPS icu_uc)
tarvel_static_library(absl_raw_logging absl_raw_logging_internal)
tarvel_static_library(double_conversion double-conversion)
tarvel_static_library(protobuf_lite protobuf-lite)

# Their licenses want these notices beside every program that carries them.
set(licenses ${CMAKE_BINARY_DIR}/licenses.txt)
set(notices /usr/share/common-licenses/Apache-2.0)
foreach(package libicu-dev libabsl-dev libdouble-conversion-dev libprotobuf-dev)
  list(APPEND notices /usr/share/doc/${package}/copyright)
endforeach()
add_custom_command(
  OUTPUT ${licenses}
  COMMAND tail -n +1 ${notices} > ${licenses}
  DEPENDS ${notices}
  VERBATIM)
add_custom_target(licenses DEPENDS ${licenses})
