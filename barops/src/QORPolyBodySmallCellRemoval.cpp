#include "QORPolyBodySmallCellRemoval.h"

#include <algorithm>
#include <limits>

#include "PolyGetLength.h"
#include "PolyMap.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolyEdgeFaceIterator.h"
#include "QORPolyFaceOrbitEdgeIterator.h"
#include "QORPolySubMesh.h"
#include "QORPolyVertexEdgeIterator.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

namespace {

/// From this overlay level on, edges of volumes are collapsed as well.
constexpr std::int16_t LevelOfVolumes = 30000;

/// Listens to a body as long as it lives, and remembers the ends of the edge that is being collapsed.
class EndsWatcher : public QORPolyBodyObserver {
 public:
  explicit EndsWatcher(QORPolyBody& body) : _body(&body) { body.RegisterObserver(this); }
  ~EndsWatcher() override { _body->UnregisterObserver(this); }
  EndsWatcher(const EndsWatcher&) = delete;
  EndsWatcher& operator=(const EndsWatcher&) = delete;

  /// Null forgets them.
  void Remember(const QORPolyEdge* edge) {
    _start = edge ? edge->GetStartVertex() : nullptr;
    _end = edge ? edge->GetEndVertex() : nullptr;
  }
  QORPolyVertex* GetSurvivor() const { return _start ? _start : _end; }

  void PrepareToDeleteVertex(QORPolyBody&, QORPolyVertex& vertex) override {
    if (_start == &vertex) _start = nullptr;
    if (_end == &vertex) _end = nullptr;
  }

 private:
  zul::SharedPtr<QORPolyBody> _body;
  QORPolyVertex *_start = nullptr, *_end = nullptr;
};

class FiliationKeeper final : public QORPolyBodySmallCellRemoval::Observer, private EndsWatcher {
 public:
  FiliationKeeper(QORPolyBody& body, QORPolyBodyNaryObserverConcatenator& concatenator)
      : EndsWatcher(body), _concatenator(concatenator) {}

  void PrepareToCollapse(QORPolyEdge& edge) override { Remember(&edge); }
  void ReactToCollapse() override {
    if (QORPolyVertex* const survivor = GetSurvivingVertex()) _concatenator.AppendToCell(survivor, _gathered);
    _gathered.clear();
    Remember(nullptr);
  }
  QORPolyBodyNaryObserverConcatenator* GetConcatenator() const override { return &_concatenator; }
  QORPolyVertex* GetSurvivingVertex() const override { return GetSurvivor(); }

 private:
  void PrepareToDeleteVertex(QORPolyBody& body, QORPolyVertex& vertex) override {
    Gather(vertex);
    EndsWatcher::PrepareToDeleteVertex(body, vertex);
  }
  void PrepareToDeleteEdge(QORPolyBody&, QORPolyEdge& edge) override { Gather(edge); }
  void PrepareToDeleteFace(QORPolyBody&, QORPolyFace& face) override { Gather(face); }

  void Gather(const QORPolyCell& cell) {
    for (const QORPolyBodyOperandCell& origin : _concatenator.GetOperandCells(&cell))
      if (origin.body && origin.cell) _gathered.push_back(origin);
    _concatenator.RemoveCell(&cell);
  }

