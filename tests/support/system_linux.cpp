/*
 * Asks the running process for symbols, memory protection, threads and forked children through
 * POSIX and Linux calls. Symbol names are read from the ELF file that the loader mapped. A
 * question for a fresh process is answered in a fork, which sends its integers back through a pipe
 * and leaves without the usual clean-up. A function that runs before main clears a left-over
 * OpenMP entry and registers the same for the children of later forks.
 */
#include <dlfcn.h>
#include <elf.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>

#include "support/system.hpp"

// The OpenMP runtime gives each process an entry in shared memory, which it takes back in an exit alone. One
// that a killed process has left half written would end the next process with its number, so each begins
// without.
static void remove_openmp_entry() {
  char path[80];
  std::snprintf(path, sizeof path, "/dev/shm/__KMP_REGISTERED_LIB_%d_%d", int(getpid()), int(getuid()));
  unlink(path);
}
[[gnu::constructor]] static void begin_without_openmp_entry() {
  remove_openmp_entry();
  // The handler runs in the child, where getpid already gives the child's own number.
  pthread_atfork(nullptr, nullptr, remove_openmp_entry);
}

void* symbol(const std::string& name) { return dlsym(RTLD_DEFAULT, name.c_str()); }

std::vector<std::string> exported_names() {
  Dl_info library;
  dladdr(symbol("jorv_lapack_ilaenv"), &library);
  std::ostringstream content;
  content << std::ifstream(library.dli_fname, std::ios::binary).rdbuf();
  const std::string file = content.str();
  // Copies the record out, because its offset in the string need not be aligned for T. An offset
  // behind the end of the file throws.
  const auto read = [&]<class T>(T, std::size_t offset, std::size_t i) {
    T record;
    std::memcpy(&record, &file.at(offset + i * sizeof record), sizeof record);
    return record;
  };
  const auto head = read(Elf64_Ehdr{}, 0, 0);
  std::vector<std::string> names;
  for (int s = 0; s < head.e_shnum; ++s) {
    const auto table = read(Elf64_Shdr{}, head.e_shoff, s);
    if (table.sh_type != SHT_DYNSYM) continue;
    // sh_link of a symbol table is the number of the section with its strings. st_name counts
    // bytes from the start of that section, and each name ends with a null.
    const auto strings = read(Elf64_Shdr{}, head.e_shoff, table.sh_link);
    for (std::size_t i = 0; i < table.sh_size / sizeof(Elf64_Sym); ++i)
      names.push_back(&file.at(strings.sh_offset + read(Elf64_Sym{}, table.sh_offset, i).st_name));
  }
  return names;
}

bool set_variable(const std::string& setting) {
  // Splits at the first '=', so the value may contain others.
  const std::size_t equals = setting.find('=');
  return setenv(setting.substr(0, equals).c_str(), setting.substr(equals + 1).c_str(), 1) == 0;
}

int current_processor() { return sched_getcpu(); }

// Maps everything without access and then opens the middle: 8192 bytes take 16384. `bytes` should
// be a multiple of the page size, or the end of the array does not touch the fence.
char* fenced_pages(std::size_t bytes) {
  void* all =
      mmap(nullptr, bytes + 2 * page_size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  char* begin = static_cast<char*>(all) + page_size;
  mprotect(begin, bytes, PROT_READ | PROT_WRITE);
  return begin;
}
void make_read_only(void* begin, std::size_t bytes) { mprotect(begin, bytes, PROT_READ); }
void release_fenced_pages(char* begin, std::size_t bytes) {
  munmap(begin - page_size, bytes + 2 * page_size);
}

void on_stack_of(std::size_t bytes, void (*work)()) {
  pthread_attr_t small;
  pthread_attr_init(&small);
  pthread_attr_setstacksize(&small, bytes);
  // A wide guard, so that a large frame which overflows the stack hits it instead of stepping over
  // it.
  pthread_attr_setguardsize(&small, 1024 * 1024);
  const auto run = [](void* work) -> void* { return reinterpret_cast<void (*)()>(work)(), nullptr; };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &small, run, reinterpret_cast<void*>(work)), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&small);
}

std::vector<int> in_child(std::vector<std::string> environment, const std::function<std::vector<int>()>& ask,
                          int seconds) {
  int ends[2];
  if (pipe(ends) != 0) return {};
  const pid_t child = fork();
  if (child == 0) {
    // The child dies with its parent instead of running on alone.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    // Without these the thread sanitizer does not see how OpenMP's threads wait for each other.
    for (const char* kept : {"OMP_TOOL_LIBRARIES", "TSAN_OPTIONS"})
      if (const char* value = getenv(kept)) environment.push_back(std::string(kept) + "=" + value);
    clearenv();
    setenv("PATH", "", 1);  // OpenMP's runtime expects some environment
    for (const std::string& setting : environment) set_variable(setting);
    const std::vector<int> answers = ask();
    const auto bytes = static_cast<ssize_t>(answers.size() * sizeof(int));
    const bool sent = write(ends[1], answers.data(), answers.size() * sizeof(int)) == bytes;
    remove_openmp_entry();  // thousands would fill the shared memory of a container
    // _exit skips the exit handlers and the flushing of output buffers inherited from the parent,
    // which would otherwise be printed twice.
    _exit(sent ? 0 : 1);
  }
  // Unless the parent closes its own writing end, the pipe never reports the end of a child that
  // died, and the wait would last the whole time.
  close(ends[1]);
  pollfd end{ends[0], POLLIN, 0};
  while (seconds > 0 && poll(&end, 1, 1000) == 0) --seconds;
  if (seconds == 0) kill(child, SIGKILL);
  // At most 64 answers come back. They count only if the child ended with status 0.
  std::vector<int> answers(64);
  const ssize_t bytes = seconds > 0 ? read(ends[0], answers.data(), answers.size() * sizeof(int)) : 0;
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  answers.resize(status == 0 && bytes > 0 ? static_cast<std::size_t>(bytes) / sizeof(int) : 0);
  return answers;
}
