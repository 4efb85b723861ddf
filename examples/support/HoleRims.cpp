#include "HoleRims.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>
#include <utility>

#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"
#include "QORPolyMeshNormalComputer.h"

namespace {

constexpr double Level = 1 - 1e-5;  // the cosine between directions that count as one
constexpr double Smooth = 0.8;      // the cosine at the bends of what is round, which has ten sides at least
constexpr double Flatness = 1e-4;   // of a rim's length; files with six digits are no flatter
constexpr double Upright = 1e-3;    // the cosine between a normal and a way along the surface, up to rounding

QORMathPoint ReadPosition(const QORIPolyMesh& mesh, int vertex) {
  QORMathPoint position;
  mesh.GetVertexPosition(vertex, position);
  return position;
}

QORMathVector ReadNormal(const QORIPolyMesh& mesh, int triangle) {
  QORMathPoint p[3];
  mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]);
  return ((p[1] - p[0]) ^ (p[2] - p[0])).Normalized();
}

/// Twice the area of a flat loop.
double GetArea(const QORIPolyMesh& mesh, const Loop& loop) {
  const QORMathPoint first = ReadPosition(mesh, loop[0]);
  QORMathVector sum;
  for (std::size_t i = 2; i < loop.size(); ++i)
    sum += (ReadPosition(mesh, loop[i]) - first) ^ (ReadPosition(mesh, loop[i - 1]) - first);
  return sum.Norm();
}

/// Whether the surface has an edge at the vertex.
bool IsAtEdge(const QORIPolyMesh& mesh, int vertex) {
  QORRawCollint around;
  mesh.GetTriangleNeighborsOfVertex(vertex, around);
  const QORMathVector normal = ReadNormal(mesh, around[1]);
  return std::ranges::any_of(around,
                             [&](int triangle) { return ReadNormal(mesh, triangle) * normal < Smooth; });
}

/// Cuts one flat face after the other off the loop, that with the most corners first. Each is a whole face,
/// or each is a piece of one, which goes on beside the loop; the last one may be either. Returns none if
/// something else is left.
std::vector<Loop> CutIntoFaces(const QORIPolyMesh& mesh, Loop loop, bool arePieces) {
  double length = 0;
  std::map<int, int> beside;  // by a bar's first vertex, the third corner of the triangle at the bar
  QORRawCollint onBar;
  for (std::size_t node = 0; node < loop.size(); ++node) {
    const int start = loop[node], end = loop[(node + 1) % loop.size()];
    length += ReadPosition(mesh, start).DistanceTo(ReadPosition(mesh, end));
    mesh.GetTriangleNeighborsOfBar(start, end, onBar);
    int corners[3];
    mesh.GetTriangle(onBar[1], corners);
    beside[start] = corners[0] + corners[1] + corners[2] - start - end;
  }

  struct Run {
    int first = 0, nbBars = 0, nbCorners = 0;
    int next = 1;  // bars on, another run may be better; those that begin before are parts of this one
    bool isFace = false;
  };
  // Follows the loop from a node on for as long as it stays in a plane.
  const auto getRun = [&](int first) {
    const int nbNodes = static_cast<int>(loop.size());
    const auto at = [&](int node) { return ReadPosition(mesh, loop[(first + node) % nbNodes]); };
    QORMathVector normal, last = (at(1) - at(0)).Normalized(), straight = last, area;
    const auto isInPlane = [&](const QORMathPoint& position) {
      return std::abs((position - at(0)) * normal) <= Flatness * length;
    };
    Run run{first, 1, 2};
    for (; run.nbBars < nbNodes - 1; ++run.nbBars) {
      const QORMathPoint here = at(run.nbBars), there = at(run.nbBars + 1);
      const QORMathVector way = (there - here).Normalized();
      const bool bends = way * straight < Level;
      if (normal == QORMathVector() && bends) normal = (straight ^ way).Normalized();
      if (!isInPlane(there)) break;
      if (bends) run.next = run.nbBars, straight = way;
      run.nbCorners += way * last < Smooth;
      last = way;
      area += (here - at(0)) ^ (there - at(0));
    }
    if (run.nbBars == nbNodes - 1) ++run.nbBars;  // that which closes the loop
    bool isPiece = false;
    // A whole face has none beside it in its plane, and a piece does not fold back onto the other one.
    int nbRefused = 0;  // bars up to the last one where it is otherwise
    for (int bar = 0; bar < run.nbBars; ++bar) {
      const auto third = beside.find(loop[(first + bar) % nbNodes]);
      if (third == beside.end()) continue;
      const QORMathPoint position = ReadPosition(mesh, third->second);
      if (!isInPlane(position)) continue;
      const bool goesOn = ((at(bar + 1) - at(bar)) ^ (position - at(bar))) * area < 0;
      if (arePieces && goesOn)
        isPiece = true;
      else
        nbRefused = bar + 1;
    }
    run.isFace = nbRefused == 0 && isPiece == arePieces;
    if (nbRefused > 0) run.next = std::min(run.next, nbRefused);
    return run;
  };

  // Three corners always lie in a plane, and tell no whole face.
  const int fewestCorners = arePieces ? 3 : 4;
  std::vector<Loop> faces;
  for (;;) {
    const int nbNodes = static_cast<int>(loop.size());
    Run best;
    for (int node = 0; node < nbNodes;) {
      const Run run = getRun(node);
      if (run.nbBars == nbNodes) {
        if (arePieces && !run.isFace && nbNodes == 3) return {};
        faces.push_back(loop);
        return faces;
      }
      if (run.isFace && run.nbCorners > best.nbCorners) best = run;
      node += run.next;
    }
    if (best.nbCorners < fewestCorners) return {};
    std::rotate(loop.begin(), loop.begin() + best.first, loop.end());
    faces.emplace_back(loop.begin(), loop.begin() + best.nbBars + 1);
    loop.erase(loop.begin() + 1, loop.begin() + best.nbBars);
    beside.erase(loop.front());
  }
}

}  // namespace

