# quillomar_module(NAME LINKS ... EXTRA_HEADERS ...) creates the library target for src/NAME, with its tests and
# benchmarks. EXTRA_HEADERS lists single headers of other modules that it may include without linking them.
#
# Files are assigned by name: X_test.cpp belongs to the test program NAME_test, X_bench.cpp to the benchmark
# NAME_bench. X_main.cpp is not added anywhere; the target of the program lists it. All other files belong to the
# library. Helpers for tests are in testing/ folders, and never part of a library.
function(quillomar_module name)
  cmake_parse_arguments(MODULE "" "" "LINKS;EXTRA_HEADERS" ${ARGN})
  string(REPLACE "/" "_" target ${name})
  set(links ${MODULE_LINKS})
  list(TRANSFORM links REPLACE "/" "_")
  set(common_headers <algorithm> <expected> <filesystem> <functional> <map> <memory> <mutex> <optional> <string>
                     <variant> <vector> <fmt/format.h>)
  if(links MATCHES "Qt6::")
    set(CMAKE_AUTOMOC ON)
    set(CMAKE_AUTORCC ON)
    list(APPEND common_headers <QFuture>)
  endif()
  if(links MATCHES "Qt6::Widgets")
    list(APPEND common_headers <QPainter> <QWidget>)
  endif()
  file(GLOB_RECURSE all CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/${name}/*.cpp)
  set(tests ${all})
  set(benches ${all})
  set(library ${all})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$|/testing/")
  list(FILTER benches INCLUDE REGEX "_bench\\.cpp$")
  list(FILTER library EXCLUDE REGEX "(_test|_bench|_fuzz|_main)\\.cpp$|/testing/")

  if(library)
    add_library(${target} STATIC ${library})
    target_include_directories(${target} PUBLIC ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${target} PUBLIC ${links})
    if(links MATCHES "Qt6::")
      target_compile_definitions(${target} PUBLIC
        QT_NO_KEYWORDS                      # don't reserve "slots" and "emit"
        QT_WARN_DEPRECATED_UP_TO=0x060400)  # Qt 6.4 lacks the replacements for what was deprecated later
    endif()
    precompile(${target} ${common_headers})
  else()
    add_library(${target} INTERFACE)
    target_include_directories(${target} INTERFACE ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${target} INTERFACE ${links})
  endif()
  if(QUILLOMAR_FUZZ)
    return()
  endif()

  if(tests)
    add_executable(${target}_test ${tests})
    target_link_libraries(${target}_test PRIVATE ${target} GTest::gtest GTest::gmock GTest::gtest_main
                                                    OpenSSL::SSL)
    if(QUILLOMAR_SANITIZE)
      target_compile_options(${target}_test PRIVATE -O0)  # halves the build time; only the library needs optimization
    endif()
    precompile(${target}_test ${common_headers} <gtest/gtest.h>)
    discover_tests(${target}_test ${target})
  endif()
  if(benches AND NOT QUILLOMAR_SANITIZE)
    add_executable(${target}_bench ${benches})
    target_link_libraries(${target}_bench PRIVATE ${target} benchmark::benchmark_main)
  endif()
endfunction()

# Adds all tests of this program, with names that start with "PREFIX/". Further arguments are passed on to
# gtest_discover_tests().
function(discover_tests program prefix)
  gtest_discover_tests(${program} TEST_PREFIX ${prefix}/ WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
                       DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 ${ARGN})
endfunction()

# Precompiles headers that most files of a large module include, because parsing them takes up to half of the build
# time. Fuzzing only builds a part of the modules, for which this isn't worthwhile.
function(precompile target)
  get_target_property(files ${target} SOURCES)
  list(LENGTH files count)
  if(count GREATER 30 AND NOT QUILLOMAR_FUZZ)
    target_precompile_headers(${target} PRIVATE ${ARGN})
  endif()
endfunction()

if(NOT QUILLOMAR_FUZZ)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
  include(GoogleTest)
  enable_testing()
endif()
