/*
 * Does through the Windows API what the tests ask of the system, and replaces some functions of
 * the runtime library. As there is no fork, a question for a fresh process starts this program
 * again for the current test alone. A file named in ANSWERS_FILE tells the new process which
 * answers the earlier calls got; it replays them, answers the next question into the same file and
 * ends. The parent then adds that answer to the ones it knows.
 */
#include <gtest/gtest.h>
#include <malloc.h>
#include <windows.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <new>
#include <sstream>

#include "support/system.hpp"

// mingw's own rounds a quarter of all triples wrongly. Only the models of sets that fuse call it.
extern "C" __attribute__((target("fma"))) double fma(double a, double b, double c) {
  return __builtin_fma(a, b, c);
}
extern "C" __attribute__((target("fma"))) float fmaf(float a, float b, float c) {
  return __builtin_fmaf(a, b, c);
}

#ifdef __i386__
// Its malloc aligns to 8 bytes. The models of the summation orders count on 16.
void* operator new(std::size_t bytes) {
  // Zero bytes must give a pointer that is not null too. This memory can go back only through
  // _aligned_free, hence both forms of delete below.
  if (void* p = _aligned_malloc(bytes ? bytes : 1, 16)) return p;
  throw std::bad_alloc();
}
void operator delete(void* p) noexcept { _aligned_free(p); }
void operator delete(void* p, std::size_t) noexcept { _aligned_free(p); }
#endif

namespace {

// The handle of a loaded module is its base address, and the offsets in its headers count from
// there.
template <class T>
const T* at(HMODULE module, DWORD offset) {
  return reinterpret_cast<const T*>(reinterpret_cast<const char*>(module) + offset);
}

std::string variable(const std::string& name) {
  // A variable has at most 32767 characters. One that is not set gives length 0 and so an empty
  // string.
  std::string value(32768, '\0');
  value.resize(GetEnvironmentVariableA(name.c_str(), value.data(), value.size()));
  return value;
}

// Starts this program anew for one test. Whether it came to a good end in time.
bool run_anew(const std::string& test, std::vector<std::string> environment, int seconds) {
  for (const std::string kept : {"PATH", "SystemRoot", "TEMP", "TMP"})
    environment.push_back(kept + "=" + variable(kept));
  // Each setting ends with a null and the whole block with one more, which is the string's own
  // terminator.
  std::string block;
  for (const std::string& setting : environment) block += setting + '\0';
  char program[MAX_PATH];
  GetModuleFileNameA(nullptr, program, sizeof program);
  // The first word only fills the place of the program's name, for `program` says what to start.
  std::string line = "child --gtest_brief=1 --gtest_filter=" + test;
  STARTUPINFOA start{};
  start.cb = sizeof start;
  PROCESS_INFORMATION child;
  if (!CreateProcessA(program, line.data(), nullptr, nullptr, TRUE, 0, block.data(), nullptr, &start, &child))
    return false;
  while (seconds > 0 && WaitForSingleObject(child.hProcess, 1000) == WAIT_TIMEOUT) --seconds;
  // Stays 1 when the time is up, so a child that had to be stopped counts as failed.
  DWORD status = 1;
  if (seconds > 0) GetExitCodeProcess(child.hProcess, &status);
  else TerminateProcess(child.hProcess, 1);
  CloseHandle(child.hThread), CloseHandle(child.hProcess);
  return status == 0;
}

// The answers that a test has got so far, a line for each call, go to the child and back in a file.
using Answers = std::vector<std::vector<int>>;

// An empty answer is an empty line and comes back as an empty vector, so the number of lines stays
// the number of calls.
void write(const std::string& path, const Answers& all) {
  std::ofstream file(path);
  for (const std::vector<int>& answers : all) {
    for (const int answer : answers) file << answer << ' ';
    file << '\n';
  }
}

Answers read(const std::string& path) {
  Answers all;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    all.emplace_back(std::istream_iterator<int>(words), std::istream_iterator<int>());
  }
  return all;
}

}  // namespace

