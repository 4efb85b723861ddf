#pragma once

#include <memory>

#include "QORIPolyAssemblyPathExtractor.h"
#include "QORTolerance.h"

class QORPolyAssemblyPathPlanning;

/// Moves a part that collides to a near free place: pushes it along the penetration vectors, or tries places
/// ever farther around it with the checker of a problem. The answer is the same on any number of threads.
class QOR_EXPORT QORPolyAssemblyPathExtractor : public QORIPolyAssemblyPathExtractor {
 public:
  /// Without a problem, and for one in the plane without a rotation, a search is a `ClashPushOut`.
  enum Method : int { ClashPushOut = 0, CollisionPushOut = 1, ConcentricSearch = 2, ConcentricSearchMT = 3 };

  QORPolyAssemblyPathExtractor()
      : QORPolyAssemblyPathExtractor(ClashPushOut, QORGetDefaultTolerance(), nullptr, 0) {}
  /// The problem must outlive this object. A number of threads below 0 takes half of the
  /// cores.
  QORPolyAssemblyPathExtractor(Method method, const QORTolerance& tolerance,
                               QORPolyAssemblyPathPlanning* problem, int nbThreads);

  Method GetMethod() const { return _method; }
  QORPolyAssemblyPathPlanning* GetPathPlanner() const { return _problem; }

  HRESULT ExtractFromPosition(const QORMathTransformation& start, QORMathTransformation& result) override {
    return _implementation->ExtractFromPosition(start, result);
  }
  void SetFirstOperand(QORBVHTreeSet* set) override { _implementation->SetFirstOperand(set); }
  QORBVHTreeSet* GetFirstOperand() const override { return _implementation->GetFirstOperand(); }
  void SetSecondOperand(QORBVHTreeSet* set) override { _implementation->SetSecondOperand(set); }
  QORBVHTreeSet* GetSecondOperand() const override { return _implementation->GetSecondOperand(); }
  void SetMaxNumberOfIterations(int count) override { _implementation->SetMaxNumberOfIterations(count); }
  int GetMaxNumberOfIterations() const override { return _implementation->GetMaxNumberOfIterations(); }
  HRESULT SetSmallStep(double value) override { return _implementation->SetSmallStep(value); }
  double GetSmallStep() const override { return _implementation->GetSmallStep(); }
  HRESULT SetMinimumRadius(double value) override { return _implementation->SetMinimumRadius(value); }
  double GetMinimumRadius() const override { return _implementation->GetMinimumRadius(); }
  HRESULT SetMaximumRadius(double value) override { return _implementation->SetMaximumRadius(value); }
  double GetMaximumRadius() const override { return _implementation->GetMaximumRadius(); }
  HRESULT SetRandomMode(RandomMode value) override { return _implementation->SetRandomMode(value); }
  RandomMode GetRandomMode() const override { return _implementation->GetRandomMode(); }
  HRESULT SetRotationMode(double value) override { return _implementation->SetRotationMode(value); }
  double GetRotationMode() const override { return _implementation->GetRotationMode(); }
  HRESULT SetBackAndForthFrequency(int value) override {
    return _implementation->SetBackAndForthFrequency(value);
  }
  int GetBackAndForthFrequency() const override { return _implementation->GetBackAndForthFrequency(); }
  HRESULT SetSearchCone(const QORMathVector& direction, double angle) override {
    return _implementation->SetSearchCone(direction, angle);
  }
  QORMathVector GetSearchConeDirection() const override { return _implementation->GetSearchConeDirection(); }
  double GetSearchConeAngle() const override { return _implementation->GetSearchConeAngle(); }
  HRESULT ResetSearchCone() override { return _implementation->ResetSearchCone(); }
  void RegisterObserver(QORPolyAssemblyPathExtractorObserver* observer) override {
    _implementation->RegisterObserver(observer);
  }
  void UnregisterObserver(QORPolyAssemblyPathExtractorObserver* observer) override {
    _implementation->UnregisterObserver(observer);
  }
  void SetProgressCallback(QORProgressCallback* callback) override {
    _implementation->SetProgressCallback(callback);
  }

 private:
  std::unique_ptr<QORIPolyAssemblyPathExtractor> _implementation;
  Method _method;
  QORPolyAssemblyPathPlanning* _problem;
};
