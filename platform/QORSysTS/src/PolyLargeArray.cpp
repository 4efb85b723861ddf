#include "PolyLargeArray.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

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

/// Lets the heap keep what is freed, up to 64 MB. Otherwise glibc returns it as soon as the free end of the
/// heap is twice as large as the largest block that was ever mapped and freed, and the next stage fetches it
/// again page by page. So one large block is mapped and freed here; nobody writes to it, so it takes no
/// memory. A program that has chosen M_TRIM_THRESHOLD or M_MMAP_THRESHOLD keeps its choice.
void KeepFreedMemory() {
#ifdef __GLIBC__
  [[maybe_unused]] static const bool isDone = [] {
    constexpr std::size_t LargestThatCounts = (std::size_t{32} << 20) - 2 * Page;
    void* volatile block = std::malloc(LargestThatCounts);  // volatile: the compiler must not leave it out
    std::free(block);
    return true;
  }();
#endif
}

}  // namespace

void Poly::TouchPages(void* block, std::size_t bytes, ThreadMode mode) {
  KeepFreedMemory();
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
