#pragma once

#include <vector>

#include "QORIPolyAssemblyPathExtractor.h"
#include "QORPolyAssemblyPathExtractorObserver.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"

/// The concentric search: tries candidates band by band around the start, on clones of the problem's checker.
/// Candidates are drawn in one order whatever the threads do, and the first free one in that order wins.
class QORPolyAssemblyPathExtractorMultiThread : public QORIPolyAssemblyPathExtractor {
 public:
  QORPolyAssemblyPathExtractorMultiThread(QORPolyAssemblyPathPlanning& problem, const QORTolerance& tolerance,
                                          int nbThreads);

  HRESULT ExtractFromPosition(const QORMathTransformation& start, QORMathTransformation& result) override;
  QORBVHTreeSet* GetFirstOperand() const override { return &_problem.GetScene(); }
  QORBVHTreeSet* GetSecondOperand() const override { return &_problem.GetMovingObject(); }
  HRESULT SetSearchCone(const QORMathVector& direction, double angle) override;
  HRESULT ResetSearchCone() override;
  void RegisterObserver(QORPolyAssemblyPathExtractorObserver* observer) override;
  void UnregisterObserver(QORPolyAssemblyPathExtractorObserver* observer) override {
    std::erase(_observers, observer);
  }
  void SetProgressCallback(QORProgressCallback* callback) override { _progress = callback; }

 private:
  class Search;
  void CapMaximumRadius(const QORPolyPPPosition& configuration, const QORMathTransformation& start,
                        double& radius) const;
  /// Calls `event(observer)` from the last observer to the first.
  template <class Event>
  void TellBackwards(const Event& event) const {
    for (const auto& observer : std::vector(_observers.rbegin(), _observers.rend())) event(*observer);
  }

  QORPolyAssemblyPathPlanning& _problem;
  const QORTolerance _tolerance;
  bool _hasCone = false;
  std::vector<zul::SharedPtr<QORPolyAssemblyPathExtractorObserver>> _observers;
  zul::SharedPtr<QORProgressCallback> _progress;
  int _nbThreads;
};
