# Links some of Debian's libraries statically: those whose file names change from one release of
# Debian to the next. If such a library were linked dynamically and missing after an upgrade of the
# system, the updater couldn't start, and so it couldn't update itself either.
#
# Libraries whose names rarely change are linked dynamically, so that they get the system's security
# updates. These are OpenSSL and libcurl, libstdc++, and the libraries that read downloaded data:
# zlib, liblzma and brotli. They must be at least as new as those that the program was built with.
# So build on the oldest release on which the programs have to run.
#
# double-conversion is linked statically although its name has changed only once. It has no need for
# frequent security updates.
#
#   tarvel_static_library(target file DEPS others)      for /usr/lib/.../libfile.a

# Keeps programs from exporting the symbols of a static library. Otherwise a dynamic library of the
# system that needs another version of the same library could use these symbols.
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

# Creates a library with the part of ICU's data that icu_data.txt lists. The whole data has 31 MB.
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
  # ICU looks for its data under this name.
  target_compile_definitions(icu_data PRIVATE ${name}_dat=icudt${version}_dat)
  tarvel_export_nothing(icu_data libicu_data.a)
endfunction()

tarvel_icu_data()
tarvel_static_library(icu_uc icuuc DEPS icu_data)
tarvel_static_library(icu_i18n icui18n DEPS icu_uc)
tarvel_static_library(absl_raw_logging absl_raw_logging_internal)
tarvel_static_library(double_conversion double-conversion)
tarvel_static_library(protobuf_lite protobuf-lite)

# The licenses of these libraries require that every program which contains them comes with these
# notices.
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
