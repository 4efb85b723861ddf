/*
 * Lifts a curve of bars off the skin by moving the fan of triangles on its two sides. BuildFan
 * walks the curve and fills _stations with the triangles of both sides around each tip, and _ends
 * with the way the wedge finishes at either end. InflateFan needs these stations: it adds moved
 * vertices, one for each station and face, to _copies, writes child triangles on them and sets the
 * first winding number of the old triangles to 0. At an end where the wedge does not close, one
 * further triangle on each side fills the gap between the old vertex and its copy.
 */
#include <algorithm>

#include "PolyHWOInflation.h"
#include "PolyOverlayChildWriter.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// A triangle with the references of its corners.
struct Corners {
  Corners(const QORPolyBodyOverlay& overlay, const Triangle& key) : face(overlay.GetFace(key.cellId)) {
    GetTriangleVertices(face, key.triangle, vertices.data());
    GetTrianglePermanentRefKeys(face, key.triangle, tips);
  }
  // Looks at the first two tips only and answers 2 for whatever is not among them, so callers have
  // to pass a real corner.
  int Find(const Tip& tip) const { return static_cast<int>(std::find(tips, tips + 2, tip) - tips); }
  // The three indices add up to 3, and the remainder keeps the result within 0 to 2. With p at 0
  // and q at 2 it is (6 - 2) % 3 = 1.
  Tip GetThird(const Tip& p, const Tip& q) const { return tips[(6 - Find(p) - Find(q)) % 3]; }

  QORPolyOverlayFace* face;
  std::array<int, 3> vertices;
  Tip tips[3];
};

}  // namespace

/// Steps around the tip, across the bar to `outer`, which becomes the far corner of the next triangle.
/// Returns false unless the skin has just one there.
bool NMCurveMFan::Turn(const Tip& tip, Triangle& triangle, Tip& outer) const {
  const Corners corners(_overlay, triangle);
  std::vector<Triangle> others;
  for (const OrientedTriangle& around :
       EdgeOrbit(corners.face, corners.vertices[corners.Find(tip)], corners.vertices[corners.Find(outer)]))
    if (around.GetKey() != triangle && IsInPlay(around.face, around.triangle) &&
        GetTriangleFirstWN(around.face, around.triangle, 0) != 0)
      others.push_back(around.GetKey());
  // With none the skin ends here, with several it branches. The triangle and the outer corner then
  // keep their values.
  if (others.size() != 1) return false;
  triangle = others[0];
  outer = Corners(_overlay, triangle).GetThird(tip, outer);
  return true;
}

/// Turns from the list's only triangle, away from its corner `from`, and appends triangles until one has the
/// corner `to`.
bool NMCurveMFan::TurnUntil(const Tip& tip, const Tip& from, const Tip& to,
                            std::vector<Triangle>& triangles) const {
  Triangle triangle = triangles.back();
  // The loop's increment appends the new triangle after the check. Coming back to the first
  // triangle means that the whole round was made without meeting `to`, and has to stop the loop.
  for (Tip outer = Corners(_overlay, triangle).GetThird(tip, from); outer != to;
       triangles.push_back(triangle))
    if (!Turn(tip, triangle, outer) || triangle == triangles.front()) return false;
  return true;
}

