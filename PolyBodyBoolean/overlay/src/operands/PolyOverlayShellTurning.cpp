// A shell that is inside out gets opposite jumps, and then encloses what it should.
// `Poly::FindTurnedTriangles` says which shells these are, but takes its time, and few operands have any. So
// `QuickShells` looks first. It joins the vertices of triangles by union-find and sums up the volume of each
// shell; one that looks inwards has a negative one. That is right for a cavity: a line that rises from it
// then leaves more solids than it enters. If nothing else comes near it either, no further search is needed.
//
// The *jump* of a triangle is the winding number in front of it minus that at its back. It tells which way
// round the triangle bounds the operand, and is 0 if it does not bound it. The quick look takes one pass over
// the triangles, and two more if a few shells look inwards.

#include "PolyOverlayShellTurning.h"

#include <algorithm>
#include <array>
#include <map>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyMeshShells.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMathBox.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

using Points = std::array<QORMathPoint, 3>;

/// Calls `act(face, triangle, points)` for each triangle that bounds the operand. Seen from outside the
/// operand, the points turn counter-clockwise.
template <class Act>
void ForEachBoundingTriangle(const QORPolyOverlayOperand& operand, const Act& act) {
  for (QORPolyOverlayFace* const face : operand.faces) {
    const bool isUntouched = face->IsUntouched();
    const QORPolyMeshImpl& mesh = *face->mesh;
    for (int triangle = 1; triangle <= mesh.GetMaxTriangleIndex(); ++triangle) {
      const int jump =
          isUntouched ? face->jump[operand.index] : GetTriangleFirstWN(face, triangle, operand.index);
      Points points;
      if (jump == 0 || FAILED(mesh.GetTrianglePoints(triangle, points[0], points[1], points[2]))) continue;
      if (jump < 0) std::swap(points[1], points[2]);
      act(*face, triangle, points);
    }
  }
}

/// A quick look at what hangs together in an operand, which costs far less than `Poly::MeshShells`. Shells
/// that share a vertex of one mesh are taken for one.
class QuickShells {
 public:
  explicit QuickShells(const QORPolyOverlayOperand& operand)
      : _operand(operand), _first(operand.overlay->GetMaxCellId() + std::size_t{1}) {
    int nbVertices = 0;
    for (const QORPolyOverlayFace* const face : operand.faces) {
      _first[face->id] = nbVertices;
      nbVertices += face->mesh->GetMaxVertexIndex() + 1;
    }
    _shells = Poly::DisjointSets(nbVertices);
    _volumes.resize(nbVertices);
    AddFaces();
    AddEdges();
    for (int vertex = 0; vertex < nbVertices; ++vertex)
      if (const int shell = _shells.Find(vertex); shell != vertex)
        _volumes[shell] += std::exchange(_volumes[vertex], 0);
  }

  /// Returns false if each shell that looks inwards surely bounds a cavity: there is material around it, and
  /// nothing else near it.
  bool MayBeInsideOut() const {
    std::vector<Inward> inwards;
    for (int shell = 0; shell < std::ssize(_volumes); ++shell)
      if (_volumes[shell] < 0) inwards.emplace_back().shell = shell;
    constexpr std::size_t Few = 8;  // each of them looks at all triangles
    if (inwards.empty() || inwards.size() > Few) return !inwards.empty();

    ForEachBoundingTriangle(
        _operand, [&](const QORPolyOverlayFace& face, int triangle, const Points& points) {
          const int shell = GetShell(face, triangle);
          for (Inward& inward : inwards) {
            if (inward.shell != shell) continue;
            for (const QORMathPoint& point : points) inward.box.AddInside(point);
            inward.point = points[0] + 0.5 * (points[1] - points[0]) + 0.2 * (points[2] - points[0]);
          }
        });
    ForEachBoundingTriangle(_operand,
                            [&](const QORPolyOverlayFace& face, int triangle, const Points& points) {
                              for (Inward& inward : inwards) {
                                const bool isNear = IsNear(inward.box, points);
                                const int crossing = isNear ? 0 : GetCrossingAbove(inward.point, points);
                                if ((!isNear && crossing == 0) || GetShell(face, triangle) == inward.shell)
                                  continue;
                                inward.hasNeighbour |= isNear;
                                inward.material += crossing;
                              }
                            });
    return std::ranges::any_of(inwards,
                               [](const Inward& each) { return each.hasNeighbour || each.material <= 0; });
  }

 private:
  struct Inward {
    int shell = 0;
    QORMathBox box;
    QORMathPoint point;         ///< on the shell
    bool hasNeighbour = false;  ///< the box of another shell's triangle meets that of the shell
    int material = 0;           ///< how often other shells enclose it
  };

  static bool IsNear(const QORMathBox& box, const Points& triangle) {
    const auto& [a, b, c] = triangle;
    const QORMathPoint low = box.GetLow(), high = box.GetHigh();
    for (const int axis : {0, 1, 2})
      if (std::max({a[axis], b[axis], c[axis]}) < low[axis] ||
          std::min({a[axis], b[axis], c[axis]}) > high[axis])
        return false;
    return true;
  }

