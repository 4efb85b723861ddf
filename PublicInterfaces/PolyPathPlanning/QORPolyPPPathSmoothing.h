#pragma once

#include <memory>
#include <vector>

#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyPathSmoothingObserver.h"

class QORPolyPPParallelSegmentTester;

/// Shortens a free path in place and keeps it free: drops positions that a straight segment can skip, cuts
/// corners, and pulls positions beside short segments towards the middle of their neighbours. The ends and
/// intermediate targets stay. Whatever happens, the path is never longer than before, and every new segment
/// has passed the checker's test. Lengths are those of the problem's own distance
/// (`QORPolyPPConfigurationDistance`), if it has one, and not costs of the solver.
class QOR_EXPORT QORPolyPPPathSmoothing {
 public:
  /// The checker must outlive this object. Set its step first, since that decides how small a change is still
  /// worth making.
  explicit QORPolyPPPathSmoothing(QORPolyPPConfigurationChecker& checker);
  QORPolyPPPathSmoothing(const QORPolyPPPathSmoothing&) = delete;
  QORPolyPPPathSmoothing& operator=(const QORPolyPPPathSmoothing&) = delete;
  ~QORPolyPPPathSmoothing();

  /// Tests segments on several threads, with clones of the checker as it is now; on all cores but one unless
  /// the number lies between 1 and that. S_FALSE, and one thread as before, when the checker has no clones.
  HRESULT ActivateMultiThreading(int nbThreads);
  void SetObserver(zul::SharedPtr<QORPolyPathSmoothingObserver> observer) { _observer = std::move(observer); }
  /// Sets when a corner is done: a cut that changes it by less than this share of its width is the last one
  /// there.
  void SetSmoothingRatioCornerEvol(double ratio) { _SmoothingRatioCornerEvol = ratio; }

  /// Sets the path, which must outlive the runs. Returns S_FALSE, and changes nothing, if it is held already
  /// and has its old size. Returns S_FALSE as well if its configurations do not fit together, and then all
  /// runs fail.
  HRESULT SetPath(QORPolyPPPath& path);
  QORPolyPPPath* GetPath() const { return _path; }
  QORPolyPPConfigurationChecker& GetConfigurationChecker() const { return _checker; }

  // All runs fail without a path, and when a segment has no test result; what was done until then stays.

  /// Does all the work at once.
  HRESULT RunSmoothing();
  HRESULT RunSmoothing(QORPolyPPPath& path);
  /// Works until the percentage has risen; S_FALSE when there was nothing to do at its last position. After
  /// 100 it starts anew.
  HRESULT RunSmoothingStep();
  /// Only drops positions, either of the given path or of the one that is held. Later steps go on from there
  /// with the corners.
  HRESULT RunRemoveOnlyStep(QORPolyPPPath* path = nullptr);
  unsigned GetPercentDone() const;

 private:
  enum Pass { Prune, PruneAndCut, PruneAndRetract, PruneAgain, Finished };
  enum Flag : unsigned char { MayPrune = 1, MayCut = 2, MayRetract = 4, MayAll = 7 };
  using Checker = QORPolyPPConfigurationChecker;

  HRESULT CheckPathViability() const;
  bool IsReady() const { return _path && _isViable && static_cast<int>(_flags.size()) == _path->Size(); }
  void Restart();
  void TellInputs();
  void TellProgress(unsigned percent) const;
  HRESULT RunPass();
  HRESULT PathPruning();
  HRESULT Advance();
  void GoToNextPosition();

  // Each of these works on the position with this number and returns S_FALSE if there was nothing to try.
  HRESULT local_PathPruning(int i);
  HRESULT local_CuttingOffTriangleCorners(int i);
  HRESULT local_RetractingVertices(int i);
  struct Cut;
  Cut FindCut(const QORPolyPPPosition& a, const QORPolyPPPosition& b, const QORPolyPPPosition& c);

  bool IsSettled(int i) const;
  unsigned char& FlagsOf(int i) { return _flags[i - 1]; }
  Checker::CollisionType CheckSegment(const QORPolyPPPosition& a, const QORPolyPPPosition& b);
  bool IsFree(const QORPolyPPPosition& configuration);
  bool IsFree(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
              Checker::DirectionInBiDirectionalSearch direction = Checker::Forward);
  bool HasFailed() const { return _lastResult == Checker::NoResult; }

  Checker& _checker;
  std::unique_ptr<QORPolyPPParallelSegmentTester> _tester;  ///< null: the checker does it
  zul::SharedPtr<QORPolyPathSmoothingObserver> _observer;
  double _LimitSmallSegment;  ///< length below which nothing is worth a cut
  double _LimitSmallStep;     ///< least change of a position
  double _SmoothingRatioCornerEvol = 0;

  QORPolyPPPath* _path = nullptr;
  bool _isViable = false;
  std::vector<unsigned char> _flags;  ///< what may still be possible at each position
  Pass _pass = Prune;
  int _CurrentIndex = 2;  ///< position to work on next
  unsigned _percentDone = 0;
  bool _inputsAreNew = true;                           ///< the observer has not seen them yet
  Checker::CollisionType _lastResult = Checker::Free;  ///< of the last test for the current position
};