std::vector<Loop> FindLoops(const QORIPolyMesh& mesh, std::multimap<int, int> bars) {
  std::vector<Loop> loops;
  while (!bars.empty()) {
    const auto first = bars.begin();
    Loop loop{first->first};
    for (int at = first->second; bars.contains(at);) {
      QORMathVector normal;
      QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, at, normal);
      const auto getAngle = [&, here = ReadPosition(mesh, at)](const auto& bar) {
        return (ReadPosition(mesh, loop.back()) - here)
            .GetAngleTo(ReadPosition(mesh, bar.second) - here, normal);
      };
      const auto next =
          std::min_element(bars.lower_bound(at), bars.upper_bound(at),
                           [&](const auto& a, const auto& b) { return getAngle(a) < getAngle(b); });
      if (next == first) {
        loops.push_back(loop);
        break;
      }
      loop.push_back(std::exchange(at, bars.extract(next).mapped()));
    }
    bars.erase(first);
  }
  return loops;
}

std::vector<Loop> SplitAtFolds(const QORIPolyMesh& mesh, const Loop& loop) {
  // Corners may also lie in a plane by chance, as in the diagonal of a block. Such faces are mostly larger.
  std::vector<Loop> best{loop};
  double leastArea = std::numeric_limits<double>::max();
  for (const bool arePieces : {false, true}) {
    std::vector<Loop> faces = CutIntoFaces(mesh, loop, arePieces);
    // Whole faces alone, without half of one at the end, leave little doubt.
    if (!arePieces && !faces.empty() && faces.back().size() > 3) return faces;
    double area = 0;
    for (const Loop& face : faces) area += GetArea(mesh, face);
    if (!faces.empty() && area < leastArea) best = std::move(faces), leastArea = area;
  }
  return best;
}

Rim::Rim(const QORIPolyMesh& mesh, const Loop& loop)
    : QORIPolyHoleBoundary(static_cast<int>(loop.size())), vertices(loop) {
  QORRawCollint around;
  for (int node = 0; node < _nbNodes; ++node) {
    _positions[node] = ReadPosition(mesh, loop[node]);
    QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, loop[node], _normals[node]);
    _box.AddInside(_positions[node]);
    _surroundings += _normals[node];
    if (node > 1) _area += (_positions[node] - _positions[0]) ^ (_positions[node - 1] - _positions[0]);
    mesh.GetTriangleNeighborsOfVertex(loop[node], around);
    for (const int triangle : around) {
      QORMathPoint p[3];
      mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]);
      std::rotate(p, std::find(p, p + 2, _positions[node]), p + 3);
      _adjTriangles[node].emplace_back(p[1], p[2]);
    }
  }
  _length = Length();
  _isFlat = IsInPlane(*this);
  _isShore = _area.Normalized() * _surroundings < -Upright * _nbNodes;
  _isAmongFaces = FindFacesBeside(mesh);
  _isCurved = !_isAmongFaces && (!_isFlat || EndsDome(mesh));
  _isMouth = _isFlat && Looks(_area.Normalized(), Level);
  FindCrack();
}

