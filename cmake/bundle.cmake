# How bundles are put together and signed.

set(TARVEL_AUTHORITY "" CACHE FILEPATH
    "Certificate (PEM) of the authority whose signatures programs trust; empty for one made here")
set(TARVEL_SIGNER "" CACHE FILEPATH
    "Key and certificates (PEM) to sign bundles with; goes with TARVEL_AUTHORITY")

set(code_authority ${TARVEL_AUTHORITY})
set(code_signer ${TARVEL_SIGNER})
if(NOT code_authority)
  set(code_authority ${CMAKE_BINARY_DIR}/development_authority.pem)
  # Tests issue further certificates with it.
  set(code_authority_key ${CMAKE_BINARY_DIR}/development_authority_key.pem)
  set(code_signer ${CMAKE_BINARY_DIR}/development_signer.pem)
elseif(NOT code_signer)
  message(FATAL_ERROR "TARVEL_AUTHORITY needs a TARVEL_SIGNER that it vouches for")
endif()

# Assembles NAME.app in the build folder and signs it:
#
#   tarvel_bundle(NAME IDENTIFIER com.example.name PROGRAM target HELPERS target...)
#
# PROGRAM becomes Contents/MacOS/NAME, and helpers keep their names in Contents/Helpers.
function(tarvel_bundle name)
  cmake_parse_arguments(ARG "" "IDENTIFIER;PROGRAM" "HELPERS" ${ARGN})
  set(bundle ${CMAKE_BINARY_DIR}/${name}.app)
  set(seal ${bundle}/Contents/Code.seal)
  list(TRANSFORM ARG_HELPERS REPLACE "(.+)" "$<TARGET_FILE:\\1>" OUTPUT_VARIABLE helpers)
  add_custom_command(
    OUTPUT ${seal}
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${bundle}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${bundle}/Contents/MacOS ${bundle}/Contents/Helpers
    COMMAND ${CMAKE_COMMAND} -E copy $<TARGET_FILE:${ARG_PROGRAM}> ${bundle}/Contents/MacOS/${name}
    COMMAND ${CMAKE_COMMAND} -E copy ${helpers} ${bundle}/Contents/Helpers
    COMMAND sign_code ${code_signer} ${ARG_IDENTIFIER} ${bundle}
    DEPENDS ${ARG_PROGRAM} ${ARG_HELPERS} sign_code ${code_signer}
    COMMENT "Assembling ${name}.app"
    VERBATIM)
  add_custom_target(${name}.app ALL DEPENDS ${seal})
endfunction()