  QORPolyBodyNaryObserverConcatenator& _concatenator;
  QORPolyBodyOperandCells _gathered;  ///< the origins of the cells that have gone in this collapse
};

QORPolyBodyNaryObserverConcatenator* GetConcatenator(const QORPolyBodySmallCellRemoval::Observer* observer) {
  return observer ? observer->GetConcatenator() : nullptr;
}

/// Faces that are parts of a mesh get new numbers, of which the records have to hear.
HRESULT MakeEditable(QORPolyBody& body, QORPolyBodyNaryObserverConcatenator* records,
                     Poly::SubstitutedFaces& substituted) {
  for (QORPolyFace* const face : body.GetFaces()) {
    if (!records || !QORPolySubMesh::Cast(face->GetSurface())) continue;
    std::vector<int> formerVertices, formerTriangles;
    const HRESULT result = Poly::CompactFace(body, *face, &formerVertices, &formerTriangles);
    if (FAILED(result)) return result;
    records->ReactToCompactFace(*face, formerVertices, formerTriangles);
    substituted.push_back(face->GetTag());
  }
  return Poly::SubstituteWithEditableGeometry(body, &substituted);
}

/// Infinite for an edge without curve.
double LengthOf(const QORPolyEdge& edge) {
  double length = std::numeric_limits<double>::infinity();
  if (Poly::GetCurve(&edge)) Poly::GetLength(edge, length);
  return length;
}

bool HasInnerVertex(const QORIPolyCurve& curve) {
  const int second = curve.GetNextVertex(curve.GetFirstVertex());
  return second && second != curve.GetLastVertex();
}

bool BordersVolume(const QORPolyEdge& edge) {
  return std::ranges::any_of(edge.GetUses(), [](const QORPolyEdge::Use& use) {
    return use.face && !use.face->GetVolumeUses().empty();
  });
}

/// Whether another edge has an end at both of its vertices.
bool HasTwin(const QORPolyEdge& edge) {
  const QORPolyVertex* const end = edge.GetEndVertex();
  if (!edge.GetStartVertex() || !end) return false;
  return std::ranges::any_of(edge.GetStartVertex()->GetEdges(), [&](const QORPolyEdge* other) {
    return other != &edge && (other->GetStartVertex() == end || other->GetEndVertex() == end);
  });
}

/// Whether the walk along the first orbit of one of its faces passes the edge twice.
bool IsMetTwice(const QORPolyEdge& edge) {
  for (QORPolyEdgeFaceIterator faces(&edge); !faces.End(); ++faces) {
    const QORPolyFace* const face = faces.GetFace();
    const auto* const line = QORIPolySurfaceVertexLine::Cast(Poly::GetCurve(&edge, face));
    const bool isOnOneSide = std::ranges::count(edge.GetUses(), face, &QORPolyEdge::Use::face) == 1 &&
                             (!line || Poly::GetRelativeOrientation(*line) != 0);
    if (isOnOneSide) continue;  // spares the walk, which takes the whole border of the face
    int count = 0;
    for (QORPolyFaceOrbitEdgeIterator border(face); !border.End() && border.GetOrbit() == 1; ++border)
      count += border.GetEdge() == &edge;
    if (count == 2) return true;
  }
  return false;
}

/// The vertex that lies farthest from the first one; 0 when all lie on it.
int FindFarthestVertex(const QORIPolyCurve& curve) {
  QORMathPoint first, position;
  curve.GetVertexPosition(curve.GetFirstVertex(), first);
  int farthest = 0;
  double largestSquare = 0;
  for (const int vertex : QORPolyCurveVertexIterator(curve)) {
    curve.GetVertexPosition(vertex, position);
    if (first.SquareDistanceTo(position) <= largestSquare) continue;
    largestSquare = first.SquareDistanceTo(position);
    farthest = vertex;
  }
  return farthest;
}

}  // namespace

/// One run over one body, with the edges that wait for their turn.
class QORPolyBodySmallCellRemoval::Pass final : private EndsWatcher {
 public:
  Pass(const QORPolyBodySmallCellRemoval& owner, QORPolyBody& body, Observer* observer)
      : EndsWatcher(body),
        _body(body),
        _observer(observer),
        _length(owner._tolerance.GetResolution()),
        _takesVolumes(GetZULLevel(owner._configuration, "GetOverlayLevel") >= LevelOfVolumes) {}

  /// Returns the shortest edge of the body that can be collapsed, or null; the others become the candidates.
  QORPolyEdge* FindSmallestEdgeCandidate(const QORPolyBody& body) {
    _candidates.RemoveAll();
    QORPolyEdge* smallest = nullptr;
    double least = 0;
    for (QORPolyEdge* edge : body.GetEdges()) {
      const double length = LengthOf(*edge);
      if (!(length <= _length) || !IsValidCollapse(*edge)) continue;
      if (smallest && length >= least) {
        _candidates.Insert(edge, length);
        continue;
      }
      if (smallest) _candidates.Insert(smallest, least);
      smallest = edge;
      least = length;
    }
    return smallest;
  }

  /// Collapses that edge, then the candidates.
  HRESULT ProcessNativeAndEditableBody(QORPolyEdge* edge) {
    HRESULT result = S_FALSE;
    for (; edge && SUCCEEDED(result); edge = FindSmallestEdgeCandidate())
      if (IsValidCollapse(*edge)) result = CollapseEdge(*edge);
    return result;
  }

 private:
  /// Takes the shortest candidate out of the set; null when none is short enough any more.
  QORPolyEdge* FindSmallestEdgeCandidate() {
    QORPolyEdge* smallest = nullptr;
    double least = 0;
    for (unsigned k = 0; k < _candidates.Size(); ++k)
      if (const double length = _candidates.GetValue(k); length <= _length && (!smallest || length < least)) {
        smallest = _candidates.GetKey(k);
        least = length;
      }
    if (smallest) _candidates.Remove(smallest);
    return smallest;
  }