bool Rim::FindFacesBeside(const QORIPolyMesh& mesh) {
  QORRawCollint around;
  int nbFlat = 0;  // bars beside which two triangles lie in one plane
  for (int node = 0; node < _nbNodes; ++node) {
    mesh.GetTriangleNeighborsOfBar(vertices[node], vertices[(node + 1) % _nbNodes], around);
    if (around.Size() == 0) continue;  // at a fold, where another missing face begins
    const int triangle = around[1];
    const QORMathVector& normal = _normalsBeside.emplace_back(ReadNormal(mesh, triangle));
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    bool isFlat = false;
    for (int k = 0; k < 3; ++k) {
      mesh.GetTriangleNeighborsOfBar(corners[k], corners[(k + 1) % 3], around);
      for (const int other : around) isFlat |= other != triangle && ReadNormal(mesh, other) * normal > Level;
    }
    nbFlat += isFlat;
  }
  const bool hasEdges = std::ranges::any_of(vertices, [&](int vertex) { return IsAtEdge(mesh, vertex); });
  return hasEdges && (_isFlat || 2 * nbFlat > _nbNodes);
}

bool Rim::Tells(const QORIPolyMesh& patch) const {
  if (!_isAmongFaces) return true;
  struct Side {
    QORMathVector normal;
    bool continuesFace;
  };
  std::map<std::pair<int, int>, Side> sides;
  for (const int triangle : QORIPolyMeshTriangleIterator(patch)) {
    const QORMathVector normal = ReadNormal(patch, triangle);
    int corners[3];
    patch.GetTriangle(triangle, corners);
    const bool continuesFace = std::ranges::any_of(corners, [&](int corner) {
      const int node = _nbNodes - corner;
      return std::ranges::any_of(_adjTriangles[node], [&](const auto& beside) {
        return ((beside.first - At(node)) ^ (beside.second - At(node))).Normalized() * normal > Smooth;
      });
    });
    for (int k = 0; k < 3; ++k) {
      const auto [other, isFirst] =
          sides.try_emplace(std::minmax(corners[k], corners[(k + 1) % 3]), Side{normal, continuesFace});
      if (!isFirst && other->second.normal * normal < Smooth &&
          !(continuesFace && other->second.continuesFace))
        return false;
    }
  }
  return true;
}

bool Rim::EndsDome(const QORIPolyMesh& mesh) const {
  const auto isRoundAt = [this](int node) {
    const double bend = (At(node) - At(node - 1)).Normalized() * (At(node + 1) - At(node)).Normalized();
    return bend > Smooth && bend < Level;
  };
  constexpr double About = 5;  // times more or less
  const QORMathVector up = _area.Normalized();
  const double halfWidth = std::sqrt(_area.Norm() / 2 / QORPI);
  const std::set<int> onRim(vertices.begin(), vertices.end());
  const auto getSlope = [&](const QORMathVector& normal) {
    return std::acos(std::clamp(normal * up, -1.0, 1.0));
  };
  QORRawCollint around;
  int nbRound = 0, nbAtDome = 0;
  for (int node = 0; node < _nbNodes; ++node) {
    nbRound += isRoundAt(node);
    // The normal at the rim is that of the triangles beside it, half a row away; one row away, it is between
    // theirs and that of the next ones.
    const double slope = getSlope(_normals[node]);
    double outerSlope = 0, distance = 0;
    int nbOuter = 0;
    mesh.GetTriangleNeighborsOfVertex(vertices[node], around);
    for (const int triangle : around) {
      int corners[3];
      mesh.GetTriangle(triangle, corners);
      for (const int corner : corners) {
        if (onRim.contains(corner) || IsAtEdge(mesh, corner)) continue;  // an edge is no bend
        QORMathVector normal;
        QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, corner, normal);
        outerSlope += getSlope(normal);
        distance += ReadPosition(mesh, corner).DistanceTo(_positions[node]);
        ++nbOuter;
      }
    }
    if (nbOuter == 0) continue;
    const double bend = 2 * (outerSlope / nbOuter - slope);  // over one row
    const double wayToLevel = (slope - bend / 2) / bend * distance / nbOuter;
    nbAtDome += wayToLevel > halfWidth / About && wayToLevel < halfWidth * About;
  }
  return 2 * nbRound > _nbNodes && 2 * nbAtDome > _nbNodes;
}

