# The toolchain that builds for Windows on Debian: clang and lld, with the headers and libraries of mingw-w64.
# ARCH is x86_64 or i686.
list(APPEND CMAKE_TRY_COMPILE_PLATFORM_VARIABLES ARCH)
set(CMAKE_SYSTEM_NAME Windows)
set(CMAKE_SYSTEM_PROCESSOR ${ARCH})
set(TRIPLE ${ARCH}-w64-mingw32)

set(CMAKE_C_COMPILER clang-19)
set(CMAKE_CXX_COMPILER clang++-19)
set(CMAKE_C_COMPILER_TARGET ${TRIPLE})
set(CMAKE_CXX_COMPILER_TARGET ${TRIPLE})
set(CMAKE_RC_COMPILER ${TRIPLE}-windres)
foreach(kind EXE SHARED MODULE)
  set(CMAKE_${kind}_LINKER_FLAGS_INIT
      "-fuse-ld=lld -static-libgcc -L/usr/lib/gcc/${TRIPLE}/12-posix")
endforeach()

string(APPEND CMAKE_EXE_LINKER_FLAGS_INIT " -static-libstdc++")

set(CMAKE_FIND_ROOT_PATH /usr/${TRIPLE})
set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
foreach(kind LIBRARY INCLUDE PACKAGE)
  set(CMAKE_FIND_ROOT_PATH_MODE_${kind} ONLY)
endforeach()
