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
/// Cuts the loop around several flat faces that are missing into one for each, or returns the loop itself. A
/// whole face is told by four corners in one plane at least, and a piece of one by the rest beside it.
std::vector<Loop> SplitAtFolds(const QORIPolyMesh& mesh, const Loop& loop);

/// A loop as the advancing front reads it.
class Rim : public QORIPolyHoleBoundary {
 public:
  Rim(const QORIPolyMesh& mesh, const Loop& loop);

  bool IsFlat() const { return _isFlat; }
  /// Whether what is missing does not continue a curved surface, but begins at an edge. It does where edges
  /// of the surface end at the rim, and at a flat rim that has corners or lies at the end of a tube, a cone
  /// or a rounded edge.
  bool WantsLid() const { return !_isCurved; }
  /// Whether the rim tells the shape of a patch whose points are its own, in reverse order. Among flat faces
  /// it does where the patch is smooth, and where two faces that end at the rim go on to a common edge.
  bool Tells(const QORIPolyMesh& patch) const;
  /// The triangles between the sides of a hole that is far narrower than these are long, else none.
  const std::vector<std::array<int, 3>>& GetCrack() const { return _crack; }
  /// Whether the loop runs around a piece of surface, and not around a gap in it.
  /// The end of a tube does neither: its normals cancel each other, up to rounding.
  bool IsShore() const { return _isShore; }
  /// Whether the other is the shore of an island in this hole.
  bool Surrounds(const Rim& other) const;
  /// Whether a flat face is missing between this rim and another within it, as between the rim of a block and
  /// that of a bore.
  bool BoundsFaceWith(const Rim& inner) const;
  /// Whether a wall is missing between this rim and the other one, as that of a bore: they are alike, and lie
  /// in faces that look away from each other, or up a step.
  bool BoundsWallWith(const Rim& other) const;
  /// Whether the rim lies in the midst of a flat face, in front of the other one or behind it. Then more is
  /// missing than two faces, such as a countersink between them.
  bool OpensTo(const Rim& other) const;
  /// The coordinates by which a flat rim is seen from the front of its lid. Straight sides stay straight.
  std::array<int, 2> GetViewAxes() const;
  QORMathPoint GetCenter() const { return _box.GetBoxCenter(); }
  double GetDistanceTo(const Rim& other) const { return GetCenter().DistanceTo(other.GetCenter()); }
  double GetSize() const { return _box.GetDiagonal().Norm(); }
  /// Whether a point lies in the rim's box, widened by that share of its diagonal.
  bool IsNear(const QORMathPoint& point, double share) const {
    return _box.IsContaining(point, share * _box.GetDiagonal().Norm());
  }

  Loop vertices;         ///< of the mesh, for each node
  std::size_t loop = 0;  ///< the number of the loop of which this is a part

 private:
  const QORMathPoint& At(int node) const { return _positions[(node + _nbNodes) % _nbNodes]; }
  /// Returns whether edges of the surface end at the rim. A rim that is not flat must also run along flat
  /// faces, since scans have edges everywhere.
  bool FindFacesBeside(const QORIPolyMesh& mesh);
  /// Whether the surface around a flat rim is a dome: as it bends, it gets level about in the middle of the
  /// hole. A rounded or chamfered edge does so at once, and a cone never.
  bool EndsDome(const QORIPolyMesh& mesh) const;
  void FindCrack();
  bool IsInPlane(const Rim& other) const;
  /// Whether the surface at some node is flush with a face of that normal, and faces the other way.
  bool IsBackOf(const QORMathVector& normal) const;
  /// Whether the surface on all sides of the rim looks that way, by at least such a cosine.
  bool Looks(const QORMathVector& direction, double least) const;
  /// Whether a flat rim runs around a point of its plane.
  bool RunsAround(const QORMathPoint& point) const;

  QORMathBox _box;
  QORMathVector _area;          ///< the way in which a lid faces
  QORMathVector _surroundings;  ///< the sum of the normals
  double _length = 0;
  std::vector<QORMathVector> _normalsBeside;  ///< of the triangles along the rim
  std::vector<std::array<int, 3>> _crack;
  bool _isFlat = false;
  bool _isShore = false;
  bool _isAmongFaces = false;
  bool _isCurved = false;
  bool _isMouth = false;  ///< of something in a flat face
};

/// The rim of a hole, followed by the shores of the islands in it or by the inner rims of a flat face.
using Hole = std::vector<Rim>;

/// Whether a flat face is missing, and not a piece of a curved surface.
bool IsFace(const Hole& hole);

/// Takes holes of one rim each, and leaves pairs of those between which a wall is missing.
void GatherWalls(std::vector<Hole>& holes);

/// Takes holes of one rim each, and gives each island and each inner rim to the smallest hole around it.
std::vector<Hole> GatherIslands(std::vector<Hole> holes);
