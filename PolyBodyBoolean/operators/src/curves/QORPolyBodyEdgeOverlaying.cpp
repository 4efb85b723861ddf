/*
 * Finds where two bodies overlay along edges and makes a wire body of the curves and points found.
 * Run has a builder compute the overlay, then WireBuilder goes through it twice: first for curves,
 * which are only gathered and thinned, then for single points. Edges are built after the last
 * curve is gathered, because a merge in a later curve can change which point stands for the end of
 * an earlier one. Both passes share one map from overlay points to vertices, so whatever meets at
 * a point shares its vertex. Observers follow the building, and one overload serves callers who
 * want these events without the body.
 */
#include "QORPolyBodyEdgeOverlaying.h"

#include "PolyOverlayDebugContext.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayIntersectionCurveBuilder.h"
#include "PolyOverlayMeshCurveOperation.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayResultServices.h"
#include "QORPolyBodyBinaryObserver.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshPoint.h"
#include "QORPolyOverlayOperand.h"
#include "QORTolerance.h"

using namespace PolyOverlay;

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

// Turns the events of a body under construction into calls for curves and points. Curves are
// passed on at once, while vertices wait in a list until Result. The observer is held by reference
// and must outlive the adapter.
class ObserverAdapter final : public QORPolyBodyBinaryObserver {
 public:
  explicit ObserverAdapter(QORPolyBodyEdgeOverlaying::Observer& observer) : _observer(observer) {}

  using QORPolyBodyBinaryObserver::EndEdge;
  using QORPolyBodyBinaryObserver::EndVertex;
  void EndVertex(QORPolyVertex* result, QORPolyCell* inFirst, QORPolyCell* inSecond) override {
    _vertices.push_back({result, inFirst, inSecond});
  }
  void EndEdge(QORPolyEdge* result, QORPolyCell* inFirst, QORPolyCell* inSecond) override {
    // The second cell may be null, and is then passed on as null.
    _observer.OverlayingCurve(*result->GetUses().front().curve, inFirst,
                              inSecond ? inSecond->CastToEdge() : nullptr);
  }
  /// Tells of the lone points. Only the complete body shows which vertices are ends of curves.
  void Result(QORPolyBody*, const QORMathTransformation*) override {
    for (const auto& [vertex, inFirst, inSecond] : _vertices)
      if (vertex->GetEdges().empty())
        _observer.OverlayingPoint(*vertex->GetPointUses().front().point, inFirst, inSecond);
  }

 private:
  struct Vertex {
    QORPolyVertex* result;
    QORPolyCell *inFirst, *inSecond;
  };
  std::vector<Vertex> _vertices;
  QORPolyBodyEdgeOverlaying::Observer& _observer;
};

/// Returns the one of two elements that is a vertex or an edge of the other, 0 or 1; else -1.
int FindSubElement(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  // With a bar as a and one of its tips as b, the dimensions are 1 and 0, the comparison holds and
  // the answer is 1. The other way round it is 0.
  return IsVertexOfElement(a, b) ? b->GetDimension() < a->GetDimension() : -1;
}

/// Returns the one of two neighbours on a curve that stays when they are merged, 0 or 1; -1 when both stay.
/// The one on the smaller element wins, so that the curve keeps to the mesh.
int ChooseKeptElement(const QORPolyOverlayPoint* a, const QORPolyOverlayPoint* b) {
  const auto getSupport = [](const QORPolyOverlayPoint* point, int operand) {
    return GetSideOnOperand(point, operand).support;
  };
  // Two vertices of the second operand both stay, however close they are, so none of its corners
  // is lost.
  if (getSupport(a, 1)->IsTip() && getSupport(b, 1)->IsTip()) return -1;
  // On different elements of the first operand, a merge needs one to be part of the other.
  // Unrelated elements give -1, and both points stay.
  if (getSupport(a, 0) != getSupport(b, 0)) return FindSubElement(getSupport(a, 0), getSupport(b, 0));
  // Here both lie on the same element of the first operand, so the second decides. If its elements
  // are unrelated, -1 is raised to 0 and the earlier point wins.
  return std::max(0, FindSubElement(getSupport(a, 1), getSupport(b, 1)));
}

