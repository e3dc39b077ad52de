// Files, and libraries that are loaded at run time.
#include <windows.h>

#include <cstdio>
#include <cstring>

#include "platform/platform.hpp"

namespace platform {
namespace {

// C:/folder or //server/folder, with either slash. Any other path starts at the current folder or drive.
bool is_absolute(const char* path) {
  const auto separates = [](char c) { return c == '\\' || c == '/'; };
  return *path && (separates(path[0]) ? separates(path[1]) : path[1] == ':' && separates(path[2]));
}

HMODULE load_from_path(const char* name) {
  char list[32768] = "";
  read_variable("PATH", list, sizeof list);
  for (const char* folder = list; *(folder += std::strspn(folder, ";"));) {
    const int length = static_cast<int>(std::strcspn(folder, ";"));
    char file[MAX_PATH];
    if (is_absolute(folder) &&
        std::snprintf(file, sizeof file, "%.*s\\%s", length, folder, name) < MAX_PATH &&
        is_regular_file(file))
      if (const HMODULE library = LoadLibraryExA(
              file, nullptr, LOAD_LIBRARY_SEARCH_DLL_LOAD_DIR | LOAD_LIBRARY_SEARCH_DEFAULT_DIRS))
        return library;
    folder += length;
  }
  return nullptr;
}

}  // namespace

const char folder_separator = ';';
const char coprocessor_runtime[] = "hul_host.dll";

bool is_regular_file(const char* path) {
  const DWORD kind = GetFileAttributesA(path);
  return kind != INVALID_FILE_ATTRIBUTES && !(kind & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_DEVICE));
}

// The usual search but for the current folder, where anybody may have left a file of that name.
void* load_library(const char* name) {
  const HMODULE library = LoadLibraryExA(name, nullptr, LOAD_LIBRARY_SEARCH_DEFAULT_DIRS);
  return library ? library : load_from_path(name);
}

void* find_function(void* library, const char* name, const char* /*version*/) {
  return reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(library), name));
}

}  // namespace platform
