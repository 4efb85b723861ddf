#pragma once

#include <limits>
#include <memory>

#include "QORIPolyBodyBarCache.h"
#include "QORMathPoint.h"

class QORPolyBody;
class QORPolyBodyBarCollapseImpl;
class QORPolyBodyBarVertexDataComputer;
class QORPolyBodyNewVerticesObserver;
class QORProgressCallback;

/// What a `QORPolyBodyBarCollapse` goes by.
template <int Kind>
struct CollapseInput;

/// The order of the caller's manager; it is up to the filters to end the run.
template <>
struct CollapseInput<0> {
  QORIPolyBodyBarCache::BarDataManager* manager = nullptr;
  QORPolyBodyBarVertexDataComputer* computer = nullptr;  ///< null: the survivor lies on the bar
};

/// Bars that are shorter than a length, the shortest first.
template <>
struct CollapseInput<1> {
  double maxLength = 0;
  QORPolyBodyBarVertexDataComputer* computer = nullptr;  ///< null: the survivor lies on the bar
};

/// Bars whose collapse changes the shape least, by the quadric error of Garland and Heckbert: the sum of the
/// squared distances to the planes of all triangles that the survivor stands for, and to upright planes along
/// the borders of faces. The survivor goes where that is least.
template <>
struct CollapseInput<2> {
  double tolerance = 0;         ///< the error may reach its square
  QORPolyBody* body = nullptr;  ///< the one that will be run on, editable already
  double maxLength = std::numeric_limits<double>::infinity();  ///< only shorter bars collapse
};

/// Coarsens the meshes of a body by collapsing bars, the cheapest first, as long as its filters accept any.
///
/// The cells of the body stay: a bar between two body vertices never collapses, a vertex on an edge merges
/// only along the edge, and a vertex inside a face goes to one on an edge. All else is up to the filters.
/// **Without `AddGeoFilter`, triangles may turn over and the surface may pinch.**
///
/// The operator holds a reference on all that it is given.
class QOR_EXPORT QORPolyBodyBarCollapse {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;
  using QMData = CollapseInput<2>;

  /// Says which bars may collapse. In a collapse the first vertex of the bar survives or the second, and goes
  /// to `point`, at `ratio` from the first vertex, 0, to the second, 1. Factories hand one reference to the
  /// caller.
  class QOR_EXPORT Filter : public virtual QORPolyRefCounted {
   public:
    /// Whether the bar may wait in the queue.
    virtual bool IsAFuturCandidate(const Bar_Data& /*bar*/) { return true; }
    /// When the middle is refused, the first end is tried, then the second.
    virtual bool IsEligibleBarToCollapse(const Bar_Data& /*bar*/, bool /*keepFirst*/, double /*ratio*/,
                                         const QORMathPoint& /*point*/) {
      return true;
    }
    /// The operator itself never asks this.
    virtual bool IsBarLock(const Bar_Data& /*bar*/) { return false; }
    /// Whether a vertex must neither move nor disappear. It goes by its number in the lowest cell that has
    /// it.
    virtual bool IsVertexLock(int /*vertex*/, const QORPolyCell& /*cell*/) { return false; }

    /// Locks the body's vertices and keeps the surface from pinching. Angles are radians. It refuses a
    /// collapse that
    /// - turns a triangle by `normalAngle` or more,
    /// - moves a vertex at which two bars or more are bent by `featureAngle` or more (pi: no such test),
    /// - moves a triangle in which the squared sine of some angle is no more than the sine of `shapeAngle`.
    static Filter* CreateGeoFilter(double normalAngle, double featureAngle, double shapeAngle);
    /// Locks the vertices of edges and faces that the observer knows.
    static Filter* CreateLockVerticesFilter(const QORPolyBody* body,
                                            QORPolyBodyNewVerticesObserver* observer);
  };

  /// Asks the operator what it would do with a bar.
  class QOR_EXPORT QORIPolyComputeBarCollapseProperties : public QORPolyRefCounted {
   public:
    /// Returns false once the operator is gone.
    virtual bool ComputeProperties(const Bar_Data& bar, bool& keepFirst, double& ratio, bool& isEligible,
                                   QORMathPoint& point) = 0;
  };

  explicit QORPolyBodyBarCollapse(const CollapseInput<0>& input);
  explicit QORPolyBodyBarCollapse(const CollapseInput<1>& input);
  explicit QORPolyBodyBarCollapse(const CollapseInput<2>& input);
  ~QORPolyBodyBarCollapse();
  QORPolyBodyBarCollapse(const QORPolyBodyBarCollapse&) = delete;
  QORPolyBodyBarCollapse& operator=(const QORPolyBodyBarCollapse&) = delete;

  void AddFilter(Filter* filter);
  /// See `Filter::CreateGeoFilter`.
  void AddGeoFilter(double normalAngle, double featureAngle, double shapeAngle);
  void RemoveFilter(Filter* filter);
  /// A refusal ends the run with S_OK.
  void SetProgressCallback(QORProgressCallback* callback);
  /// With one reference for the caller.
  QORIPolyComputeBarCollapseProperties* GetBarCollapsePropertiesComputer() const;

  /// Coarsens the body in place. With a cache, which stays as it is, the run begins with its bars instead of
  /// all. E_FAIL, with nothing changed, without a manager or when a face is not editable. After a later
  /// failure the collapses before it stay done.
  HRESULT Run(QORPolyBody& body, QORIPolyBodyBarCache* bars = nullptr);

 private:
  std::unique_ptr<QORPolyBodyBarCollapseImpl> _impl;
};
