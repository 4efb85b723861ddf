// Takes a heap of triangles apart into the surfaces of which it consists, and tells which of these are inside
// out. Two triangles belong to one piece when they alone meet at a bar and run along it in opposite
// directions; pieces that are open at the same bar are joined as long as that closes something. All is done
// by sorting the sides of the triangles by their bars and by union-find over the triangles, in n log n steps.
//
// Whether a shell is turned follows from the sign of its volume and from where it lies: a cavity has to be
// turned the other way round than the shell around it. So `Surroundings` sends 64 parallel lines through each
// shell and adds up how much of their length inside it lies within which other shells. An open shell has no
// volume. Its borders are closed by imaginary cones from one point (*lids*), whose areas tell how much is
// missing.

#include "PolyMeshShells.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <tuple>

#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyLineDepths.h"
#include "PolyWeldPoints.h"
#include "QORMathBox.h"

namespace Poly {

namespace {

constexpr double Flat = 1e-9;        ///< what is flat but for rounding has no inside
const QORMathVector Along{0, 0, 1};  ///< the lines on which depths are counted

std::array<QORMathPoint, 3> GetCorners(const QORPolyMeshImpl& mesh, int triangle) {
  std::array<QORMathPoint, 3> p;
  ThrowIfFailed(mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]));
  return p;
}

using Sides = BarTriangles::Sides;

struct Bar {
  int low, high;
  Sides sides;
};

/// Calls `visit(bar, piece, sum)` for each piece at each bar where its triangles do not run both ways equally
/// often. `sum` tells how many more of them run from the lower end to the higher one. A piece that is open
/// one way is followed by one that closes it, if there is one.
template <class Visit>
void ForEachOpenBar(const BarTriangles& bars, const std::vector<int>& pieceOf, const Visit& visit) {
  std::vector<std::pair<int, int>> sums;  // of a bar: pieces with their sums
  bars.ForEachBar([&](int low, int high, Sides sides) {
    // Nearly all bars have two triangles of one piece, which run in opposite directions.
    if (sides.size() == 2 && sides[0].isForward != sides[1].isForward &&
        pieceOf[sides[0].triangle] == pieceOf[sides[1].triangle])
      return;
    sums.clear();
    for (const BarTriangles::Side& side : sides) {
      const int piece = pieceOf[side.triangle];
      const auto known =
          std::find_if(sums.begin(), sums.end(), [&](auto& sum) { return sum.first == piece; });
      if (known == sums.end())
        sums.emplace_back(piece, side.isForward ? 1 : -1);
      else
        known->second += side.isForward ? 1 : -1;
    }
    // Where one of two solids is inside out, their common wall is there twice. In this order the same copies
    // and pieces meet all around it, wherever its triangles stand in the list.
    std::ranges::sort(sums);
    int openSum = 0;
    for (auto next = sums.begin(); next != sums.end(); openSum += next++->second) {
      const auto closes = [&](const auto& sum) { return openSum * sum.second < 0; };
      if (const auto found = std::find_if(next, sums.end(), closes); found != sums.end())
        std::rotate(next, found, found + 1);
    }
    for (const auto& [piece, sum] : sums)
      if (sum != 0) visit(Bar{low, high, sides}, piece, sum);
  });
}

/// Tells for each triangle the lowest one of its piece.
std::vector<int> FindPieces(const BarTriangles& bars, int nbTriangles) {
  DisjointSets pieces(nbTriangles + 1);
  bars.ForEachBar([&](int, int, Sides sides) {
    if (sides.size() == 2 && sides[0].isForward != sides[1].isForward)
      pieces.Unite(sides[0].triangle, sides[1].triangle);
  });
  // What is closed is complete. Pieces that are open at the same bar belong together, but no more of them
  // than it takes to close it: solids with a common wall, of which each has its own copy, stay two.
  const std::vector<int> smooth = pieces.FindAll();
  const BarTriangles::Side* last = nullptr;
  int lastPiece = 0, openSum = 0;
  bool canClose = false;
  ForEachOpenBar(bars, smooth, [&](const Bar& bar, int piece, int sum) {
    if (last != bar.sides.data()) {
      openSum = 0;
      canClose = BarTriangles::GetSurplus(bar.sides) == 0;
    } else if (openSum != 0 || !canClose) {
      pieces.Unite(piece, lastPiece);
    }
    last = bar.sides.data();
    lastPiece = piece;
    openSum += sum;
  });
  return pieces.FindAll();
}

