// Measures routines of the library against what the processor can do, or against another build.
#include <dlfcn.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <sstream>
#include <utility>

#include "routines.hpp"
#include "serv/sets.hpp"

namespace {

// A name's position in this list is the number that choose hands to the library, so the order of
// KERNEL_SETS matters.
#define SET_NAME(set) #set,
const std::vector<std::string> sets { KERNEL_SETS(SET_NAME) };

[[noreturn]] void usage(int status) {
  std::puts(
      "bench [--set NAME] [--threads 1,8] [--letters NN,NT|all] [--apart N]\n"
      "      [--vs ROUTINE[:SIZE[:LETTERS]] | --before LIBRARY] ROUTINE SIZE...\n\n"
      "A size is m[xn[xk]]; what is left out equals the one before. k is also the width of a band.\n"
      "  --apart     puts the columns of all matrices at least so many numbers apart\n"
      "  arithmetic  the rate as a share of multiply-adds on registers alone\n"
      "  memory      as a share of a plain vectorised loop with the same traffic\n"
      "  gain        over the first thread count\n"
      "  --vs        as a share of that routine's rate at the same size, or at its own\n"
      "  units       the time in calls of that routine: --vs dgemm gives it in matrix products\n"
      "  --before    the time as a multiple of that with another build of the library, for calls in a row\n"
      "              and for those after a tenth of a second of other work, when threads may have moved\n");
  std::printf("Sets:");
  for (const std::string& set : sets) std::printf(" %s", set.c_str());
  std::printf("\nRoutines:");
  for (const auto& routine : routines()) std::printf(" %s", routine.first.c_str());
  std::puts("");
  std::exit(status);
}

// Ends with status 2, as a wrong call of usage does. Since it never returns, callers go on without
// an else branch.
[[noreturn]] void refuse(const char* what, const std::string& word) {
  std::fprintf(stderr, "'%s' is no %s that bench knows. bench --help tells what it can do.\n", word.c_str(),
               what);
  std::exit(2);
}

// An empty text gives no words at all, and a separator at the very end adds none, but two in a row
// give an empty word between them.
std::vector<std::string> split(const std::string& text, char between) {
  std::vector<std::string> words;
  std::istringstream stream(text);
  for (std::string word; std::getline(stream, word, between);) words.push_back(word);
  return words;
}
std::vector<int> numbers(const char* what, const std::string& text, char between) {
  std::vector<int> all;
  for (const std::string& word : split(text, between)) {
    // Nine digits at most keep atoi within an int. An empty word, as in "1,,8", passes here,
    // becomes 0 and is refused by the minimum below.
    if (word.find_first_not_of("0123456789") != word.npos || word.size() > 9) refuse(what, text);
    all.push_back(std::atoi(word.c_str()));
  }
  // The test for emptiness goes first, as the minimum of an empty range is undefined.
  if (all.empty() || std::ranges::min(all) < 1) refuse(what, text);
  return all;
}
// The last number given fills the rest: "500" becomes 500, 500, 500 and "500x20" becomes 500, 20,
// 20.
Size size_of(const std::string& text) {
  std::vector<int> given = numbers("size", text, 'x');
  given.resize(3, given.back());
  return {given[0], given[1], given[2]};
}

// The combinations of letters that were asked for: the first one, a list, or all.
std::vector<std::string> letters_for(const Routine& routine, const std::string& asked) {
  // Starts from one empty combination and lengthens each by every letter of the next option:
  // {"NT", "NU"} gives NN, NU, TN, TU. A routine without options keeps the empty one, so there is
  // always a first.
  std::vector<std::string> all{""};
  for (const std::string& option : routine.letters) {
    std::vector<std::string> longer;
    for (const std::string& before : all)
      for (char letter : option) longer.push_back(before + letter);
    all = longer;
  }
  if (asked.empty()) return {all.front()};
  if (asked == "all") return all;
  for (const std::string& letters : split(asked, ','))
    if (std::ranges::count(all, letters) == 0) refuse("choice of letters", letters);
  return split(asked, ',');
}

// Forces the set, if one is named, and tells which instructions the kernels use.
Isa choose(const std::string& set) {
  if (!set.empty()) {
    // A name that is not in the list is found at the end, so its code equals the size of the list.
    const long code = std::ranges::find(sets, set) - sets.begin();
    if (code == long(sets.size())) refuse("set", set);
    // These are set before cpu_detect is asked below. The set cnr_def does not go by its position
    // but by Code::Def and a second variable.
    setenv("JORV_DEBUG_CPU_TYPE", std::to_string(set == "cnr_def" ? Code::Def : code).c_str(), 1);
    if (set == "cnr_def") setenv("JORV_CBWR", "AUTO", 1);
  }
  return isa_of_set(serv::cpu_detect());
}

// One routine with one problem, which is set up once and then called again and again. It keeps
// only a reference to the routine, which has to outlive it.
class Timed {
 public:
  Timed(const Routine& routine, Size size, const std::string& letters, Isa isa) : routine_(routine) {
    // The set-ups read the size and the letters to shape their operands, so these must be in place
    // before set_up runs.
    problem.size = size, problem.letters = letters, problem.isa = isa;
    routine.set_up(problem);
  }

