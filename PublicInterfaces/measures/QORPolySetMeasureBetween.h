#pragma once

#include <map>
#include <memory>
#include <optional>

#include "QORIPolySetMeasureBetween.h"
#include "QORPolyBVHDistanceBetween.h"

class BVHMeasureBetweenLocal_TreeSetObserver;

/// Measures all active objects of one scene against those of another, or against each other when there is no
/// second scene. Values are squared distances; a pair that never meets along the direction has the value -1.
///
/// A second run measures only pairs with an object that has changed. The scenes are only read, so that
/// several threads may measure one scene, each with an operator of its own.
class QOR_EXPORT QORPolySetMeasureBetween final : public QORIPolySetMeasureBetween {
 public:
  enum MeasureType : int { Minimal = 0, DirectionalMinimal = 1, Maximal = 2, Maximal1To2 = 3 };

  explicit QORPolySetMeasureBetween(MeasureType type,
                                    const QORTolerance& tolerance = QORGetDefaultTolerance());
  ~QORPolySetMeasureBetween() override;
  QORPolySetMeasureBetween(const QORPolySetMeasureBetween&) = delete;
  QORPolySetMeasureBetween& operator=(const QORPolySetMeasureBetween&) = delete;

  /// Sets the direction in which the first objects travel. Only the directional measure needs it.
  void SetDirection(const QORMathVector& direction);

  HRESULT SetFirstOperand(QORBVHTreeSet* set) override;
  /// If it is the first scene again, each object is measured against itself as well, and a filter leaves a
  /// pair out only when it does so in both orders.
  HRESULT SetSecondOperand(QORBVHTreeSet* set) override;
  void Reboot() override;

  /// Returns E_FAIL if the first scene is missing or empty, and for an unknown type.
  HRESULT Run() override;
  HRESULT GetResultData(int firstId, int secondId, double& value, QORMathPoint& first,
                        QORMathPoint& second) const override;
  HRESULT GetResultData(double& value, int& firstId, QORMathPoint& first, int& secondId,
                        QORMathPoint& second) const override;

 private:
  using Scene = BVHMeasureBetweenLocal_TreeSetObserver;
  using Ids = std::pair<int, int>;
  struct BVHMeasureBetweenLocal_PairCell {
    double value;
    QORMathPoint first, second;
  };

  Scene& GetSecond() const { return _second ? *_second : *_first; }
  /// Within one scene a pair is measured once, unless it matters which object comes first.
  bool IsMirrored() const { return !_second && (_type == Minimal || _type == Maximal); }
  /// Returns true if a filter leaves the pair out.
  bool Filter(const Ids& ids) const;
  void DropStaleCells();
  HRESULT RunEveryPair();
  HRESULT RunBestMode();
  /// Measures two objects unless their result is known, and makes it the best one if it is. With a ceiling,
  /// only what can beat the best is looked for.
  HRESULT Measure(const QORBVHNodeConst& first, const QORBVHNodeConst& second, bool withCeiling);
  void RebootResults();

  MeasureType _type;
  std::unique_ptr<QORPolyBVHDistanceBetween> _measure;
  std::unique_ptr<Scene> _first, _second;
  std::map<Ids, BVHMeasureBetweenLocal_PairCell> _cells;  ///< only of pairs that were measured
  std::optional<Ids> _best;
};