void Rim::FindCrack() {
  const auto getAngle = [this](int node) {
    return (At(node - 1) - At(node)).GetAngleTo(At(node + 1) - At(node));
  };
  int tip = 0;
  for (int node = 1; node < _nbNodes; ++node)
    if (getAngle(node) < getAngle(tip)) tip = node;

  // Walks down both sides from the sharpest tip, always over the shorter bridge.
  std::vector<std::array<int, 3>> strip;
  double twiceArea = 0, squares = 0;
  for (int ahead = tip, behind = tip + _nbNodes - 1; behind - ahead > 1;) {
    const bool goesAhead = At(ahead + 1).DistanceTo(At(behind)) < At(ahead).DistanceTo(At(behind - 1));
    const int third = goesAhead ? ahead + 1 : behind - 1;
    strip.push_back({vertices[ahead % _nbNodes], vertices[behind % _nbNodes], vertices[third % _nbNodes]});
    twiceArea += ((At(behind) - At(ahead)) ^ (At(third) - At(ahead))).Norm();
    (goesAhead ? ahead : behind) = third;
  }
  constexpr double CrackWidth = 0.03;  // of a side's length
  for (int node = 0; node < _nbNodes; ++node) squares += At(node).SquareDistanceTo(At(node + 1));
  if (twiceArea < CrackWidth * squares) _crack = std::move(strip);
}

bool Rim::IsInPlane(const Rim& other) const {
  const QORMathVector normal = _area.Normalized();
  return std::all_of(other._positions.begin(), other._positions.end(), [&](const QORMathPoint& position) {
    return std::abs((position - _positions[0]) * normal) <= Flatness * _length;
  });
}

bool Rim::IsBackOf(const QORMathVector& normal) const {
  return std::any_of(_normals.begin(), _normals.end(),
                     [&](const QORMathVector& at) { return at * normal < -Level; });
}

std::array<int, 2> Rim::GetViewAxes() const {
  const double x = std::abs(_area.x), y = std::abs(_area.y), z = std::abs(_area.z);
  const int axis = x >= y && x >= z ? 0 : y >= z ? 1 : 2;
  const int u = (axis + 1) % 3, v = (axis + 2) % 3;
  return _area[axis] < 0 ? std::array{v, u} : std::array{u, v};
}

bool Rim::RunsAround(const QORMathPoint& point) const {
  const auto [u, v] = GetViewAxes();
  bool isInside = false;
  for (int node = 0; node < _nbNodes; ++node) {
    const QORMathPoint &a = At(node), &b = At(node + 1);
    if ((a[v] > point[v]) == (b[v] > point[v])) continue;
    if (a[u] + (point[v] - a[v]) / (b[v] - a[v]) * (b[u] - a[u]) > point[u]) isInside = !isInside;
  }
  return isInside;
}

bool Rim::BoundsFaceWith(const Rim& inner) const {
  if (!_isFlat || !inner._isFlat || _area * inner._area >= 0 || !_box.IsContaining(inner._box.GetLow(), 0) ||
      !_box.IsContaining(inner._box.GetHigh(), 0))
    return false;
  const QORMathVector normal = _area.Normalized();
  return IsInPlane(inner) && !IsBackOf(normal) && !inner.IsBackOf(normal) && RunsAround(inner._positions[0]);
}

bool Rim::Looks(const QORMathVector& direction, double least) const {
  return std::ranges::all_of(_normalsBeside,
                             [&](const QORMathVector& normal) { return normal * direction > least; });
}

