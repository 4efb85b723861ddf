#pragma once

#include <memory>
#include <optional>

#include "QORExport.h"
#include "QORResult.h"
#include "QORSharedPtr.h"
#include "QORTolerance.h"

class GeodesicMeshGraph;
class GeodesicPath;
namespace Poly::Measures {

class GeodesicBeams;
class GeodesicSearch;

}  // namespace Poly::Measures
class QORPolyBody;
class QORPolyCellPoint;

/// Finds shortest ways over the surface of a body, across its triangles from face to face.
///
///     // The ends, as the points of the surface that are nearest to two places.
///     const QOR3DPointSetKDTree places(std::vector{QORMathPoint(0, 0, 5), QORMathPoint(9, 0, 5)});
///     const auto tree = QORPolyBodyBVHTreeBuilder().Run(&body);
///     QORPolyDeviationCellPointObserver nearest;
///     QORPolyDeviation deviation;
///     deviation.SetObserver(&nearest);
///     if (deviation.Initialize(&places, tree.get()) != S_OK || deviation.Run() != S_OK) return;
///     QORPolyCellPoint start, end;
///     nearest.GetPolyCellPoint(0, start);
///     nearest.GetPolyCellPoint(1, end);
///     QORPolyBodyGeodesic geodesic(&body);
///     if (geodesic.ComputeGeodesic(start, end) == S_OK) use(geodesic.GetGeodesicCurves());
///
/// No way over the surface is shorter by more than a millionth. The way back is the same way. Over a scan of
/// a million triangles a way from end to end takes up to some seconds, a short one next to nothing. Smooth
/// round shapes cost most, since ways on all sides of a bulge stay nearly as short: far around a ball of a
/// million triangles a way takes some seconds and half a gigabyte, and so does one around a cylinder of ten
/// thousand sides.
///
/// Where more than two triangles meet along a line, a way may go on from each of them on any other one. It
/// does not matter which way triangles are turned.
///
/// The body is read once, by the constructor, so that many ways can be asked for quickly; it may not be
/// edited meanwhile. One thread at a time.
class QOR_EXPORT QORPolyBodyGeodesic {
 public:
  /// How ways are found when the environment variable PolyGeodesic_SkipRefinement is set as the library is
  /// loaded. They are short then, but not the shortest. Without it the method makes no difference.
  enum InitialPathMethod : int {
    DijkstraMethod = 0,     ///< along the sides of the triangles
    ImprovedFMMMethod = 1,  ///< also across them
  };

  /// Points of the way that come closer to a vertex than the resolution of the tolerance are put on it.
  explicit QORPolyBodyGeodesic(QORPolyBody* body, const QORTolerance* tolerance = nullptr);
  ~QORPolyBodyGeodesic();
  QORPolyBodyGeodesic(const QORPolyBodyGeodesic&) = delete;
  QORPolyBodyGeodesic& operator=(const QORPolyBodyGeodesic&) = delete;

  void UseInitialPathMethod(InitialPathMethod method) { _method = method; }

  /// Both points lie on faces, edges or vertices of the body. E_FAIL when one does not, or when no way leads
  /// from one to the other; the last result then stays.
  HRESULT ComputeGeodesic(const QORPolyCellPoint& start, const QORPolyCellPoint& end);

  /// The last way found, null before the first: a body with one edge for each piece on one face, from start
  /// to end. `Poly::GetCurve(edge)` of QORPolyCellQueries.h gives the points of each, as a mesh curve on the
  /// face's mesh.
  zul::SharedPtr<QORPolyBody> GetGeodesicCurves() const;

 private:
  HRESULT FindWay(GeodesicPath& path);

  InitialPathMethod _method = DijkstraMethod;
  zul::SharedPtr<QORPolyBody> _body, _result;
  std::optional<QORTolerance> _tolerance;
  std::unique_ptr<GeodesicMeshGraph> _graph;                ///< null without a body that can be walked on
  std::unique_ptr<Poly::Measures::GeodesicBeams> _beams;    ///< on the graph
  std::unique_ptr<Poly::Measures::GeodesicSearch> _search;  ///< on it, in place of _beams if so switched
};
