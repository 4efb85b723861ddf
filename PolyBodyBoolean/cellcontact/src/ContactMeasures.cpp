// Measures how much of a face or an edge a contact covers, and how far it reaches from the border of the
// cell. By the reach, filters tell a true contact from a narrow strip along an edge. On an edge it is the
// largest distance of a place in the contact from the nearer end. On a face it is the largest distance from
// those parts of the contact's outline that lie on the face's border. It is sampled: a face is measured at
// the vertices of the contact and at six places on each side of its triangles.
//
// Each place on a face is compared with all these parts of the outline, unless it lies so close to the last
// place that it cannot be the farthest one.

#include "ContactMeasures.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "PolyBarTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayMeshUtilities.h"
#include "PolyOverlayPieceTree.h"
#include "QORAssert.h"
#include "QORPolyFace.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay::CellContact {

namespace {

using Segment = std::array<QORMathPoint, 2>;

constexpr double Far = std::numeric_limits<double>::max();

double GetSquareDistance(const QORMathPoint& point, const Segment& segment) {
  return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(point, {segment[0], segment[1]});
}

QORMathPoint Interpolate(const QORMathPoint& a, const QORMathPoint& b, double t) { return a + (b - a) * t; }

/// Finds the largest distance of points of a patch from the parts of it that lie on the border of the face.
class ExtentMeter {
 public:
  explicit ExtentMeter(std::vector<Segment> border) : _border(std::move(border)) {}

  void Add(const QORMathPoint& point) {
    // What is this near to the last point measured cannot be farther than the farthest one so far.
    if (_nearestOfLast + std::sqrt(point.SquareDistanceTo(_last)) <= _farthest) return;
    double square = Far;
    for (const Segment& segment : _border) square = std::min(square, GetSquareDistance(point, segment));
    _last = point;
    _nearestOfLast = std::sqrt(square);
    _farthest = std::max(_farthest, _nearestOfLast);
    _largestSquare = std::max(_largestSquare, square);
  }
  double GetSquare() const { return _largestSquare; }

 private:
  std::vector<Segment> _border;
  QORMathPoint _last;
  double _nearestOfLast = Far, _farthest = 0, _largestSquare = 0;
};

/// A bar of a patch, and whether more triangles run along it one way than the other.
struct PatchBar {
  int first, second;
  bool isOnBorder;
};

/// Calls `visit` for each two neighbouring points of a curve until it returns false.
template <class Visitor>
bool ForEachChord(const OverlapContactGeo& geometry, const QORPolyBodyCellContact::CurveGeo& curve,
                  const Visitor& visit) {
  const std::vector<int>& points = curve.Indices;
  for (std::size_t i = curve.Closed ? 0 : 1; i < points.size(); ++i)
    if (!visit(geometry.Points[points[i == 0 ? points.size() - 1 : i - 1]], geometry.Points[points[i]]))
      return false;
  return true;
}

}  // namespace

MeasuredFace::MeasuredFace(const QORPolyOverlayFace& face)
    : _area(ComputeSurfaceMeasure(*face.mesh)), _tree([this](int item, QORMathPoint corners[3]) {
        corners[0] = _bars[item][0];
        corners[1] = corners[2] = _bars[item][1];
        return 0;
      }) {
  for (const QORPolyEdge* const edge : face.GetPolyFace()->GetEdges()) {
    const QORPolyOverlayEdge* const cell = face.operand->FindEdge(edge);
    if (!cell || !cell->curve) continue;
    const QORIPolyCurve& curve = *cell->curve;
    QORMathPoint previous, position;
    curve.GetVertexPosition(curve.IsClosed() ? curve.GetLastVertex() : curve.GetFirstVertex(), previous);
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      curve.GetVertexPosition(vertex, position);
      if (curve.IsClosed() || vertex != curve.GetFirstVertex()) _bars.push_back({previous, position});
      previous = position;
    }
  }
  _code = _tree.Build(static_cast<int>(_bars.size()), Poly::CallingThread);
}

bool MeasuredFace::IsChordOnBorder(const ContactPoint& a, const ContactPoint& b, double tolerance,
                                   PieceTree::Found& found) const {
  if (a.GetDimension() < 2 && b.GetDimension() < 2) {
    const QORPolyOverlayElement *const first = GetExplicitTip(a.Tip), *const second = GetExplicitTip(b.Tip);
    if (first && second &&
        (first == second || IsSubElementOf(first, second) || IsSubElementOf(second, first)))
      return true;
  }
  return IsLineNearBorder(a.GetPosition(), b.GetPosition(), 2 * tolerance, found);
}

bool MeasuredFace::IsLineNearBorder(const QORMathPoint& from, const QORMathPoint& to, double distance,
                                    PieceTree::Found& found) const {
  constexpr int NbSteps = 6;
  for (int i = 0; i <= NbSteps; ++i) {
    const QORMathPoint point = Interpolate(from, to, static_cast<double>(i) / NbSteps);
    const QORMathPoint corners[3] = {point, point, point};
    _tree.FindNear(corners, distance, AllGroups, found);
    if (std::ranges::none_of(found.items, [&](int bar) {
          return GetSquareDistance(point, _bars[bar]) <= distance * distance;
        }))
      return false;
  }
  return true;
}