// The triangles a and b lie on either side of the bar from curve[0] to curve[1], so the curve
// needs at least two tips. Where a side cannot be followed past a tip, the fan ends there: with
// five tips and a failure at curve[2], the stations are curve[0], curve[1] and curve[2].
HRESULT NMCurveMFan::BuildFan(const std::vector<Tip>& curve, const Triangle& a, const Triangle& b) {
  _stations.assign(1, {curve[0], {}});
  std::array<Triangle, 2> last{a, b};
  std::size_t k = 1;
  for (; k + 1 < curve.size(); ++k) {
    Station station{curve[k], {{last[0]}, {last[1]}}};
    if (!TurnUntil(curve[k], curve[k - 1], curve[k + 1], station.sides[0]) ||
        !TurnUntil(curve[k], curve[k - 1], curve[k + 1], station.sides[1]))
      break;
    // These triangles lie on the bar to the next tip, so the next station starts with them and
    // they are listed at both.
    last = {station.sides[0].back(), station.sides[1].back()};
    _stations.push_back(std::move(station));
  }
  _stations.push_back({curve[k], {}});

  // A wedge closes around an end when its first side leads round to the second one there.
  const std::array<Triangle, 2> triangles[2] = {{a, b}, last};
  for (int end = 0; end < 2; ++end) {
    Station& station = end ? _stations.back() : _stations.front();
    const Tip& inner = _stations[end ? _stations.size() - 2 : 1].tip;
    std::vector<Triangle> round{triangles[end][0]};
    _ends[end].isOpen = !TurnUntil(station.tip, inner, inner, round) || round.back() != triangles[end][1];
    if (!_ends[end].isOpen) station.sides[0] = std::move(round);
  }
  // FinishEnd also looks at isOpen of the opposite end, so both ends have to be classified before
  // either is finished.
  const HRESULT code = FinishEnd(0, triangles[0]);
  return FAILED(code) ? code : FinishEnd(1, triangles[1]);
}

bool NMCurveMFan::IsMoved(const Tip& tip) const {
  return std::any_of(_stations.begin(), _stations.end(),
                     [&](const Station& station) { return station.tip == tip; });
}

HRESULT NMCurveMFan::FinishEnd(int end, const std::array<Triangle, 2>& triangles) {
  if (!_ends[end].isOpen) return S_OK;
  Station& station = end ? _stations.back() : _stations.front();
  const Tip& inner = _stations[end ? _stations.size() - 2 : 1].tip;
  const Tip& farEnd = (end ? _stations.front() : _stations.back()).tip;
  for (int side = 0; side < 2; ++side) {
    Triangle triangle = triangles[side];
    Tip& outer = _ends[end].outerCorner[side] = Corners(_overlay, triangle).GetThird(station.tip, inner);
    station.sides[side] = {triangle};
    // A bar to another tip of the fan moves as a whole, so the gap opens beyond it.
    while (IsMoved(outer) && (outer != farEnd || !_ends[1 - end].isOpen)) {
      if (!Turn(station.tip, triangle, outer) || triangle == triangles[side]) return E_FAIL;
      station.sides[side].push_back(triangle);
    }
  }
  return S_OK;
}

std::vector<Tip> NMCurveMFan::GetCorners() const {
  std::vector<Tip> tips;
  for (const Station& station : _stations)
    for (const std::vector<Triangle>& side : station.sides)
      for (const Triangle& triangle : side) {
        const Corners corners(_overlay, triangle);
        tips.insert(tips.end(), corners.tips, corners.tips + 3);
      }
  return tips;
}

// The sign of the winding number turns a normal and its size weights it. In a side of four
// triangles each counts a quarter.
QORMathPoint NMCurveMFan::ComputeInflatedPosition(const Station& station, double distance) const {
  QORMathVector direction;
  for (const std::vector<Triangle>& side : station.sides)
    for (const Triangle& triangle : side) {
      const QORPolyOverlayFace* const face = _overlay.GetFace(triangle.cellId);
      QORMathVector normal;
      ComputeFaceTriangleNormal(face, triangle.triangle, normal);
      // Each side counts alike, however many triangles it has: the sum then stays inside the wedge.
      direction +=
          normal * (GetTriangleFirstWN(face, triangle.triangle, 0) / static_cast<double>(side.size()));
    }
  const QORMathPoint position = GetTipHandlePosition(_overlay, station.tip);
  // Normals that cancel out give no direction, and the copy then stays where the tip is.
  if (direction.SquareNorm() == 0) return position;
  // A small step can be lost in rounding far from the origin, so the distance doubles until the
  // position changes. It has to be non-zero, as doubling 0 would never end the loop.
  direction = direction.Normalized();
  while (position + direction * distance == position) distance *= 2;
  return position + direction * distance;
}

