// Finds triangles that a closed surface hides, by the rule of odd and even. Triangles that hang together by
// their points are a *shell*. Where every edge of a shell has an even number of triangles, it parts space
// into points with an odd and with an even number of its triangles below them. Those with an odd number are
// cut off from infinity. A triangle that does not touch the shell lies wholly on one side of it, so one of
// its corners tells for all of it.

#include "PolyMeshArrangementEnclosedTriangles.h"

#include <algorithm>
#include <atomic>
#include <cfloat>

#include "PolyDisjointSets.h"
#include "PolyIndexLoops.h"
#include "PolyMap.h"
#include "PolyMeshArrangementContactGraph.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolySortUnique.h"
#include "PolyWeld.h"
#include "QORExpShewchuk.h"

namespace Poly::MeshArrangement {

namespace {

class Shells {
 public:
  Shells(const MeshAccess& mesh, ThreadMode mode)
      : _mesh(mesh), _shells(static_cast<int>(mesh.points.size())) {
    ForEachIndex(mesh.Size(), mode, [&](int t) {
      _shells.Unite(mesh.corners[t][0], mesh.corners[t][1]);
      _shells.Unite(mesh.corners[t][0], mesh.corners[t][2]);
    });
    _isClosed = LargeArray<char>(mesh.points.size(), mode);
    ForEachIndex(mesh.Size(), mode,
                 [&](int t) { std::atomic_ref(_isClosed[GetShell(t)]).store(1, std::memory_order_relaxed); });
    MarkOpenShells(mode);
  }

  /// Returns the shell of a triangle, which is named by one of its points.
  int GetShell(int triangle) const { return _shells.Find(_mesh.corners[triangle][0]); }
  bool IsClosed(int shell) const { return _isClosed[shell]; }
  /// Returns true if there is a closed shell and at least one other.
  bool MayEnclose() const {
    int nbShells = 0;
    for (int point = 0; point < _shells.Size() && nbShells < 2; ++point)
      nbShells += _shells.Find(point) == point;
    return nbShells > 1 && std::ranges::find(_isClosed, 1) != _isClosed.end();
  }

 private:
  void MarkOpenShells(ThreadMode mode) {
    std::vector<std::uint64_t> lines(3 * _mesh.corners.size());
    ForEachIndex(lines.size(), mode, [&](int i) { lines[i] = _mesh.GetEdge(i / 3, i % 3).ToWord(); });
    const auto hashOf = [](std::uint64_t line) { return line * 0x9E3779B97F4A7C15u >> 32; };
    const std::vector<int> lineOf = Weld(lines, hashOf, mode);
    std::vector<char> isOdd(lines.size());
    for (const int line : lineOf) isOdd[line] ^= 1;
    for (std::size_t i = 0; i < lineOf.size(); ++i)
      if (isOdd[lineOf[i]]) _isClosed[GetShell(static_cast<int>(i / 3))] = 0;
  }

  const MeshAccess& _mesh;
  DisjointSets _shells;
  std::vector<char> _isClosed;
};

/// Returns +1 if p lies to the left of the line from a to b, seen from above, and -1 if it lies to the right.
/// A point on the line counts as shifted by a trifle in x, or in y if that does not tell, so that 0 is left
/// to upright lines.
int GetTurn(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& p) {
  const double turn = QORExpShewchuk::orient2d(a.data(), b.data(), p.data(), p.data());
  if (turn != 0) return turn > 0 ? 1 : -1;
  if (a.y != b.y) return a.y > b.y ? 1 : -1;
  return (b.x > a.x) - (b.x < a.x);
}

/// Returns true if the line down from a point that is not on the triangle crosses it.
bool IsBelow(const MeshAccess& mesh, int triangle, const QORMathPoint& p) {
  const QORMathPoint& a = mesh.Corner(triangle, 0);
  const QORMathPoint& b = mesh.Corner(triangle, 1);
  const QORMathPoint& c = mesh.Corner(triangle, 2);
  const int turn = GetTurn(a, b, p);
  if (turn == 0 || GetTurn(b, c, p) != turn || GetTurn(c, a, p) != turn) return false;
  return QORExpShewchuk::orient3d(b.data(), c.data(), p.data(), a.data(), a.data(), a.data()) * turn > 0;
}

/// Looks at a stretch of the triangles. Neighbours lie in the same shells, but for those that one of them
/// touches, so that most triangles can do without a line of their own.
class Search {
 public:
  Search(const MeshAccess& mesh, const TriangleTree& tree, const ContactGraph& contacts, const Shells& shells)
      : _mesh(mesh), _tree(tree), _contacts(contacts), _shells(shells) {}

