// Files, and libraries that are loaded at run time.
#include <dlfcn.h>
#include <sys/stat.h>

#include "platform/platform.hpp"

namespace platform {

const char folder_separator = ':';
const char coprocessor_runtime[] = "libhul_host.so.0";

bool is_regular_file(const char* path) {
  struct stat file;
  return stat(path, &file) == 0 && S_ISREG(file.st_mode);
}

void* load_library(const char* name) { return dlopen(name, RTLD_LAZY | RTLD_GLOBAL); }

void* find_function(void* library, const char* name, const char* version) {
  return version ? dlvsym(library, name, version) : dlsym(library, name);
}

}  // namespace platform