/// Calls `visit(a, b)` for pairs of points that lie close. By these, all points hang together that are no
/// wider apart than a crack, and some that are up to four times as far.
template <class Visit>
void ForEachNearPair(const std::vector<QORMathPoint>& points, const Visit& visit) {
  constexpr double WidestCrack = 1e-3;  // of the size
  QORMathBox box;
  for (const QORMathPoint& point : points) box.AddInside(point);
  const double width = WidestCrack * box.GetDiagonal().Norm();
  if (!(width > 0)) return;
  // Cells are twice as wide. Of eight grids that are shifted by half a cell, one has both points in one cell.
  for (unsigned grid = 0; grid < 8; ++grid) {
    std::vector<QORMathPoint> cells = points;
    for (QORMathPoint& cell : cells)
      for (const int axis : {0, 1, 2})
        cell[axis] = std::floor(((cell[axis] - box.GetLow()[axis]) / width + (grid >> axis & 1)) / 2);
    const std::vector<int> cellOf = WeldPoints(cells);
    std::vector<int> first(cells.size(), -1);
    for (int i = 0; i < std::ssize(points); ++i) {
      int& other = first[cellOf[i]];
      if (other < 0)
        other = i;
      else
        visit(other, i);
    }
  }
}

/// Measures how much of a shell without a gap lies in others, along parallel lines through it.
class Surroundings {
 public:
  /// Takes the triangles of all shells without a gap.
  Surroundings(const QORPolyMeshImpl& mesh, const MeshShells& shells, const std::vector<int>& shellOf)
      : _mesh(mesh), _shells(shells), _shellOf(shellOf), _trianglesOf(shells.GetAll().size()) {
    for (int triangle = 1; triangle < std::ssize(shellOf); ++triangle) {
      if (shells.Get(triangle).hasGap) continue;
      _depths.Add(GetCorners(_mesh, triangle), 1);
      _triangles.push_back(triangle);
      _trianglesOf[shellOf[triangle]].push_back(triangle);
    }
    _depths.Build(CallingThread, &Along);
  }

  /// Calls `visit(length, depths)` for each stretch of a line that lies within the shell, where `depths`
  /// tells of each shell how often it encloses the stretch.
  template <class Visit>
  void ForEachStretch(int shell, const Visit& visit) const {
    std::vector<LineDepths<int>::Crossing> met;
    std::map<int, int> depths;
    for (const QORMathPoint& place : SpreadPlaces(shell)) {
      _depths.GetCrossings(place, Along, met);
      depths.clear();
      for (std::size_t i = 0; i + 1 < met.size(); ++i) {
        depths[GetShell(met[i])] -= met[i].change;
        if (depths[shell] != 0) visit(met[i + 1].height - met[i].height, depths);
      }
    }
  }

 private:
  int GetShell(const LineDepths<int>::Crossing& crossing) const {
    return _shellOf[_triangles[crossing.triangle]];
  }

  /// Returns places on the shell that have equal parts of its area between them.
  std::vector<QORMathPoint> SpreadPlaces(int shell) const {
    constexpr int NbPlaces = 64;  // what they miss of a shell is less than a sixty-fourth of it
    std::vector<QORMathPoint> places;
    double passed = 0;  // the area of the triangles so far, in parts
    for (const int triangle : _trianglesOf[shell]) {
      const auto [a, b, c] = GetCorners(_mesh, triangle);
      const double own = ((b - a) ^ (c - a)).Norm() / 2 / _shells.GetAll()[shell].area * NbPlaces;
      while (places.size() + 0.5 < passed + own)
        places.push_back(GetPlace({a, b, c}, (places.size() + 0.5 - passed) / own));
      passed += own;
    }
    return places;
  }
  /// Returns a place that has this share of the triangle's area on the side of its sharpest corner.
  static QORMathPoint GetPlace(const std::array<QORMathPoint, 3>& p, double share) {
    int tip = 0;
    const auto getWidth = [&](int corner) {
      return (p[(corner + 1) % 3] - p[(corner + 2) % 3]).SquareNorm();
    };
    for (const int corner : {1, 2})
      if (getWidth(corner) < getWidth(tip)) tip = corner;
    const QORMathVector toEnd = ((p[(tip + 1) % 3] - p[tip]) + (p[(tip + 2) % 3] - p[tip])) / 2;
    return p[tip] + std::sqrt(share) * toEnd;
  }

