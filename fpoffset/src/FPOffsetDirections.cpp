// Each vertex of the base goes out by a direction that takes the planes of all its triangles at least the
// distance away. That is the mean of their normals, weighted by their angles and divided by the smallest
// cosine between it and a normal. At a pointed corner it would lead too far. There the vertex is *split*: the
// triangles are grouped by their normals, and each group gets a direction of its own: this is *k-means*
// clustering (Lloyd's algorithm), where each new seed is the normal farthest from those before. It begins
// with two groups and takes one more until the limits of the options hold.
//
// A *cosine* is always that between a direction and a normal, of length 1 both. A vertex has few triangles,
// so that all this is linear in the vertices in practice; at the tip of a fan with m triangles the time may
// grow with the cube of m.

#include "FPOffsetDirections.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "QORPolyComputeTriangleNormal.h"

namespace Poly {

using namespace FPOffset;

/// Groups the triangles around one vertex by their normals, into as few groups as the limits allow.
class FPOffsetDirections::Fan {
 public:
  Fan(const FPOffsetDirections& owner, int vertex, const QORRawCollint& triangles)
      : _owner(owner), _vertex(vertex), _triangles(triangles) {
    for (const int triangle : triangles)
      _members.push_back({owner._triangles[triangle].normal, owner._triangles[triangle].GetAngleAt(vertex)});
  }

  bool ComputeSingleDirection() {
    QORMathVector sum;
    for (const Member& member : _members) sum += member.angle * member.normal;
    _directions = {sum.Normalized()};
    return IsWithinLimits();
  }

  void ComputeFan() {
    for (std::size_t count = 2; count < _members.size(); ++count) {
      SeedFan(count);
      if (AssignFan() && Refine() && IsWithinLimits()) return;
    }
    SeedFan(_members.size());
    if (!AssignFan()) ThrowExceptionHR(E_FAIL);
  }

  /// Directions without triangles are left out.
  FPOffsetVertexDirections GetResult() const {
    FPOffsetVertexDirections result;
    for (std::size_t j = 0; j < _directions.size(); ++j) {
      const Range range = GetRange(j);
      if (range.IsEmpty()) continue;
      for (int i = 0; _directions.size() > 1 && i < std::ssize(_members); ++i)
        if (_members[i].direction == j)
          result.assignments.emplace_back(_triangles[i + 1], static_cast<int>(result.directions.size()));
      result.directions.push_back(_directions[j] / range.smallest);
    }
    std::sort(result.assignments.begin(), result.assignments.end());
    result.offsetVertices.resize(result.directions.size());
    return result;
  }

 private:
  struct Member {
    QORMathVector normal;
    double angle;
    std::size_t direction = 0;
  };
  /// The cosines between a direction and the normals of its triangles.
  struct Range {
    double smallest = 1, largest = -2;
    bool IsEmpty() const { return largest == -2; }
  };

  Range GetRange(std::size_t direction) const {
    Range range;
    for (const Member& member : _members) {
      if (member.direction != direction) continue;
      const double cosine = member.normal * _directions[direction];
      range = {std::min(range.smallest, cosine), std::max(range.largest, cosine)};
    }
    return range;
  }

  bool IsWithinLimits() const {
    // Without it, the tightest limits would split a flat vertex.
    constexpr double Noise = QORGetDefaultTolerance().GetNumericEpsilon();
    for (std::size_t j = 0; j < _directions.size(); ++j) {
      const Range range = GetRange(j);
      if (!range.IsEmpty() &&
          (range.smallest <= 0 || 1 / range.smallest > _owner._maxRatio + Noise ||
           1 - range.smallest / range.largest > _owner._maxPlaneError + Noise || LeansTooFar(j)))
        return false;
    }
    return true;
  }

  /// Where a surface grows into an inner bend, the blocks on both sides lean over it and leave what lies
  /// there to each other. Returns true if the offset vertex leans over one of the triangles at such a bend
  /// and has left the other one, as on a step that is lower than the distance. It does no harm where the
  /// blocks lean so little that all they leave is within the sag.
  bool LeansTooFar(std::size_t direction) const {
    const double smallest = GetRange(direction).smallest;
    if (std::abs(_owner._signedOffset) * (1 - smallest) <= _owner._sag) return false;
    const QORMathVector way = _owner._signedOffset / smallest * _directions[direction];
    std::vector<Lean> leans;
    for (std::size_t i = 0; i < _members.size(); ++i)
      if (_members[i].direction == direction) AddLeans(_triangles[static_cast<int>(i) + 1], way, leans);
    return std::ranges::any_of(leans, [&](const Lean& one) {
      return one.hasLeft && std::ranges::any_of(leans, [&](const Lean& other) {
               return other.end == one.end && !other.hasLeft;
             });
    });
  }

