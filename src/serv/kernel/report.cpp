#include "serv/report.hpp"

namespace serv {

void report(XerblaHandler handler, std::string_view name, int code) {
  alignas(int64_t) const int32_t words[]{code, 0};  // a handler may read 32 bits or 64
  handler(name.data(), words, static_cast<int32_t>(name.size()));
}

}  // namespace serv