  const QORPolyMeshImpl& _mesh;
  const MeshShells& _shells;
  const std::vector<int>& _shellOf;
  LineDepths<int> _depths;
  std::vector<int> _triangles;                 ///< in the order of `_depths`
  std::vector<std::vector<int>> _trianglesOf;  ///< by shell
};

}  // namespace

MeshShells::MeshShells(const QORPolyMeshImpl& mesh) : _mesh(mesh) {
  const TriangleList triangles = ReadCorners(mesh);
  const BarTriangles bars(triangles, mesh.GetNbVertices());
  bars.ForEachBar([&](int, int, Sides sides) { _hasBranch |= sides.size() > 2; });
  _shellOf = FindPieces(bars, mesh.GetNbTriangles());
  std::vector<int> numbers(_shellOf.size(), -1);
  for (int triangle = 1; triangle < std::ssize(_shellOf); ++triangle) {
    int& number = numbers[_shellOf[triangle]];
    if (number < 0) {
      number = static_cast<int>(_shells.size());
      _shells.emplace_back();
    }
    _shellOf[triangle] = number;
  }

  QORMathPoint origin;
  if (mesh.GetNbVertices() > 0) ThrowIfFailed(mesh.GetVertexPosition(1, origin));
  for (int triangle = 1; triangle < std::ssize(_shellOf); ++triangle) {
    const auto [a, b, c] = GetCorners(mesh, triangle);
    const QORMathVector normal = (b - a) ^ (c - a);
    Shell& shell = _shells[_shellOf[triangle]];
    shell.area += normal.Norm() / 2;
    shell.volume += (a - origin) * normal / 6;
  }

  // The bars of one border share their ends.
  DisjointSets borders(mesh.GetNbVertices() + 1);
  ForEachOpenBar(bars, _shellOf, [&](const Bar& bar, int shell, int sum) {
    _openBars.push_back({bar.low, bar.high, shell, sum, bar.sides.size() == 1});
    borders.Unite(bar.low, bar.high);
    _shells[shell].isClosed = false;
    _shells[shell].hasGap |= _openBars.back().IsAtTurnedTriangle();
  });
  for (const auto& [border, lid] : FindLids(DisjointSets(static_cast<int>(_shells.size())), borders)) {
    Shell& shell = _shells[border.first];
    shell.hasGap |= lid.twiceArea.Norm() / 2 > Flat * shell.area;
  }
}

MeshShells::Lids MeshShells::FindLids(const DisjointSets& parts, const DisjointSets& borders) const {
  Lids lids;
  if (_openBars.empty()) return lids;
  QORMathPoint origin, a, b;
  ThrowIfFailed(_mesh.GetVertexPosition(1, origin));
  for (const OpenBar& bar : _openBars) {
    if (bar.IsAtTurnedTriangle()) continue;
    ThrowIfFailed(_mesh.GetVertexPosition(bar.low, a));
    ThrowIfFailed(_mesh.GetVertexPosition(bar.high, b));
    Lid& lid = lids[{parts.Find(bar.shell), borders.Find(bar.low)}];
    lid.twiceArea += bar.sum * ((a - origin) ^ (b - origin));
    ++lid.nbBars;
  }
  return lids;
}

bool MeshShells::MayMeet() const {
  const auto nbClosed = std::ranges::count_if(_shells, &Shell::isClosed);
  return nbClosed > 1 || (nbClosed == 1 && _hasBranch);
}