double MeasuredFace::ComputeSquareExtent(const OverlapRegion& region, double tolerance,
                                         PieceTree::Found& found) const {
  const QORIPolyMesh& mesh = *region.Mesh;
  const Poly::TriangleList triangles = Poly::ReadCorners(mesh);
  std::vector<PatchBar> bars;
  Poly::BarTriangles(triangles, mesh.GetMaxVertexIndex())
      .ForEachBar([&](int low, int high, Poly::BarTriangles::Sides sides) {
        bars.push_back({low, high, Poly::BarTriangles::GetSurplus(sides) != 0});
      });
  const auto getPosition = [&](int vertex) {
    QORMathPoint position;
    mesh.GetVertexPosition(vertex, position);
    return position;
  };
  // A side that runs across the face may have both of its ends on the border, too.
  const auto isOnFaceBorder = [&](const PatchBar& side) {
    return side.isOnBorder && region.FaceBorderVertices.contains(side.first) &&
           region.FaceBorderVertices.contains(side.second) &&
           IsLineNearBorder(getPosition(side.first), getPosition(side.second), tolerance, found);
  };
  std::vector<Segment> border;
  std::set<int> isolated = region.FaceBorderVertices;
  std::vector<bool> isMeasured(mesh.GetMaxVertexIndex() + 1);
  for (const PatchBar& side : bars) {
    if (!isOnFaceBorder(side)) continue;
    border.push_back({getPosition(side.first), getPosition(side.second)});
    for (const int vertex : {side.first, side.second}) {
      isolated.erase(vertex);
      isMeasured[vertex] = true;
    }
  }
  for (const int vertex : isolated) border.push_back({getPosition(vertex), getPosition(vertex)});
  if (border.empty()) return Far;

  ExtentMeter meter(std::move(border));
  for (const PatchBar& side : bars) {
    const QORMathPoint first = getPosition(side.first), second = getPosition(side.second);
    for (const int vertex : {side.first, side.second})
      if (!isMeasured[vertex]) {
        meter.Add(vertex == side.first ? first : second);
        isMeasured[vertex] = true;
      }
    if (isOnFaceBorder(side)) continue;
    for (int i = 1; i <= 6; ++i) meter.Add(Interpolate(first, second, i / 8.0));
  }
  return meter.GetSquare();
}

void MeasuredFace::Measure(const OverlapContactGeo& geometry, double tolerance,
                           ContactSideMeasure& measure) const {
  PieceTree::Found found;
  double area = 0;
  measure.squareExtent = 0;
  for (const OverlapRegion& region : geometry.Overlaps) {
    area += ComputeSurfaceMeasure(*region.Mesh);
    measure.squareExtent = std::max(measure.squareExtent, ComputeSquareExtent(region, tolerance, found));
  }
  measure.ratio = area > _area ? 1 : _area == 0 ? 0 : area / _area;
  QOR_ASSERT(measure.ratio >= 0 && measure.squareExtent >= 0);
  const auto isOnBorder = [&](const QORPolyBodyCellContact::CurveGeo& curve) {
    return ForEachChord(geometry, curve, [&](const ContactPoint& a, const ContactPoint& b) {
      return IsChordOnBorder(a, b, tolerance, found);
    });
  };
  measure.flag = !geometry.Curves.empty() && std::ranges::all_of(geometry.Curves, isOnBorder);
}

void ComputeEdgeSideInfo(const QORPolyOverlayEdge& edge, const OverlapContactGeo& geometry, double tolerance,
                         ContactSideMeasure& measure) {
  double length = 0, covered = 0;
  if (edge.curve) {
    QORMathPoint previous, position;
    for (const int vertex : QORPolyCurveVertexIterator(*edge.curve)) {
      edge.curve->GetVertexPosition(vertex, position);
      if (vertex != edge.curve->GetFirstVertex()) length += previous.DistanceTo(position);
      previous = position;
    }
    if (edge.curve->IsClosed()) {
      edge.curve->GetVertexPosition(edge.curve->GetFirstVertex(), position);
      length += previous.DistanceTo(position);
    }
  }

  const QORPolyOverlayVertex* const ends[2] = {edge.GetStartVertexCell(), edge.GetEndVertexCell()};
  measure.squareExtent = 0;
  for (const QORPolyBodyCellContact::CurveGeo& curve : geometry.Curves)
    ForEachChord(geometry, curve, [&](const ContactPoint& a, const ContactPoint& b) {
      // On an edge that is covered from end to end, only the places between count.
      constexpr int NbSamples = 6;
      const QORMathPoint from = a.GetPosition(), to = b.GetPosition();
      covered += from.DistanceTo(to);
      for (int i = 0; i < NbSamples; ++i) {
        double square = Far;
        for (const QORPolyOverlayVertex* const end : ends)
          if (end)
            square = std::min(square, end->position.SquareDistanceTo(
                                          Interpolate(from, to, static_cast<double>(i) / NbSamples)));
        measure.squareExtent = std::max(measure.squareExtent, square);
      }
      return true;
    });
  measure.ratio = length > 0 ? std::min(covered / length, 1.0) : 1;
  measure.flag = tolerance * tolerance > measure.squareExtent;
}

}  // namespace PolyOverlay::CellContact