void* symbol(const std::string& name) {
  return reinterpret_cast<void*>(GetProcAddress(GetModuleHandleA(nullptr), name.c_str()));
}
std::vector<std::string> exported_names() {
  const HMODULE program = GetModuleHandleA(nullptr);
  // The DOS header at offset 0 leads to the NT headers, these to the export directory, and that to
  // an array of offsets, one for each name.
  const auto* headers = at<IMAGE_NT_HEADERS>(program, at<IMAGE_DOS_HEADER>(program, 0)->e_lfanew);
  const auto* exports = at<IMAGE_EXPORT_DIRECTORY>(
      program, headers->OptionalHeader.DataDirectory[IMAGE_DIRECTORY_ENTRY_EXPORT].VirtualAddress);
  std::vector<std::string> names;
  for (DWORD i = 0; i < exports->NumberOfNames; ++i)
    names.push_back(at<char>(program, at<DWORD>(program, exports->AddressOfNames)[i]));
  return names;
}

bool set_variable(const std::string& setting) {
  const std::size_t equals = setting.find('=');
  return SetEnvironmentVariableA(setting.substr(0, equals).c_str(), setting.substr(equals + 1).c_str());
}

int current_processor() { return int(GetCurrentProcessorNumber()); }

char* fenced_pages(std::size_t bytes) {
  // Reserved pages cannot be touched before they are committed, so the outer two fence the middle.
  // Committing zero bytes would be an error.
  char* begin = static_cast<char*>(VirtualAlloc(nullptr, bytes + 2 * page_size, MEM_RESERVE, PAGE_NOACCESS)) +
                page_size;
  if (bytes > 0) VirtualAlloc(begin, bytes, MEM_COMMIT, PAGE_READWRITE);
  return begin;
}
void make_read_only(void* begin, std::size_t bytes) {
  DWORD former;
  VirtualProtect(begin, bytes, PAGE_READONLY, &former);
}
// MEM_RELEASE takes the start of the whole reservation and demands the size 0.
void release_fenced_pages(char* begin, std::size_t) { VirtualFree(begin - page_size, 0, MEM_RELEASE); }

static DWORD WINAPI run_work(void* work) { return reinterpret_cast<void (*)()>(work)(), 0; }

void on_stack_of(std::size_t bytes, void (*work)()) {
  // Without the flag `bytes` would be the part committed at first, and the program's header would
  // set the size of the stack.
  const HANDLE thread = CreateThread(nullptr, bytes, run_work, reinterpret_cast<void*>(work),
                                     STACK_SIZE_PARAM_IS_A_RESERVATION, nullptr);
  ASSERT_TRUE(thread);
  WaitForSingleObject(thread, INFINITE);
  CloseHandle(thread);
}

// The child takes the same way as its parent, for its earlier calls get the same answers.
std::vector<int> in_child(std::vector<std::string> environment, const std::function<std::vector<int>()>& ask,
                          int seconds) {
  static const std::string inherited = variable("ANSWERS_FILE");
  static Answers known = inherited.empty() ? Answers{} : read(inherited);
  if (!inherited.empty()) {
    static std::size_t calls = 0;
    // In the child: at a test's third call the file holds two lines, so the first two calls return
    // these and the third asks. The test must therefore make its calls in the same order each
    // time.
    if (calls < known.size()) return known[calls++];
    write(inherited, {ask()});
    std::fflush(nullptr);
    // Ends here with status 0, so the rest of the test does not run in the child.
    TerminateProcess(GetCurrentProcess(), 0);
  }
  const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
  static const testing::TestInfo* former;
  // Answers belong to one test, since the child runs no other. This also means that the call must
  // come from within a running test.
  if (std::exchange(former, test) != test) known.clear();
  char folder[MAX_PATH];
  GetTempPathA(sizeof folder, folder);
  const std::string path = folder + ("answers" + std::to_string(GetCurrentProcessId()));
  write(path, known);
  environment.push_back("ANSWERS_FILE=" + path);
  const bool ended =
      run_anew(test->test_suite_name() + std::string(".") + test->name(), environment, seconds);
  const Answers got = read(path);
  DeleteFileA(path.c_str());
  // `ended` is needed besides the count: with one known answer a child that crashes leaves a file
  // of one line as well. A failure is stored as an empty answer, so that later calls keep their
  // places.
  return known.emplace_back(ended && got.size() == 1 ? got[0] : std::vector<int>{});
}
