// Edges and vertices take turns. For the edges, all points of a curve but its ends move against the gradient
// of its energy (see the header), and each step is led back onto the mesh: projected gradient descent, in
// `MeshCurvesDescent`. Then edges that are too short collapse, and vertices move, with the ends of all curves
// that meet there. That is repeated as long as short edges are left, up to `MostCycles` times.

#include "QORPolyBodyMeshCurveOptimizer.h"

#include <algorithm>
#include <cmath>
#include <ostream>
#include <string>

#include "MeshCurvesDescent.h"
#include "MeshCurvesQuality.h"
#include "QORIPolyMesh.h"
#include "QORMathConstants.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshPoint.h"
#include "QORPolyPoint.h"
#include "QORProgressCallback.h"
#include "QORZULOutput.h"

using namespace Poly::MeshCurves;
using Optimizer = QORPolyBodyMeshCurveOptimizer;
using Body = zul::SharedPtr<QORPolyBody>;

namespace {

// Progress is reported for the first five cycles only, as 19, 39, 59, 79 and 99 percent.
constexpr int MostCycles = 21, NbCyclesWithProgress = 5;
constexpr double ProgressOfOneSweep = 0.001;  ///< in percent
constexpr double MostDoneForObserver = 0.8;   ///< as a share of the units

}  // namespace

/// The stages of one run.
class Optimizer::Pipeline {
 public:
  // Takes the mesh of the first face at once, so the body must have passed
  // `IsPolyBodyWithUniqueMeshAndMeshCurves`. The walker is built from the mesh and has to be
  // declared after it.
  Pipeline(Optimizer& optimizer, QORPolyBody& input, QORProgressCallback* progress, Observer* observer)
      : _optimizer(optimizer),
        _input(input),
        _mesh(*input.GetFace(1)->GetMesh()),
        _walker(_mesh, optimizer.Tolerance),
        _progress(progress),
        _observer(observer),
        _out(QORZULOutput::GetOut()) {}

  // Returns null if the input does not qualify or cannot be copied, before any edge has moved. In
  // place, the result is the input body itself.
  Body RunImpl(bool inPlace) {
    if (FAILED(RegularizeInputs())) return nullptr;
    _body = inPlace ? Body(&_input) : CopyInput();
    if (!_body) return nullptr;
    // This comes before the first report, which measures the canonics quality against it. It is
    // taken from the input once and then kept, so that the reports of all stages can be compared.
    _optimizer.CanonicsTolerance = ComputeCanonicsTolerance(_input, _optimizer.Tolerance.GetResolution());
    _out << "\nCOMPUTED CANONICS TOLERANCE: " << _optimizer.CanonicsTolerance << "\n\n";
    Report(&_input, "BEFORE OPTIMIZATIONS: ");

    Energy weights{.tension = _optimizer.TensionWeight,
                   .canonics = _optimizer.CanonicsWeight,
                   .curvature = _optimizer.CurvatureWeight};
    weights.NormalizeWeights();
    // The stages read their weights from the optimizer, so the normalized ones are written back.
    // They stay there after the run.
    _optimizer.TensionWeight = weights.tension;
    _optimizer.CanonicsWeight = weights.canonics;
    _optimizer.CurvatureWeight = weights.curvature;
    OptimizeEdges();
    Report(_body, "AFTER PRIMARY EDGE OPTIMIZATION: ");

    // The first cycle runs in any case. Others follow only if `MultipleTopoOptim` is set and an
    // edge is still too short.
    for (int cycle = 1; cycle == 1 || (cycle <= MostCycles && _optimizer.MultipleTopoOptim && HasShortEdge());
         ++cycle) {
      if (_progress && cycle <= NbCyclesWithProgress)
        _progress->SetProgress(100.0 * cycle / NbCyclesWithProgress - 1, 100);
      const int nbCollapses = OptimizeTopology(*_body, _walker, _optimizer.MaxEdgeLength);
      for (int i = 1; _observer && _progress && i <= nbCollapses; ++i)
        _progress->SetProgress(i * ProgressOfOneSweep, 100);
      _out << "A TOTAL OF " << nbCollapses << " ITERATIONS TOOK PLACE THIS TIME!\n";
      // Collapsing gives the curves new points and vertices, so both stages build their units anew
      // from the body as it is now.
      OptimizeVertices();
      OptimizeEdges();
      Report(_body, "AFTER OPTIMIZATION CYCLE " + std::to_string(cycle) + ": ");
    }
    if (_progress) _progress->SetProgress(100, 100);
    return _body;
  }

