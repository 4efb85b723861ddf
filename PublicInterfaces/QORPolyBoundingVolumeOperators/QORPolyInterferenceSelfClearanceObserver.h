#pragma once

#include <array>
#include <vector>

#include "QORIPolyInterference.h"
#include "QORPolyBodySelfClearanceObserver.h"

class QORPolyInterferenceList;

/// Makes records of the places where a body intersects itself. Register it with a check of that body.
class QOR_EXPORT QORPolyInterferenceSelfClearanceObserver : public QORPolyBodySelfClearanceObserver {
 public:
  explicit QORPolyInterferenceSelfClearanceObserver(const QORPolyBody* body) : _body(body) {}

  /// Pairs that are only close are no clash.
  void AddClearance(QORCellId*, int, const QORMathPoint&, QORCellId*, int, const QORMathPoint&,
                    double) override {}
  void AddIntersection(QORCellId* firstFace, int firstTriangle, QORCellId* secondFace, int secondTriangle,
                       const QORListValQORMathPoint& points) override;

  /// Appends what was found to the list, which is made when it is null and there is something. Both objects
  /// of a record are this one.
  HRESULT CreateInterferences(zul::SharedPtr<QORPolyInterferenceList>& list,
                              QORIPolyInterference::GranularityLevel level,
                              const QORMathTransformation* position, int objectId) const;

 private:
  struct Triangle {
    unsigned face;  ///< tag in the body
    int number;
    auto operator<=>(const Triangle&) const = default;
  };
  struct Pair {
    Triangle triangles[2];
    bool isCrossing;  ///< along this segment
    std::array<QORMathPoint, 2> segment;
  };

  zul::SharedPtr<const QORPolyBody> _body;
  std::vector<Pair> _pairs;
};
