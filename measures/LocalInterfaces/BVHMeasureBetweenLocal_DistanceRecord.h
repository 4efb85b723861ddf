#pragma once

#include <cmath>
#include <utility>

#include "BVHMeasureBetweenLocal_BVHContent.h"
#include "QORPolyBVHMeasureBetween.h"

/// The best pair of elements that a search has met, by its cost (see MeasureGoal). Of pairs whose costs
/// differ by less than the square of an epsilon, that of the simpler elements is the better one: points
/// before curves before surfaces.
class BVHMeasureBetweenLocal_DistanceRecord {
 public:
  using Content = BVHMeasureBetweenLocal_BVHContent;
  using DistanceType = QORPolyBVHMeasureBetween::DistanceType;

  struct Side {
    const QORPolyBVHAttribute* attribute = nullptr;
    Content::Kind kind = Content::Kind::IsPoint;
    Content::Element element;
    QORMathPoint point;  ///< on the element
  };

  /// Pairs that cost more than the ceiling do not count.
  BVHMeasureBetweenLocal_DistanceRecord(double ceiling, double epsilon)
      : _cost(std::nextafter(ceiling, HUGE_VAL)), _tie(epsilon * epsilon) {}

  static DistanceType GetType(Content::Kind first, Content::Kind second);
  /// What a pair of that type has to cost less than; NoDistance stands for a pair of any type.
  double GetCeiling(DistanceType type) const {
    const bool isSimpler = (type & ~1) < (_type & ~1);  // the lowest bit only tells which comes first
    return isSimpler ? std::nextafter(_cost + 2 * _tie, HUGE_VAL) : _cost;
  }
  /// Keeps the pair if it is better than the one that it has.
  void Record(double cost, const Side& first, const Side& second);
  /// The two sides change places.
  void Reverse() {
    std::swap(_first, _second);
    _type = GetType(_first.kind, _second.kind);
  }

  bool HasDistance() const { return _type != DistanceType::NoDistance; }
  double GetCost() const { return _cost; }  ///< without a pair just above the ceiling
  DistanceType GetType() const { return _type; }
  const Side& GetFirst() const { return _first; }
  const Side& GetSecond() const { return _second; }

 private:
  double _cost;
  double _tie;
  DistanceType _type = DistanceType::NoDistance;
  Side _first, _second;
};