 private:
  // Only checks: `point` is a copy, and the input stays as it is. Each curve must lie on the mesh
  // of the face and have points that can be redefined. `Walker::Locate` ignores that failure
  // later, so it has to be caught here.
  HRESULT RegularizeInputs() const {
    for (const QORPolyEdge* const edge : _input.GetEdges()) {
      const QORPolyMeshCurve* const curve = GetMeshCurve(edge);
      if (!curve || curve->GetMesh() != &_mesh || !curve->GetFirstVertex()) return E_FAIL;
      for (QORPolyMeshPointDef point : GetPoints(*curve))
        if (FAILED(_walker.RedefineMeshPoint(point))) return E_FAIL;
    }
    return _input.GetNbEdges() > 0 ? S_OK : E_FAIL;
  }

  // The copy gets curves of its own but uses the same mesh as the input, so one walker serves
  // both. A single edge that cannot be made gives up the whole copy.
  Body CopyInput() const {
    const Body copy = QORPolyBody::NewNative(false);
    copy->MakeFace(&_mesh);
    EdgeCopier copier(*copy);
    for (const QORPolyEdge* const edge : _input.GetEdges()) {
      const QORPolyMeshCurve& curve = *GetMeshCurve(edge);
      if (!copier.MakeEdgeFromCurve(*edge, *MakeCurve(curve, GetPoints(curve), curve.IsClosed())))
        return nullptr;
    }
    return copy;
  }

  // The qualities are shares from 0 to 1, or NaN where there was nothing to measure.
  void Report(const Body& body, const std::string& when) const {
    _out << "REGULARITY QUALITY " << when << _optimizer.ComputeRegularityQuality(body) << '\n'
         << "CANONICS QUALITY " << when << _optimizer.ComputeCanonicsQuality(body) << '\n'
         << "EDGES " << when << body->GetNbEdges() << '\n'
         << "VERTICES " << when << body->GetNbVertices() << "\n\n";
  }

  bool HasShortEdge() const {
    return std::any_of(_body->GetEdges().begin(), _body->GetEdges().end(), [&](const QORPolyEdge* edge) {
      // The same strict comparison as in the collapse, so an edge of exactly `MaxEdgeLength` is
      // not short for either.
      return ComputeCurveLength(*GetMeshCurve(edge)) < _optimizer.MaxEdgeLength;
    });
  }

  // Keeps the order of the curve's points, by which `OptimizeEdges` later writes them back.
  std::vector<PointLocation> Locate(const QORPolyMeshCurve& curve) const {
    std::vector<PointLocation> locations;
    for (const QORPolyMeshPointDef& point : GetPoints(curve)) locations.push_back(_walker.Locate(point));
    return locations;
  }

  // Judges by the first two points alone: both must sit on vertices, joined by a bar on the border
  // of the mesh.
  bool StartsAlongBoundaryBar(const std::vector<PointLocation>& points) const {
    return points.size() >= 2 && points[0].GetNbVertices() == 1 && points[1].GetNbVertices() == 1 &&
           _walker.IsBoundaryBar(points[0].vertices[0], points[1].vertices[0]);
  }

