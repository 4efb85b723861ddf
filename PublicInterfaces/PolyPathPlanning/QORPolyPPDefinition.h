#pragma once

#include <mutex>
#include <unordered_map>

#include "QORMathBox.h"
#include "QORPolyPPDefinitionObserver.h"
#include "QORPolyPPTargetDefinitionBase.h"

class QORPolyPPGuidingPlanner;

/// One planning problem: where to start, what to reach, and what to pass on the way. Intermediate targets
/// split the way into segments that are solved one after the other; intermediate positions draw a single tree
/// towards them, and bind no way. Guiding paths are tubes, one leading into the next, that a moving part's
/// anchor should follow. User edges are segments known to be free.
///
/// Set it up before a solver gets it. Its progress, and new black holes, are safe from any thread.
class QOR_EXPORT QORPolyPPDefinition : public QORPolyRefCounted {
 public:
  QORPolyPPDefinition(QORPolyPPPositionPtr start, QORPolyPPPositionPtr target);
  QORPolyPPDefinition(QORPolyPPPositionPtr start,
                      zul::SharedPtr<QORPolyPPTargetDefinitionBase> targetDefinition);
  QORPolyPPDefinition(const QORPolyPPDefinition&) = delete;
  QORPolyPPDefinition& operator=(const QORPolyPPDefinition&) = delete;

  const QORPolyPPPositionPtr& GetStart() const { return _start; }
  const QORPolyPPPositionPtr& GetTarget() const { return _target; }
  const zul::SharedPtr<QORPolyPPTargetDefinitionBase>& GetTargetDefinition() const {
    return _targetDefinition;
  }
  /// Null without a start.
  const QORPolyPPCartesianProduct* GetConfigurationSpace() const {
    return _start ? &_start->GetSpace() : nullptr;
  }

  /// Takes configurations of type `IntermediateTarget` and `IntermediatePosition`, with as many coordinates
  /// as the start.
  HRESULT AppendIntermediateTarget(QORPolyPPPositionPtr configuration);
  /// An `IntermediatePosition` to pass next, also while a solver runs.
  HRESULT InsertNewBlackHole(QORPolyPPPositionPtr configuration);
  int GetNbIntermediatePosition() const;
  /// Targets and positions in their order, from 0; null beyond them.
  QORPolyPPPositionPtr GetIntermediatePositionByIndex(int index) const;

  /// Back to the start of the whole way.
  void ReStart();
  /// Moves on to the next intermediate target, at the end to the final one; null after that.
  QORPolyPPPositionPtr GetNextTarget();
  /// What the way leads to now: the next position to pass before an intermediate target, that target itself,
  /// or the final one.
  QORPolyPPPositionPtr GetCurrentIntermediateTarget() const;
  /// The next position to pass before the current target; null when there is none left.
  QORPolyPPPositionPtr GetIntermediatePosition() const;
  // All forms are safe from any thread, so `shared` changes nothing.
  QORPolyPPPositionPtr GetIntermediatePosition(bool /*shared*/) const { return GetIntermediatePosition(); }
  bool HasIntermediatePosition(bool /*shared*/ = false) const { return GetIntermediatePosition() != nullptr; }
  /// Moves on. Threads name the position that they `passed`: then it moves only if no other one was faster.
  void GotoNextIntermediatePosition(const QORPolyPPPosition* passed = nullptr);
  void GotoNextIntermediatePosition(bool /*shared*/) { GotoNextIntermediatePosition(); }

  /// Turns placements into configurations for all guiding paths. It must outlive the definition, and its
  /// configurations have at least three coordinates. The first guiding path sets it when nobody did.
  void SetGuidingPathPlanner(const QORPolyPPGuidingPlanner* planner) { _planner = planner; }
  const QORPolyPPGuidingPlanner* GetGuidingPathPlanner() const { return _planner; }
  /// The anchor of a placement is the origin of this frame of the part. Set it before the paths.
  void SetGuidingPathAnchor(const QORMathTransformation& anchor) { _anchor = anchor; }
  /// A point is no frame: this does nothing.
  void SetGuidingPathAnchor(const QORMathPoint&) {}
  const QORMathTransformation& GetGuidingPathAnchor() const { return _anchor; }
  /// The anchor's frame as a configuration; null without a planner.
  QORPolyPPPositionPtr GetGuidingPathAnchorConfiguration() const;
  /// The tube between the anchors of two placements. Refuses another planner than before, and one with fewer
  /// than three coordinates.
  HRESULT AddGuidingPath(const QORMathTransformation& start, const QORMathTransformation& end, double radius,
                         const QORPolyPPGuidingPlanner& planner);
  /// Points are no placements: always E_FAIL.
  HRESULT AddGuidingPath(const QORMathPoint&, const QORMathPoint&, double /*radius*/,
                         const QORPolyPPGuidingPlanner&) {
    return E_FAIL;
  }
  int GetNbGuidingPath() const { return static_cast<int>(_guides.size()); }
  HRESULT GetGuidingPath(int index, QORMathTransformation& start, QORMathTransformation& end,
                         double& radius) const;
  /// Where to sample for a tube: the box of the first three coordinates at its ends, widened by the planner's
  /// steering distance.
  bool GetGuidingLimits(int index, QORMathPoint& low, QORMathPoint& high, double& radius) const;
  /// The planner's advice.
  HRESULT GetPreferedRadius(double& smallest, double& largest, double& usual,
                            const QORPolyPPGuidingPlanner& planner) const;

