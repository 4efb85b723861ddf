#pragma once

#include <array>
#include <mutex>
#include <optional>
#include <vector>

#include "QORIPolyInterference.h"
#include "QORPolyBodySelfClearanceObserver.h"

class QORPolyInterferenceList;

/// Makes records of the places where a body intersects itself. Register it with a check of that body,
/// which must keep its faces until the records are made.
class QOR_EXPORT QORPolyInterferenceSelfClearanceObserver : public QORPolyBodySelfClearanceObserver {
 public:
  explicit QORPolyInterferenceSelfClearanceObserver(const QORPolyBody* body) : _body(body) {}

  /// Pairs that are only close are no clash.
  void AddClearance(QORCellId*, int, const QORMathPoint&, QORCellId*, int, const QORMathPoint&,
                    double) override {}
  void AddIntersection(QORCellId* firstFace, int firstTriangle, QORCellId* secondFace, int secondTriangle,
                       const QORListValQORMathPoint& points) override;

  /// Notes a triangle that takes part and gives its number among those, from 1. S_FALSE when it was there
  /// already; E_INVALIDARG, with 0, when it is no triangle of a face.
  HRESULT AddTriangle(const QORPolyCellId& face, int triangle, int& number);

  /// Appends what was found to the list, which is made when it is null and there is something. Both objects
  /// of a record are this one. Other levels than those that have a name give nothing.
  HRESULT CreateInterferences(zul::SharedPtr<QORPolyInterferenceList>& list,
                              QORIPolyInterference::GranularityLevel level,
                              const QORMathTransformation* position, int objectId) const;

 private:
  struct Triangle {
    const QORPolyFace* face;
    int number;  ///< in its mesh
  };
  struct Pair {
    int first, second;                                   ///< positions among the triangles
    std::optional<std::array<QORMathPoint, 2>> segment;  ///< along which they cross
  };

  /// For each triangle the position of the first one in its region: of what meets or has a corner in common.
  std::vector<int> FindRegions() const;

  zul::SharedPtr<const QORPolyBody> _body;
  std::recursive_mutex _mutex;  ///< several checks may report at once
  std::vector<Triangle> _triangles;
  Poly::Map<std::pair<const QORPolyFace*, int>, int> _numbers;  ///< of these
  std::vector<Pair> _pairs;
};
