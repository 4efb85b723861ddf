#pragma once

#include <vector>

#include "PolyForEachRange.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

/// The number of thread ids that `ForEachInChunks` hands out.
inline std::size_t CountThreadSlots(const QORPolyBodyOverlay& overlay) {
  return overlay.IsMultithreaded() ? Poly::GetNbThreadsForCPUIntensiveUsage() : 1;
}

/// Calls `process(i, threadId)` for the indices below `count` on the overlay's threads, rounding to nearest.
/// A chunk ends at its first failure. Returns the failure of the smallest index, else S_OK.
template <class Process>
HRESULT ForEachInChunks(const QORPolyBodyOverlay& overlay, std::size_t count, const Process& process) {
  constexpr std::size_t ChunkSize = 100;
  const QORExpRounding nearest;
  std::vector<HRESULT> codes((count + ChunkSize - 1) / ChunkSize, S_OK);
  const auto runChunk = [&](std::size_t begin, std::size_t end, unsigned thread) {
    HRESULT code = S_OK;
    for (std::size_t i = begin; i < end && SUCCEEDED(code); ++i) code = process(i, thread);
    codes[begin / ChunkSize] = code;
  };
  Poly::ForEachRange(count, ChunkSize, runChunk, overlay.GetThreadMode());
  for (const HRESULT code : codes)
    if (FAILED(code)) return code;
  return S_OK;
}

}  // namespace PolyOverlay
