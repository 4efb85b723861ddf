#include "PolyLargeArray.h"

#include "PolyForEachRange.h"

void Poly::TouchPages(void* block, std::size_t bytes, ThreadMode mode) {
  constexpr std::size_t Page = 4096, Grain = 64 * Page;
  if (mode == CallingThread || bytes <= Grain) return;
  ForEachRange(bytes, Grain, [block](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; i += Page) static_cast<volatile char*>(block)[i] = 0;
  });
}
