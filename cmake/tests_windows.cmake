# What the tests of the real DLL need beside it, and the installed DLL.
target_link_libraries(windows_routines PRIVATE routine_lists)

set(parts ${CMAKE_BINARY_DIR}/parts)
target_compile_definitions(windows_hosts PRIVATE PARTS_FOLDER="${parts}")
foreach(kind whole without_calloc null_free)
  add_library(allocator_${kind} MODULE tests/windows/parts/allocator.cpp)
  string(TOUPPER ${kind} KIND)
  target_compile_definitions(allocator_${kind} PRIVATE ${KIND})
  target_link_options(allocator_${kind} PRIVATE -nostdlib++)
  set_target_properties(allocator_${kind} PROPERTIES OUTPUT_NAME tervammalloc
                        LIBRARY_OUTPUT_DIRECTORY ${parts}/allocator_${kind})
  add_dependencies(windows_hosts allocator_${kind})
endforeach()

string(REPEAT x 1024 LONG_TEXT)
configure_file(tests/windows/parts/messages.mc ${parts}/messages.mc @ONLY)
add_custom_command(OUTPUT ${parts}/messages.rc COMMAND ${TRIPLE}-windmc messages.mc DEPENDS ${parts}/messages.mc
                   WORKING_DIRECTORY ${parts})
add_custom_command(OUTPUT ${parts}/messages.o COMMAND ${CMAKE_RC_COMPILER} messages.rc -o messages.o
                   DEPENDS ${parts}/messages.rc WORKING_DIRECTORY ${parts})
add_library(jorv_msg MODULE ${parts}/messages.o)
target_link_options(jorv_msg PRIVATE -nostdlib++)
set_target_properties(jorv_msg PROPERTIES PREFIX "" LINKER_LANGUAGE CXX LIBRARY_OUTPUT_DIRECTORY ${parts}/1031)
add_dependencies(windows_hosts jorv_msg qolt_native)
add_dependencies(windows_routines qolt_native)

add_test(NAME dll_names COMMAND ${CMAKE_SOURCE_DIR}/tests/windows/check-names $<TARGET_FILE:qolt_native>)
set(LINUX_BUILD ${CMAKE_SOURCE_DIR}/build/release CACHE PATH "Where the library for Linux is built, to compare results")
add_test(NAME installed COMMAND ${CMAKE_SOURCE_DIR}/tests/installed/run-windows ${CMAKE_COMMAND} ${CMAKE_BINARY_DIR}
                                ${WIDTH} ${TRIPLE} ${LINUX_BUILD})
