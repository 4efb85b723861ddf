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

/// On a bar with four triangles, two of which are the back sides of the other two: which belongs to which.
bool AreTwoSided(const QORPolyDecoMeshBars& mesh, std::span<const PolyBarTriangles::Side> sides,
                 int mates[4]) {
  if (sides.size() != 4) return false;
  const auto apexOf = [&](const PolyBarTriangles::Side& side) {
    return mesh.triangles[side.triangle].vertices[(side.corner + 2) % 3];
  };
  for (int i = 0; i < 4; ++i) {
    mates[i] = -1;
    for (int j = 0; j < 4; ++j)
      if (sides[i].isForward != sides[j].isForward && apexOf(sides[i]) != apexOf(sides[j]))
        mates[i] = mates[i] < 0 ? j : 4;
    if (mates[i] < 0 || mates[i] == 4) return false;
  }
  return true;
}

}  // namespace

namespace QORPolyBodyBuilderCommun {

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
  for (auto& bar : mesh.bars) bar.first = firsts[bar.first], bar.second = firsts[bar.second];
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
  // Bars may run along vertices of their own, so they are compared by position.
  Poly::Set<std::pair<int, int>> cuts;
  std::vector<int> places;
  std::vector<bool> isOnBar;
  if (!mesh.bars.empty()) {
    places = FindFirstOfSame(mesh, GetMiddle(mesh));
    isOnBar.resize(mesh.NbVertices());
    for (const auto& bar : mesh.bars) {
      cuts.Insert(std::minmax({places[bar.first], places[bar.second]}));
      isOnBar[places[bar.first]] = isOnBar[places[bar.second]] = true;
    }
  }
  const auto isCut = [&](int a, int b) {
    return !cuts.IsEmpty() && isOnBar[places[a]] && isOnBar[places[b]] &&
           cuts.Contains(std::minmax({places[a], places[b]}));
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
      int mates[4];
      if (ofFace.size() == 2)
        parts.Join(ofFace[0].triangle, ofFace[1].triangle);
      else if (AreTwoSided(mesh, ofFace, mates))
        for (int i = 0; i < 4; ++i) parts.Join(ofFace[i].triangle, ofFace[mates[i]].triangle);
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
