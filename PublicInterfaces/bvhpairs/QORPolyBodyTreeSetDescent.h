#pragma once

#include <vector>

#include "QORBVHTreeSet.h"
#include "QORTolerance.h"

class QORIPolyInterfInputNodeProcessor;

/// Finds the objects that come close to each other, between two scenes or inside one, and hands each pair to
/// a list of processors. It only looks at the objects' boxes: those along the axes or, on request, also at
/// such that are turned to fit the objects.
class QOR_EXPORT QORPolyBodyTreeSetDescent {
 public:
  /// Two boxes count as close up to `epsilon` times the size of the input beyond the tolerance.
  explicit QORPolyBodyTreeSetDescent(double epsilon) : _epsilon(epsilon) {}
  explicit QORPolyBodyTreeSetDescent(const QORTolerance& tolerance)
      : QORPolyBodyTreeSetDescent(tolerance.GetRelativeFactor()) {}

  /// The sets stay the caller's. `position` places the second set in the frame of the first.
  void SetInput(const QORBVHTreeSet* first, const QORBVHTreeSet* second = nullptr,
                const QORMathTransformation* position = nullptr);
  void SetTolerance(double tolerance) { _tolerance = tolerance; }
  /// Spares pairs of long slanted objects side by side. Not for a second set that is placed by a position.
  void UseFittedBoxes() { _usesFittedBoxes = true; }

  /// Asked in the order in which they were added; not owned.
  void AddInputNodeProcessor(QORIPolyInterfInputNodeProcessor* processor) {
    _processors.push_back(processor);
  }
  void RemoveInputNodeProcessor(QORIPolyInterfInputNodeProcessor* processor) {
    std::erase(_processors, processor);
  }

  /// Pairs come in the order in which their objects were added, inside one scene each once. E_FAIL when a
  /// scene is missing or empty; else the failure of a processor.
  HRESULT Run();
  /// Pairs of objects that the last run found, also those that are switched off.
  int GetNbCalls() const { return _nbCalls; }

 private:
  HRESULT Descent();
  HRESULT ProcessLeafNodes(const QORBVHNodeConst& first, const QORBVHNodeConst& second);
  double GetScaledEpsilon() const;
  /// The radius of a scene; 0 when it is missing or empty.
  static double GetScale(const QORBVHTreeSet* set);

  const QORBVHTreeSet *_first = nullptr, *_second = nullptr;
  QORMathTransformation _position;
  double _epsilon, _tolerance = 0.0;
  std::vector<QORIPolyInterfInputNodeProcessor*> _processors;
  bool _usesFittedBoxes = false;
  int _nbCalls = 0;
};