  void OptimizeEdges() {
    // Unit i belongs to edge i of the body. The loop that writes back relies on it, so no edge may
    // come or go in between.
    std::vector<Unit> units;
    for (const QORPolyEdge* const edge : _body->GetEdges()) {
      const QORPolyMeshCurve& curve = *GetMeshCurve(edge);
      Unit& unit = units.emplace_back();
      unit.points = Locate(curve);
      _optimizer.RegularityTolerance = ComputeRegularityTolerance(curve);
      unit.isSharp = HasSharpTurn(curve, _optimizer.RegularityTolerance);
      // Tension counts only for a curve that has a sharp turn; the others go by canonics and
      // curvature.
      unit.energy = {unit.isSharp ? _optimizer.TensionWeight : 0.0,
                     _optimizer.CanonicsWeight,
                     _optimizer.CurvatureWeight,
                     GetCurveCanonics(curve),
                     curve.IsClosed(),
                     !curve.IsClosed()};
      // Curves along the border enter the descent already marked as converged.
      unit.isConverged = StartsAlongBoundaryBar(unit.points);
    }
    Descend(units, _optimizer.Tolerance.GetResolution() / 10, &Observer::ReactToEdgeDescent);
    for (std::size_t i = 0; i < units.size(); ++i) {
      QORPolyMeshCurve& curve = *GetMeshCurve(_body->GetEdges()[i]);
      auto location = units[i].points.begin();
      for (const int vertex : QORPolyCurveVertexIterator(curve)) {
        // The ends keep their very definitions, which they share with other curves.
        const bool isEnd =
            !curve.IsClosed() && (vertex == curve.GetFirstVertex() || vertex == curve.GetLastVertex());
        if (!isEnd) curve.SetMeshPoint(vertex, _walker.Define(*location));
        // Advances for the ends too, or every later point would get the location of its neighbour.
        ++location;
      }
    }
  }

  /// Calls `visit(curve, curve vertex)` for each end of an open curve at the vertex.
  template <class Visit>
  static void ForEachEnd(const QORPolyVertex& vertex, const Visit& visit) {
    for (const QORPolyEdge* const edge : vertex.GetEdges()) {
      QORPolyMeshCurve& curve = *GetMeshCurve(edge);
      // A loop with an open curve is visited at both of its ends, a closed curve only at its first
      // vertex.
      if (edge->GetStartVertex() == &vertex) visit(curve, curve.GetFirstVertex());
      if (edge->GetEndVertex() == &vertex && !curve.IsClosed()) visit(curve, curve.GetLastVertex());
    }
  }

  void OptimizeVertices() {
    // Each vertex is a unit with at most one point, taken from the first curve end that yields
    // one. The ends that meet there share their definition, so one is enough.
    std::vector<Unit> units;
    for (const QORPolyVertex* const vertex : _body->GetVertices()) {
      Unit& unit = units.emplace_back();
      bool isAlongBoundary = false;
      ForEachEnd(*vertex, [&](const QORPolyMeshCurve& curve, int end) {
        // One curve along the border is enough to hold the vertex in place.
        isAlongBoundary |= StartsAlongBoundaryBar(Locate(curve));
        if (QORPolyMeshPointDef point; unit.points.empty() && SUCCEEDED(curve.GetMeshPoint(end, point)))
          unit.points.push_back(_walker.Locate(point));
      });
      unit.energy = {.canonics = _optimizer.CanonicsWeight, .surfaces = GetVertexCanonics(*vertex)};
      // A vertex without surfaces has nothing to pull it, and one without a point cannot move.
      unit.isConverged = unit.points.empty() || unit.energy.surfaces.empty() || isAlongBoundary;
      // Away from the border of the mesh, a curve that ended there would no longer part it.
      unit.staysOnBoundary = !unit.isConverged && _walker.IsOnBoundary(unit.points[0]);
    }
    // The descent may mark units as converged itself. This copy remembers which were so from the
    // start, and only the others are written back.
    const std::vector<Unit> before = units;
    Descend(units, _optimizer.Tolerance.GetResolution() / 1000, &Observer::ReactToVertexDescent);
    for (std::size_t i = 0; i < units.size(); ++i) {
      if (before[i].isConverged) continue;
      const QORPolyVertex& vertex = *_body->GetVertices()[i];
      // One definition goes to all curve ends at the vertex, which keeps them joined exactly.
      const QORPolyMeshPointDef point = _walker.Define(units[i].points[0]);
      ForEachEnd(vertex, [&](QORPolyMeshCurve& curve, int end) { curve.SetMeshPoint(end, point); });
      // The vertex holds points of its own as well. They move too, or it would no longer lie where
      // its curves end.
      for (const QORPolyVertex::PointUse& use : vertex.GetPointUses()) {
        if (auto* const onMesh = dynamic_cast<QORPolyMeshPoint*>(use.point.get()))
          onMesh->SetMeshPoint(point);
        if (auto* const free = dynamic_cast<QORPolyPoint*>(use.point.get()))
          free->SetPosition(units[i].points[0].position);
      }
    }
  }

