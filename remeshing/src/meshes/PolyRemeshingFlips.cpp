// The quadrilateral of a bar has the corners 0 to 3. The bar runs from 0 to 2 in the triangle (0, 2, 1); the
// other triangle is (2, 0, 3). A flip joins 1 and 3.
#include "PolyRemeshingFlips.h"

#include <algorithm>
#include <cmath>

#include "PolyRemeshingGeometry.h"
#include "QORMathConstants.h"

namespace Poly::Remeshing {

namespace {

constexpr double LargestFold = QORPI / 15;

bool GainsEnough(const QORMathPoint (&p)[4], FlipGain gain) {
  // On a square, rounding would otherwise make each diagonal better than the other in turn.
  constexpr double Noise = 1e-9;
  const double before = std::min(ShapeQuality({p[0], p[1], p[2]}), ShapeQuality({p[0], p[2], p[3]}));
  const double after = std::min(ShapeQuality({p[0], p[1], p[3]}), ShapeQuality({p[1], p[2], p[3]}));
  return after > (gain == FlipGain::Double ? 2 * before : before) + Noise;
}

/// Returns true if the two diagonals pass each other at more than `LargestCut` of the shortest side: the
/// surface would move by that much.
bool MovesSurface(const QORMathPoint (&p)[4]) {
  double shortestSquare = p[3].SquareDistanceTo(p[0]);
  for (int k = 0; k < 3; ++k) shortestSquare = std::min(shortestSquare, p[k].SquareDistanceTo(p[k + 1]));
  const QORMathVector across = (p[2] - p[0]) ^ (p[3] - p[1]);
  const double volume = (p[1] - p[0]) * across;
  return volume * volume > LargestCut * LargestCut * shortestSquare * across.SquareNorm();
}

/// Returns true if one of the two triangles is folded over the other, and the flip lays them side by side.
bool Unfolds(const QORMathPoint (&p)[4]) {
  const QORMathVector first = NormalOf({p[0], p[2], p[1]});
  const QORMathVector second = NormalOf({p[2], p[0], p[3]});
  const QORMathVector both = first + second;
  return std::min(first * both, second * both) < 0 && NormalOf({p[3], p[1], p[0]}) * both > 0 &&
         NormalOf({p[3], p[2], p[1]}) * both > 0;
}

bool IsFlipWorthwhile(const QORMathPoint (&p)[4], FlipGain gain) {
  constexpr double LeastNormal = 1e-4, LeastDiagonal = 1e-3;
  if (MovesSurface(p)) return false;
  if (Unfolds(p)) return true;
  if (!GainsEnough(p, gain)) return false;
  const QORMathVector normal = NormalOf({p[0], p[2], p[1]});
  if (gain == FlipGain::Any && normal.Norm() < LeastNormal) return false;

  const QORMathPoint foot = FootOnLine(p[3], p[0], p[2]);
  const QORMathVector away = (p[3] - foot).Normalized(), otherNormal = away ^ (p[2] - p[0]).Normalized();
  const double fold = otherNormal.GetAngleTo(normal);
  if (fold >= LargestFold) return false;

  // Convex when, with corner 3 turned about the bar, the ends of the bar lie on different sides of the new
  // one.
  const QORMathPoint turned =
      foot + (away * std::cos(fold) + otherNormal * std::sin(fold)) * p[3].DistanceTo(foot);
  if (gain == FlipGain::Any && p[1].DistanceTo(turned) < LeastDiagonal) return false;
  if ((p[0] - FootOnLine(p[0], p[1], turned)) * (p[2] - FootOnLine(p[2], p[1], turned)) > 0) return false;
  return NormalOf({p[0], p[1], p[3]}).GetAngleTo(NormalOf({p[1], p[2], p[3]})) < LargestFold;
}

/// One pass over the bars of some triangles.
class FlipPass {
 public:
  FlipPass(QORIPolyMesh& mesh, FlipGain gain, const std::function<bool(int, int)>& isKept)
      : _mesh(mesh), _gain(gain), _isKept(isKept), _last(mesh.GetMaxTriangleIndex()) {}

  /// Tries the bars of the triangles from this number on.
  void Run(int first) {
    for (int triangle = first; triangle <= _last; ++triangle) {
      if (!_mesh.IsTriangle(triangle)) continue;
      const Triple v = VerticesOf(_mesh, triangle);
      for (int k = 0; k < 3; ++k)
        if (TryBar(triangle, {v[k], v[(k + 1) % 3], v[(k + 2) % 3]}, first)) break;
    }
  }

 private:
  /// The bar runs from the first to the second of the triangle's vertices.
  bool TryBar(int triangle, const Triple& vertices, int first) {
    _mesh.GetTriangleNeighborsOfBar(vertices[0], vertices[1], _onBar);
    if (_onBar.Size() != 2) return false;
    const int other = _onBar[1] + _onBar[2] - triangle;
    const bool wasTried = other >= first && other < triangle;
    if (wasTried || other > _last || (_isKept && _isKept(vertices[0], vertices[1]))) return false;
    const Triple across = VerticesOf(_mesh, other);
    const int k = across[0] == vertices[1] ? 0 : across[1] == vertices[1] ? 1 : 2;
    if (across[(k + 1) % 3] != vertices[0]) return false;  // the two turn against each other

    const int q[4] = {vertices[0], vertices[2], vertices[1], across[(k + 2) % 3]};
    const QORMathPoint p[4] = {PositionOf(_mesh, q[0]), PositionOf(_mesh, q[1]), PositionOf(_mesh, q[2]),
                               PositionOf(_mesh, q[3])};
    if (q[1] == q[3] || !IsFlipWorthwhile(p, _gain)) return false;
    _mesh.GetTriangleNeighborsOfBar(q[1], q[3], _onBar);
    if (!_onBar.IsEmpty() || FAILED(_mesh.RemoveTriangle(triangle))) return false;
    _mesh.RemoveTriangle(other);
    int added;
    _mesh.AddTriangle(q[3], q[1], q[0], added);
    _mesh.AddTriangle(q[3], q[2], q[1], added);
    return true;
  }

  QORIPolyMesh& _mesh;
  FlipGain _gain;
  const std::function<bool(int, int)>& _isKept;
  int _last;  ///< triangles with higher numbers were made by this pass, and wait for the next
  QORRawCollint _onBar;
};

}  // namespace

void FlipUntilStable(QORIPolyMesh& mesh, FlipGain gain, const std::function<bool(int, int)>& isKept) {
  // A bar that was refused can only be worth a flip once one of its triangles is new. The passes end, because
  // each flip raises the least quality of the triangles that it touches.
  for (int first = 1; first <= mesh.GetMaxTriangleIndex();) {
    const int next = mesh.GetMaxTriangleIndex() + 1;
    FlipPass(mesh, gain, isKept).Run(first);
    first = next;
  }
}

}  // namespace Poly::Remeshing