  /// The offset vertex leans over a triangle, away from one of its bars at the vertex.
  struct Lean {
    int end;       ///< of the bar
    bool hasLeft;  ///< it lies beyond the opposite side
  };
  void AddLeans(int number, const QORMathVector& way, std::vector<Lean>& leans) const {
    const FPOffsetTriangleGeometry& triangle = _owner._triangles[number];
    const auto k = std::ranges::find(triangle.vertices, _vertex) - triangle.vertices.begin();
    const int next = triangle.vertices[(k + 1) % 3], last = triangle.vertices[(k + 2) % 3];
    const QORMathPoint& origin = _owner._operand.GetPosition(_vertex);
    const QORMathVector toNext = _owner._operand.GetPosition(next) - origin,
                        toLast = _owner._operand.GetPosition(last) - origin;
    // Barycentric coordinates, all times twice the area.
    const double ofLast = std::max(0.0, way * (triangle.normal ^ toNext)),
                 ofNext = std::max(0.0, way * (toLast ^ triangle.normal)),
                 all = triangle.normal * (toNext ^ toLast);
    const bool hasLeft = ofLast + ofNext > all;
    if (ofLast > 0) leans.push_back({next, hasLeft});
    if (ofNext > 0) leans.push_back({last, hasLeft});
  }

  /// Each further direction is the normal that is farthest from those before.
  void SeedFan(std::size_t count) {
    _directions = {_members.front().normal};
    std::vector<double> nearness(_members.size(), -1);
    while (_directions.size() < count) {
      for (std::size_t i = 0; i < _members.size(); ++i)
        nearness[i] = std::max(nearness[i], _members[i].normal * _directions.back());
      _directions.push_back(
          _members[std::min_element(nearness.begin(), nearness.end()) - nearness.begin()].normal);
    }
  }

  /// False when a triangle faces away from all directions.
  bool AssignFan() {
    for (Member& member : _members) {
      double best = 0;
      for (std::size_t j = 0; j < _directions.size(); ++j)
        if (const double cosine = member.normal * _directions[j]; cosine > best)
          best = cosine, member.direction = j;
      if (best == 0) return false;
    }
    return true;
  }

  /// The length of the ways out, added up over the triangles: less is better.
  double FanObjective() const {
    double sum = 0;
    for (const Member& member : _members) sum += 1 / (member.normal * _directions[member.direction]);
    return sum;
  }

  /// Moves each direction to the mean of its normals, until the ways are no longer than with the seeds.
  /// Returns false when a triangle then faces away from all directions.
  bool Refine() {
    constexpr int MaxRounds = 10;  // mostly one is enough
    const double seeded = FanObjective();
    for (int round = 0; round < MaxRounds; ++round) {
      std::fill(_directions.begin(), _directions.end(), QORMathVector());
      for (const Member& member : _members) _directions[member.direction] += member.angle * member.normal;
      for (QORMathVector& direction : _directions) direction.Normalize();
      if (!AssignFan()) return false;
      if (FanObjective() <= seeded) break;
    }
    return true;
  }