  template <class Reaction>
  void Descend(std::vector<Unit>& units, double stopDistance, Reaction reaction) const {
    // Edges and vertices share this descent and its settings. They differ in the stop distance, a
    // tenth or a thousandth of the resolution, and in the observer method that is called.
    const Descent descent{.walker = _walker,
                          .stepSize = _optimizer.StepSize,
                          .maxResidue = _optimizer.MaxResidue,
                          .nbMaxIters = _optimizer.NbMaxIters,
                          .optimStepSize = _optimizer.OptimStepSize,
                          .stopDistance = stopDistance};
    descent.ProjectedGradientDescent(units, [&](int sweep, int nbDone) {
      // The observer is called only if there is a progress callback too, and while less than 80%
      // of the units are done: with 10 units, no more once 8 are.
      if (!_observer || !_progress || nbDone >= MostDoneForObserver * units.size()) return;
      // Each unit gets a flat list of coordinates and one triangle per point, so point k starts at
      // index 3 * k of the positions.
      std::vector<std::vector<double>> positions(units.size());
      std::vector<std::vector<int>> triangles(units.size());
      for (std::size_t i = 0; i < units.size(); ++i)
        for (const PointLocation& point : units[i].points) {
          positions[i].insert(positions[i].end(), {point.position.x, point.position.y, point.position.z});
          triangles[i].push_back(point.triangle);
        }
      (_observer->*reaction)(_input, positions, triangles);
      _progress->SetProgress(sweep * ProgressOfOneSweep, 100);
    });
  }

  Optimizer& _optimizer;
  // When the run is in place, this and `_body` are the same body, and changes show in both.
  QORPolyBody& _input;
  QORIPolyMesh& _mesh;
  const Walker _walker;
  QORProgressCallback* const _progress;
  Observer* const _observer;
  std::ostream& _out;
  Body _body;  ///< the result
};

// The lengths scale with the resolution: 0.001 gives a `MaxEdgeLength` of 1 and a
// `CanonicsTolerance` of 0.01. A run replaces both `CanonicsTolerance` and `RegularityTolerance`
// by values computed from the curves.
Optimizer::QORPolyBodyMeshCurveOptimizer(const QORTolerance& tolerance,
                                         const QORSoftwareConfiguration* configuration)
    : MaxResidue(tolerance.GetResolution()),
      MaxEdgeLength(1000 * tolerance.GetResolution()),
      CanonicsTolerance(10 * tolerance.GetResolution()),
      RegularityTolerance(QORPIBY4 / 2),
      Tolerance(tolerance),
      SoftwareConfiguration(const_cast<QORSoftwareConfiguration*>(configuration)) {}

// Null means that the body cannot be optimized: an edge without a mesh curve, more or fewer faces
// than one, or a face without a mesh.
const QORIPolyMesh* Optimizer::IsPolyBodyWithUniqueMeshAndMeshCurves(const QORPolyBody& body) {
  for (const QORPolyEdge* const edge : body.GetEdges())
    if (!QORIPolyMeshCurve::Cast(Poly::GetCurve(edge))) return nullptr;
  return body.GetNbFaces() == 1 ? body.GetFace(1)->GetMesh() : nullptr;
}

// The check has to come first, because the pipeline dereferences the face and its mesh as soon as
// it is made.
Body Optimizer::Run(QORPolyBody& body, QORProgressCallback* progress, Observer* observer, bool inPlace) {
  if (!IsPolyBodyWithUniqueMeshAndMeshCurves(body)) return nullptr;
  return Pipeline(*this, body, progress, observer).RunImpl(inPlace);
}
