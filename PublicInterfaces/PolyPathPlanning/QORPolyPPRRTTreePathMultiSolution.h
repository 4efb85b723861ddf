#pragma once

#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyPPRRTTreePathOperator.h"

/// Joins leaves of the start tree straight to the target, the nearest and least troubled ones first, and
/// collects all ways that come out of it.
class QOR_EXPORT QORPolyPPRRTTreePathMultiSolution : public QORPolyPPRRTTreePathOperator {
 public:
  class QOR_EXPORT StopCriteria : public QORPolyRefCounted {
   public:
    /// Returns true if this way is enough, so that the search ends.
    virtual bool StopSearching(const QORPolyPPPath& path) = 0;
  };
  /// Counts over all runs.
  class QOR_EXPORT StopAfterNSolution : public StopCriteria {
   public:
    explicit StopAfterNSolution(int count = 1) : _left(count) {}
    bool StopSearching(const QORPolyPPPath&) override { return --_left <= 0; }

   private:
    int _left;
  };

  /// Sets what ends the search. Without it every leaf is tried.
  void SetStopCriteria(zul::SharedPtr<StopCriteria> criteria) { _criteria = std::move(criteria); }
  /// Gives the checkers, of which the first is used. Without one `Run` finds nothing.
  void SetCheckerList(const std::vector<zul::SharedPtr<QORPolyPPConfigurationChecker>>& checkers) {
    _checker = checkers.empty() ? nullptr : checkers.front();
  }
  /// Drops configurations that a straight segment can skip.
  void SetDoPathOptim(bool optimise) { _optimise = optimise; }

  /// Takes a given way as the first result and its end as the target. Without one, the target is the root of
  /// the target tree.
  void Run(const QORPolyPPPath* given) override;
  const std::vector<QORPolyPPPath>& GetComputedPath() const { return _paths; }

 private:
  bool Add(QORPolyPPPath path);
  void ReducePath(QORPolyPPPath& path) const;

  zul::SharedPtr<QORPolyPPConfigurationChecker> _checker;
  zul::SharedPtr<StopCriteria> _criteria;
  bool _optimise = false;
  std::vector<QORPolyPPPath> _paths;
};
