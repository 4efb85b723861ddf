#include "PolyLargeArray.h"

#include <algorithm>
#include <cstdint>

#include "PolyForEachRange.h"

#ifdef __linux__
#include <sys/mman.h>
#endif

namespace {

constexpr std::uintptr_t Page = 4096, HugePage = 512 * Page;

/// Asks for huge pages, which come hundreds of times more rarely and are as quick to write to. Returns false
/// if none has room between these addresses.
bool AdviseHugePages(std::uintptr_t begin, std::uintptr_t end) {
  begin = (begin + HugePage - 1) / HugePage * HugePage;
  end = end / HugePage * HugePage;
  if (begin >= end) return false;
#if defined(__linux__) && defined(MADV_HUGEPAGE)
  madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
#endif
  return true;
}

}  // namespace

void Poly::TouchPages(void* block, std::size_t bytes, ThreadMode mode) {
  const auto begin = reinterpret_cast<std::uintptr_t>(block), end = begin + bytes;
  const bool hasHugePages = AdviseHugePages(begin, end);
  if (mode == CallingThread || bytes <= HugePage / 8) return;
  // No two threads get pieces of one huge page: both would clear it.
  const std::uintptr_t piece = hasHugePages ? HugePage : 16 * Page, base = begin / piece * piece;
  ForEachRange((end - base + piece - 1) / piece, 1, [=](std::size_t first, std::size_t last, unsigned) {
    const std::uintptr_t stop = std::min(end, base + last * piece);
    for (std::uintptr_t i = std::max(begin, base + first * piece); i < stop; i += Page)
      *reinterpret_cast<volatile char*>(i) = 0;
  });
}