  const FPOffsetDirections& _owner;
  const int _vertex;
  const QORRawCollint& _triangles;
  std::vector<Member> _members;
  std::vector<QORMathVector> _directions;  ///< of length 1
};

FPOffsetDirections::FPOffsetDirections(const Operand& operand, const Options& options, double shake)
    : _operand(operand),
      _signedOffset(GetSide(options) * options.GetOffsetValue()),
      _sag(options.GetSAG()),
      _maxRatio(options.GetMaxFPRatio()),
      _maxPlaneError(options.GetMaxRelativePlaneError()),
      _shake(shake),
      _triangles(operand.mesh->GetNbTriangles() + 1),
      _vertices(operand.mesh->GetNbVertices() + 1) {
  const ThreadMode mode = options.IsMTOn() ? AllThreads : CallingThread;
  ForEachIndex(_triangles.size() - 1, mode, [&](int i) {
    QORMathPoint a, b, c;
    ThrowIfFailed(operand.mesh->GetTrianglePoints(i + 1, a, b, c));
    _triangles[i + 1] = EvaluateTriangle(a, b, c);
    _triangles[i + 1].vertices = operand.GetCorners(i + 1);
  });
  const auto computeVertices = [this](std::size_t begin, std::size_t end, unsigned) {
    QORRawCollint triangles;
    for (std::size_t i = begin; i < end; ++i) ComputeVertex(static_cast<int>(i) + 1, triangles);
  };
  ForEachRange(_vertices.size() - 1, IndexGrain / 8, computeVertices, mode);
}

FPOffsetTriangleGeometry FPOffsetDirections::EvaluateTriangle(const QORMathPoint& a, const QORMathPoint& b,
                                                              const QORMathPoint& c) {
  return {QORPolyComputeTriangleNormal(a, b, c),
          {},
          {(b - a).GetAngleTo(c - a), (c - b).GetAngleTo(a - b), (a - c).GetAngleTo(b - c)}};
}

void FPOffsetDirections::ComputeVertex(int vertex, QORRawCollint& triangles) {
  ThrowIfFailed(_operand.mesh->GetTriangleNeighborsOfVertex(vertex, triangles));
  if (triangles.Size() == 0) return;
  Fan fan(*this, vertex, triangles);
  if (!fan.ComputeSingleDirection()) fan.ComputeFan();
  _vertices[vertex] = fan.GetResult();
  LeanOverFold(vertex, triangles);
  if (_shake > 0) Shake(vertex);
}

void FPOffsetDirections::LeanOverFold(int vertex, const QORRawCollint& triangles) {
  std::vector<QORMathVector>& directions = _vertices[vertex].directions;
  const bool isFold = std::ranges::any_of(directions, [&](const QORMathVector& a) {
    return std::ranges::any_of(directions, [&](const QORMathVector& b) {
      return a * b < 0 && (a.Normalized() + b.Normalized()).Norm() < SmallShift;
    });
  });
  if (!isFold) return;
  // The mesh also has the shape of what vanishes beside the distance.
  QORMathPoint origin, corners[3];
  ThrowIfFailed(_operand.mesh->GetVertexPosition(vertex, origin));
  QORMathVector inwards;  // nothing in the middle of a sheet
  for (const int triangle : triangles) {
    ThrowIfFailed(_operand.mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]));
    for (const QORMathPoint& corner : corners)
      inwards += (corner - origin).Normalized() / (2.0 * triangles.Size());
  }
  for (QORMathVector& direction : directions)
    direction -= (_signedOffset < 0 ? -SmallShift : SmallShift) * inwards;
}

void FPOffsetDirections::Shake(int vertex) {
  std::minstd_rand random(vertex);
  random.discard(1);  // the first number grows with the seed
  const auto draw = [&] {
    return _shake * (2.0 * random() / static_cast<double>(std::minstd_rand::max()) - 1) / std::sqrt(3.0);
  };
  for (QORMathVector& direction : _vertices[vertex].directions)
    for (int axis = 0; axis < 3; ++axis) direction[axis] += draw();
}

int FPOffsetDirections::GetDirectionOfTriangle(int vertex, int triangle) const {
  const auto& assignments = _vertices[vertex].assignments;
  if (assignments.empty()) return 0;
  const auto found = std::lower_bound(assignments.begin(), assignments.end(), std::pair(triangle, 0));
  if (found == assignments.end() || found->first != triangle) ThrowExceptionHR(E_FAIL);
  return found->second;
}

bool FPOffsetDirections::HasSingleDirection(int vertex, const QORRawCollint& triangles) const {
  return std::all_of(triangles.begin(), triangles.end(), [&](int triangle) {
    return GetDirectionOfTriangle(vertex, triangle) == GetDirectionOfTriangle(vertex, triangles[1]);
  });
}

QORMathPoint FPOffsetDirections::GetOffsetPoint(int vertex, int triangle) const {
  return _operand.GetPosition(vertex) +
         _signedOffset * _vertices[vertex].directions[GetDirectionOfTriangle(vertex, triangle)];
}

int FPOffsetDirections::GetOrAddOffsetVertex(int vertex, int triangle, BlockMesh& mesh) {
  return GetOrAddOffsetVertex(vertex, static_cast<std::size_t>(GetDirectionOfTriangle(vertex, triangle)),
                              mesh);
}

int FPOffsetDirections::GetOrAddOffsetVertex(int vertex, const QORMathVector& direction, BlockMesh& mesh) {
  constexpr double NbShifts = 3;  // a lean, a shake, and the rounding of both
  FPOffsetVertexDirections& known = _vertices[vertex];
  const auto found = std::ranges::find_if(known.directions, [&](const QORMathVector& other) {
    return (other - direction).Norm() < NbShifts * SmallShift;
  });
  const std::size_t number = found - known.directions.begin();
  if (found == known.directions.end()) {
    known.directions.push_back(direction);
    known.offsetVertices.push_back(0);
  }
  return GetOrAddOffsetVertex(vertex, number, mesh);
}

int FPOffsetDirections::GetOrAddOffsetVertex(int vertex, std::size_t direction, BlockMesh& mesh) {
  int& offsetVertex = _vertices[vertex].offsetVertices[direction];
  if (!offsetVertex) {
    offsetVertex = mesh.AddVertex(_operand.GetPosition(vertex) +
                                  _signedOffset * _vertices[vertex].directions[direction]);
    mesh.vertexFiliation.AddVertexSource(offsetVertex, vertex);
  }
  return offsetVertex;
}

}  // namespace Poly
