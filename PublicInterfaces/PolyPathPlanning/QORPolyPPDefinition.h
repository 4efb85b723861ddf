#pragma once

#include <mutex>
#include <unordered_map>

#include "QORPPPositionTo3DConverterInterface.h"
#include "QORPolyPPDefinitionObserver.h"
#include "QORPolyPPTargetDefinitionBase.h"

/// One planning problem: where to start, what to reach, and what to pass on the way. Intermediate targets
/// split the way into segments that are solved one after the other; intermediate positions draw the trees
/// towards them. Guiding paths are tubes, one leading into the next, that a moving part's anchor should
/// follow. User edges are segments known to be free.
class QOR_EXPORT QORPolyPPDefinition : public QORPolyRefCounted {
 public:
  QORPolyPPDefinition(QORPolyPPPositionPtr start, QORPolyPPPositionPtr target);
  QORPolyPPDefinition(QORPolyPPPositionPtr start,
                      zul::SharedPtr<QORPolyPPTargetDefinitionBase> targetDefinition);
  QORPolyPPDefinition(const QORPolyPPDefinition&) = delete;

  const QORPolyPPPositionPtr& GetStart() const { return _start; }
  const QORPolyPPPositionPtr& GetTarget() const { return _target; }
  const zul::SharedPtr<QORPolyPPTargetDefinitionBase>& GetTargetDefinition() const {
    return _targetDefinition;
  }
  /// Null without a start.
  const QORPolyPPCartesianProduct* GetConfigurationSpace() const {
    return _start ? &_start->GetSpace() : nullptr;
  }

  /// Takes configurations of type `IntermediateTarget` and `IntermediatePosition`.
  HRESULT AppendIntermediateTarget(QORPolyPPPositionPtr configuration);
  /// An `IntermediatePosition` to pass next, also while a solver runs.
  HRESULT InsertNewBlackHole(QORPolyPPPositionPtr configuration);
  int GetNbIntermediatePosition() const { return _intermediate.Size(); }
  const QORPolyPPPositionPtr& GetIntermediatePositionByIndex(int index) const {  ///< from 0
    return _intermediate[index + 1];
  }

  /// Back to the start of the whole way.
  void ReStart();
  /// Moves on to the next intermediate target, at the end to the final one; null after that.
  QORPolyPPPositionPtr GetNextTarget();
  /// What the way leads to now: the next position to pass before an intermediate target, that target itself,
  /// or the final one.
  QORPolyPPPositionPtr GetCurrentIntermediateTarget() const;
  /// The next position to pass before the current target; null when there is none left.
  QORPolyPPPositionPtr GetIntermediatePosition() const;
  /// Moves on when that position is still the next one.
  void GotoNextIntermediatePosition(const QORPolyPPPosition& passed);

  /// Turns placements into configurations for all guiding paths. It must outlive the definition, and its
  /// configurations have at least three coordinates. The first guiding path sets it when nobody did.
  void SetGuidingPathPlanner(const QORPPPositionTo3DConverterInterface* planner) { _planner = planner; }
  const QORPPPositionTo3DConverterInterface* GetGuidingPathPlanner() const { return _planner; }
  /// The anchor of a placement is the origin of this frame of the part. Set it before the paths.
  void SetGuidingPathAnchor(const QORMathTransformation& anchor) { _anchor = anchor; }
  const QORMathTransformation& GetGuidingPathAnchor() const { return _anchor; }
  /// The anchor's frame as a configuration; null without a planner.
  QORPolyPPPositionPtr GetGuidingPathAnchorConfiguration() const;
  /// The tube between the anchors of two placements. Another planner than before is refused.
  HRESULT AddGuidingPath(const QORMathTransformation& start, const QORMathTransformation& end, double radius,
                         const QORPPPositionTo3DConverterInterface& planner);
  int GetNbGuidingPath() const { return static_cast<int>(_guides.size()); }
  HRESULT GetGuidingPath(int index, QORMathTransformation& start, QORMathTransformation& end,
                         double& radius) const;
  /// From 0; -1 without guiding paths.
  int GetCurrentGuidingPath() const;
  void ResetGuidingPath();
  /// Moves on when the anchor of the configuration is where the current tube and the next one overlap.
  void AdvanceGuidingPath(const QORPolyPPPosition& configuration);
  /// The configuration at the end of the current tube; null in the last one, which ends at the target.
  QORPolyPPPositionPtr GetCurrentGuidingPathTarget() const;

  /// Refused when a checker is given and the segment is not free.
  HRESULT InsertSegment(QORPolyPPPositionPtr a, QORPolyPPPositionPtr b,
                        QORPolyPPConfigurationChecker* checker);
  const std::vector<std::pair<QORPolyPPPositionPtr, QORPolyPPPositionPtr>>& GetInsertedSegments() const {
    return _segments;
  }
  /// What a configuration is joined to by inserted segments.
  std::vector<QORPolyPPPositionPtr> GetUserEdgeFrom(const QORPolyPPPosition& configuration) const;

  void RegisterObserver(zul::SharedPtr<QORPolyPPDefinitionObserver> observer);
  void UnregisterObserver(const QORPolyPPDefinitionObserver* observer) { std::erase(_observers, observer); }

 private:
  struct Guide {
    QORMathTransformation start, end;
    QORMathPoint from, to;  ///< the anchors
    double radius;
    QORPolyPPPositionPtr target;
    bool Contains(const QORMathPoint& anchor) const;
  };
  bool AtFinalTarget() const { return _targetIndex > _intermediate.Size(); }

  QORPolyPPPositionPtr _start, _target;
  zul::SharedPtr<QORPolyPPTargetDefinitionBase> _targetDefinition;

  mutable std::mutex _mutex;  ///< guards what follows while a solver runs
  QORPolyPPPath _intermediate;
  int _targetIndex = 0;    ///< in `_intermediate`: aimed at; 0 before the first, beyond the end the final one
  int _waypointIndex = 1;  ///< in `_intermediate`: next to pass while below `_targetIndex`
  int _currentGuide = -1;

  std::vector<Guide> _guides;
  QORMathTransformation _anchor;
  const QORPPPositionTo3DConverterInterface* _planner = nullptr;
  std::vector<std::pair<QORPolyPPPositionPtr, QORPolyPPPositionPtr>> _segments;
  std::unordered_multimap<const QORPolyPPPosition*, size_t> _segmentsAt;  ///< by either end
  std::vector<zul::SharedPtr<QORPolyPPDefinitionObserver>> _observers;
};
