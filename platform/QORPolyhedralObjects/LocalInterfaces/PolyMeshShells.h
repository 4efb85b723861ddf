#pragma once

#include <array>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "QORPolyMeshImpl.h"

namespace Poly {

/// The pieces of a mesh that hang together. Solids that touch along a line are pieces of their own, and so is
/// a fin that stands on one.
class MeshShells {
 public:
  struct Shell {
    bool isClosed = true;  ///< on each of its sides as many triangles run one way as the other
    bool hasGap = false;   ///< it is open, and not just where triangles end on a longer side
    double volume = 0;     ///< below 0 if it has no gap and its triangles look inwards
    double area = 0;
  };

  /// The mesh has to be compact, and its triangles have to share their corners.
  explicit MeshShells(const QORPolyMeshImpl& mesh);

  const std::vector<Shell>& GetAll() const { return _shells; }
  /// Returns true if solids may touch or overlap: there are several closed shells, or more than two triangles
  /// on a bar, as where solids share corners.
  bool MayMeet() const;
  /// Returns true if open shells look like a solid that lacks triangles, has some turned over or has thin
  /// cracks, rather than like sheets. So do those that end nowhere, as rooms with a single wall between them,
  /// and those that only end inside closed shells, as letters without bottoms on a plate.
  bool HasLeak() const;
  const Shell& Get(int triangle) const { return _shells[_shellOf[triangle]]; }
  /// Tells for each triangle whether it has to be turned over. A shell without a gap that looks inwards
  /// bounds a cavity if it lies wholly in material. Otherwise it is inside out, and is turned with all that
  /// lies in it, so that its cavities stay cavities. With `doubtsOpen`, those among shells with gaps stay as
  /// they are: one may be a cavity of the other.
  std::vector<char> FindTurned(bool doubtsOpen = false) const;

 private:
  /// A bar along which a shell is open.
  struct OpenBar {
    int low, high;  ///< its ends
    int shell;
    int sum;      ///< how many more triangles of the shell run from the lower end to the higher one
    bool isFree;  ///< it has only one triangle
    /// Returns true if a triangle is turned over there, which is no hole.
    bool IsAtTurnedTriangle() const { return sum % 2 == 0; }
  };
  /// What would close a border.
  struct Lid {
    QORMathVector twiceArea;
    int nbBars = 0;
  };
  using Lids = std::map<std::pair<int, int>, Lid>;  ///< by part and border

  bool IsInsideOut(const Shell& shell) const;
  /// Returns true if a shell with a gap lies outside the closed ones, but runs on into them at all its
  /// borders.
  bool HasOpenEndInSolid() const;
  /// The parts are sets of shells, and the borders sets of vertices.
  Lids FindLids(const DisjointSets& parts, const DisjointSets& borders) const;

  const QORPolyMeshImpl& _mesh;
  std::vector<int> _shellOf;  ///< by triangle
  std::vector<Shell> _shells;
  std::vector<OpenBar> _openBars;
  bool _hasBranch = false;  ///< a bar has more than two triangles
};

/// Tells the same of triangles that need not share their corners: those with equal coordinates are one.
std::vector<char> FindTurnedTriangles(std::span<const std::array<QORMathPoint, 3>> triangles,
                                      bool doubtsOpen = false);

}  // namespace Poly
