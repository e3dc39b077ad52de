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

# The 32-bit DLL has an idx of 32 bits. So has this program, with the library in it and one kernel set for all, and it
# ends at the first sum or product of sizes that overflows.
if(SANITIZE MATCHES undefined)
  add_library(narrow OBJECT ${HOST_SOURCES} src/platform/statics.cpp)
  add_library(narrow_kernels OBJECT ${KERNEL_UNITS} ${LAPACK_KERNEL_UNITS})
  target_compile_definitions(narrow_kernels PRIVATE SET=def)
  target_compile_options(narrow_kernels PRIVATE -include ${CMAKE_SOURCE_DIR}/tests/narrow/ptrdiff.hpp)
  foreach(set ${KERNEL_SETS})
    target_compile_definitions(narrow PRIVATE ${set}=def)
  endforeach()
  foreach(library narrow narrow_kernels)
    target_include_directories(${library} PRIVATE src src/blas/kernel/def)
    target_compile_definitions(${library} PRIVATE idx=int)
    target_compile_options(${library} PRIVATE -O1 -fno-exceptions -fno-sanitize=all -fsanitize=signed-integer-overflow)
  endforeach()
  add_executable(narrow_sizes tests/narrow/sizes.cpp)
  target_link_libraries(narrow_sizes PRIVATE narrow narrow_kernels routine_lists test_system)
  set_target_properties(narrow_sizes PROPERTIES ENABLE_EXPORTS ON)
  run_test(narrow_sizes narrow_sizes JORV_DEBUG_CPU_TYPE=0 JORV_DYNAMIC=FALSE JORV_NUM_THREADS=4)
endif()

file(GLOB BENCH_FAMILIES CONFIGURE_DEPENDS bench/families/*.cpp)
set_source_files_properties(${BENCH_FAMILIES} PROPERTIES COMPILE_OPTIONS -O1)
add_executable(bench bench/bench.cpp bench/limits.cpp bench/routines.cpp ${BENCH_FAMILIES})
target_include_directories(bench PRIVATE bench src)
add_executable(demo examples/demo.cpp bench/limits.cpp)
target_include_directories(demo PRIVATE src)
target_link_libraries(bench PRIVATE qolt_native)
target_link_libraries(demo PRIVATE qolt_native)
