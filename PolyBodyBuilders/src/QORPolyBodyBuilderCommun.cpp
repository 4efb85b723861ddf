#include "QORPolyBodyBuilderCommun.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "PolyBarTriangles.h"
#include "PolyPointGrid.h"
#include "PolySet.h"
#include "PolyUnion.h"
#include "QORMathBox.h"

namespace {

using Triangle = QORPolyDecoMeshBars::Triangle;

/// Vertices by what they are, not by their number.
struct VertexComparator {
  const QORPolyDecoMeshBars& mesh;
  QORMathPoint center;
  bool withAttributes;

  /// Calls `act` with each number that counts.
  template <class Act>
  void ForEachNumber(int vertex, Act act) const {
    const QORMathVector position = mesh.positions[vertex] - center;
    for (int axis = 0; axis < 3; ++axis) act(position[axis]);
    if (!withAttributes) return;
    if (static_cast<std::size_t>(vertex) < mesh.normals.size())
      for (int axis = 0; axis < 3; ++axis) act(mesh.normals[vertex][axis]);
    if (static_cast<std::size_t>(vertex) < mesh.textures.size())
      act(mesh.textures[vertex].x), act(mesh.textures[vertex].y);
  }
  bool Equal(int a, int b) const {
    float ofA[8] = {}, ofB[8] = {};
    int i = 0, j = 0;
    ForEachNumber(a, [&](double number) { ofA[i++] = static_cast<float>(number); });
    ForEachNumber(b, [&](double number) { ofB[j++] = static_cast<float>(number); });
    return std::equal(ofA, ofA + 8, ofB);
  }
  std::size_t Hash(int vertex) const {
    std::uint64_t hash = 0;
    ForEachNumber(vertex, [&](double number) {
      const float rounded = static_cast<float>(number) + 0.0f;  // one zero
      hash = (std::rotl(hash, 23) ^ std::bit_cast<std::uint32_t>(rounded)) * 0x9e3779b97f4a7c15u;
    });
    return hash ^ hash >> 32;
  }
};

}  // namespace

