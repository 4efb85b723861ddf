#pragma once

#include <array>
#include <map>
#include <vector>

#include "QORIPolyHoleBoundary.h"
#include "QORMathBox.h"

class QORIPolyMesh;

/// The vertices along a border of a mesh, which lies on their left.
using Loop = std::vector<int>;

/// Returns the closed loops of the open bars, each given from vertex to vertex as it lies in its triangle.
/// Where several bars leave a vertex, a loop goes on with the one that makes the smallest angle across its
/// hole.
std::vector<Loop> FindLoops(const QORIPolyMesh& mesh, std::multimap<int, int> bars);
/// Cuts the loops apart wherever they pass a vertex twice.
std::vector<Loop> SplitAtRepeats(const std::vector<Loop>& loops);

/// A loop as the advancing front reads it.
class Rim : public QORIPolyHoleBoundary {
 public:
  Rim(const QORIPolyMesh& mesh, const Loop& loop);

  /// Whether a lid on its own points suits the hole better than a grown patch. It does when the rim is flat
  /// and no dome ends there: it has corners or straight lines, as in machine parts, or lies at the end of a
  /// tube or a cone or beside a rounded edge; when a few sides are far longer than most; and when it is a
  /// crack, far narrower than its sides are long.
  bool WantsLid() const;
  bool IsFlat() const { return _isFlat; }
  /// Whether the surface is flat at most nodes of a rim that is not, as where a part lacks half of its round
  /// wall. What is missing begins at edges there, and does not continue the surface.
  bool LiesBetweenFaces() const;
  /// Whether the loop runs around a piece of surface, and not around a gap in it.
  /// The end of a tube does neither: its normals cancel each other, up to rounding.
  bool IsShore() const { return _isShore; }
  /// Whether the other is the shore of an island in this hole.
  bool Surrounds(const Rim& other) const;
  /// Whether a flat face is missing between this rim and another within it, as between the rim of a block and
  /// that of a bore.
  bool BoundsFaceWith(const Rim& inner) const;
  /// Whether a wall is missing between this rim and the other one, as that of a bore: they are alike, and lie
  /// in faces that look away from each other, or up a step. If so, `first` becomes the node of the other that
  /// faces node 0; from there they run in opposite directions.
  bool BoundsWallWith(const Rim& other, int& first) const;
  /// The coordinates by which a flat rim is seen from the front of its lid. Straight sides stay straight.
  std::array<int, 2> GetViewAxes() const;
  double GetLength() const { return _length; }
  double GetDistanceTo(const Rim& other) const {
    return _box.GetBoxCenter().DistanceTo(other._box.GetBoxCenter());
  }
  double GetSize() const { return _box.GetDiagonal().Norm(); }
  /// Whether a point lies in the rim's box, widened by that share of its diagonal.
  bool IsNear(const QORMathPoint& point, double share) const {
    return _box.IsContaining(point, share * _box.GetDiagonal().Norm());
  }

  Loop vertices;  ///< of the mesh, for each node

 private:
  const QORMathPoint& At(int node) const { return _positions[(node + _nbNodes) % _nbNodes]; }
  /// Counts the nodes of a flat rim at which the surface is part of a dome: as it bends, it gets level about
  /// in the middle of the hole. A rounded or chamfered edge does so at once, and a cone never.
  void CountDomeNodes(const QORIPolyMesh& mesh);
  /// Returns whether the hole is a crack. The sides of one may lie over each other; by the normals of the
  /// surface the front would then see a wide hole and grow a fin. So its nodes get the normals of the strip
  /// between the sides.
  bool TurnNormalsIfCrack();
  bool IsInPlane(const Rim& other) const;
  /// Whether the surface at some node is flush with a face of that normal, and faces the other way.
  bool IsBackOf(const QORMathVector& normal) const;
  /// Whether a flat rim runs around a point of its plane.
  bool RunsAround(const QORMathPoint& point) const;

  QORMathBox _box;
  QORMathVector _area;          ///< the way in which a lid faces
  QORMathVector _surroundings;  ///< the sum of the normals
  double _length = 0;
  int _nbAtDome = 0;
  bool _isFlat = false;
  bool _isShore = false;
  bool _isCrack = false;
};

/// The rim of a hole, followed by the shores of the islands in it or by the inner rims of a flat face.
using Hole = std::vector<Rim>;

/// Whether a flat face with inner rims is missing. One that touches the outer rim is a part of it, which then
/// passes a vertex twice.
bool IsFaceWithInnerRims(const Hole& hole);

/// Takes holes of one rim each, and puts each two together between which a wall is missing, the nearest ones
/// first.
void GatherWalls(std::vector<Hole>& holes);

/// Takes holes of one rim each, and gives each island and each inner rim to the smallest hole around it.
std::vector<Hole> GatherIslands(std::vector<Hole> holes);
