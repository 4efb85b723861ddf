#pragma once

#include <memory>
#include <vector>

#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyPathSmoothingObserver.h"

class QORPolyPPParallelSegmentTester;

/// Shortens a free path in place and keeps it free: drops positions that a straight segment can skip, cuts
/// corners, and pulls positions beside short segments towards the middle of their neighbours. The ends and
/// intermediate targets stay. Whatever happens, the path is never longer than before.
class QOR_EXPORT QORPolyPPPathSmoothing {
 public:
  explicit QORPolyPPPathSmoothing(QORPolyPPConfigurationChecker& checker);
  QORPolyPPPathSmoothing(const QORPolyPPPathSmoothing&) = delete;
  QORPolyPPPathSmoothing& operator=(const QORPolyPPPathSmoothing&) = delete;
  ~QORPolyPPPathSmoothing();

  /// Tests segments on several threads. S_FALSE, and one thread as before, when the checker has no clones.
  HRESULT ActivateMultiThreading(int nbThreads);
  void SetObserver(zul::SharedPtr<QORPolyPathSmoothingObserver> observer) { _observer = std::move(observer); }
  /// A cut that changes the corner by less than this share of its width is the last one there.
  void SetSmoothingRatioCornerEvol(double ratio) { _ratioCornerEvol = ratio; }

  /// Everything at once. Fails when a segment has no test result; what was done until then stays.
  HRESULT RunSmoothing(QORPolyPPPath& path);

  /// In steps: the path, which must outlive them, then steps until `GetPercentDone` is 100. One more step
  /// starts anew. S_FALSE when the path is held already and unchanged.
  HRESULT SetPath(QORPolyPPPath& path);
  HRESULT RunSmoothingStep();
  /// Only drops positions.
  HRESULT RunRemoveOnlyStep();
  unsigned GetPercentDone() const;

 private:
  enum Pass { Prune, PruneAndCut, PruneAndRetract, PruneAgain, Finished };
  enum Flag : unsigned char { MayPrune = 1, MayCut = 2, MayRetract = 4, MayAll = 7 };

  HRESULT RunTo(Pass end);
  HRESULT Step(Pass end);
  HRESULT Advance();
  HRESULT PathPruning(int i);
  HRESULT CutCorner(int i);
  HRESULT Retract(int i);
  bool IsSettled(int i) const;
  unsigned char& FlagsOf(int i) { return _flags[i - 1]; }
  bool Accept(QORPolyPPConfigurationChecker::CollisionType type);
  bool IsFree(const QORPolyPPPosition& configuration);
  bool IsFree(const QORPolyPPPosition& a, const QORPolyPPPosition& b, int direction = 1);

  QORPolyPPConfigurationChecker& _checker;
  std::unique_ptr<QORPolyPPParallelSegmentTester> _tester;  ///< null: the checker does it
  zul::SharedPtr<QORPolyPathSmoothingObserver> _observer;
  double _smallSegment;  ///< length below which nothing is worth a cut
  double _smallStep;     ///< least change of a position
  double _ratioCornerEvol = 0;

  QORPolyPPPath* _path = nullptr;
  std::vector<unsigned char> _flags;  ///< what may still be possible at each position
  Pass _pass = Prune;
  int _index = 2;          ///< position to work on next
  bool _noResult = false;  ///< a test gave none
};
