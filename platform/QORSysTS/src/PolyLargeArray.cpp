#include "PolyLargeArray.h"

#include <algorithm>
#include <cstdint>

#include "PolyForEachRange.h"

#ifdef __linux__
#include <sys/mman.h>
#endif

namespace {

constexpr std::uintptr_t Page = 4096, HugePage = 512 * Page;

/// Asks for huge pages, which come hundreds of times more rarely and are as quick to write to.
void AdviseHugePages([[maybe_unused]] std::uintptr_t begin, [[maybe_unused]] std::uintptr_t end) {
#if defined(__linux__) && defined(MADV_HUGEPAGE)
  begin = (begin + HugePage - 1) / HugePage * HugePage;
  end = end / HugePage * HugePage;
  if (begin < end) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
#endif
}

}  // namespace

void Poly::TouchPages(void* block, std::size_t bytes, ThreadMode mode) {
  const auto begin = reinterpret_cast<std::uintptr_t>(block), end = begin + bytes;
  AdviseHugePages(begin, end);
  if (mode == CallingThread || bytes <= HugePage / 8) return;
  // No two threads get pieces of one huge page: both would clear it.
  const std::uintptr_t base = begin / HugePage * HugePage;
  ForEachRange((end - base + HugePage - 1) / HugePage, 1, [=](std::size_t first, std::size_t last, unsigned) {
    const std::uintptr_t stop = std::min(end, base + last * HugePage);
    for (std::uintptr_t i = std::max(begin, base + first * HugePage); i < stop; i += Page)
      *reinterpret_cast<volatile char*>(i) = 0;
  });
}
