/*
 * Asks the system to back a big memory block with huge pages, where it offers them.
 */
#include "PolyLargeArray.h"

#include <memory>

#ifdef __linux__
#include <sys/mman.h>
#endif

void Poly::PreferLargePages([[maybe_unused]] void* block, [[maybe_unused]] std::size_t bytes) {
#ifdef MADV_HUGEPAGE
  constexpr std::size_t Page = 2 << 20;
  // Only whole pages from the first 2 MiB border on are advised; a block that holds none is left
  // alone.
  if (std::align(Page, Page, block, bytes)) madvise(block, bytes - bytes % Page, MADV_HUGEPAGE);
#endif
}
