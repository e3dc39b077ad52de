#include "serv/kernel/shared_lines.hpp"

#include "serv/services.hpp"

bool SharedLines::open(const ProductByLines& product, const Lot& lot) {
  const Word blocks = Word(lot.to - lot.from), passes = Word(product.passes - lot.pass);
  const Word pages = (product.bytes + Page - 1) / Page;
  // The count of blocks begun goes one beyond the last.
  if (word_.load(std::memory_order_relaxed) != 0 || blocks < 2 || blocks >= Begun.most() ||
      passes > Passes.most() || pages > Pages.most())
    return false;
  product_ = &product, first_ = lot.from;
  word_.store(blocks * Blocks.one() + passes * Passes.one() + pages * Pages.one(), std::memory_order_release);
  return true;
}

bool SharedLines::take() {
  const Word before = word_.fetch_add(Begun.one(), std::memory_order_relaxed);
  return Begun.of(before) < Blocks.of(before);
}

// Who takes lines from now on goes on from the sums of the pass that ends here.
void SharedLines::next_pass() {
  const Word begun = Begun.of(word_.load(std::memory_order_relaxed));  // nobody else changes that
  word_.fetch_sub(begun * Begun.one() + Passes.one(), std::memory_order_release);
}

void SharedLines::close() {
  returned_.wait([&] { return Lots.of(word_.load(std::memory_order_acquire)) == 0; });
  word_.store(0, std::memory_order_relaxed);
}

// Half of what is left, in whole blocks. The memory comes first: who has none takes nothing.
bool SharedLines::give() {
  Word now = word_.load(std::memory_order_relaxed);
  const Word begun = Begun.of(now), blocks = Blocks.of(now), passes = Passes.of(now);
  if (begun >= blocks || passes == 0 || Lots.of(now) == Lots.most()) return false;
  const Word left = blocks - begun + (passes - 1) * blocks;
  const Word taken = min(blocks - begun, (left + 2 * passes - 1) / (2 * passes));

  void* const work = serv::allocate(Pages.of(now) * Page, 128);
  if (!work) return false;
  const bool mine = word_.compare_exchange_strong(now, now - taken * Blocks.one() + Lots.one(),
                                                  std::memory_order_acquire, std::memory_order_relaxed);
  if (mine) {
    const ProductByLines& product = *product_;
    const idx end = first_ + idx(blocks);
    product.multiply(product, {product.passes - idx(passes), end - idx(taken), end}, work);
    word_.fetch_sub(Lots.one(), std::memory_order_release);
    returned_.ring();
  }
  serv::deallocate(work);
  return mine;
}

static void (*heard)(bool taken) = nullptr;
void OwnLines::watch(void (*hear)(bool taken)) { heard = hear; }
double SharedLines::least() { return heard ? 1e4 : 2e6; }

OwnLines::OwnLines(const ProductByLines& product, const Lot& lot)
    : shared_(SharedLines::own), count_(lot.to - lot.from), taken_(lot.pass > 0 || count_ < product.blocks) {
  if (shared_ && !shared_->open(product, lot)) shared_ = nullptr;
}
OwnLines::~OwnLines() {
  if (shared_) shared_->close();
}
bool OwnLines::take() {
  if (heard) heard(taken_);
  return shared_ ? shared_->take() : next_++ < count_;
}
void OwnLines::next_pass() {
  if (shared_) shared_->next_pass();
  next_ = 0;
}
double OwnLines::least() { return SharedLines::own ? SharedLines::least() : __builtin_inf(); }

bool help_others() {
  SharedLines* const own = SharedLines::own;
  for (idx i = 1; own && i < own->threads(); ++i)
    if (own->next(i).give()) return true;
  return false;
}
