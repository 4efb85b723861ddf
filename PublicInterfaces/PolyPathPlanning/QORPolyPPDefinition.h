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
  /// Returns the first configuration that the target definition offers, and once a solver has the problem,
  /// the one that it aims at.
  const QORPolyPPPositionPtr& GetTarget() const { return _target; }
  const zul::SharedPtr<QORPolyPPTargetDefinitionBase>& GetTargetDefinition() const {
    return _targetDefinition;
  }
  /// Writes the space of the start. Returns E_FAIL, and writes null, without a start.
  HRESULT GetConfigurationSpace(const QORPolyPPCartesianProduct*& space) const {
    space = _start ? &_start->GetSpace() : nullptr;
    return space ? S_OK : E_FAIL;
  }

  /// Takes configurations of type `IntermediateTarget` and `IntermediatePosition`, with as many coordinates
  /// as the start.
  HRESULT AppendIntermediateTarget(QORPolyPPPositionPtr configuration);
  /// Adds an `IntermediatePosition` to pass next. This may be called while a solver runs.
  HRESULT InsertNewBlackHole(QORPolyPPPositionPtr configuration);
  int GetNbIntermediatePosition() const;
  /// Targets and positions in their order, from 0; null beyond them.
  QORPolyPPPositionPtr GetIntermediatePositionByIndex(int index) const;

  /// Goes back to the start of the whole way.
  void ReStart();
  /// Moves on to the next intermediate target, at the end to the final one; null after that.
  QORPolyPPPositionPtr GetNextTarget();
  /// Returns what the way leads to now: the next position to pass before an intermediate target, that target
  /// itself, or the final one.
  QORPolyPPPositionPtr GetCurrentIntermediateTarget() const;
  /// Returns the next position to pass before the current target, or null if there is none left.
  QORPolyPPPositionPtr GetIntermediatePosition() const;
  // All forms may be called from any thread, so `shared` changes nothing.
  QORPolyPPPositionPtr GetIntermediatePosition(bool /*shared*/) const { return GetIntermediatePosition(); }
  bool HasIntermediatePosition(bool /*shared*/ = false) const { return GetIntermediatePosition() != nullptr; }
  /// Moves on. Threads name the position that they `passed`: then it moves only if no other one was faster.
  void GotoNextIntermediatePosition(const QORPolyPPPosition* passed = nullptr);
  void GotoNextIntermediatePosition(bool /*shared*/) { GotoNextIntermediatePosition(); }

  /// Turns placements into configurations for all guiding paths. It must outlive the definition, and its
  /// configurations have at least three coordinates. The first guiding path sets it when nobody did.
  void SetGuidingPathPlanner(const QORPolyPPGuidingPlanner* planner) { _planner = planner; }
  const QORPolyPPGuidingPlanner* GetGuidingPathPlanner() const { return _planner; }
  /// Sets the frame of the part whose origin is the anchor of a placement. Set it before the paths.
  void SetGuidingPathAnchor(const QORMathTransformation& anchor) { _anchor = anchor; }
  /// Does nothing, as a point is no frame.
  void SetGuidingPathAnchor(const QORMathPoint&) {}
  const QORMathTransformation& GetGuidingPathAnchor() const { return _anchor; }
  /// Returns the anchor's frame as a configuration, or null without a planner.
  QORPolyPPPositionPtr GetGuidingPathAnchorConfiguration() const;
  /// Adds the tube between the anchors of two placements. Refuses null, another planner than before, and one
  /// with fewer than three coordinates.
  HRESULT AddGuidingPath(const QORMathTransformation& start, const QORMathTransformation& end, double radius,
                         const QORPolyPPGuidingPlanner* planner);
  /// Always returns E_FAIL, as points are no placements.
  HRESULT AddGuidingPath(const QORMathPoint&, const QORMathPoint&, double /*radius*/,
                         const QORPolyPPGuidingPlanner*) {
    return E_FAIL;
  }
  int GetNbGuidingPath() const { return static_cast<int>(_guides.size()); }
  HRESULT GetGuidingPath(int index, QORMathTransformation& start, QORMathTransformation& end,
                         double& radius) const;
  /// Writes where to sample for a tube: the box of the first three coordinates at its ends, widened by the
  /// planner's steering distance.
  bool GetGuidingLimits(int index, QORMathPoint& low, QORMathPoint& high, double& radius) const;
  /// Writes the radii that the planner advises.
  HRESULT GetPreferedRadius(double& smallest, double& largest, double& usual,
                            const QORPolyPPGuidingPlanner* planner) const;

  /// Returns the number of the current tube, counted from 0. It is -1 without guiding paths, and before a
  /// solver begins.
  int GetCurrentGuidingPath() const;
  /// Returns the configuration at the end of the current tube and writes the number of that tube. Returns
  /// null if there is none.
  QORPolyPPPositionPtr GetCurrentGuidingPathTarget(int& index) const;
  /// Goes back to the first tube.
  void ResetGuidintPath();
  /// Returns true if another tube follows this one.
  bool HasGuidingPath(int index) const { return index < GetNbGuidingPath() - 1; }
  /// Makes sure that the current tube is one after this; false when there is none.
  bool GoNextGuidingPath(int index);
  /// Returns true if the anchor of the configuration is where the current tube and the next one overlap.
  bool IsOnCurrentTargetGuidingPath(const QORPolyPPPosition& configuration) const;
  /// Returns true if a thread at this placement, which still samples for tube `index`, should take the limits
  /// of another tube.
  bool TestChangeLimits(const QORMathTransformation& placement, int index) const;
  /// If so, writes the number of that tube and its limits. It is the current one if `index` lags behind it,
  /// else the next, which becomes current. `throttled` puts the latter off ten times, so that the overlap
  /// gets more samples.
  bool ChangeLimits(const QORMathTransformation& placement, int& index, QORMathPoint& low, QORMathPoint& high,
                    double& radius, bool throttled);

  /// Adds a segment that is known to be free. If a checker is given, it refuses one that is not.
  HRESULT InsertSegment(QORPolyPPPositionPtr a, QORPolyPPPositionPtr b,
                        const zul::SharedPtr<QORPolyPPConfigurationChecker>& checker);
  const std::vector<std::pair<QORPolyPPPositionPtr, QORPolyPPPositionPtr>>& GetInsertedSegments() const {
    return _segments;
  }
  /// Returns the configurations to which inserted segments join this one: first the ends of those that begin
  /// there, then the beginnings of those that end there.
  std::vector<QORPolyPPPositionPtr> GetUserEdgeFrom(const QORPolyPPPositionPtr& configuration) const;

  void RegisterObserver(zul::SharedPtr<QORPolyPPDefinitionObserver> observer);
  void UnregisterObserver(const QORPolyPPDefinitionObserver* observer) { std::erase(_observers, observer); }

 private:
  friend class QORPolyPathPlanningSolver;
  struct Guide {
    QORMathTransformation start, end;
    QORMathPoint from, to;  ///< the anchors
    double radius;
    QORPolyPPPositionPtr target;
    QORMathBox limits;
    bool Contains(const QORMathPoint& anchor) const;
  };
  void SetTarget(QORPolyPPPositionPtr target);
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
