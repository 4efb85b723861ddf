#include "PolyOverlayTriangleChart.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"

namespace PolyOverlay {
namespace {

constexpr double CornerPlaces[3][2] = {{0, 0}, {1, 0}, {0, 1}};

HRESULT AddOrientedBar(QORPolyPolygon2D& polygon, QORPolyVertex2D* start, QORPolyVertex2D* end, int,
                       QORPolyBar2D*& bar) {
  return polygon.AddBar(start, end, bar);
}

HRESULT AddOrientedBar(QORPolyPolygonWNBuilder2D& builder, QORPolyVertex2D* start, QORPolyVertex2D* end,
                       int orientation, QORPolyBar2D*& bar) {
  return builder.AddBar(start, end, orientation, bar);
}

template <class Target>
class ChartDrawer {
 public:
  ChartDrawer(const QORPolyOverlayTriangle* triangle, Target& target, bool consecutivePiecesOnly,
              BarOrientationMap* orientations, TipVertexMap& vertices)
      : _triangle(triangle),
        _target(target),
        _consecutivePiecesOnly(consecutivePiecesOnly),
        _orientations(orientations),
        _vertices(vertices) {}

  HRESULT Run() {
    HRESULT code = S_OK;
    for (int corner = 0; corner < 3 && SUCCEEDED(code); ++corner)
      code = AddVertex(FindTriangleTip(_triangle, corner), {CornerPlaces[corner][0], CornerPlaces[corner][1]},
                       _corners[corner]);
    for (int side = 0; side < 3 && SUCCEEDED(code); ++side) code = AddTipsOfSide(side);
    if (SUCCEEDED(code)) code = AddTipsInside();
    for (int side = 0; side < 3 && SUCCEEDED(code); ++side) code = AddBarsOfSide(side);
    if (SUCCEEDED(code)) code = AddBarsInside();
    if (SUCCEEDED(code) && IsTriangleOneSided(_triangle) && !IsTriangleForced(_triangle))
      code = LinkContactMates();
    return code;
  }

 private:
  /// The vertices on a side have consecutive numbers, in the order of the side's bar.
  struct Side {
    QORPolyOverlayBar* bar = nullptr;
    int orientation = 0;
    int firstVertex = 0;
    int nbVertices = 0;
  };

  static QORPolyOverlayTip* GetImplicitMate(const QORPolyCopoint* place) {
    QORPolyOverlayTip* tip = place->GetMate()->support->AsTip();
    return tip && tip->IsImplicit() ? tip : nullptr;
  }

  HRESULT AddVertex(QORPolyOverlayTip* tip, const QORMathPoint2D& place, QORPolyVertex2D*& vertex) {
    if (!tip || tip->cellPoint) return E_FAIL;
    if (const HRESULT code = _target.AddVertex(place, vertex); FAILED(code)) return code;
    Poly::SetAttribute(vertex, tip);
    return _vertices.Insert(tip, vertex) == S_OK ? S_OK : E_FAIL;
  }

  HRESULT AddTipsOfSide(int number) {
    Side& side = _sides[number];
    side.bar = FindTriangleBarAndOrientation(_triangle, number, side.orientation);
    if (!side.bar) return S_OK;
    if (side.orientation == 0) return E_FAIL;
    for (const QORPolyCopoint* place : side.bar->Points()) {
      double weights[3];
      PlaceBarParametersOnTriangleSide(place, number, side.orientation, weights);
      QORPolyVertex2D* vertex = nullptr;
      if (const HRESULT code = AddVertex(GetImplicitMate(place), {weights[1], weights[2]}, vertex);
          FAILED(code))
        return code;
      if (side.nbVertices++ == 0) side.firstVertex = vertex->index;
    }
    return S_OK;
  }

  HRESULT AddTipsInside() {
    for (const QORPolyCopoint* place : _triangle->Points()) {
      QORPolyOverlayTip* tip = GetImplicitMate(place);
      if (!tip) return E_FAIL;
      if (!(place->known & QORPolyCopoint::WeightsKnown)) continue;
      QORPolyVertex2D* vertex = nullptr;
      if (const HRESULT code = AddVertex(tip, {place->weight[1], place->weight[2]}, vertex); FAILED(code))
        return code;
    }
    return S_OK;
  }

