# Two types of one name that differ make a program go wrong without a word from the linker. The test "odr" compiles
# the runtime's libraries once more, for GCC's link-time optimizer, which compares their types. Some ten CPU minutes
# the first time; seconds with ccache.
function(add_odr_test)
  if(NOT DEFINED ENV{CI}) # it compiles the runtime a second time
    return()
  endif()
  if(SANITIZE OR FUZZ OR NOT CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    return()
  endif()
  set(sources "")
  foreach(library ${ARGN})
    get_target_property(folder ${library} SOURCE_DIR)
    get_target_property(files ${library} SOURCES)
    list(FILTER files INCLUDE REGEX "^${folder}/.*\\.cpp$")
    list(APPEND sources ${files})
  endforeach()
  add_library(odr SHARED EXCLUDE_FROM_ALL ${sources})
  target_link_libraries(odr PRIVATE ${ARGN}) # for their headers; shared, so it needs no more
  target_compile_options(odr PRIVATE -flto -O0 -g0)
  target_link_options(odr PRIVATE -flto -O0 -g0 -Wodr -Werror=odr)
  add_test(NAME odr COMMAND ${CMAKE_COMMAND} --build ${CMAKE_BINARY_DIR} --target odr)
  set_tests_properties(odr PROPERTIES TIMEOUT 1800 PROCESSORS 8)
endfunction()