/// Gathers the curves and the lone points of an overlay on the faces of its first operand, and makes a wire
/// body of them.
class WireBuilder final : private MeshCurveOperation::Receiver, private MeshPointOperation::Receiver {
 public:
  WireBuilder(QORPolyBodyOverlay& overlay, QORPolyBodyNaryObserver& observer)
      : _overlay(overlay),
        _observer(observer),
        _reportsGeometry(!overlay.HasTouchedOperand() && observer.RequestGeometryEvents()) {}

  // Returns the first failure. The result is handed over only on success and if it has a vertex,
  // so a success code can come with a null result. Observers get Begins and Ends in either case,
  // but Result only with a body.
  HRESULT BuildResult(const QORMathTransformation* transformation, QORPolyOverlayDebug* debug,
                      QORPolyBody*& result) {
    QORSetOfInt both;
    CollectOperandIds(_overlay, both);
    // Indexed by dimension, so this asks for edges only. The entries for 0 and 1 are set again
    // below from what was really built.
    constexpr bool WiresOnly[4] = {false, true, false, false};
    _body = NewResultBody(_overlay, both, WiresOnly, /*native=*/true, /*keepVolumes=*/false);
    std::vector<QORPolyBodyOperandInfo> operands;
    for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
      operands.push_back({operand->body.get(), operand->GetTransformation(), operand->tag});
    _observer.Begins(operands);

    Note(MeshCurveOperation(*this, 0, /*forceEditable=*/true).Run(_overlay, transformation, debug));
    for (const Curve& curve : _curves)
      if (SUCCEEDED(_code)) BuildEdge(curve);
    // Vertices made up to here come from curves. With 2 of them and 3 after the point pass, one is
    // a lone point and dimension 0 is set.
    const int nbEnds = _body->GetNbVertices();
    if (SUCCEEDED(_code)) Note(MeshPointOperation(*this, 0).Run(_overlay, transformation, debug));
    _body->GetAttributes()->dimensions[0] = _body->GetNbVertices() > nbEnds;
    _body->GetAttributes()->dimensions[1] = _body->GetNbEdges() > 0;

    // An edge is made only after its end vertices, so a body without vertices has no edges either
    // and can be dropped.
    if (FAILED(_code) || _body->GetNbVertices() == 0) _body.Reset();
    if (_body && debug) debug->CaptureResult(&_overlay, *_body);
    if (_body) _observer.Result(_body.get(), transformation);
    _observer.Ends(_code);
    // Detach empties _body, so everything that needs the body, such as the observer and the debug
    // capture, has to come before.
    result = _body.Detach();
    return _code;
  }

 private:
  struct CurveVertex {
    int number;  ///< in the curve as it was found
    QORPolyOverlayPoint* point;
  };
  struct Curve {
    zul::SharedPtr<QORPolyMeshCurve> found;
    std::vector<CurveVertex> vertices;  ///< those that stay
    const QORPolyOverlaySegment* segment = nullptr;
  };

  // Keeps the first failure and ignores later ones. It does not stop the caller, so each stage
  // tests _code before it starts.
  void Note(HRESULT code) {
    if (FAILED(code) && SUCCEEDED(_code)) _code = code;
  }

  // ---- gathering; neighbours within the reclassification tolerance are merged as they come ----

  void BeginCurve() override { _curve = {}; }

