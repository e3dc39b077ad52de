// The chains of names through which a host program takes over error and progress reports: whichever name it
// defines replaces the one here. So each step must go through the dynamic symbol table: this file is
// compiled with -fsemantic-interposition, and src/hooks.list keeps the linker from binding the names.
#include "serv/services.hpp"

#ifdef _WIN32  // nobody can replace them in a DLL, but the tests that link its objects do
#define LINK EXPORT __attribute__((weak))
#else
#define LINK EXPORT
#endif

using Code = const std::int32_t*;
using Length = std::int32_t;

LINK void XERBLA(const char* name, Code code, Length length) { serv::default_xerbla(name, code, length); }
LINK void XERBLA_(const char* name, Code code, Length length) { XERBLA(name, code, length); }
LINK void xerbla_(const char* name, Code code, Length length) { XERBLA_(name, code, length); }
LINK void xerbla(const char* name, Code code, Length length) { xerbla_(name, code, length); }
void cdecl_xerbla(const char* name, Code code, Length length) { xerbla(name, code, length); }

LINK std::int32_t JORV_PROGRESS(Code thread, Code step, const char* stage, Length length) {
  return serv::default_progress(thread, step, stage, length);
}
LINK std::int32_t JORV_PROGRESS_(Code thread, Code step, const char* stage, Length length) {
  return JORV_PROGRESS(thread, step, stage, length);
}
LINK std::int32_t jorv_progress_(Code thread, Code step, const char* stage, Length length) {
  return JORV_PROGRESS_(thread, step, stage, length);
}
LINK std::int32_t jorv_progress(Code thread, Code step, const char* stage, Length length) {
  return jorv_progress_(thread, step, stage, length);
}
std::int32_t cdecl_progress(Code thread, Code step, const char* stage, Length length) {
  return jorv_progress(thread, step, stage, length);
}

// Names under which host code may know the work buffers.
EXPORT void* jorv_serv_iface_allocate(std::uint64_t bytes, std::int32_t alignment) {
  return serv::allocate(bytes, alignment);
}
EXPORT void jorv_serv_iface_deallocate(void* buffer) { serv::deallocate(buffer); }
