# name_build(FILE...): defines for them the project's VERSION, and as SOURCE_COMMIT the commit that is checked out; zeros
# outside a clone.
function(name_build)
  set(ask git -C ${PROJECT_SOURCE_DIR} rev-parse)
  execute_process(COMMAND ${ask} HEAD OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
  execute_process(COMMAND ${ask} --git-path logs/HEAD OUTPUT_VARIABLE log OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
  if(NOT commit MATCHES "^[0-9a-f]+$")
    string(REPEAT "0" 40 commit)
  endif()
  set_property(SOURCE ${ARGV} APPEND PROPERTY COMPILE_DEFINITIONS VERSION="${PROJECT_VERSION}" SOURCE_COMMIT="${commit}")
  cmake_path(ABSOLUTE_PATH log BASE_DIRECTORY ${PROJECT_SOURCE_DIR})
  if(EXISTS ${log} AND NOT IS_DIRECTORY ${log})
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${log})  # grows whenever HEAD moves
  endif()
endfunction()
