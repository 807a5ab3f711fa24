# define_build_info(FILE...) defines VERSION and SOURCE_COMMIT for these source files: the project's version and the
# current commit. Outside a Git clone, the commit consists of zeros.
function(define_build_info)
  set(rev_parse git -C ${PROJECT_SOURCE_DIR} rev-parse)
  execute_process(COMMAND ${rev_parse} HEAD OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
  execute_process(COMMAND ${rev_parse} --git-path logs/HEAD
    OUTPUT_VARIABLE log OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
  if(NOT commit MATCHES "^[0-9a-f]+$")
    string(REPEAT "0" 40 commit)
  endif()
  set_property(SOURCE ${ARGV} APPEND PROPERTY COMPILE_DEFINITIONS VERSION="${PROJECT_VERSION}" SOURCE_COMMIT="${commit}")
  cmake_path(ABSOLUTE_PATH log BASE_DIRECTORY ${PROJECT_SOURCE_DIR})
  if(EXISTS ${log} AND NOT IS_DIRECTORY ${log})
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${log})  # changes whenever HEAD does
  endif()
endfunction()