  QORPolyVertex2D* FindVertex(const QORPolyOverlayTip* tip) const {
    QORPolyVertex2D* const* vertex = _vertices.Find(tip);
    return vertex ? *vertex : nullptr;
  }

  HRESULT AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, QORPolyOverlayBar* attribute,
                 int orientation) {
    if (!start || !end) return E_FAIL;
    QORPolyBar2D* bar = nullptr;
    if (const HRESULT code = AddOrientedBar(_target, start, end, orientation, bar); FAILED(code)) return code;
    Poly::SetAttribute(bar, attribute);
    return _orientations ? _orientations->Insert(bar, orientation) : S_OK;
  }

  HRESULT AddBar(QORPolyOverlayBar* bar, int orientation) {
    return AddBar(FindVertex(bar->FindTip(0)), FindVertex(bar->FindTip(1)), bar, orientation);
  }

  /// The place of a tip among those of a side, from 0 at the first end of its bar; -1 when it is not there.
  int GetRank(const Side& side, const QORPolyOverlayTip* tip) const {
    if (tip == side.bar->FindTip(0)) return 0;
    if (tip == side.bar->FindTip(1)) return side.nbVertices + 1;
    const QORPolyVertex2D* vertex = FindVertex(tip);
    const int rank = vertex ? vertex->index - side.firstVertex + 1 : -1;
    return 1 <= rank && rank <= side.nbVertices ? rank : -1;
  }

  HRESULT AddBarsOfSide(int number) {
    const Side& side = _sides[number];
    if (!side.bar) return AddBar(_corners[number], _corners[(number + 1) % 3], nullptr, 1);
    if (!HasImplicitCounterpart(side.bar)) return AddBar(side.bar, side.orientation);
    for (const QORPolyCosegment* stretch : side.bar->Segments()) {
      QORPolyOverlayBar* piece = stretch->GetMate()->support->AsBar();
      if (!piece || !piece->IsImplicit() || !stretch->GetSegment()->IsExplicitLink()) continue;
      const int from = GetRank(side, piece->FindTip(0)), to = GetRank(side, piece->FindTip(1));
      if (from < 0 || to < 0) return E_FAIL;
      if (_consecutivePiecesOnly && std::abs(to - from) != 1) continue;
      if (const HRESULT code = AddBar(piece, from < to ? side.orientation : -side.orientation); FAILED(code))
        return code;
    }
    return S_OK;
  }

  HRESULT AddBarsInside() {
    for (const QORPolyCosegment* stretch : _triangle->Segments()) {
      QORPolyOverlayBar* bar = stretch->GetMate()->support->AsBar();
      if (!bar || !bar->IsImplicit()) return E_FAIL;
      if (const HRESULT code = AddBar(bar, 0); FAILED(code)) return code;
    }
    return S_OK;
  }

  /// In a flat triangle the tips on the long side coincide with those on the short ones. A bar between each
  /// two keeps the pieces from reaching past them.
  HRESULT LinkContactMates() {
    std::vector<const QORPolyOverlayTip*> tips;
    for (unsigned i = std::size(_corners); i < _vertices.Size(); ++i) tips.push_back(_vertices.GetKey(i));
    std::sort(tips.begin(), tips.end(), ElementLess);
    for (const QORPolyOverlayTip* tip : tips) {
      QORPolyVertex2D* mate = nullptr;
      for (const QORPolyCopoint* place : tip->Points()) {
        const QORPolyOverlayTip* other = place->GetMate()->support->AsTip();
        QORPolyVertex2D* vertex = other && other != tip && other->IsImplicit() ? FindVertex(other) : nullptr;
        if (!vertex) continue;
        if (mate) return E_FAIL;
        mate = vertex;
      }
      if (!mate || QORPolyPolygonTools2D::GetBar(FindVertex(tip), mate)) continue;
      if (const HRESULT code = AddBar(FindVertex(tip), mate, nullptr, 0); FAILED(code)) return code;
    }
    return S_OK;
  }

  const QORPolyOverlayTriangle* _triangle;
  Target& _target;
  bool _consecutivePiecesOnly;
  BarOrientationMap* _orientations;
  TipVertexMap& _vertices;
  QORPolyVertex2D* _corners[3] = {};
  Side _sides[3];
};

/// Notes whether anybody edits the vertices or bars of a polygon.
class FrozenPolygonObserver : public QORPolyPolygonObserver2D {
 public:
  HRESULT GetResult() const { return _result; }