  // Of one call, over as many as fill some milliseconds.
  double seconds(int threads, double other_work = 0) {
    serv::set_num_threads(threads);
    // Keeps the calling thread busy without calling the library. This happens once, before the
    // first run, not between the runs that search for the number of calls.
    for (const double start = now(); now() - start < other_work;) continue;
    // The number of calls grows fourfold until a run lasts over 3 ms. A call of 10 microseconds
    // goes through 1, 4, 16, 64 and 256 calls (2.56 ms) and stops at 1024. The reference leaves
    // that number in the map, so the next measurement with as many threads starts there.
    for (long& calls = calls_.try_emplace(threads, 1).first->second;; calls *= 4)
      if (const double time = run(calls); time > 0.003) return time / calls;
  }
  // Flops where the problem has any, else bytes: 8 for a number read and 16 for one updated, which
  // travels both ways. A dcopy of 1000 numbers counts 8 * (1000 + 2 * 1000) = 24000.
  double work() const {
    return problem.flops > 0 ? problem.flops : 8 * (problem.traffic.read + 2 * problem.traffic.update);
  }

  Problem problem;

 private:
  double run(long calls) {
    double start = now(), time = 0;
    for (long i = 0; i < calls; ++i) {
      // Routines that overwrite their operands get them back before each call, with the clock
      // stopped meanwhile. The others run in one stretch, so that reading the clock does not weigh
      // on short calls.
      if (!problem.originals.empty()) {
        time += now() - start;
        problem.renew();
        start = now();
      }
      routine_.call(problem);
    }
    time += now() - start;
    // The calls report through this one shared variable. The time of a failed call would say
    // nothing, so the program ends.
    if (info != 0) {
      std::printf("The call failed with INFO = %d.\n", info);
      std::exit(1);
    }
    return time;
  }

