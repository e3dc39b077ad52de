// A host program that defines the allocator variables itself: the library allocates nothing beside them.
#include <gtest/gtest.h>

#include <cstdlib>

#include "serv/services.hpp"

static int taken = 0, given_back = 0;

extern "C" {
void* (*tervam_malloc)(std::size_t) = [](std::size_t n) { return ++taken, std::malloc(n); };
void* (*tervam_calloc)(std::size_t, std::size_t) = std::calloc;
void* (*tervam_realloc)(void*, std::size_t) = std::realloc;
void (*tervam_free)(void*) = [](void* p) { ++given_back, std::free(p); };
}

TEST(HostThatDefinesTheAllocator, GetsEveryCall) {
  void *buffer = serv::allocate(1000, 64), *block = serv::malloc(1000, 64);
  EXPECT_EQ(taken, 2);
  serv::deallocate(buffer);
  serv::free(block);
  serv::free_buffers();
  EXPECT_EQ(given_back, 2);
}
