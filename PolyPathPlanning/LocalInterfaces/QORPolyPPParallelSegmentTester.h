#pragma once

#include <memory>

#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyThreadPool.h"

class QORPolyPPSegmentTestWorker;

/// Tests one segment on several threads, each with a clone of a checker. Step, direction and interruption
/// stay those of that checker.
class QORPolyPPParallelSegmentTester {
 public:
  /// Takes one thread at least, and at most one less than the machine has. Without clones of the checker
  /// there are no threads, and no segment has a result.
  QORPolyPPParallelSegmentTester(const QORPolyPPConfigurationChecker& checker, int nbThreads);
  ~QORPolyPPParallelSegmentTester();

  unsigned GetNbThreads() const { return static_cast<unsigned>(_workers.size()); }
  /// Tests the configurations between a and b, the middle one first.
  QORPolyPPConfigurationChecker::CollisionType TestSegment(const QORPolyPPPosition& a,
                                                           const QORPolyPPPosition& b, bool useDistance);

 private:
  bool FindWay(const QORPolyPPPosition& a, const QORPolyPPPosition& b, unsigned nbPositions,
               unsigned& nbFree) const;

  const QORPolyPPConfigurationChecker& _checker;
  std::vector<std::unique_ptr<QORPolyPPSegmentTestWorker>> _workers;
  std::vector<QORPolyPPPositionPtr> _positions;  ///< of the latest segment, to be used again
  QORPolyThreadPool _pool{0};
};
