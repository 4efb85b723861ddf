#pragma once

#include <map>
#include <memory>
#include <optional>
#include <unordered_map>

#include "QORBVHTreeSetObserver.h"
#include "QORIPolySetMeasureBetween.h"
#include "QORPolyBVHMeasureBetween.h"

/// Measures all active objects of one scene against those of another, or against each other when there is no
/// second scene. Values are squared distances.
///
/// It listens to the scenes: a second run measures only pairs with an object that has changed.
class QOR_EXPORT QORPolySetMeasureBetween final : public QORIPolySetMeasureBetween {
 public:
  enum MeasureType { Minimal = 0, DirectionalMinimal = 1, Maximal = 2, Maximal1To2 = 3 };

  explicit QORPolySetMeasureBetween(MeasureType type,
                                    const QORTolerance& tolerance = QORGetDefaultTolerance());
  ~QORPolySetMeasureBetween() override;
  QORPolySetMeasureBetween(const QORPolySetMeasureBetween&) = delete;
  QORPolySetMeasureBetween& operator=(const QORPolySetMeasureBetween&) = delete;

  /// In which the first objects travel, for the directional measure.
  void SetDirection(const QORMathVector& direction);

  HRESULT SetFirstOperand(QORBVHTreeSet* set) override;
  HRESULT SetSecondOperand(QORBVHTreeSet* set) override;
  void Reboot() override;

  HRESULT Run() override;
  HRESULT GetResultData(int firstId, int secondId, double& value, QORMathPoint& first,
                        QORMathPoint& second) const override;
  HRESULT GetResultData(double& value, int& firstId, QORMathPoint& first, int& secondId,
                        QORMathPoint& second) const override;

 private:
  /// One of the scenes, and how often each of its objects has changed.
  class Operand final : public QORBVHTreeSetObserver {
   public:
    ~Operand() override { Set(nullptr); }
    void Set(QORBVHTreeSet* set);
    QORBVHTreeSet* Get() const { return _set; }
    void OnObjectChanged(int id) override { ++_changes[id]; }
    int GetNbChanges(int id) const;

   private:
    QORBVHTreeSet* _set = nullptr;
    std::unordered_map<int, int> _changes;
  };
  using Ids = std::pair<int, int>;
  struct Result {
    double value;  ///< -1: the two have no such distance
    QORMathPoint first, second;
    Ids changes;  ///< of the two objects when they were measured
  };

  bool IsAlone() const { return !_second.Get() || _second.Get() == _first.Get(); }
  const Operand& GetSecond() const { return IsAlone() ? _first : _second; }
  /// Whether the two active objects are to be measured.
  bool IsWanted(const Ids& ids) const;
  bool IsFiltered(const Ids& ids) const;
  HRESULT RunEveryPair();
  HRESULT RunBestCouple();
  /// Keeps the result, and makes it the best one if it is. With a ceiling, only what beats the best is looked
  /// for.
  HRESULT Measure(const Ids& ids, const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                  bool withCeiling);
  void ForgetResults();

  MeasureType _type;
  std::unique_ptr<QORPolyBVHMeasureBetween> _measure;
  Operand _first, _second;
  std::map<Ids, Result> _results;
  std::optional<Ids> _best;
};
