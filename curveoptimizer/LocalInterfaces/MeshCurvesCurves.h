#pragma once

#include <array>
#include <map>
#include <vector>

#include "QORPolyBody.h"
#include "QORPolyMathSurface.h"
#include "QORPolyMeshCurve.h"

/// Reading and making the mesh curves under edges.
namespace Poly::MeshCurves {

class Walker;

using Points = std::vector<QORPolyMeshPointDef>;
using Curve = zul::SharedPtr<QORPolyMeshCurve>;
using Surfaces = std::vector<const QORPolyMathSurface*>;

/// Null when the edge has another kind of curve.
QORPolyMeshCurve* GetMeshCurve(const QORPolyEdge* edge);
Points GetPoints(const QORPolyMeshCurve& curve);
std::vector<QORMathPoint> GetPositions(const QORIPolyCurve& curve);
/// A curve through these points that has the mesh and the canonics of the model.
Curve MakeCurve(const QORPolyMeshCurve& model, const Points& points, bool isClosed);

double ComputeCurveLength(const QORIPolyCurve& curve);
/// The turn from which on tension acts on a curve: the more points it has, the smaller.
double ComputeRegularityTolerance(const QORIPolyCurve& curve);
/// The angles between consecutive bars; for a closed curve the last one is that between its first and last
/// bar.
std::vector<double> GetTurns(const QORIPolyCurve& curve);
bool HasSharpTurn(const QORIPolyCurve& curve, double limit);

/// The surfaces on the left and on the right of a curve; null where it names none.
std::array<QORPolyMathSurface*, 2> GetSides(const QORIPolyCurve& curve);
Surfaces GetCurveCanonics(const QORIPolyCurve& curve);
/// Those of all its edges, each once.
Surfaces GetVertexCanonics(const QORPolyVertex& vertex);

/// Makes edges in a body that meet where the edges of another body do.
class EdgeCopier {
 public:
  explicit EdgeCopier(QORPolyBody& body) : _body(body) {}
  /// An edge on the curve, between the images of the vertices of `source`; without any when the curve is
  /// closed.
  QORPolyEdge* MakeEdgeFromCurve(const QORPolyEdge& source, QORPolyMeshCurve& curve);

 private:
  QORPolyVertex* GetImage(const QORPolyVertex* source, const QORIPolyCurve& curve, int end);

  QORPolyBody& _body;
  std::map<const QORPolyVertex*, QORPolyVertex*> _images;
  std::map<std::array<double, 3>, QORPolyVertex*> _freeEnds;  ///< ends without a vertex meet by position
};

/// Collapses the edges that are shorter than the length, the oldest first. Returns how many these were.
int OptimizeTopology(QORPolyBody& body, const Walker& walker, double maxEdgeLength);

}  // namespace Poly::MeshCurves
