// Translated messages come from the message table of <locale>/jorv_msg.dll.
#include <windows.h>

#include <atomic>
#include <cstdio>
#include <cstring>

#include "platform/platform.hpp"

namespace platform {
namespace {

constinit std::atomic<HMODULE> catalog{nullptr};
constinit std::atomic<bool> tried{false};

// Racing first callers all open it and keep one: who waited for another might hold the loader's lock, which
// the other needs. As data: the file may lie in the current folder, and none of its code must run.
HMODULE open_catalog() {
  if (!tried) {
    char path[32];
    std::snprintf(path, sizeof path, "%lu/%s", GetThreadLocale(), "jorv_msg.dll");
    catalog = LoadLibraryExA(path, nullptr, LOAD_LIBRARY_AS_DATAFILE);
    tried = true;
  }
  return catalog;
}

}  // namespace

const char* translated_message(std::int32_t number) {
  const HMODULE messages = open_catalog();
  if (!messages) return nullptr;
  constexpr DWORD First = 0x80000000, English = 1033;  // the texts of every locale stand under this language
  thread_local char text[1023 + sizeof "\r\n"];        // a longer one fails
  const DWORD length =
      FormatMessageA(FORMAT_MESSAGE_FROM_HMODULE, messages, First + static_cast<DWORD>(number), English, text,
                     sizeof text, nullptr);
  if (length < 2 || std::strcmp(text + length - 2, "\r\n") != 0) return nullptr;
  text[length - 2] = '\0';
  return text;
}

char* message_buffer() {
  thread_local char buffer[message_size];
  return buffer;
}

}  // namespace platform
