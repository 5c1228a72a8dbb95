# Each folder is one package. A folder's CMakeLists.txt needs only:
#
#   package(profile USES Qt6::Core)      the library, its tests and its benchmarks
#
# package() makes the library NAME of every *.cpp beside it, except
#   *_test.cpp   one test program, NAME_test, run by ctest without a display; with a QApplication when it uses
#                Qt6::Test
#   *_bench.cpp  one program each, built with the rest and started by hand
#   *_fuzz.cpp   one program each, only with -DFUZZ=ON; start it with a folder for its inputs. Needs clang and
#                libclang-rt-14-dev:
#                cmake -S . -B build-fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++ -DSANITIZE=ON -DFUZZ=ON
#   main.cpp, *_main.cpp   left to the folder's own add_executable()
# Options: SHARED; TEST_USES libraries that only the tests need; TEST_GROUPS 8 runs the tests in so many groups side by
# side: each test in one of them, by its place in the program; FILES a b takes a.cpp, a.h, a_test.cpp... alone, where a
# folder holds several libraries.
set(CMAKE_AUTOMOC ON)

add_library(window_tests_main STATIC ${CMAKE_CURRENT_LIST_DIR}/window_tests_main.cpp)
target_link_libraries(window_tests_main Qt6::Widgets GTest::gtest)

# Tests take a third of the time to build, and nobody waits for them to run: they are compiled without optimization,
# those of windows with common headers read once. Those hold for one set of options: some libraries add the others.
set(TEST_OPTIONS -O0 -fPIC -pthread)
target_compile_options(window_tests_main PRIVATE ${TEST_OPTIONS})
target_precompile_headers(window_tests_main PRIVATE <gtest/gtest.h> <QtCore> <QtWidgets>
  <algorithm> <filesystem> <fstream> <functional> <map> <memory> <optional> <random> <set> <sstream> <string> <vector>)

# Other languages have solutions ask whose dates and numbers they take.
set(TEST_LANGUAGE C.UTF-8)
if("$ENV{LANG}" MATCHES "^it_IT")
  set(TEST_LANGUAGE $ENV{LANG})
endif()

function(package NAME)
  cmake_parse_arguments(P "SHARED" "TEST_GROUPS" "USES;TEST_USES;FILES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(GLOB benches CONFIGURE_DEPENDS *_bench.cpp)
  file(GLOB fuzzers CONFIGURE_DEPENDS *_fuzz.cpp)
  file(GLOB mains CONFIGURE_DEPENDS main.cpp *_main.cpp)
  if(P_FILES)
    list(JOIN P_FILES "|" names)
    foreach(found sources tests benches fuzzers)
      list(FILTER ${found} INCLUDE REGEX "/(${names})(_test|_bench|_fuzz)?\\.")
    endforeach()
  endif()
  list(REMOVE_ITEM sources "" ${tests} ${benches} ${fuzzers} ${mains})
  if(P_SHARED)
    add_library(${NAME} SHARED ${sources})
  else()
    add_library(${NAME} STATIC ${sources})
  endif()
  target_include_directories(${NAME} PUBLIC ${CMAKE_SOURCE_DIR})
  target_link_libraries(${NAME} PUBLIC ${P_USES})

  if(tests)
    set(main GTest::gtest_main)
    if("Qt6::Test" IN_LIST P_TEST_USES)
      set(main window_tests_main)
    endif()
    add_executable(${NAME}_test ${tests})
    target_link_libraries(${NAME}_test ${main} ${NAME} ${P_TEST_USES} GTest::gtest)
    target_compile_options(${NAME}_test PRIVATE ${TEST_OPTIONS})
    if(main STREQUAL window_tests_main)
      target_precompile_headers(${NAME}_test REUSE_FROM window_tests_main)
    endif()
    target_compile_definitions(${NAME}_test PRIVATE SOURCE_DIR="${CMAKE_CURRENT_SOURCE_DIR}")
    if(NOT P_TEST_GROUPS)
      set(P_TEST_GROUPS 1)
    endif()
    foreach(group RANGE 1 ${P_TEST_GROUPS})
      set(test ${NAME})
      if(P_TEST_GROUPS GREATER 1)
        set(test ${NAME}_${group})
      endif()
      math(EXPR index "${group} - 1")
      add_test(NAME ${test} COMMAND ${NAME}_test)
      set_tests_properties(${test} PROPERTIES TIMEOUT 600 ENVIRONMENT
        "QT_QPA_PLATFORM=offscreen;LC_ALL=${TEST_LANGUAGE};ASAN_OPTIONS=detect_leaks=0;UBSAN_OPTIONS=print_stacktrace=1;\
GTEST_TOTAL_SHARDS=${P_TEST_GROUPS};GTEST_SHARD_INDEX=${index}")
    endforeach()
  endif()
  foreach(bench ${benches})
    get_filename_component(program ${bench} NAME_WE)
    add_executable(${program} ${bench})
    target_link_libraries(${program} ${NAME} ${P_TEST_USES} benchmark::benchmark)
  endforeach()
  if(FUZZ)
    foreach(fuzzer ${fuzzers})
      get_filename_component(program ${fuzzer} NAME_WE)
      add_executable(${program} ${fuzzer})
      target_link_libraries(${program} ${NAME} -fsanitize=fuzzer)
    endforeach()
  endif()
endfunction()