bool MeshShells::HasLeak() const {
  if (_openBars.empty()) return false;
  DisjointSets borders(_mesh.GetNbVertices() + 1), parts(static_cast<int>(_shells.size()));
  std::map<int, int> shellAt;  // by vertex
  for (const OpenBar& bar : _openBars) {
    borders.Unite(bar.low, bar.high);
    for (const int vertex : {bar.low, bar.high}) shellAt.try_emplace(vertex, bar.shell);
  }
  // On both sides of a crack, shells are parts of the same solid.
  std::vector<int> vertices;
  std::vector<QORMathPoint> points;
  for (const auto& [vertex, shell] : shellAt) {
    vertices.push_back(vertex);
    ThrowIfFailed(_mesh.GetVertexPosition(vertex, points.emplace_back()));
  }
  ForEachNearPair(points, [&](int a, int b) {
    borders.Unite(vertices[a], vertices[b]);
    parts.Unite(shellAt[vertices[a]], shellAt[vertices[b]]);
  });

  std::vector<double> areas(_shells.size()), missing(_shells.size());  // by part
  for (int shell = 0; shell < parts.Size(); ++shell) areas[parts.Find(shell)] += _shells[shell].area;
  for (const auto& [border, lid] : FindLids(parts, borders)) {
    const int part = border.first;
    const double area = lid.twiceArea.Norm() / 2;
    // A sheet that ends at three sides is itself nearly a triangle. Otherwise one is missing there.
    const bool isMissingTriangle = lid.nbBars == 3 && area < areas[part] / 2;
    if (!isMissingTriangle) missing[part] += area;
  }
  // Of the area. Links of robots lack up to a sixth where others are mounted, but an open cube lacks a fifth.
  constexpr double MostMissing = 0.19;
  std::vector<char> hasFreeBar(_shells.size());
  for (const OpenBar& bar : _openBars) hasFreeBar[bar.shell] |= bar.isFree;
  return std::ranges::any_of(_openBars,
                             [&](const OpenBar& bar) {
                               const int part = parts.Find(bar.shell);
                               return !hasFreeBar[bar.shell] || missing[part] < MostMissing * areas[part];
                             }) ||
         HasOpenEndInSolid();
}

bool MeshShells::HasOpenEndInSolid() const {
  using Corners = std::array<QORMathPoint, 3>;
  const auto forEachTriangle = [this](const auto& visit) {
    for (int triangle = 1; triangle < std::ssize(_shellOf); ++triangle)
      visit(triangle, GetCorners(_mesh, triangle));
  };
  LineDepths<int> solids;
  QORMathBox box;
  bool hasSolid = false;
  forEachTriangle([&](int triangle, const Corners& p) {
    for (const QORMathPoint& point : p) box.AddInside(point);
    if (Get(triangle).hasGap) return;
    solids.Add(p, 1);
    hasSolid = true;
  });
  if (!hasSolid) return false;
  solids.Build(CallingThread, &Along);
  // Nothing if the place lies on a solid.
  const auto isInSolid = [&](const QORMathPoint& place) -> std::optional<bool> {
    int depth = 0;
    bool isClear = true;
    solids.ForEachCrossing(place, Along, [&](const LineDepths<int>::Crossing& crossing) {
      isClear &= solids.IsClear(crossing);
      if (crossing.height > 0) depth += crossing.change;
    });
    return isClear ? std::optional(depth != 0) : std::nullopt;
  };

  std::set<std::tuple<int, int, int>> borders;
  for (const OpenBar& bar : _openBars) borders.emplace(bar.shell, bar.low, bar.high);
  const double step = 1e-4 * box.GetDiagonal().Norm();  // more than files round, and less than walls measure
  std::vector<char> leavesSolids(_shells.size()), endsOutside(_shells.size());
  forEachTriangle([&](int triangle, const Corners& p) {
    const int shell = _shellOf[triangle];
    if (!_shells[shell].hasGap || endsOutside[shell]) return;
    if (!leavesSolids[shell])
      leavesSolids[shell] = isInSolid(p[0] + ((p[1] - p[0]) + (p[2] - p[0])) / 3) == false;
    int corners[3];
    ThrowIfFailed(_mesh.GetTriangle(triangle, corners));
    for (const int k : {0, 1, 2}) {
      const int next = (k + 1) % 3;
      const auto [low, high] = std::minmax(corners[k], corners[next]);
      if (!borders.contains({shell, low, high})) continue;
      const QORMathVector bar = p[next] - p[k], beyond = bar ^ (bar ^ (p[(k + 2) % 3] - p[k]));
      if (isInSolid(p[k] + bar / 2 + step * beyond.Normalized()) != true) endsOutside[shell] = true;
    }
  });
  for (int shell = 0; shell < std::ssize(_shells); ++shell)
    if (leavesSolids[shell] && !endsOutside[shell]) return true;
  return false;
}

bool MeshShells::IsInsideOut(const Shell& shell) const {
  return !shell.hasGap && shell.volume < -Flat * std::pow(shell.area, 1.5);
}