  const Routine& routine_;
  // By number of threads, the calls that sufficed for one run.
  std::map<int, long> calls_;
};

// The machine's speed drifts: every round measures all sides of a ratio, and the median of the rounds counts.
struct Rounds {
  // Each holds one entry a round, for one number of threads. A ratio that makes no sense for the
  // problem stays empty, and print leaves its column blank.
  std::vector<double> seconds, arithmetic, memory, gain, versus, units;
};
// Sorts a copy, so the caller's rounds keep their order. There must be at least one value; of an
// even number it takes the upper of the middle two.
double median(std::vector<double> v) {
  std::ranges::sort(v);
  return v[v.size() / 2];
}
void print(const std::vector<double>& ratios, const char* format, double scale) {
  // Eleven blanks are as wide as each of the formats used, which keeps the later columns in place.
  if (ratios.empty()) std::printf("%11s", "");
  else std::printf(format, scale * median(ratios));
}

void measure(Timed& timed, Timed* other, const std::vector<int>& threads, Isa limit_isa, const char* size) {
  const Problem& p = timed.problem;
  MemoryLimit memory(p.isa, p.traffic);
  std::vector<Rounds> all(threads.size());
  const double start = now();
  // At least three rounds, then more until 0.4 seconds are over or 15 are done. The clock covers
  // all thread counts together.
  for (int round = 0; round < 3 || (round < 15 && now() - start < 0.4); ++round)
    for (std::size_t t = 0; t < threads.size(); ++t) {
      Rounds& r = all[t];
      const double time = timed.seconds(threads[t]);
      r.seconds.push_back(time);
      // This goes before the share below, which divides by the entry just added: twice the work in
      // three times the time is 2 / 3 of the other's rate.
      if (other) r.units.push_back(time / other->seconds(threads[t]));
      // A rate in flops is no share of one in bytes.
      if (other && timed.work() > 0 && other->work() > 0 && (p.flops > 0) == (other->problem.flops > 0))
        r.versus.push_back(timed.work() / other->work() / r.units.back());
      // Flops over the limit give the shortest possible time: 4e9 flops at 1e11 a second need 0.04
      // s, so a call of 0.05 s reaches 80%.
      if (p.flops > 0) r.arithmetic.push_back(p.flops / arithmetic_limit(limit_isa, threads[t]) / time);
      if (p.traffic.read + p.traffic.update > 0) r.memory.push_back(memory.seconds(threads[t]) / time);
      // The first thread count has already been measured in this round, so both times come from
      // the same moment.
      if (t > 0) r.gain.push_back(all[0].seconds.back() / time);
    }
  for (std::size_t t = 0; t < threads.size(); ++t) {
    const double time = median(all[t].seconds);
    std::printf("%-7s %-16s %7d %14.3f", p.letters.c_str(), size, threads[t], time * 1e6);
    print(timed.work() > 0 ? std::vector{timed.work() / time} : std::vector<double>{}, "%11.2f", 1e-9);
    print(all[t].arithmetic, "%10.1f%%", 100);
    print(all[t].memory, "%10.1f%%", 100);
    print(all[t].gain, "%10.2fx", 1);
    print(all[t].versus, "%10.1f%%", 100);
    print(all[t].units, "%11.3f", 1);
    std::puts("");
    std::fflush(stdout);
  }
}

// Two builds in one process would share OpenMP's threads. So this program runs itself for each in turn, as
// `--before -`, which prints the bare times. LD_PRELOAD puts the other build in place of the usual one. In
// some processes the system puts two threads on one processor: the average tells how often that happens.
int compare(const char* routine, const std::string& library, int argc, char** argv) {
  std::string command;
  // The words are quoted for the shell that popen starts. They include argv[0], so the command
  // runs this very program with the same arguments.
  for (int i = 0; i < argc; ++i) command += " '" + std::string(argv[i]) + '\'';
  struct Row {
    std::string what;
    // The first index is 0 for the other library and 1 for the usual build.
    double sums[2][2];  // by build, of calls in a row and after other work
  };
  std::vector<Row> rows;
  constexpr int rounds = 8;
  // The builds take turns, so that a drift of the machine's speed meets both alike.
  for (int run = 0; run < 2 * rounds; ++run) {
    const bool own = run % 2;
    const std::string build = "LD_PRELOAD='" + (own ? "" : library) + '\'';
    // The last --before wins in main's map, so the added one replaces the library's name. Without
    // it the new process would call compare again, and so on without end.
    std::FILE* const lines = popen((build + command + " --before -").c_str(), "r");
    char what[80];
    double times[2];
    // Reads what print_times writes: a label up to the colon, at most 79 characters, then two
    // times. The %*c takes the line's end, which would otherwise begin the next label.
    for (std::size_t i = 0; std::fscanf(lines, "%79[^:]: %lf %lf%*c", what, times, times + 1) == 3; ++i) {
      // Only the first run makes rows. Later ones add to the row of the same index, as equal
      // arguments give the same lines in the same order.
      if (run == 0) rows.push_back({what, {}});
      for (int t : {0, 1}) rows[i].sums[own][t] += times[t];
    }
    if (pclose(lines) != 0) return 1;  // it has said why
  }
  std::printf("%-7s %-16s %7s %14s %11s %14s %11s\n", routine, "size", "threads", "microseconds", "before",
              "after work", "before");
  for (const auto& [what, sums] : rows) {
    std::printf("%s", what.c_str());
    // The usual build's mean time, then its ratio to the other's: 3 ms against 4 ms prints 0.75x,
    // so less than 1 means that the usual build is faster.
    for (int t : {0, 1}) std::printf(" %14.3f %10.2fx", sums[1][t] / rounds * 1e6, sums[1][t] / sums[0][t]);
    std::puts("");
  }
  return 0;
}
// Its lines are read by compare, so label, colon and the order of the two numbers must match the
// format there.
void print_times(Timed& timed, const std::vector<int>& threads, const char* size) {
  const char* const library = std::getenv("LD_PRELOAD");
  Dl_info found;
  // The loader goes on without a library that it cannot preload, and the usual build would then
  // pass for the other one. So dgemm_ has to come from the very file that was named.
  if (library && *library &&
      (!dladdr(dlsym(RTLD_DEFAULT, "dgemm_"), &found) || std::string(found.dli_fname) != library))
    refuse("build of the library", library);
  for (const int t : threads) {
    std::printf("%-7s %-16s %7d:", timed.problem.letters.c_str(), size, t);
    for (const double start = now(); now() - start < 0.1;) timed.seconds(t);  // the threads start
    // First calls in a row, then calls after a tenth of a second of other work.
    for (const double other_work : {0., 0.1}) {
      std::vector<double> times(3);
      for (double& time : times) time = timed.seconds(t, other_work);
      std::printf(" %g", median(times));
    }
    std::puts("");
  }
}

// The system gives more memory than there is, and ends who touches it.
void limit_memory() {
  // With this limit an allocation that is too large fails with an exception, which main turns into
  // a message.
  const rlim_t all = rlim_t(sysconf(_SC_PHYS_PAGES)) * rlim_t(sysconf(_SC_PAGESIZE));
  const rlimit limit{all, all};
  setrlimit(RLIMIT_DATA, &limit);
}

}  // namespace

