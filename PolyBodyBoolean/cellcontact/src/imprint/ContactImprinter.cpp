/*
 * Cuts the borders of contacts into the meshes of the bodies and records which mesh edges they
 * became. Run puts each contact point on a tip, removes the implicit elements that no contact
 * needs, merges tips that are too close, and joins the rest with bars before the faces are
 * triangulated. The set of kept tips and the map of replacements tie these steps together, so
 * their order matters. Contact points and borders are turned into plain places and positions
 * before the triangulation, which the tips do not survive. SetWNInfoFromInput stands apart and
 * stores winding numbers and volume numbers taken from the input faces.
 */
#include "ContactImprinter.h"

#include <algorithm>
#include <limits>
#include <map>
#include <tuple>

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayWholeFaces.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyVertexKDTree.h"

namespace PolyOverlay::CellContact {

namespace {

/// Puts a place inside a triangle on a tip.
HRESULT CreateTip(QORPolyBodyOverlay& overlay, ContactPoint& point) {
  // Without a tip, the triangle is the only thing that tells where the point lies.
  if (!point.Triangle) return E_FAIL;
  // The weights add up to 1: U = 0.25 and V = 0.5 leave 0.25 for the first corner.
  const double weights[3] = {1 - point.U - point.V, point.U, point.V};
  QORPolyOverlayPoint* link = nullptr;
  const HRESULT code =
      overlay.AddTip(QORPolyOverlayTip(point.Triangle->cell, point.GetPosition()), point.Tip);
  // Success without a tip counts as a failure too, since the callers use the tip at once.
  if (FAILED(code) || !point.Tip) return FirstFailure(code, E_FAIL);
  // The link is explicit so that Run keeps it when it removes the points that are neither explicit
  // nor permanent.
  return AddPointOnElement(overlay, point.Tip, point.Triangle, /*isExplicitLink=*/true, weights, link);
}

/// Calls `visit` for the tip and for those that a point joins to it.
template <class Visitor>
void VisitWithMates(QORPolyOverlayTip* tip, const Visitor& visit) {
  visit(tip);
  for (const QORPolyCopoint* const side : tip->Points())
    if (QORPolyOverlayTip* const mate = side->GetMate()->support->AsTip()) visit(mate);
}

/// Returns the neighbour of a vertex that comes next on the straight way to another one; 0 when there is
/// none.
int GetNextVertexTowards(const QORPolyOverlayFace& face, int vertex, int goal) {
  // Compared with a squared sine, so the ways may differ by an angle whose sine is about 1e-9.
  constexpr double SquareSlack = 1e-18;  // of the sine of the angle between both ways
  QORMathPoint from, to, position;
  face.mesh->GetVertexPosition(vertex, from);
  face.mesh->GetVertexPosition(goal, to);
  QORRawCollint triangles;
  face.mesh->GetTriangleNeighborsOfVertex(vertex, triangles);
  int next = 0;
  double least = std::numeric_limits<double>::max();
  for (const int triangle : triangles) {
    int corners[3];
    face.mesh->GetTriangle(triangle, corners);
    for (const int corner : corners) {
      if (corner == vertex) continue;
      // A direct neighbour ends the search without a test of direction.
      if (corner == goal) return goal;
      face.mesh->GetVertexPosition(corner, position);
      const QORMathVector way = position - from, whole = to - from;
      const double length = way * whole;
      // A candidate must lie ahead, be nearer than the best so far, and be in line. For a way of
      // (4, 0, 0), the neighbours at (1, 0, 0), (-1, 0, 0) and (1, 1, 0) give the products 4, -4
      // and 4: the second lies behind, the third fails the cross product test, and the first is
      // taken.
      if (length > 0 && length < least &&
          (way ^ whole).SquareNorm() <= SquareSlack * way.SquareNorm() * whole.SquareNorm()) {
        least = length;
        next = corner;
      }
    }
  }
  return next;
}

}  // namespace

// Carries out the whole imprint. The steps depend on each other's results and cannot be swapped;
// the first failure is returned.
HRESULT ContactImprinter::Run() {
  HRESULT code = KeepPoints();
  if (SUCCEEDED(code)) code = RemoveOtherElements();
  if (FAILED(code)) return code;
  // From here on the bodies are cut one by one: nothing ties them but what is permanent.
  for (QORPolyOverlayPoint* const point : _overlay.Points().ToVector())
    if (!point->IsExplicitLink() && !point->IsPermanent()) _overlay.RemovePoint(point);

  // Bars come before triangles: a tip merged here is no longer kept, so an implicit one is not
  // offered to the triangles as a target.
  for (QORPolyOverlayBar* const bar : _overlay.Bars().ToVector()) MergeTipsOnBar(bar);
  for (QORPolyOverlayTriangle* const triangle : _overlay.Triangles().ToVector())
    if (triangle->points)
      if (code = MergeTipsInTriangle(triangle); FAILED(code)) return code;
  // Contacts have to let go of merged tips before the next removal deletes these.
  for (auto& [pair, entry] : _contacts)
    for (OverlapContactGeo& side : entry.Sides)
      for (ContactPoint& point : side.Points) point.Tip = GetReplacement(point.Tip);
  code = RemoveOtherElements();

  for (const auto& [pair, entry] : _contacts)
    for (const int side : {0, 1})
      if (SUCCEEDED(code)) code = AddBars(entry.Sides[side], pair.Cells[side]);
  // Between the bars, which still need the tips, and the triangulation, which ends them. It runs
  // after a failure as well.
  FixPoints();
  if (SUCCEEDED(code)) code = Triangulate();
  return FAILED(code) ? code : FindBorderBars();
}

/// The tips do not outlive the triangulation.
void ContactImprinter::FixPoints() {
  for (auto& [pair, entry] : _contacts)
    for (const int side : {0, 1}) {
      std::vector<QORPolyCellPoint>& places = entry.Places[side];
      places.clear();
      for (ContactPoint& point : entry.Sides[side].Points) {
        // Read before the reset below clears the point. The places keep the order of the points,
        // so the indices of curves fit both.
        places.push_back(point.GetCellPoint());
        point.Reset();
      }
    }
}

HRESULT ContactImprinter::KeepPoints() {
  for (auto& [pair, entry] : _contacts)
    for (OverlapContactGeo& side : entry.Sides)
      for (ContactPoint& point : side.Points) {
        if (!point.Tip)
          if (const HRESULT code = CreateTip(_overlay, point); FAILED(code)) return code;
        // Mates are kept as well, so the tips that a point joins to this one survive the removal.
        VisitWithMates(point.Tip, [&](const QORPolyOverlayTip* tip) { _kept.Set(tip); });
      }
  return S_OK;
}

/// Removes what is not in the meshes and belongs to no contact.
HRESULT ContactImprinter::RemoveOtherElements() {
  HRESULT code = S_OK;
  const auto removeFrom = [&](const auto& elements) {
    // Works on a copy of the list, as removing changes the original. One removal may take other
    // elements with it, hence the test for live ones.
    for (auto* const element : elements)
      if (SUCCEEDED(code) && element->IsLive() && element->IsImplicit() && !_kept.Has(element))
        code = _overlay.RemoveElement(element);
  };
  // From triangles down to tips, so that an element goes before those it is built on.
  removeFrom(_overlay.Triangles().ToVector());
  removeFrom(_overlay.Bars().ToVector());
  removeFrom(_overlay.Tips().ToVector());
  return code;
}

// Unmarks the tip and its mates, which lets the next removal take the implicit ones, and notes
// which tip stands in for it.
void ContactImprinter::MergeTip(QORPolyOverlayTip* tip, QORPolyOverlayTip* into) {
  VisitWithMates(tip, [&](const QORPolyOverlayTip* merged) { _kept.Reset(merged); });
  _replacements.Update(tip, into);
}

// Walks along the bar and merges each tip that is too near to the last one left standing, or else
// to the end. With a distance of 1 on a bar from 0 to 10, tips at 0.5, 3, 3.4 and 9.6 go to the
// start, stay, go to 3 and go to the end. Relies on the points coming in their order on the bar.
void ContactImprinter::MergeTipsOnBar(QORPolyOverlayBar* bar) {
  if (!bar->points) return;
  const auto isNear = [this](const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
    return a->position.SquareDistanceTo(b->position) < _squareDistanceOnBars;
  };
  QORPolyOverlayTip *last = bar->GetTip(0), *const end = bar->GetTip(1);
  // When even the ends are this close, all inner tips go to the first one, as `last` then never
  // moves.
  const bool isShort = isNear(last, end);
  for (const QORPolyCopoint* const place : bar->Points()) {
    QORPolyOverlayTip* const tip = place->GetMate()->support->AsTip();
    if (!tip) continue;
    if (isShort || isNear(last, tip))
      MergeTip(tip, last);
    else if (isNear(end, tip))
      MergeTip(tip, end);
    else
      last = tip;
  }
}

// Merges the tips inside a triangle into its corners, into tips left on its bars, or into each
// other.
HRESULT ContactImprinter::MergeTipsInTriangle(QORPolyOverlayTriangle* triangle) {
  KeySet<QORPolyOverlayTip*> around;
  for (int k = 0; k < 3; ++k) {
    // Corners are targets in any case; tips on the bars only when they belong to the mesh or were
    // not merged away.
    around.Insert(GetOrCreateTriangleTip(triangle, k));
    for (const QORPolyCopoint* const place : GetOrCreateTriangleBar(triangle, k)->Points())
      if (QORPolyOverlayTip* const tip = place->GetMate()->support->AsTip();
          tip && (!tip->IsImplicit() || _kept.Has(tip)))
        around.Insert(tip);
  }
  QORPolyVertexKDTree<QORPolyOverlayTip*> tree([](QORPolyOverlayTip* const& tip, QORMathPoint& position) {
    position = tip->position;
    return S_OK;
  });
  if (const HRESULT code = tree.Build(around); FAILED(code)) return code;
  std::vector<std::pair<QORPolyOverlayTip*, double>> found;
  for (const QORPolyCopoint* const place : triangle->Points()) {
    QORPolyOverlayTip* const tip = place->GetMate()->support->AsTip();
    if (!tip) continue;
    found.clear();
    HRESULT code = tree.FindInRadius(tip->position, _distanceInTriangles, found);
    // With nothing near, the tip stays and becomes a target for those that follow.
    if (SUCCEEDED(code) && found.empty()) code = tree.Insert(tip);
    if (FAILED(code)) return code;
    // The nearest target wins, and at equal distance the one with the lower id, which keeps the
    // result repeatable.
    if (!found.empty())
      MergeTip(tip, std::ranges::min_element(found, {}, [](const auto& near) {
                      return std::pair(near.second, near.first->id);
                    })->first);
  }
  return S_OK;
}

// Follows the replacements to the end: with a to b and b to c, a gives c. A tip without an entry
// is returned as it is. The number of entries limits the steps, so the loop ends even on a circle.
QORPolyOverlayTip* ContactImprinter::GetReplacement(QORPolyOverlayTip* tip) const {
  for (unsigned nbSteps = 0; nbSteps < _replacements.Size(); ++nbSteps) {
    QORPolyOverlayTip* const* const next = _replacements.Find(tip);
    if (!next || *next == tip) break;
    tip = *next;
  }
  return tip;
}

HRESULT ContactImprinter::AddBars(const OverlapContactGeo& side, QORPolyOverlayCell* cell) {
  const auto addBars = [&](const QORPolyBodyCellContact::CurveGeo& curve) {
    const std::vector<int>& points = curve.Indices;
    // A closed curve starts at 0 to join its last point to the first: 4, 7, 9 give 9-4, 4-7 and
    // 7-9, while an open one gives just the last two.
    for (std::size_t i = curve.Closed ? 0 : 1; i < points.size(); ++i) {
      QORPolyOverlayTip* const a = side.Points[points[i == 0 ? points.size() - 1 : i - 1]].Tip;
      QORPolyOverlayTip* const b = side.Points[points[i]].Tip;
      QORPolyOverlayBar* bar = nullptr;
      // Merging can put neighbouring points on one tip, which leaves no segment to draw.
      if (a == b) continue;
      if (const HRESULT code = AddSegmentBetweenTips(_overlay, a, b, bar, cell, true); FAILED(code))
        return code;
      // Only borders on faces are looked up in the mesh later. They are noted by position, because
      // the tips will be gone by then.
      if (QORPolyOverlayFace* const face = cell->AsFace())
        _borders.push_back({face, {a->position, b->position}});
    }
    return S_OK;
  };
  HRESULT code = S_OK;
  for (const OverlapRegion& region : side.Overlaps)
    for (const auto& border : region.Borders) code = FirstFailure(code, addBars(border));
  for (const auto& curve : side.Curves) code = FirstFailure(code, addBars(curve));
  return code;
}

HRESULT ContactImprinter::Triangulate() {
  QORPolyOverlayTriangulatorN triangulator(_overlay, nullptr);
  triangulator.options.runPrePass = true;
  triangulator.options.transferMode = QORPolyOverlayTriangulatorN::NoTransfer;
  // Borders of several contacts on one face may overlap.
  triangulator.options.triangleContactMode = QORPolyOverlayTriangulatorN::IntersectionsWithCompletion;
  HRESULT code = triangulator.ProcessContacts(nullptr, nullptr, /*skipSubstitution=*/true);
  if (SUCCEEDED(code)) code = triangulator.Triangulate(nullptr, nullptr, nullptr);
  return FAILED(code) ? code : AddImplicitSegments(_overlay, FromTipPoints, /*allPoints=*/false);
}

// Follows a border from vertex to vertex, since the triangulation may have split it: from 5 to 9
// with 7 between them, it stores 5-7 and 7-9. A gap in the way is a failure.
HRESULT ContactImprinter::AddBorderBars(const QORPolyOverlayFace& face, int start, int end) {
  while (start != end) {
    const int next = GetNextVertexTowards(face, start, end);
    if (next == 0) return E_FAIL;
    _borderBars.Insert({&face, start, next});
    start = next;
  }
  return S_OK;
}

// Finds the vertices at the ends of each border again by position. The coordinates have to agree
// exactly, and an end that is not in the mesh is a failure.
HRESULT ContactImprinter::FindBorderBars() {
  // Brings the borders of a face together, so its vertex map is built only once.
  std::ranges::stable_sort(_borders, {}, [](const Border& border) { return border.face->id; });
  const QORPolyOverlayFace* current = nullptr;
  std::map<std::tuple<double, double, double>, int> vertices;
  const auto getKey = [](const QORMathPoint& p) { return std::tuple(p.x, p.y, p.z); };
  for (const Border& border : _borders) {
    if (std::exchange(current, border.face) != border.face) {
      vertices.clear();
      for (const int triangle : QORIPolyMeshTriangleIterator(*border.face->mesh)) {
        int corners[3];
        QORMathPoint positions[3];
        if (FAILED(GetTriangleVerticesAndPositions(border.face, triangle, corners, positions))) continue;
        // Triangles share vertices, and `emplace` keeps the first one found at a position.
        for (int k = 0; k < 3; ++k) vertices.emplace(getKey(positions[k]), corners[k]);
      }
    }
    const auto start = vertices.find(getKey(border.ends[0])), end = vertices.find(getKey(border.ends[1]));
    if (start == vertices.end() || end == vertices.end()) return E_FAIL;
    if (const HRESULT code = AddBorderBars(*border.face, start->second, end->second); FAILED(code))
      return code;
  }
  return S_OK;
}

// Derives the winding numbers of each face from the volumes that use it, and stores them for its
// triangles or for the face as a whole.
HRESULT SetWNInfoFromInput(QORPolyBodyOverlay& overlay) {
  Poly::Map<const QORPolyVolume*, int> numbers;  // The space around has the number 1.
  for (QORPolyOverlayFace* const face : CollectFaceCells(overlay)) {
    const QORPolyVolume* volumes[2] = {};  // at the back, to which the normal points, and in front
    for (const QORPolyFace::VolumeUse& use : face->GetPolyFace()->GetVolumeUses()) {
      // An orientation of 0 puts the volume on both sides of the face.
      if (use.orientation <= 0) volumes[0] = use.volume;
      if (use.orientation >= 0) volumes[1] = use.volume;
    }
    int ids[2];
    for (const int side : {0, 1}) {
      ids[side] = 1;
      if (!volumes[side]) continue;
      // The size is read before the insertion, so the first volume gets 2 and the next one 3. The
      // number is then read back from the map, which also serves volumes met before.
      numbers.Insert(volumes[side], static_cast<int>(numbers.Size()) + 2);
      numbers.Locate(volumes[side], ids[side]);
    }
    const int back = volumes[0] != nullptr, front = volumes[1] != nullptr, operand = face->operand->index;
    const HRESULT code = ForEachTriangleOrWhole(face, [&](QORPolyOverlayFace*, int triangle) {
      // The jump is the change along the normal. With a volume only at the back it is 0 - 1 = -1
      // and the number at the back is 1; between two volumes it is 0.
      StoreJump(face, triangle, operand, front - back);
      StoreBackWN(face, triangle, operand, back, /*replace=*/true);
      StoreSideVolumes(face, triangle, ids[0], ids[1]);
      return S_OK;
    });
    if (FAILED(code)) return code;
  }
  return S_OK;
}

}  // namespace PolyOverlay::CellContact
