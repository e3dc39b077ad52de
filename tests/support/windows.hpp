// The tables of a program or DLL in memory.
#pragma once

#include <windows.h>

#include <string>
#include <vector>

std::vector<std::string> exported_names(HMODULE module);
std::vector<std::string> imported_dlls(HMODULE module);