  // Compares the new point with the last one that stayed. When they merge, one of the two leaves
  // the curve, so the list holds only the vertices the edge will get.
  void AddPoint(int vertex, QORPolyOverlaySegment* previous, QORPolyOverlayPoint* point) override {
    // The last segment given stands for the whole curve when BuildEdge tells of the cells in
    // contact.
    if (previous) _curve.segment = previous;
    _curve.vertices.push_back({vertex, point});
    if (_curve.vertices.size() < 2) return;
    const auto pair = _curve.vertices.end() - 2;
    // Either point may have been merged before, perhaps in another curve, so the distance is taken
    // between the points that now stand for them.
    const QORPolyOverlayPoint *const a = GetKept(pair[0].point), *const b = GetKept(pair[1].point);
    const double distance =
        GetSideOnOperand(a, 0).GetPosition().DistanceTo(GetSideOnOperand(b, 0).GetPosition());
    const int kept =
        distance <= _overlay.GetOptions().GetReclassificationTolerance() ? ChooseKeptElement(a, b) : -1;
    if (kept < 0) return;
    // Both are ends of their chains, so a link between them closes no cycle. Were a point linked
    // to itself, GetKept would never return.
    if (a != b) _merged.Insert(kept == 0 ? b : a, kept == 0 ? a : b);
    // Keeping 0 erases the newer vertex, and keeping 1 the older.
    _curve.vertices.erase(pair + (1 - kept));
  }

  void EndCurve(QORPolyMeshCurve& curve, QORPolyOverlayCell*, QORPolyOverlayCell*) override {
    // The found curve is held by a counted pointer, as BuildEdge reads its points and tangents
    // after the gathering is over.
    _curve.found = &curve;
    _curves.push_back(std::move(_curve));
  }

  // Follows the merges to their end: if p went into q and q into r, p gives r. A point never
  // merged gives itself.
  const QORPolyOverlayPoint* GetKept(const QORPolyOverlayPoint* point) const {
    while (const auto* const next = _merged.Find(point)) point = *next;
    return point;
  }

  // ---- building ----

  void AddMeshPoint(QORPolyMeshPoint& geometry, QORPolyOverlayPoint* point) override {
    GetOrCreateVertex(point, geometry);
  }

  // The first call for a point fixes the geometry of its vertex and tells the observer. Later
  // calls find the vertex in the map and ignore the geometry they bring.
  QORPolyVertex* GetOrCreateVertex(const QORPolyOverlayPoint* point, QORPolyMeshPoint& geometry) {
    QORPolyVertex* vertex = nullptr;
    if (_vertices.Locate(point, vertex)) return vertex;
    vertex = _body->MakeVertex(&geometry);
    _vertices.Insert(point, vertex);
    QORPolyCellPoint cellPoints[2];
    GetCellPointsByOperand(point, cellPoints);
    // The count is 0 when geometry is not reported, so that the observer does not read the cell
    // points.
    _observer.BeginVertex({cellPoints, _reportsGeometry ? 2u : 0u});
    NotifyContactCells(_observer, vertex, point);
    return vertex;
  }

  // The position comes from the curve's own vertex, but the key is the point it was merged into.
  // Ends of different curves that were merged therefore get one vertex.
  QORPolyVertex* GetEndVertex(const Curve& curve, const CurveVertex& end) {
    QORPolyMeshPointDef onMesh;
    Note(curve.found->GetMeshPoint(end.number, onMesh));
    const auto geometry =
        zul::SharedPtr<QORPolyMeshPoint>::Attach(QORPolyMeshPoint::New(curve.found->GetMesh()));
    geometry->SetMeshPoint(onMesh);
    return GetOrCreateVertex(GetKept(end.point), *geometry);
  }

