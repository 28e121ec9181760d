# Assembles and signs application bundles.

set(TARVEL_AUTHORITY "" CACHE FILEPATH
    "PEM file with the certificate of the authority that programs trust; empty for a new one")
set(TARVEL_SIGNER "" CACHE FILEPATH
    "PEM file with the key and certificates that sign bundles; needed if TARVEL_AUTHORITY is set")

set(code_authority ${TARVEL_AUTHORITY})
set(code_signer ${TARVEL_SIGNER})
if(NOT code_authority)
  set(code_authority ${CMAKE_BINARY_DIR}/development_authority.pem)
  # Tests use this key to issue further certificates.
  set(code_authority_key ${CMAKE_BINARY_DIR}/development_authority_key.pem)
  set(code_signer ${CMAKE_BINARY_DIR}/development_signer.pem)
elseif(NOT code_signer)
  message(FATAL_ERROR "TARVEL_AUTHORITY needs a TARVEL_SIGNER that this authority has certified")
endif()

# Converts each "target=place" in the list `contents` to "/path/of/the/target's/file=place". Also
# returns the targets.
function(tarvel_bundle_contents contents files_out targets_out)
  list(TRANSFORM contents REPLACE "([^=]+)=(.+)" "$<TARGET_FILE:\\1>=\\2" OUTPUT_VARIABLE files)
  list(TRANSFORM contents REPLACE "=.+" "" OUTPUT_VARIABLE targets)
  set(${files_out} ${files} PARENT_SCOPE)
  set(${targets_out} ${targets} PARENT_SCOPE)
endfunction()

# Assembles NAME.app in the build folder and signs it. Removes the debug information from the
# programs in the bundle, since it would be the largest part of every update. The programs elsewhere
# in the build folder keep it.
#
#   tarvel_bundle(NAME IDENTIFIER com.example.name CONTENTS target=Contents/MacOS/NAME ...)
#
# With "PACKAGE folder INSTALL script", also creates this folder in the build folder. It contains a
# copy of the bundle, and the script under the name ".install". A publisher makes the signed package
# from this folder.
function(tarvel_bundle name)
  cmake_parse_arguments(ARG "" "IDENTIFIER;PACKAGE;INSTALL" "CONTENTS" ${ARGN})
  set(bundle ${CMAKE_BINARY_DIR}/${name}.app)
  set(seal ${bundle}/Contents/Code.seal)
  tarvel_bundle_contents("${ARG_CONTENTS}" files targets)
  set(steps COMMAND rm -rf ${bundle})
  foreach(entry IN LISTS files)
    string(REGEX MATCH "(.+)=([^=]+)" entry "${entry}")
    list(APPEND steps COMMAND install -s -D ${CMAKE_MATCH_1} ${bundle}/${CMAKE_MATCH_2})
  endforeach()
  list(APPEND steps
    COMMAND install -m 644 -D ${licenses} ${bundle}/Contents/Resources/licenses.txt
    COMMAND sign_code ${code_signer} ${ARG_IDENTIFIER} ${bundle})
  if(ARG_PACKAGE)
    set(package ${CMAKE_BINARY_DIR}/${ARG_PACKAGE})
    list(APPEND steps
      COMMAND rm -rf ${package}
      COMMAND install -D ${ARG_INSTALL} ${package}/.install
      COMMAND cp -a ${bundle} ${package})
  endif()
  add_custom_command(
    OUTPUT ${seal}
    ${steps}
    DEPENDS ${targets} sign_code ${code_signer} ${licenses} ${ARG_INSTALL}
    COMMENT "Assembling ${name}.app"
    VERBATIM)
  add_custom_target(${name}.app ALL DEPENDS ${seal})
endfunction()