  bool IsValidCollapse(const QORPolyEdge& edge) const {
    if (!_takesVolumes && BordersVolume(edge)) return false;
    // A loop would fold onto itself before it is gone.
    const bool hasNoVertices = !edge.GetStartVertex() && !edge.GetEndVertex();
    if (edge.GetStartVertex() == edge.GetEndVertex() && (hasNoVertices || Poly::GetAdjacentFace(&edge)))
      return false;
    return !HasTwin(edge) && !IsMetTwice(edge);
  }

  HRESULT CollapseEdge(QORPolyEdge& edge) {
    const QORPolyVertex *const start = edge.GetStartVertex(), *const end = edge.GetEndVertex();
    const bool startIsWeaker = start && end && Poly::GetValence(start) < Poly::GetValence(end);
    if (!Poly::GetCurve(&edge)) return E_FAIL;

    Remember(&edge);
    if (_observer) _observer->PrepareToCollapse(edge);
    const HRESULT result = MergeBars(edge, startIsWeaker);
    if (_observer) _observer->ReactToCollapse();
    if (FAILED(result) || !GetSurvivor()) return result;
    for (QORPolyEdge* const changed : GetSurvivor()->GetEdges())
      if (double* const length = _candidates.Find(changed)) *length = LengthOf(*changed);
    return OpenLoops(*GetSurvivor());
  }

  /// Merges the bars of the edge one after the other, the last one into the end of its curve if so wanted. A
  /// merge can also take faces away, and with them the edge or the curve that it had there.
  HRESULT MergeBars(QORPolyEdge& edge, bool keepsEnd) {
    _merged = &edge;
    for (bool isLast = false; _merged && !isLast;) {
      const QORIPolyCurve* const curve = Poly::GetCurve(_merged);
      if (!curve) return E_FAIL;
      isLast = !HasInnerVertex(*curve);
      const int kept = isLast && keepsEnd ? curve->GetLastVertex() : curve->GetFirstVertex();
      if (const HRESULT result = Poly::MergeCurveVertices(_body, _merged, kept); FAILED(result))
        return result;
    }
    return S_OK;
  }

  /// Cuts each edge that leaves the vertex and comes back to it; what is short becomes a candidate.
  HRESULT OpenLoops(const QORPolyVertex& vertex) {
    std::vector<QORPolyEdge*> loops;
    for (QORPolyVertexEdgeIterator edges(&vertex); !edges.End(); ++edges)
      if (edges.GetEdge()->GetStartVertex() == edges.GetEdge()->GetEndVertex())
        loops.push_back(edges.GetEdge());
    for (QORPolyEdge* const loop : loops) {
      QORPolyEdge *first = loop, *second = nullptr;
      if (const QORIPolyCurve* const curve = Poly::GetCurve(loop); curve && HasInnerVertex(*curve)) {
        const int farthest = FindFarthestVertex(*curve);
        const HRESULT result = farthest ? Poly::SplitEdge(_body, loop, farthest, first, second) : E_FAIL;
        if (FAILED(result)) return result;
        if (auto* const records = GetConcatenator(_observer)) records->ReactToSplitEdge(*first, *second);
      }
      for (QORPolyEdge* const half : {first, second})
        if (half && (LengthOf(*half) <= _length || _candidates.Contains(half)))
          _candidates.Update(half, LengthOf(*half));
    }
    return S_OK;
  }

  void PrepareToDeleteEdge(QORPolyBody&, QORPolyEdge& edge) override {
    _candidates.Remove(&edge);
    if (_merged == &edge) _merged = nullptr;
  }

  QORPolyBody& _body;
  Observer* const _observer;
  const double _length;  ///< of the longest edge that goes
  const bool _takesVolumes;
  Poly::Map<QORPolyEdge*, double> _candidates;  ///< with their lengths
  QORPolyEdge* _merged = nullptr;               ///< whose bars are merged, until it is deleted
};

std::unique_ptr<QORPolyBodySmallCellRemoval::Observer> QORPolyBodySmallCellRemoval::New(
    QORPolyBody& body, QORPolyBodyNaryObserverConcatenator& concatenator) {
  return std::make_unique<FiliationKeeper>(body, concatenator);
}

HRESULT QORPolyBodySmallCellRemoval::Run(QORPolyBody& body, Observer* observer) {
  if (!body.GetAttributes()) return S_FALSE;
  Pass pass(*this, body, observer);
  QORPolyEdge* edge = pass.FindSmallestEdgeCandidate(body);
  if (!edge) return S_FALSE;

  Poly::SubstitutedFaces substituted;
  HRESULT result = MakeEditable(body, GetConcatenator(observer), substituted);
  while (edge && SUCCEEDED(result)) {
    result = pass.ProcessNativeAndEditableBody(edge);
    edge = pass.FindSmallestEdgeCandidate(body);
  }
  return FirstFailure(result, Poly::SubstituteWithNonEditableGeometry(body, substituted));
}