bool Rim::BoundsWallWith(const Rim& other) const {
  if (_nbNodes > other._nbNodes) return other.BoundsWallWith(*this);
  if (!_isFlat || !other._isFlat || std::abs(GetSize() - other.GetSize()) > Flatness * GetSize())
    return false;
  const QORMathVector way = other.GetCenter() - GetCenter(), ahead = way.Normalized(), back = -1 * ahead;
  const bool looksAhead = Looks(ahead, Upright), looksBack = Looks(back, Upright),
             otherLooksAhead = other.Looks(ahead, Upright), otherLooksBack = other.Looks(back, Upright);
  const bool isStep =
      _isShore != other._isShore && ((looksAhead && otherLooksAhead) || (looksBack && otherLooksBack));
  if (!(looksBack && otherLooksAhead) && !isStep) return false;
  return std::ranges::all_of(_positions, [&](const QORMathPoint& position) {
    return std::ranges::any_of(other._positions, [&](const QORMathPoint& facing) {
      return (position + way).DistanceTo(facing) <= Flatness * _length;
    });
  });
}

bool Rim::OpensTo(const Rim& other) const {
  constexpr int FewestSides = 6;  // a face may lack a few triangles, too
  if (!_isMouth || _nbNodes < FewestSides || !other._isFlat) return false;
  const QORMathVector normal = _area.Normalized();
  if (std::abs(other._area.Normalized() * normal) < Level) return false;
  const QORMathVector way = ((other.GetCenter() - GetCenter()) * normal) * normal;
  return way.Norm() > Flatness * _length &&
         (RunsAround(other.GetCenter() - way) || other.RunsAround(GetCenter() + way));
}

bool Rim::Surrounds(const Rim& other) const {
  constexpr double Margin = 0.1;
  return _isCurved && !IsShore() && other.IsShore() && other._length < _length &&
         _surroundings * other._surroundings > 0 && IsNear(other._box.GetLow(), Margin) &&
         IsNear(other._box.GetHigh(), Margin);
}

bool IsFace(const Hole& hole) {
  if (hole.size() == 1) return hole[0].IsFlat() && hole[0].WantsLid();
  return std::all_of(hole.begin() + 1, hole.end(),
                     [&](const Rim& inner) { return hole[0].BoundsFaceWith(inner); });
}

std::vector<Hole> GatherIslands(std::vector<Hole> holes) {
  // The largest first: an inner rim of one face cannot be the outer rim of another.
  std::vector<Hole*> order;
  for (Hole& hole : holes) order.push_back(&hole);
  std::stable_sort(order.begin(), order.end(),
                   [](const Hole* a, const Hole* b) { return (*a)[0].GetSize() > (*b)[0].GetSize(); });
  for (Hole* const inner : order) {
    Hole* around = nullptr;
    for (Hole& hole : holes)
      if (!hole.empty() && &hole != inner &&
          (hole[0].Surrounds((*inner)[0]) || hole[0].BoundsFaceWith((*inner)[0])) &&
          (!around || hole[0].GetSize() < (*around)[0].GetSize()))
        around = &hole;
    if (!around) continue;
    around->insert(around->end(), inner->begin(), inner->end());
    inner->clear();
  }
  std::erase_if(holes, [](const Hole& hole) { return hole.empty(); });
  return holes;
}

void GatherWalls(std::vector<Hole>& holes) {
  // Sorted along x, so that the nearest one is found without a look at all others.
  std::ranges::stable_sort(holes, {}, [](const Hole& hole) { return hole[0].GetCenter().x; });
  const int nbHoles = static_cast<int>(holes.size());
  std::vector<int> nearest(holes.size(), -1);
  for (int from = 0; from < nbHoles; ++from) {
    const Rim& rim = holes[from][0];
    double distance = std::numeric_limits<double>::max();
    for (const int step : {-1, 1})
      for (int to = from + step; to >= 0 && to < nbHoles; to += step) {
        const Rim& other = holes[to][0];
        if (std::abs(other.GetCenter().x - rim.GetCenter().x) > distance) break;
        if (rim.GetDistanceTo(other) >= distance || !rim.BoundsWallWith(other)) continue;
        distance = rim.GetDistanceTo(other);
        nearest[from] = to;
      }
  }
  for (int from = 0; from < nbHoles; ++from) {
    const int to = nearest[from];
    if (to <= from || nearest[to] != from) continue;
    holes[from].push_back(holes[to][0]);
    holes[to].clear();
  }
  std::erase_if(holes, [](const Hole& hole) { return hole.size() != 2; });
}
