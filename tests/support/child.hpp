// Questions to a fresh process: what the library settles at the first use can be asked only once.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <vector>

// `ask`'s answers in a child process that has only these variables set ("NAME=value"). A child that crashes
// or hangs for two minutes answers nothing. Fork before the test program itself uses OpenMP.
template <class Ask>
std::vector<int> in_child(std::vector<std::string> environment, Ask ask) {
  int ends[2];
  if (pipe(ends) != 0) return {};
  const pid_t child = fork();
  if (child == 0) {
    alarm(120);
    // Without these the thread sanitizer does not see how OpenMP's threads wait for each other.
    for (const char* kept : {"OMP_TOOL_LIBRARIES", "TSAN_OPTIONS"})
      if (const char* value = getenv(kept)) environment.push_back(std::string(kept) + "=" + value);
    clearenv();
    setenv("PATH", "", 1);  // OpenMP's runtime expects some environment
    for (const std::string& setting : environment) {
      const std::size_t equals = setting.find('=');
      setenv(setting.substr(0, equals).c_str(), setting.substr(equals + 1).c_str(), 1);
    }
    const std::vector<int> answers = ask();
    const auto bytes = static_cast<ssize_t>(answers.size() * sizeof(int));
    _exit(write(ends[1], answers.data(), answers.size() * sizeof(int)) == bytes ? 0 : 1);
  }
  close(ends[1]);
  std::vector<int> answers(64);
  const ssize_t bytes = read(ends[0], answers.data(), answers.size() * sizeof(int));
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  answers.resize(status == 0 && bytes > 0 ? static_cast<std::size_t>(bytes) / sizeof(int) : 0);
  return answers;
}
