#pragma once

#include <cstddef>

#include "PolyForEachRange.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

/// The number of thread ids that `ForEachInChunks` hands out.
inline std::size_t CountThreadSlots(const QORPolyBodyOverlay& overlay) {
  return overlay.IsMultithreaded() ? Poly::GetNbThreadsForCPUIntensiveUsage() : 1;
}

/// Calls `process(i, threadId)` for the indices below `count` on the overlay's threads, rounding to nearest.
/// The first call that throws ends the loop.
template <class Process>
void ForEachInChunks(const QORPolyBodyOverlay& overlay, std::size_t count, const Process& process) {
  constexpr std::size_t ChunkSize = 100;
  const QORExpRounding nearest;
  const auto runChunk = [&](std::size_t begin, std::size_t end, unsigned thread) {
    for (std::size_t i = begin; i < end; ++i) process(i, thread);
  };
  Poly::ForEachRange(count, ChunkSize, runChunk, overlay.GetThreadMode());
}

}  // namespace PolyOverlay
