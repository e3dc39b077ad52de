// How a C++ function gets its name in the library's symbol table. A DLL exports none of these names, only
// those of SPELLINGS (edge.hpp); they are there for the tests.
#pragma once

#define API_QUOTED(text) #text
#define API_PREFIX(prefix) API_QUOTED(prefix)  // of all C names: "_" on 32-bit Windows
#define API(symbol) __asm__(API_PREFIX(__USER_LABEL_PREFIX__) symbol) __attribute__((visibility("default")))
#define EXPORT extern "C" __attribute__((visibility("default")))