HRESULT NMCurveMFan::AddInflatedVertices(double distance) {
  for (const Station& station : _stations) {
    const QORMathPoint position = ComputeInflatedPosition(station, distance);
    QORPolyOverlayTip* first = nullptr;
    for (const std::vector<Triangle>& side : station.sides)
      for (const Triangle& triangle : side) {
        int& copy = _copies[{station.tip, triangle.cellId}];
        if (copy != 0) continue;
        QORPolyOverlayFace* const face = _overlay.GetFace(triangle.cellId);
        if (!face->RebuildEditableMesh() || FAILED(face->mesh->AddVertex(position, copy))) return E_FAIL;
        // The copies of one station in different faces stand for one point, so each new copy is
        // merged with the one before.
        if (first && FAILED(MergePermanentCluster(_overlay, first, face->GetOrAddTip(copy)))) return E_FAIL;
        first = face->GetOrAddTip(copy);
      }
  }
  return S_OK;
}

HRESULT NMCurveMFan::ReplaceFanTriangles(KeySet<Triangle>& added) {
  // A triangle gets the copies of those tips at which the fan lists it.
  std::map<Triangle, std::array<int, 3>> images;
  for (const Station& station : _stations)
    for (const std::vector<Triangle>& side : station.sides)
      for (const Triangle& triangle : side) {
        const Corners corners(_overlay, triangle);
        // An existing entry is left alone by emplace, so a triangle listed at two stations ends up
        // with two replaced corners.
        images.emplace(triangle, corners.vertices).first->second[corners.Find(station.tip)] =
            _copies.at({station.tip, triangle.cellId});
      }
  const auto add = [&](const Triangle& parent, const std::array<int, 3>& vertices) {
    int child = 0;
    const HRESULT code =
        ChildWriter(_overlay.GetFace(parent.cellId), parent.triangle).AddChild(vertices, child);
    return FAILED(code) ? code : added.Insert(Triangle(parent.cellId, child));
  };

  HRESULT code = S_OK;
  for (const auto& [triangle, vertices] : images)
    if (SUCCEEDED(code)) code = add(triangle, vertices);
  for (int end = 0; end < 2; ++end)
    for (int side = 0; side < 2 && _ends[end].isOpen && SUCCEEDED(code); ++side) {
      const Station& station = end ? _stations.back() : _stations.front();
      const Triangle& triangle = station.sides[side].back();
      const Corners corners(_overlay, triangle);
      const int tip = corners.Find(station.tip), outer = corners.Find(_ends[end].outerCorner[side]);
      std::array<int, 3> closing = corners.vertices;
      // The closing triangle keeps the tip and the outer corner and takes the copy as its third.
      // With the tip at 10, the outer corner at 11 and the copy 20, the moved triangle runs from
      // 20 to 11 and the closing one is 10, 11, 20, in the same sense as the old triangle.
      closing[3 - tip - outer] = images[triangle][tip];
      // Where both ends of that bar move, the triangle of the first end has closed one half of the gap.
      if (end == 1) closing[outer] = images[triangle][outer];
      code = add(triangle, closing);
    }

  // The parents are cleared only after their children are written. With a first winding number of
  // 0, Turn no longer takes them for skin.
  for (const auto& [triangle, vertices] : images) {
    SetTriangleFirstWN(_overlay.GetFace(triangle.cellId), triangle.triangle, 0, 0);
    SetTriangleForced(_overlay.GetFace(triangle.cellId), triangle.triangle);
  }
  return code;
}

HRESULT NMCurveMFan::InflateFan(double distance, KeySet<Triangle>& added) {
  HRESULT code = AddInflatedVertices(distance);
  if (SUCCEEDED(code)) code = ReplaceFanTriangles(added);
  std::vector<QORPolyOverlayTip*> tips;
  // Normals have to wait until the triangles around the copies exist.
  for (const auto& [key, copy] : _copies) {
    QORPolyOverlayFace* const face = _overlay.GetFace(key.second);
    tips.push_back(face->GetOrAddTip(copy));
    if (SUCCEEDED(code) && face->normals) code = ComputeMeshVertexNormal(copy, *face->mesh, *face->normals);
  }
  return FAILED(code) ? code : AddImplicitElementsOnTips(_overlay, tips);
}

}  // namespace Poly::HWO