std::vector<char> MeshShells::FindTurned(bool doubtsOpen) const {
  std::vector<char> isTurned(_shellOf.size());
  if (std::none_of(_shells.begin(), _shells.end(), [this](auto& shell) { return IsInsideOut(shell); }))
    return isTurned;
  // The shells around another one are larger, so these come first.
  std::vector<int> closed;
  for (int shell = 0; shell < std::ssize(_shells); ++shell)
    if (!_shells[shell].hasGap) closed.push_back(shell);
  const auto getSize = [this](int shell) { return std::abs(_shells[shell].volume); };
  std::ranges::stable_sort(closed, std::greater(), getSize);

  std::vector<QORMathBox> boxes(doubtsOpen ? _shells.size() : 0);
  QORMathBox open;
  for (int triangle = 1; triangle < std::ssize(_shellOf) && doubtsOpen; ++triangle)
    for (const QORMathPoint& point : GetCorners(_mesh, triangle))
      (Get(triangle).hasGap ? open : boxes[_shellOf[triangle]]).AddInside(point);
  const auto isNearOpen = [&](int shell) {
    for (const int axis : {0, 1, 2})
      if (open.IsEmpty() || boxes[shell].GetLow()[axis] > open.GetHigh()[axis] ||
          boxes[shell].GetHigh()[axis] < open.GetLow()[axis])
        return false;
    return true;
  };

  // A shell lies in another one, or in material, if no more of it is outside than rounding explains.
  constexpr double Rounding = 1e-3;
  std::vector<char> isShellTurned(_shells.size());
  std::optional<Surroundings> surroundings;
  bool isAnyTurned = false;
  for (const int shell : closed) {
    const bool isInsideOut = IsInsideOut(_shells[shell]);
    if (!isInsideOut && !isAnyTurned) continue;
    double length = 0, inMaterial = 0;
    std::map<int, double> inOther;
    if (shell != closed.front()) {
      if (!surroundings) surroundings.emplace(_mesh, *this, _shellOf);
      surroundings->ForEachStretch(shell, [&](double stretch, const auto& depths) {
        int material = 0;
        for (const auto& [other, depth] : depths) {
          if (depth == 0 || getSize(other) <= getSize(shell)) continue;
          material += isShellTurned[other] ? -depth : depth;
          inOther[other] += stretch;
        }
        length += stretch;
        if (material > 0) inMaterial += stretch;
      });
    }
    const double least = (1 - Rounding) * length;
    int nearest = -1;
    for (const auto& [other, within] : inOther)
      if (within >= least && (nearest < 0 || getSize(other) < getSize(nearest))) nearest = other;
    const bool turnsWithNearest = nearest >= 0 && isShellTurned[nearest];
    const bool isCavity = (length > 0 && inMaterial >= least) || (doubtsOpen && isNearOpen(shell));
    isShellTurned[shell] = turnsWithNearest != (isInsideOut != turnsWithNearest && !isCavity);
    isAnyTurned |= isShellTurned[shell] != 0;
  }
  for (int triangle = 1; triangle < std::ssize(_shellOf); ++triangle)
    isTurned[triangle] = isShellTurned[_shellOf[triangle]];
  return isTurned;
}

std::vector<char> FindTurnedTriangles(std::span<const std::array<QORMathPoint, 3>> triangles,
                                      bool doubtsOpen) {
  std::vector<QORMathPoint> points;
  points.reserve(3 * triangles.size());
  for (const auto& corners : triangles) points.insert(points.end(), corners.begin(), corners.end());
  const std::vector<int> pointOf = WeldPoints(points);

  std::vector<std::array<int, 3>> whole;       // those whose corners do not come together
  std::vector<int> numbers(triangles.size());  // in the mesh; 0 for the others
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    const int a = pointOf[3 * i] + 1, b = pointOf[3 * i + 1] + 1, c = pointOf[3 * i + 2] + 1;
    if (a == b || b == c || c == a) continue;
    whole.push_back({a, b, c});
    numbers[i] = static_cast<int>(whole.size());
  }
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  ThrowIfFailed(mesh->Fill(std::move(points), std::move(whole)));
  const std::vector<char> isTurned = MeshShells(*mesh).FindTurned(doubtsOpen);
  std::vector<char> result(triangles.size());
  std::ranges::transform(numbers, result.begin(), [&](int number) { return isTurned[number]; });
  return result;
}

}  // namespace Poly