  /// From 0; -1 without guiding paths, and before a solver begins.
  int GetCurrentGuidingPath() const;
  /// The configuration at the end of the current tube, and the number of that; null when there is none.
  QORPolyPPPositionPtr GetCurrentGuidingPathTarget(int& index) const;
  /// Back to the first tube.
  void ResetGuidintPath();
  /// Whether another tube follows this one.
  bool HasGuidingPath(int index) const { return index < GetNbGuidingPath() - 1; }
  /// Makes sure that the current tube is one after this; false when there is none.
  bool GoNextGuidingPath(int index);
  /// Whether the anchor of the configuration is where the current tube and the next one overlap.
  bool IsOnCurrentTargetGuidingPath(const QORPolyPPPosition& configuration) const;
  /// Whether somebody at this placement, who still samples for tube `index`, should take the limits of
  /// another one.
  bool TestChangeLimits(const QORMathTransformation& placement, int index) const;
  /// If so, gives that tube and its limits: the current one when `index` lags behind it, else the next, which
  /// becomes current. `throttled` puts the latter off ten times, so that the overlap gets more samples.
  bool ChangeLimits(const QORMathTransformation& placement, int& index, QORMathPoint& low, QORMathPoint& high,
                    double& radius, bool throttled);

  /// Refused when a checker is given and the segment is not free.
  HRESULT InsertSegment(QORPolyPPPositionPtr a, QORPolyPPPositionPtr b,
                        QORPolyPPConfigurationChecker* checker);
  const std::vector<std::pair<QORPolyPPPositionPtr, QORPolyPPPositionPtr>>& GetInsertedSegments() const {
    return _segments;
  }
  /// What a configuration is joined to by inserted segments: those that begin there, then those that end
  /// there.
  std::vector<QORPolyPPPositionPtr> GetUserEdgeFrom(const QORPolyPPPosition& configuration) const;

  void RegisterObserver(zul::SharedPtr<QORPolyPPDefinitionObserver> observer);
  void UnregisterObserver(const QORPolyPPDefinitionObserver* observer) { std::erase(_observers, observer); }

 private:
  struct Guide {
    QORMathTransformation start, end;
    QORMathPoint from, to;  ///< the anchors
    double radius;
    QORPolyPPPositionPtr target;
    QORMathBox limits;
    bool Contains(const QORMathPoint& anchor) const;
  };
  bool Fits(const QORPolyPPPositionPtr& configuration) const;
  bool IsInOverlap(const QORMathTransformation& placement, int index) const;
  bool HasWaypoint() const { return _waypointIndex < _targetIndex && _waypointIndex <= _intermediate.Size(); }
  bool AtFinalTarget() const { return _targetIndex > _intermediate.Size(); }

  QORPolyPPPositionPtr _start, _target;
  zul::SharedPtr<QORPolyPPTargetDefinitionBase> _targetDefinition;

  mutable std::mutex _mutex;  ///< guards what follows while a solver runs
  QORPolyPPPath _intermediate;
  int _targetIndex = 0;    ///< in `_intermediate`: aimed at; 0 before the first, beyond the end the final one
  int _waypointIndex = 1;  ///< in `_intermediate`: next to pass while below `_targetIndex`
  int _currentGuide = -1;
  int _changesPutOff = 0;  ///< by `ChangeLimits`, since its last change

  std::vector<Guide> _guides;
  QORMathTransformation _anchor;
  const QORPolyPPGuidingPlanner* _planner = nullptr;
  std::vector<std::pair<QORPolyPPPositionPtr, QORPolyPPPositionPtr>> _segments;
  std::unordered_multimap<const QORPolyPPPosition*, size_t> _segmentsAt;  ///< by either end
  std::vector<zul::SharedPtr<QORPolyPPDefinitionObserver>> _observers;
};