  HRESULT ReactToAddVertex(QORPolyVertex2D*) override { return NoteEdit(); }
  HRESULT PrepareToRemoveVertex(QORPolyVertex2D*) override { return NoteEdit(); }
  HRESULT ReactToAddBar(QORPolyBar2D*) override { return NoteEdit(); }
  HRESULT PrepareToRemoveBar(QORPolyBar2D*) override { return NoteEdit(); }
  HRESULT PrepareToMergeVertices(QORPolyVertex2D*, QORPolyVertex2D*) override { return NoteEdit(); }
  HRESULT PrepareToMergeBars(QORPolyBar2D*, QORPolyBar2D*) override { return NoteEdit(); }
  HRESULT ReactToSplitBar(QORPolyBar2D*, QORPolyVertex2D*, QORPolyBar2D*) override { return NoteEdit(); }

 private:
  HRESULT NoteEdit() {
    _result = E_FAIL;
    return S_OK;
  }

  HRESULT _result = S_OK;
};

/// Keeps every face, and counts those around which the outline winds once and the others.
class UnitFaceCountRule : public QORPolyPolygonWNBuilder2D::WindingRule {
 public:
  using WindingRule::Keep;
  bool Keep(const QORPolyFace2D*, int winding) const override {
    ++(winding == 1 ? _nbUnitFaces : _nbOtherFaces);
    return true;
  }
  bool HasOnlyUnitFaces() const { return _nbUnitFaces > 0 && _nbOtherFaces == 0; }

 private:
  mutable int _nbUnitFaces = 0, _nbOtherFaces = 0;
};

}  // namespace

template <class Target>
HRESULT BuildTriangleSimplePolygon(const QORPolyOverlayTriangle* triangle, Target& target,
                                   bool consecutivePiecesOnly, BarOrientationMap* orientations,
                                   TipVertexMap* vertices) {
  TipVertexMap ownVertices;
  if (vertices) vertices->RemoveAll();
  return ChartDrawer<Target>(triangle, target, consecutivePiecesOnly, orientations,
                             vertices ? *vertices : ownVertices)
      .Run();
}

template HRESULT BuildTriangleSimplePolygon(const QORPolyOverlayTriangle*, QORPolyPolygon2D&, bool,
                                            BarOrientationMap*, TipVertexMap*);
template HRESULT BuildTriangleSimplePolygon(const QORPolyOverlayTriangle*, QORPolyPolygonWNBuilder2D&, bool,
                                            BarOrientationMap*, TipVertexMap*);

HRESULT BuildCheckedTrianglePolygon(const QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangle* triangle,
                                    std::unique_ptr<QORPolyPolygon2D>& polygon) {
  if (polygon)
    polygon->Clear();
  else
    polygon = std::make_unique<QORPolyPolygon2D>();
  QORPolyPolygonWNBuilder2D builder(*overlay.GetArithmetic(), *polygon);
  if (const HRESULT code = BuildTriangleSimplePolygon(triangle, builder, true, nullptr, nullptr);
      FAILED(code))
    return code;

  FrozenPolygonObserver observer;
  const UnitFaceCountRule rule;
  polygon->RegisterObserver(&observer);
  const HRESULT code = builder.Run(rule);
  polygon->UnregisterObserver(&observer);
  return rule.HasOnlyUnitFaces() ? FirstFailure(code, observer.GetResult()) : E_FAIL;
}

QORPolyOverlayBar* FindCommonSide(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayTip* a,
                                  const QORPolyOverlayTip* b) {
  QORPolyOverlayElement *underA = GetExplicitElement(a), *underB = GetExplicitElement(b);
  if (!underA || !underB || underA->IsTriangle() || underB->IsTriangle()) return nullptr;
  if (underB->IsBar()) std::swap(underA, underB);
  if (QORPolyOverlayBar* bar = underA->AsBar())
    return underB == bar || underB == bar->FindTip(0) || underB == bar->FindTip(1) ? bar : nullptr;
  for (int side = 0; side < 3; ++side)
    if (QORPolyOverlayBar* bar = FindTriangleBar(triangle, side);
        bar && IsSubElementOf(a, bar) && IsSubElementOf(b, bar))
      return bar;
  return nullptr;
}

}  // namespace PolyOverlay
