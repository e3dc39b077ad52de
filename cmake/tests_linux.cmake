# The installed library, the symbols of the kernel sets, the benchmark and the demonstration.
if(NOT SANITIZE)  # it adds symbols of its own, and needs programs that are built with it
  add_test(NAME installed COMMAND ${CMAKE_SOURCE_DIR}/tests/installed/run ${CMAKE_COMMAND} ${CMAKE_BINARY_DIR}
                                  ${CMAKE_CXX_COMPILER})
  foreach(set ${KERNEL_SETS} fma3 fma4)
    add_test(NAME symbols_${set}
             COMMAND ${CMAKE_SOURCE_DIR}/scripts/check-symbols ${set} $<TARGET_OBJECTS:kernels_${set}>
             COMMAND_EXPAND_LISTS)
  endforeach()
endif()

file(GLOB BENCH_FAMILIES CONFIGURE_DEPENDS bench/families/*.cpp)
set_source_files_properties(${BENCH_FAMILIES} PROPERTIES COMPILE_OPTIONS -O1)
add_executable(bench bench/bench.cpp bench/limits.cpp bench/routines.cpp ${BENCH_FAMILIES})
target_include_directories(bench PRIVATE bench src)
add_executable(demo examples/demo.cpp bench/limits.cpp)
target_include_directories(demo PRIVATE src)
target_link_libraries(bench PRIVATE qolt_native)
target_link_libraries(demo PRIVATE qolt_native)
