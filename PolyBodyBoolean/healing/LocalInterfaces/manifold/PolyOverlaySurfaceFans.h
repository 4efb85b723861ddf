#pragma once

#include <span>
#include <vector>

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayTrianglesPatches.h"

namespace PolyOverlay {

/// Finds the fans of triangles around each vertex of a surface, also where the surface meets itself.
///
/// Corner i of triangle t has the number 3 t + i, and so has the *side* that leads from there to the next
/// corner. Sides that run along one bar in opposite directions can be joined; a fan is a row of triangles
/// that are joined one to the next around a corner.
///
/// Two sides on a bar of their own are joined. Where more meet, all are joined two by two, as far as their
/// directions allow. So a closed surface stays closed. If every fan gets a vertex of its own, no bar has more
/// than two triangles.
class SurfaceFans {
 public:
  /// Whether a vertex or a bar on the border of several faces is one for all of them, or one for each.
  enum Scope { EachFace, AllFaces };
  static constexpr int None = -1;

  /// Around a crowded bar the sides of one patch are joined to each other, where there is a choice.
  SurfaceFans(std::span<QORPolyOverlayFace* const> faces, Scope scope, const ITrianglesPatches& patches);

  struct Corner {
    Tip tip;
    int fan;
    int number;
  };
  /// Returns the corners at vertices with several fans, vertex by vertex and fan by fan.
  std::vector<Corner> FindPartedCorners() const;
  /// A fan is named by one of its corners.
  int GetFan(int corner) const { return _fans[corner]; }

  struct BarSide {
    Bar bar;
    int number;
    bool isReversed;  ///< runs against the key
  };
  std::span<const BarSide> GetSides(const Bar& key) const;
  /// Returns the side to which one is joined, or `None`.
  int GetPartner(int side) const { return _partners[side]; }

  static int GetNext(int side) { return side % 3 == 2 ? side - 2 : side + 1; }
  QORPolyOverlayFace* GetFace(int corner) const { return _triangles[corner / 3].face; }
  int GetTriangle(int corner) const { return _triangles[corner / 3].triangle; }
  /// The number in the mesh as it is by now.
  int GetVertex(int corner) const;
  Tip GetTip(int corner) const;

 private:
  /// More than two sides, or two in the same direction, in the order in which a half-plane that turns around
  /// the bar meets them.
  using Crowd = std::vector<BarSide>;

  void FindSides();
  Crowd SortAroundBar(std::span<const BarSide> sides) const;
  void Join(int side, int other);
  void JoinNeighbours(const Crowd& crowd, bool acrossMaterial);
  int CountJoinedInPatches(const Crowd& crowd, const ITrianglesPatches& patches) const;
  void PartCrowd(const Crowd& crowd);
  void MarkFan(int corner);

  const Scope _scope;
  std::vector<OrientedTriangle> _triangles;  ///< with their corners as in the mesh
  std::vector<BarSide> _sides;               ///< by bar, then by number
  std::vector<int> _partners, _fans;
};

}  // namespace PolyOverlay