namespace QORPolyBodyBuilderCommun {

int FindMateOfFirst(const QORPolyDecoMeshBars& mesh, std::span<const PolyBarTriangles::Side> sides) {
  const auto apexOf = [&](int i) {
    return mesh.PointsOf(mesh.triangles[sides[i].triangle])[(sides[i].corner + 2) % 3];
  };
  // They cover the same triangle from both sides.
  const auto isBackOf = [&](int i, int j) {
    return sides[i].isForward != sides[j].isForward && apexOf(i) == apexOf(j);
  };
  for (int mate = 1; mate < 4; ++mate) {
    const int other = mate % 3 + 1, last = other % 3 + 1;
    if (sides[mate].isForward == sides[0].isForward || apexOf(mate) == apexOf(0)) continue;
    if ((isBackOf(0, other) && isBackOf(mate, last)) || (isBackOf(0, last) && isBackOf(mate, other)))
      return mate;
  }
  return 0;
}

QORMathPoint GetMiddle(const QORPolyDecoMeshBars& mesh) {
  QORMathBox box;
  for (const QORMathPoint& position : mesh.positions) box.AddInside(position);
  return box.IsEmpty() ? QORMathPoint() : box.GetBoxCenter();
}

std::vector<int> FindFirstOfSame(const QORPolyDecoMeshBars& mesh, const QORMathPoint& center,
                                 bool withAttributes) {
  Poly::Set<int, VertexComparator> known({mesh, center, withAttributes});
  known.Reserve(mesh.NbVertices());
  std::vector<int> firsts(mesh.NbVertices());
  for (int vertex = 0; vertex < mesh.NbVertices(); ++vertex) {
    const int* first = nullptr;
    known.Insert(vertex, &first);
    firsts[vertex] = *first;
  }
  return firsts;
}

void MergeIdenticalVertices(QORPolyDecoMeshBars& mesh) {
  const std::vector<int> firsts = FindFirstOfSame(mesh, GetMiddle(mesh), true);
  for (Triangle& triangle : mesh.triangles)
    for (int& vertex : triangle.vertices) vertex = firsts[vertex];
}

void MergeSmoothVertices(QORPolyDecoMeshBars& mesh) {
  PolyUnion groups(mesh.NbVertices());
  const PolyBarTriangles table(mesh.NbVertices(), mesh.triangles,
                               [&](const Triangle& triangle) { return mesh.PointsOf(triangle); });
  const auto normalOf = [&](const PolyBarTriangles::Side& side) {
    const auto [a, b, c] = mesh.PointsOf(mesh.triangles[side.triangle]);
    return (mesh.positions[b] - mesh.positions[a]) ^ (mesh.positions[c] - mesh.positions[a]);
  };
  const auto joinIfSmooth = [&](const PolyBarTriangles::Side& a, const PolyBarTriangles::Side& b) {
    const auto &ofA = mesh.triangles[a.triangle].vertices, &ofB = mesh.triangles[b.triangle].vertices;
    const bool isSameWay = a.isForward == b.isForward;  // one of them is turned over
    const int start = ofA[a.corner], end = ofA[(a.corner + 1) % 3];
    const int atStart = ofB[(b.corner + !isSameWay) % 3], atEnd = ofB[(b.corner + isSameWay) % 3];
    if (start == atStart && end == atEnd) return;
    const QORMathVector normal = normalOf(a), other = normalOf(b);
    const double cosine = normal * other * (isSameWay ? -1 : 1);
    if (cosine < CosSharp * normal.Norm() * other.Norm()) return;
    groups.Join(start, atStart);
    groups.Join(end, atEnd);
  };
  table.ForEachBar([&](int, int, std::span<const PolyBarTriangles::Side> sides) {
    ForEachPair(mesh, sides, joinIfSmooth);
  });
  for (Triangle& triangle : mesh.triangles)
    for (int& vertex : triangle.vertices) vertex = groups.Find(vertex);
}

void JoinSamePositions(QORPolyDecoMeshBars& mesh) { mesh.points = FindFirstOfSame(mesh, GetMiddle(mesh)); }

void JoinWithin(QORPolyDecoMeshBars& mesh, double tolerance) {
  PolyPointGrid points(GetMiddle(mesh), 2 * tolerance);
  const QORMathVector reach(tolerance, tolerance, tolerance);
  for (int vertex = 0; vertex < mesh.NbVertices(); ++vertex) {
    const QORMathPoint& position = mesh.positions[vertex];
    double nearest = tolerance * tolerance;
    int found = vertex;
    points.ForEachNear(position - reach, position + reach, [&](int point) {
      const double square = position.SquareDistanceTo(mesh.positions[point]);
      if (square > nearest || (square == nearest && found != vertex && found < point)) return;
      nearest = square;
      found = point;
    });
    mesh.points[vertex] = found;
    if (found == vertex) points.Add(vertex, position);
  }
}

int RemoveCollapsedTriangles(QORPolyDecoMeshBars& mesh) {
  return static_cast<int>(std::erase_if(mesh.triangles, [&](const Triangle& triangle) {
    const auto [a, b, c] = mesh.PointsOf(triangle);
    return a == b || b == c || c == a;
  }));
}

int MergeIdenticalTriangles(QORPolyDecoMeshBars& mesh) {
  // Filed by their lowest point; the two others follow in the triangle's turn.
  const int nbTriangles = static_cast<int>(mesh.triangles.size());
  const auto cornersOf = [&](int t) {
    std::array<int, 3> corners = mesh.PointsOf(mesh.triangles[t]);
    std::rotate(corners.begin(), std::min_element(corners.begin(), corners.end()), corners.end());
    return corners;
  };
  std::vector<int> start(mesh.NbVertices() + 2);
  for (int t = 0; t < nbTriangles; ++t) ++start[cornersOf(t)[0] + 2];
  std::partial_sum(start.begin(), start.end(), start.begin());
  std::vector<std::array<int, 4>> filed(nbTriangles);
  for (int t = 0; t < nbTriangles; ++t) {
    const auto [lowest, second, third] = cornersOf(t);
    filed[start[lowest + 1]++] = {second, third, mesh.triangles[t].face, t};
  }
  int nbDoubles = 0;
  for (int point = 0; point < mesh.NbVertices(); ++point) {
    std::sort(filed.begin() + start[point], filed.begin() + start[point + 1]);
    for (int i = start[point] + 1; i < start[point + 1]; ++i)
      if (std::equal(filed[i].begin(), filed[i].begin() + 3, filed[i - 1].begin())) {
        mesh.triangles[filed[i][3]].vertices[0] = -1;
        ++nbDoubles;
      }
  }
  if (nbDoubles)
    std::erase_if(mesh.triangles, [](const Triangle& triangle) { return triangle.vertices[0] < 0; });
  return nbDoubles;
}

void RemoveRedundantBars(QORPolyDecoMeshBars& mesh) {
  Poly::Set<std::pair<int, int>> known;
  std::erase_if(mesh.bars, [&](const auto& bar) {
    return known.Insert(std::minmax({mesh.points[bar.first], mesh.points[bar.second]})) == S_FALSE;
  });
}

std::vector<int> FlagConnectedFaces(QORPolyDecoMeshBars& mesh) {
  // Bars may run along vertices of their own, so they are compared by points.
  Poly::Set<std::pair<int, int>> cuts;
  std::vector<bool> isOnBar(mesh.NbVertices());
  for (const auto& bar : mesh.bars) {
    const int first = mesh.points[bar.first], second = mesh.points[bar.second];
    cuts.Insert(std::minmax({first, second}));
    isOnBar[first] = isOnBar[second] = true;
  }
  const auto isCut = [&](int a, int b) {
    a = mesh.points[a], b = mesh.points[b];
    return isOnBar[a] && isOnBar[b] && cuts.Contains(std::minmax({a, b}));
  };

  PolyUnion parts(static_cast<int>(mesh.triangles.size()));
  const PolyBarTriangles table(mesh.NbVertices(), mesh.triangles,
                               [](const Triangle& triangle) { return triangle.vertices; });
  std::vector<PolyBarTriangles::Side> sides;
  table.ForEachBar([&](int low, int high, std::span<const PolyBarTriangles::Side> all) {
    if (all.size() < 2 || isCut(low, high)) return;
    // Faces that lie on one another do not disturb each other.
    const auto faceOf = [&](const PolyBarTriangles::Side& side) {
      return mesh.triangles[side.triangle].face;
    };
    sides.assign(all.begin(), all.end());
    if (all.size() > 2)
      std::stable_sort(sides.begin(), sides.end(),
                       [&](const auto& a, const auto& b) { return faceOf(a) < faceOf(b); });
    for (std::size_t first = 0, next; first < sides.size(); first = next) {
      for (next = first + 1; next < sides.size() && faceOf(sides[next]) == faceOf(sides[first]);) ++next;
      const std::span<const PolyBarTriangles::Side> ofFace(&sides[first], next - first);
      ForEachPair(mesh, ofFace, [&](const auto& a, const auto& b) { parts.Join(a.triangle, b.triangle); });
    }
  });

  std::vector<int> previous{0}, faceOf(mesh.triangles.size());
  for (int t = 0; t < static_cast<int>(mesh.triangles.size()); ++t) {
    int& face = faceOf[parts.Find(t)];
    if (!face) {
      face = static_cast<int>(previous.size());
      previous.push_back(mesh.triangles[t].face);
    }
    mesh.triangles[t].face = face;
  }
  return previous;
}

}  // namespace QORPolyBodyBuilderCommun
