// What tests ask of the operating system. The bodies stand in system_linux.cpp and system_windows.cpp.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/platform.hpp"

// The address of what the library exports under this name, or null. On Windows that is asked of the test
// program, which holds the library's objects.
void* symbol(const std::string& name);
std::vector<std::string> exported_names();

bool set_variable(const std::string& setting);  // "NAME=value"
int current_processor();

// Whole pages with one before and one behind them that nobody may touch.
inline constexpr std::size_t page_size = 4096;
char* fenced_pages(std::size_t bytes);
void make_read_only(void* begin, std::size_t bytes);
void release_fenced_pages(char* begin, std::size_t bytes);

// Runs `work` on a new thread with so much stack. wine gives no thread less than 1 MB.
void on_stack_of(std::size_t bytes, void (*work)());

// What the library settles at the first use can be asked only once. These are `ask`'s answers in a child
// process that has only these variables set ("NAME=value"). A child that crashes or takes more than so many
// seconds answers nothing; while the machine is paused they stand still. On Linux it is a fork, so ask before
// the program itself uses OpenMP. On Windows the child starts anew and runs the test up to this call, so do
// little before it.
std::vector<int> in_child(std::vector<std::string> environment, const std::function<std::vector<int>()>& ask,
                          int seconds = 120);