int main(int argc, char** argv) try {
  limit_memory();
  // Also the list of what is known: a word with a dash that is no key here is refused. Each of
  // these takes a value.
  std::map<std::string, std::string> options{{"--set", ""},    {"--threads", "1"}, {"--letters", ""},
                                             {"--apart", "1"}, {"--vs", ""},       {"--before", ""}};
  std::vector<std::string> words;
  for (int i = 1; i < argc; ++i) {
    if (*argv[i] != '-') words.push_back(argv[i]);
    else if (argv[i] == std::string("--help")) usage(0);
    else if (!options.contains(argv[i])) refuse("option", argv[i]);
    else if (++i < argc) options[argv[i - 1]] = argv[i];
    else usage(2);
  }
  // "dgemm:500:NN" has three parts. Missing ones become empty strings, so the references below
  // hold in any case.
  std::vector<std::string> compared = split(options["--vs"], ':');
  compared.resize(3);
  const std::string &versus = compared[0], &other_size = compared[1], &other_letters = compared[2];
  if (words.empty()) usage(2);
  for (const std::string& name : {words[0], versus})
    if (!name.empty() && !routines().contains(name)) refuse("routine", name);
  if (words.size() < 2) usage(2);
  const Routine& routine = routines().at(words[0]);
  const std::vector<int> threads = numbers("number of threads", options["--threads"], ',');
  // Set before any problem is made, since it concerns how their matrices are laid out.
  columns_apart = numbers("distance", options["--apart"], ',')[0];
  const Isa isa = choose(options["--set"]), limit_isa = words[0] == "xdgemm_bdz" ? Isa::Avx2 : isa;
  // Has to come before the first kernel runs, as an instruction that the processor lacks would end
  // the process.
  if (!runs_here(isa) || !runs_here(limit_isa)) {
    std::puts("This processor lacks those instructions.");
    return 1;
  }

  // The "-" marks a process started by compare. The path is made absolute because the loader
  // searches its own directories for a bare name, and because print_times compares full names.
  const std::string& before = options["--before"];
  if (!before.empty() && before != "-")
    return compare(words[0].c_str(), std::filesystem::absolute(before), argc, argv);

  bool first = true;
  for (const std::string& text : std::vector(words.begin() + 1, words.end())) {
    const Size size = size_of(text);
    // Set up anew for each size, with the first of its letters only, and at the same size unless
    // --vs gives one.
    std::optional<Timed> other;
    if (!versus.empty())
      other.emplace(routines().at(versus), other_size.empty() ? size : size_of(other_size),
                    letters_for(routines().at(versus), other_letters)[0], isa);
    for (const std::string& letters : letters_for(routine, options["--letters"])) {
      Timed timed(routine, size, letters, isa);
      if (!before.empty()) {
        print_times(timed, threads, text.c_str());
        continue;
      }
      // The heading waits for the first problem, whose flops decide between GF/s and GB/s.
      // Processes started by compare never get here, so their output holds bare rows.
      if (std::exchange(first, false))
        std::printf("%-7s %-16s %7s %14s %10s %10s %10s %10s %10s %10s\n", words[0].c_str(), "size",
                    "threads", "microseconds",
                    timed.problem.flops > 0 ? "GF/s"
                    : timed.work() > 0      ? "GB/s"
                                            : "",
                    "arithmetic", "memory", "gain", versus.c_str(), other ? "units" : "");
      measure(timed, other ? &*other : nullptr, threads, limit_isa, text.c_str());
    }
  }
} catch (const std::exception&) {  // from a vector: nothing else here throws
  std::fputs("That does not fit into memory.\n", stderr);
  return 1;
}