  int GetShell(const QORPolyOverlayFace& face, int triangle) const {
    int corners[3];
    Poly::ThrowIfFailed(face.mesh->GetTriangle(triangle, corners[0], corners[1], corners[2]));
    return _shells.Find(_first[face.id] + corners[0]);
  }

  /// Twice the area of a triangle as seen from above.
  static double GetArea(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    return (a.x - c.x) * (b.y - c.y) - (a.y - c.y) * (b.x - c.x);
  }
  /// Tells whether a point lies to the left of a side, given the area between them. One on the side counts as
  /// moved a little along x, and even less along y.
  static bool IsLeft(const QORMathPoint& from, const QORMathPoint& to, double area) {
    return area != 0 ? area > 0 : from.y != to.y ? from.y > to.y : from.x < to.x;
  }
  /// Returns 1 if a line that rises from the point leaves the operand through the triangle, -1 if it enters
  /// it there, else 0. A side that the line meets belongs to just one of the triangles beside it.
  static int GetCrossingAbove(const QORMathPoint& point, const Points& triangle) {
    const auto& [a, b, c] = triangle;
    const double atC = GetArea(a, b, point), atA = GetArea(b, c, point), atB = GetArea(c, a, point);
    const bool looksUp = IsLeft(a, b, atC);
    if (IsLeft(b, c, atA) != looksUp || IsLeft(c, a, atB) != looksUp) return 0;
    const double height =
        (atA * (a.z - point.z) + atB * (b.z - point.z) + atC * (c.z - point.z)) / (atA + atB + atC);
    return height <= 0 ? 0 : looksUp ? 1 : -1;
  }

  void AddFaces() {
    QORMathPoint origin;  // on the operand, since far from it rounding would decide
    bool hasOrigin = false;
    ForEachBoundingTriangle(
        _operand, [&](const QORPolyOverlayFace& face, int triangle, const Points& points) {
          const auto& [a, b, c] = points;
          if (!std::exchange(hasOrigin, true)) origin = a;
          int corners[3];
          Poly::ThrowIfFailed(face.mesh->GetTriangle(triangle, corners[0], corners[1], corners[2]));
          const int row = _first[face.id];
          _shells.Unite(row + corners[0], row + corners[1]);
          _shells.Unite(row + corners[0], row + corners[2]);
          _volumes[row + corners[0]] += (a - origin) * ((b - a) ^ (c - a));
        });
  }

  /// Faces hang together where just two of them meet. Where there are more, shells may touch.
  void AddEdges() {
    for (const QORPolyEdge* const edge : _operand.editable->GetEdges()) {
      int nbMeeting = 0, vertices[2];
      for (const QORPolyEdge::Use& use : edge->GetUses()) {
        const QORPolyOverlayFace* const face = _operand.FindFace(use.face);
        const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
        if (!face || !line || face->jump[_operand.index] == 0) continue;
        if (nbMeeting < 2)
          vertices[nbMeeting] = _first[face->id] + line->GetSurfaceVertex(line->GetFirstVertex());
        ++nbMeeting;
      }
      if (nbMeeting == 2) _shells.Unite(vertices[0], vertices[1]);
    }
  }

  const QORPolyOverlayOperand& _operand;
  std::vector<int> _first;  ///< by face of the body: its vertices are numbered on from there
  Poly::DisjointSets _shells;
  std::vector<double> _volumes;  ///< by the lowest vertex of a shell, six times
};

}  // namespace

bool MayHaveShellInsideOut(const QORPolyOverlayOperand& operand) {
  return QuickShells(operand).MayBeInsideOut();
}

void TurnShellsOutwards(QORPolyOverlayOperand& operand) {
  std::vector<Points> triangles;
  ForEachBoundingTriangle(operand, [&](auto&, int, const Points& points) { triangles.push_back(points); });
  const std::vector<char> isTurned = Poly::FindTurnedTriangles(triangles);
  if (std::ranges::count(isTurned, true) == 0) return;
  operand.flags |= QORPolyOverlayOperand::InsideOut;
  std::map<unsigned, std::vector<int>> turned;  // triangles, by face
  auto next = isTurned.begin();
  ForEachBoundingTriangle(operand, [&](QORPolyOverlayFace& face, int triangle, const Points&) {
    if (*next++) turned[face.id].push_back(triangle);
  });
  for (const auto& [id, ofFace] : turned) {
    QORPolyOverlayFace* const face = operand.overlay->GetFace(id);
    if (face->IsUntouched() && std::ssize(ofFace) == face->mesh->GetNbTriangles())
      face->jump[operand.index] *= -1;
    else
      for (const int triangle : ofFace)
        SetTriangleFirstWN(face, triangle, -GetTriangleFirstWN(face, triangle, operand.index), operand.index);
  }
}

}  // namespace PolyOverlay
