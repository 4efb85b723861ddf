#pragma once

#include <algorithm>
#include <climits>
#include <memory>

#include "QORBVHTreeSet.h"
#include "QORPolyInterfCrossingOper.h"

/// A scene together with the collision or the ACM operator that is run on it again and again. It begins with
/// one thread, and keeps its data between the runs.
template <class Operator, class List>
class QORPolyBodySetDetection {
 public:
  /// On a scene of the caller's, which has to outlive this object.
  QORPolyBodySetDetection(QORBVHTreeSet& set, const QORTolerance& tolerance)
      : _set(&set), _operator(tolerance) {
    Initialize();
  }
  /// On an empty scene of its own.
  explicit QORPolyBodySetDetection(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _ownSet(std::make_unique<QORBVHTreeSet>()), _set(_ownSet.get()), _operator(tolerance) {
    Initialize();
  }
  QORPolyBodySetDetection(const QORPolyBodySetDetection&) = delete;
  QORPolyBodySetDetection& operator=(const QORPolyBodySetDetection&) = delete;

  // The codes are those of QORBVHTreeSet.
  HRESULT AddObject(int id, QORBVHTree* tree, const QORMathTransformation* position = nullptr) {
    return _set->AddTree(id, tree, position);
  }
  HRESULT RemoveObject(int id) { return _set->RemoveTree(id); }
  HRESULT ModifyObjectPosition(int id, const QORMathTransformation& position) {
    return _set->ModifyTreePosition(id, position);
  }
  HRESULT ActivateObject(int id) { return _set->ActivateTree(id); }
  HRESULT DeactivateObject(int id) { return _set->DesactivateTree(id); }

  // The first run fixes these three.
  HRESULT CheckInclusion(bool on) { return _operator.DetectInclusion(on); }
  HRESULT CheckInclusionInsideOpenObjects(bool on) { return _operator.CheckInclusionInsideOpenObjects(on); }
  HRESULT CheckWaterTightness(bool on) { return _operator.CheckWaterTightness(on); }

  void KeepTemporaryData(bool on) {
    _operator.SetMemoryConsumptionHint(on ? Operator::HIGH : Operator::MEDIUM);
  }
  /// At most so many; 0 stands for 1.
  void UseMultipleThreads(unsigned count) {
    _operator.SetMaximalNumberOfThreads(static_cast<int>(std::clamp<unsigned>(count, 1, INT_MAX)));
  }
  void SetFilter(QORIPolyInterfInputCoupleFilter* filter) { _operator.AddInputCoupleFilter(filter); }
  void SetFilter(QORIPolyInterfInputFacesFilter* filter) { _operator.SetFacesFilter(filter); }
  void SetOneDirectionPerCollision(bool on) { _operator.SetOneDirectionPerCollision(on); }
  void SetPenetrationDataOper(QORPolyPenetrationDataOper& oper) { _operator.SetPenetrationDataOper(oper); }
  void SortInterferenceList(bool on) { _operator.SortInterferenceList(on); }
  void SwapInterferences(bool on) { _operator.SwapInterferences(on); }

  HRESULT Run() {
    _result.Reset();
    const HRESULT code = _operator.Run();
    _result = _operator.GetCollisions();
    return code;
  }
  bool AreColliding() const { return _result && _result->Size() > 0; }
  /// Null before the first run.
  zul::SharedPtr<List> GetCollisions() const { return _result; }

 private:
  void Initialize() {
    KeepTemporaryData(true);
    UseMultipleThreads(1);
    _operator.SetFirstOperand(_set);
  }

  std::unique_ptr<QORBVHTreeSet> _ownSet;
  QORBVHTreeSet* _set;
  Operator _operator;
  zul::SharedPtr<List> _result;
};
