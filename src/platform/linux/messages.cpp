// Translated messages come from a catalog.
#include <nl_types.h>
#include <pthread.h>

#include <cstdlib>
#include <cstring>

#include "platform/platform.hpp"

namespace platform {
namespace {

bool is_open(nl_catd catalog) { return catalog != reinterpret_cast<nl_catd>(-1); }

nl_catd open_catalog() {
  const nl_catd catalog = catopen("jorv_msg.cat", 0);
  char language[64] = "";
  read_variable("LANG", language, sizeof language);
  // Catalogs are installed by language and country, whatever the character set.
  char* codeset = std::strchr(language, '.');
  if (is_open(catalog) || !codeset) return catalog;
  *codeset = '\0';
  setenv("LANG", language, 1);
  return catopen("jorv_msg.cat", 0);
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
