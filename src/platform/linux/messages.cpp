// Translated messages come from a catalog.
#include <nl_types.h>
#include <pthread.h>

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "platform/platform.hpp"

namespace platform {
namespace {

constexpr char Name[] = "jorv_msg.cat";

const nl_catd None = reinterpret_cast<nl_catd>(-1);
bool is_open(nl_catd catalog) { return catalog != None; }

// Looks where the C library would look for this language: `paths` are patterns with %L for it and %N for the
// name. The C library itself would take the language only from the environment, which is the host's.
nl_catd open_catalog_of(std::string_view language, const char* paths) {
  while (*paths) {
    char file[1024]{};
    std::size_t length = 0;
    while (*paths && *paths != ':') {
      const bool is_language = std::strncmp(paths, "%L", 2) == 0, is_name = std::strncmp(paths, "%N", 2) == 0;
      const std::string_view word = is_language ? language : is_name ? Name : std::string_view(paths, 1);
      length += word.copy(file + length, sizeof file - 1 - length);
      paths += is_language || is_name ? 2 : 1;
    }
    if (*paths) ++paths;
    if (!std::strchr(file, '/')) continue;  // the C library would go on a search of its own
    if (const nl_catd catalog = catopen(file, 0); is_open(catalog)) return catalog;
  }
  return None;
}

nl_catd open_catalog() {
  const nl_catd catalog = catopen(Name, 0);
  char language[64] = "", paths[4096] = "";
  read_variable("LANG", language, sizeof language);
  // Catalogs are installed by language and country, whatever the character set.
  char* codeset = std::strchr(language, '.');
  if (is_open(catalog) || !codeset || std::strchr(language, '/')) return catalog;
  *codeset = '\0';
  read_variable("NLSPATH", paths, sizeof paths);
  const nl_catd own = open_catalog_of(language, paths);
  return is_open(own)
             ? own
             : open_catalog_of(language, "/usr/share/locale/%L/%N:/usr/share/locale/%L/LC_MESSAGES/%N");
}

}  // namespace

const char* translated_message(std::int32_t number) {
  static const nl_catd catalog = open_catalog();
  return is_open(catalog) ? catgets(catalog, 1, number, nullptr) : nullptr;
}

// Not in thread-local storage itself: the libraries that a program loads late share some 1.6 KB of that.
char* message_buffer() {
  static pthread_key_t key;
  static const bool have_key = pthread_key_create(&key, std::free) == 0;
  if (!have_key) return nullptr;
  if (void* own = pthread_getspecific(key)) return static_cast<char*>(own);
  void* fresh = std::malloc(message_size);
  if (pthread_setspecific(key, fresh) == 0) return static_cast<char*>(fresh);
  std::free(fresh);
  return nullptr;
}

}  // namespace platform