  void Run(int begin, int end, std::vector<char>& isEnclosed) {
    for (int t = begin; t < end; ++t) {
      _places.push_back({None, FindTouchedShells(t)});
      Place& place = _places.back();
      if (!LearnFromNeighbour(t, place)) place.shell = FindShellAround(t, place.touched);
      isEnclosed[t] = place.shell != None;
      for (const int corner : _mesh.corners[t]) _lastAt.Update(corner, t - begin);
    }
  }

 private:
  static constexpr int None = -1;
  struct Place {
    int shell;                 ///< a closed one around the triangle that does not touch it
    std::vector<int> touched;  ///< all that do, ascending, with its own
  };

  std::vector<int> FindTouchedShells(int triangle) const {
    std::vector<int> touched{_shells.GetShell(triangle)};
    for (const int number : _contacts.GetContacts(triangle))
      touched.push_back(_shells.GetShell(_contacts[number].GetOther(triangle)));
    SortUnique(touched);
    return touched;
  }

  bool LearnFromNeighbour(int triangle, Place& place) const {
    for (const int corner : _mesh.corners[triangle]) {
      const int* const last = _lastAt.Find(corner);
      if (!last) continue;
      const auto& [shell, touched] = _places[*last];
      if (shell == None ? std::ranges::includes(place.touched, touched)
                        : !std::ranges::binary_search(place.touched, shell)) {
        place.shell = shell;
        return true;
      }
    }
    return false;
  }

  int FindShellAround(int triangle, const std::vector<int>& touched) {
    const QORMathPoint& p = _mesh.Corner(triangle, 0);
    const QORPolyBoxf ray = _tree.ToFrame({p.x, p.y, -DBL_MAX}, p);
    _crossed.clear();
    VisitItems(_tree.GetRoot()->GetTree(), ray, [&](int number) {
      const int shell = _shells.GetShell(number - 1);
      if (_shells.IsClosed(shell) && !std::ranges::binary_search(touched, shell) &&
          IsBelow(_mesh, number - 1, p))
        _crossed.push_back(shell);
      return false;
    });
    std::sort(_crossed.begin(), _crossed.end());
    for (auto begin = _crossed.begin(), end = begin; begin != _crossed.end(); begin = end) {
      end = std::upper_bound(begin, _crossed.end(), *begin);
      if ((end - begin) % 2 == 1) return *begin;
    }
    return None;
  }

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  const ContactGraph& _contacts;
  const Shells& _shells;
  std::vector<Place> _places;  ///< of the triangles so far
  Map<int, int> _lastAt;       ///< by point: the last triangle there
  std::vector<int> _crossed;
};

}  // namespace

std::vector<char> FindEnclosedTriangles(const MeshAccess& mesh, const TriangleTree& tree,
                                        const ContactGraph& contacts, ThreadMode mode) {
  const Shells shells(mesh, mode);
  if (!shells.MayEnclose()) return {};
  std::vector<char> isEnclosed = LargeArray<char>(mesh.Size(), mode);
  ForEachRange(
      mesh.Size(), IndexGrain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        Search(mesh, tree, contacts, shells).Run(static_cast<int>(begin), static_cast<int>(end), isEnclosed);
      },
      mode);
  return isEnclosed;
}

}  // namespace Poly::MeshArrangement