  void BuildEdge(const Curve& curve) {
    QORPolyVertex *const start = GetEndVertex(curve, curve.vertices.front()), *const end = GetEndVertex(
                                                                                  curve,
                                                                                  curve.vertices.back());
    // The ends are made before this test, so a curve that merging has shrunk to a single point
    // still leaves a vertex, though no edge.
    if (curve.vertices.size() < 2) return;
    // A new curve on the same mesh takes only the vertices that stayed; the found one still has
    // those merged away.
    const auto line = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(curve.found->GetMesh()));
    const auto foundTangents = curve.found->GetVertexTangentLayer();
    const auto tangents = foundTangents ? line->AddVertexTangentLayer() : nullptr;
    _observer.BeginEdge();
    // Numbers differ between the two curves once a vertex is gone. Tangents are therefore read at
    // the old number and written at the last vertex of the new curve.
    for (const CurveVertex& vertex : curve.vertices) {
      QORPolyMeshPointDef onMesh;
      Note(curve.found->GetMeshPoint(vertex.number, onMesh));
      Note(line->AppendVertex(onMesh));
      QORMathVector tangent;
      if (tangents && SUCCEEDED(foundTangents->Get(vertex.number, tangent)))
        tangents->Set(line->GetLastVertex(), tangent);
      QORPolyCellPoint cellPoints[2];
      GetCellPointsByOperand(vertex.point, cellPoints);
      if (_reportsGeometry) _observer.AppendCurveVertex(line->GetLastVertex(), cellPoints);
    }
    if (QORPolyEdge* const edge = _body->MakeEdge(line.get(), start, end))
      NotifyContactCells(_observer, edge, curve.segment);
    else
      Note(E_FAIL);
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyBodyNaryObserver& _observer;
  const bool _reportsGeometry;
  HRESULT _code = S_OK;  ///< the first failure
  BodyPtr _body;
  Curve _curve;
  std::vector<Curve> _curves;
  Poly::Map<const QORPolyOverlayPoint*, const QORPolyOverlayPoint*> _merged;  ///< into which each has gone
  Poly::Map<const QORPolyOverlayPoint*, QORPolyVertex*> _vertices;
};

}  // namespace

// The options are copied, as they are changed below and the caller's must stay as they are. Null
// stands for the defaults.
QORPolyBodyEdgeOverlaying::QORPolyBodyEdgeOverlaying(const QORPolyBodyOverlayOptions* options)
    : _options(
          std::make_shared<QORPolyBodyOverlayOptions>(options ? *options : QORPolyBodyOverlayOptions())) {
  _options->SetDoTolerant(true);
  // Without any room, rounding would decide which pieces of an edge lie on a face.
  if (_options->GetOverlayingTolerance() == 0)
    _options->SetOverlayingTolerance(QORGetDefaultTolerance().GetResolution());
}

// The result is null from the start and stays so if the builder fails or yields no overlay. In the
// second case the builder's success code is returned.
HRESULT QORPolyBodyEdgeOverlaying::Run(const QORPolyBody& first,
                                       const QORMathTransformation* firstTransformation, int firstTag,
                                       const QORPolyBody& second,
                                       const QORMathTransformation* secondTransformation, int secondTag,
                                       QORPolyBody*& result, QORPolyBodyNaryObserver* observer) {
  result = nullptr;
  const std::unique_ptr<QORPolyOverlayDebug> debug = NewDebugContext(*_options);
  QORPolyBodyOverlayBuilder builder(*_options, debug.get());
  const HRESULT code = builder.RunOverlayingEdgeOperand1(first, firstTransformation, firstTag, second,
                                                         secondTransformation, secondTag);
  if (FAILED(code) || !builder.GetOverlay()) return code;
  // Takes the events when the caller has no observer, so that WireBuilder need not test for null.
  // It has to live until BuildResult returns.
  QORPolyBodyNaryObserver nobody;
  return WireBuilder(*builder.GetOverlay(), observer ? *observer : nobody)
      .BuildResult(builder.GetTransformation(), debug.get(), result);
}

HRESULT QORPolyBodyEdgeOverlaying::Run(const QORPolyBody& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORPolyBody& second,
                                       const QORMathTransformation* secondTransformation,
                                       QORPolyBody*& result, QORPolyBodyNaryObserver* observer) {
  return Run(first, firstTransformation, 0, second, secondTransformation, 1, result, observer);
}

HRESULT QORPolyBodyEdgeOverlaying::Run(const QORPolyBody& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORPolyBody& second,
                                       const QORMathTransformation* secondTransformation,
                                       Observer* observer) {
  if (!observer) return S_FALSE;
  ObserverAdapter adapter(*observer);
  QORPolyBody* result = nullptr;
  const HRESULT code = Run(first, firstTransformation, second, secondTransformation, result, &adapter);
  // The body was needed only to drive the adapter, which has told everything by now, so the
  // reference is given back here.
  if (result) result->Release();
  return code;
}
