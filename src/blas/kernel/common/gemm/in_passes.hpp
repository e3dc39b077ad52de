// A large product goes through its lines in passes, and other threads may take some of them.
#pragma once

#include "base/team.hpp"
#include "serv/shared_lines.hpp"

namespace {

INLINE idx count_blocks(idx n, idx size) { return (n + size - 1) / size; }

// Whether a product of this size may give lines away.
INLINE bool worth_sharing(idx m, idx n, idx k) {
  return double(m) * double(n) * double(k) >= OwnLines::least();
}

// The lines, rows or columns, are cut at multiples of `unit` and met by so many passes.
struct Passes {
  idx lines, unit, passes;
  double work;          // multiplications in a pass
  std::uint64_t bytes;  // of work memory
};

// product.multiply_lines(pass, lines, first, work) does some of them. The first ones of a pass find no copies
// of the other operand.
template <class Product>
class InPasses : public ProductByLines {
 public:
  InPasses(const Product& product, const Passes& p)
      : ProductByLines{p.passes, 0, p.bytes, multiply}, product_(product), lines_(p.lines), size_(p.unit) {
    // Blocks that are worth taking have several units, where one has little to multiply.
    const double units = OwnLines::least() / 4 / (p.work * p.unit / p.lines);
    size_ *= idx(min(units + 1, double(count_blocks(p.lines, p.unit))));
    blocks = count_blocks(lines_, size_);
  }
  void multiply_all(double* work) const { multiply(*this, {0, 0, blocks}, work); }

 private:
  static void multiply(const ProductByLines& shared, const Lot& lot, void* work) {
    const auto& self = static_cast<const InPasses&>(shared);
    OwnLines own(shared, lot);
    for (idx pass = lot.pass; pass < shared.passes; ++pass) {
      for (idx block = lot.from; own.take(); ++block) {
        const idx from = block * self.size_;
        self.product_.multiply_lines(pass, {from, min(self.size_, self.lines_ - from)}, block == lot.from,
                                     static_cast<double*>(work));
      }
      own.next_pass();
    }
  }

  const Product& product_;
  const idx lines_;
  idx size_;  // of a block
};

}  // namespace
