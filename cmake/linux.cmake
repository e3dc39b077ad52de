# How the objects become the shared library for Linux, and what is installed with it.
target_sources(objects PRIVATE src/platform/statics.cpp)
set_source_files_properties(src/serv/iface/hooks.cpp PROPERTIES COMPILE_OPTIONS -fsemantic-interposition)

# qolt_inside is the same objects with their C++ names left visible, for the tests that look inside.
add_library(qolt_native SHARED ${OBJECTS})
add_library(qolt_inside SHARED EXCLUDE_FROM_ALL ${OBJECTS})
target_link_options(qolt_native PRIVATE -Wl,--version-script=${CMAKE_SOURCE_DIR}/src/exports.map)
set_target_properties(qolt_native PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})
foreach(library qolt_native qolt_inside)
  # OpenMP, libm and the C library are all it needs. Only unoptimised code keeps calls that would throw.
  target_link_options(${library} PRIVATE $<$<NOT:$<CONFIG:Debug>>:-nostdlib++> -static-libgcc)
  target_link_options(${library} PRIVATE -Wl,--dynamic-list=${CMAKE_SOURCE_DIR}/src/hooks.list)
  # Threads that have used the library run its code when they end, which may be after a dlclose.
  target_link_options(${library} PRIVATE -Wl,-z,nodelete)
  if(NOT SANITIZE)  # a sanitizer's own functions stand in the program
    target_link_options(${library} PRIVATE -Wl,-z,defs)
  endif()
  set_target_properties(${library} PROPERTIES
                        LINK_DEPENDS "${CMAKE_SOURCE_DIR}/src/hooks.list;${CMAKE_SOURCE_DIR}/src/exports.map")
endforeach()

include(GNUInstallDirs)
# The list of what was installed may be root's, but whoever owns its folder can replace it. New folders are for all to
# read, whatever the umask.
install(CODE "set(libdir \"${CMAKE_INSTALL_LIBDIR}\")
set(build \"${CMAKE_BINARY_DIR}\")")
install(CODE [[
if(NOT CMAKE_INSTALL_COMPONENT)
  file(REMOVE "${build}/install_manifest.txt")
endif()
set(folder "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/${libdir}/pkgconfig")
cmake_path(ABSOLUTE_PATH folder)
while(NOT EXISTS "${folder}")
  list(PREPEND new_folders "${folder}")
  cmake_path(GET folder PARENT_PATH folder)
endwhile()
foreach(folder IN LISTS new_folders)
  file(MAKE_DIRECTORY "${folder}")
  file(CHMOD "${folder}" PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
endforeach()]])
install(TARGETS qolt_native LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
# pkg-config's file finds the library from its own place, whatever prefix the installation is given.
configure_file(src/qolt_native.pc.in qolt_native.pc @ONLY)
install(FILES ${CMAKE_BINARY_DIR}/qolt_native.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
