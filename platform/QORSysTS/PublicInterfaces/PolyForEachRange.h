#pragma once

#include <cstddef>
#include <functional>

#include "PolyThreadMode.h"
#include "QORExport.h"

namespace Poly {

/// How many tasks run at the same time at most, and so how many thread ids there are.
QOR_EXPORT int GetNbThreadsForCPUIntensiveUsage();

/// Cuts 0 .. count-1 into ranges of `grain` (the last may be shorter) and calls `body` once for each of them,
/// in any order and from several threads at once; returns when all are done. Every `begin` is a multiple of
/// `grain`, whatever the number of threads, so that `begin / grain` can number the ranges' results.
///
/// `id` lies below GetNbThreadsForCPUIntensiveUsage(), and no two running calls of one loop have the same: a
/// record for each id needs no lock. The first exception is thrown again after the join, and ranges not yet
/// begun are left out. All calls round as the caller does.
QOR_EXPORT void ForEachRange(std::size_t count, std::size_t grain,
                             const std::function<void(std::size_t begin, std::size_t end, unsigned id)>& body,
                             ThreadMode mode = AllThreads);

}  // namespace Poly
