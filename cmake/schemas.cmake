# Creates a library with the classes that protoc generates for protobuf schemas in the current
# folder. "a/b.proto" gives the header "a/b.pb.h". Without NAME, the library is named after the
# folder.
#
#   tarvel_schemas(SOURCES b.proto)

find_package(Protobuf REQUIRED)

function(tarvel_schemas)
  cmake_parse_arguments(ARG "" "NAME" "SOURCES" ${ARGN})
  if(NOT ARG_NAME)
    tarvel_folder_target(ARG_NAME)
  endif()
  set(root ${CMAKE_BINARY_DIR}/schemas)
  file(MAKE_DIRECTORY ${root})
  file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  foreach(schema IN LISTS ARG_SOURCES)
    string(REGEX REPLACE "proto$" "pb" stem ${root}/${folder}/${schema})
    add_custom_command(
      OUTPUT ${stem}.cc ${stem}.h
      COMMAND protobuf::protoc --proto_path=${CMAKE_SOURCE_DIR} --cpp_out=${root} ${folder}/${schema}
      DEPENDS ${schema}
      VERBATIM)
    list(APPEND generated ${stem}.cc)
  endforeach()
  tarvel_library(NAME ${ARG_NAME} SOURCES ${generated} DEPS protobuf_lite)
  target_include_directories(${ARG_NAME} SYSTEM PUBLIC ${root})
endfunction()
