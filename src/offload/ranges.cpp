// Lists that hand out ranges of addresses and take them back.
#include <cstdlib>

#include "offload/inside.hpp"

namespace offload {
namespace {

// The ranges are sorted and leave no gaps, and no two free ones are neighbours.
class RangeList {
 public:
  void create(Handle first, uint64_t bytes) {
    if (!head_) head_ = new_range({nullptr, first, bytes});
  }

  Handle take(uint64_t bytes, void* payload) {
    bytes = whole_units(bytes, 4096);
    Range* r = bytes ? head_ : nullptr;
    while (r && (r->used || r->bytes < bytes)) r = r->next;
    if (!r) return 0;
    if (r->bytes > bytes)  // without memory for the rest, all of it is taken
      if (Range* rest = new_range({r->next, r->first + bytes, r->bytes - bytes}))
        r->next = rest, r->bytes = bytes;
    r->used = true, r->payload = payload;
    return r->first;
  }

  Handle find(Handle address, void** payload) const {
    const Range* r = used_at(address);
    if (!r) return 0;
    *payload = r->payload;
    return r->first;
  }

  void release(Handle address) {
    if (Range* r = used_at(address)) r->used = false;
    for (Range* r = head_; r; r = r->next)
      while (!r->used && r->next && !r->next->used) {
        r->bytes += r->next->bytes;
        unlink(r->next);
      }
  }

  bool first_is_used() const { return head_ && head_->used; }

  void drop() {
    while (head_) unlink(head_);
  }

 private:
  struct Range {
    Range* next;
    Handle first;
    uint64_t bytes;
    bool used = false;
    void* payload = nullptr;
  };

  static Range* new_range(const Range& range) {
    auto* r = static_cast<Range*>(std::malloc(sizeof range));
    if (r) *r = range;
    return r;
  }
  static void unlink(Range*& link) {
    Range* r = link;
    link = r->next;
    std::free(r);
  }
  Range* used_at(Handle address) const {
    Range* r = head_;
    while (r && address - r->first >= r->bytes) r = r->next;
    return r && r->used ? r : nullptr;
  }

  Range* head_ = nullptr;
};

constinit RangeList handles[table_size], pools[table_size];

}  // namespace

Handle take_range(int32_t device, uint64_t bytes, void* payload) {
  handles[device].create(Handle{1} << 40, uint64_t{1} << 40);
  return handles[device].take(bytes, payload);
}
void release_range(int32_t device, Handle address) { handles[device].release(address); }
Handle find_range(int32_t device, Handle address, void** payload) {
  return handles[device].find(address, payload);
}

void create_pool_list(int32_t device, Handle first, uint64_t bytes) { pools[device].create(first, bytes); }
Handle take_pool_block(int32_t device, uint64_t bytes) { return pools[device].take(bytes, nullptr); }
void release_pool_block(int32_t device, Handle address) { pools[device].release(address); }
int32_t first_pool_block_is_used(int32_t device) { return pools[device].first_is_used(); }
void drop_pool_list(int32_t device) { pools[device].drop(); }

}  // namespace offload
