#include "QORPolyDecoMeshBarsZipper.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "PolyBarTriangles.h"
#include "PolyPointGrid.h"
#include "PolyUnion.h"
#include "QORPolyBodyBuilderCommun.h"

namespace {

/// A tolerance that brings each point together with hundreds of others is a mistake, and no memory holds
/// them.
constexpr std::size_t MostPairs = 1'000'000;

}  // namespace

HRESULT QORPolyDecoMeshBarsZipper::Close(int& nbLeftOut) {
  FindBorders();
  if (_borders.empty()) return S_OK;
  if (!JoinPoints()) return E_INVALIDARG;
  nbLeftOut += QORPolyBodyBuilderCommun::RemoveCollapsedTriangles(_mesh);
  FindBorders();
  PutPointsIntoBorders();
  nbLeftOut += QORPolyBodyBuilderCommun::RemoveCollapsedTriangles(_mesh);
  return S_OK;
}

void QORPolyDecoMeshBarsZipper::FindBorders() {
  _borders.clear();
  _faces.clear();
  const PolyBarTriangles table(_mesh.NbVertices(), _mesh.triangles,
                               [&](const auto& triangle) { return _mesh.PointsOf(triangle); });
  table.ForEachBar([&](int low, int high, std::span<const PolyBarTriangles::Side> sides) {
    if (sides.size() != 1) return;
    const auto& [end, triangle, corner, isForward] = sides[0];
    _borders.push_back({isForward ? low : high, isForward ? high : low, triangle, corner});
    _faces.emplace_back(low, _mesh.triangles[triangle].face);
    _faces.emplace_back(high, _mesh.triangles[triangle].face);
  });
  std::sort(_faces.begin(), _faces.end());
  _faces.erase(std::unique(_faces.begin(), _faces.end()), _faces.end());
}

bool QORPolyDecoMeshBarsZipper::IsOfFace(int point, int face) const {
  return std::binary_search(_faces.begin(), _faces.end(), std::pair(point, face));
}

bool QORPolyDecoMeshBarsZipper::JoinPoints() {
  const auto& positions = _mesh.positions;
  PolyPointGrid grid(positions[_borders[0].from], 2 * _tolerance);
  const QORMathVector reach(_tolerance, _tolerance, _tolerance);
  std::vector<std::tuple<double, int, int>> pairs;
  int last = -1;
  for (const auto& [point, face] : _faces) {
    if (point == last) continue;
    last = point;
    grid.ForEachNear(positions[point] - reach, positions[point] + reach, [&, at = point](int other) {
      const double square = positions[at].SquareDistanceTo(positions[other]);
      if (square <= _tolerance * _tolerance) pairs.emplace_back(square, other, at);
    });
    grid.Add(point, positions[point]);
    if (pairs.size() > MostPairs + 100 * _faces.size()) return false;
  }
  std::sort(pairs.begin(), pairs.end());

  // No face may come to one point twice: it would lose a side.
  PolyUnion groups(_mesh.NbVertices());
  std::map<int, std::vector<int>> facesOf;
  for (const auto& [point, face] : _faces) facesOf[point].push_back(face);
  for (const auto& [square, a, b] : pairs) {
    const int one = groups.Find(a), other = groups.Find(b);
    if (one == other) continue;
    const std::vector<int>&ofOne = facesOf[one], &ofOther = facesOf[other];
    std::vector<int> both;
    std::set_union(ofOne.begin(), ofOne.end(), ofOther.begin(), ofOther.end(), std::back_inserter(both));
    if (both.size() < ofOne.size() + ofOther.size()) continue;
    groups.Join(one, other);
    facesOf[groups.Find(one)] = std::move(both);
  }
  for (int& point : _mesh.points) point = groups.Find(point);
  return true;
}

void QORPolyDecoMeshBarsZipper::PutPointsIntoBorders() {
  if (_borders.empty()) return;
  const auto& positions = _mesh.positions;
  double length = 0;
  for (const Border& border : _borders) length += positions[border.from].DistanceTo(positions[border.to]);
  const double width = std::max(2 * _tolerance, length / static_cast<double>(_borders.size()));
  PolyPointGrid grid(positions[_borders[0].from], width);
  int last = -1;
  for (const auto& [point, face] : _faces)
    if (point != last) grid.Add(last = point, positions[point]);

  // The closest border of each face for each point.
  std::map<std::pair<int, int>, std::pair<double, Split>> closest;
  const QORMathVector reach(_tolerance, _tolerance, _tolerance);
  for (int i = 0; i < static_cast<int>(_borders.size()); ++i) {
    const Border& border = _borders[i];
    const QORMathPoint &from = positions[border.from], &to = positions[border.to];
    const QORMathVector along = to - from;
    const int face = _mesh.triangles[border.triangle].face;
    const int nbPieces = 1 + static_cast<int>(along.Norm() / width);
    for (int piece = 0; piece < nbPieces; ++piece) {
      const QORMathPoint start = from + along * (static_cast<double>(piece) / nbPieces),
                         end = from + along * (static_cast<double>(piece + 1) / nbPieces);
      const QORMathPoint low(std::min(start.x, end.x), std::min(start.y, end.y), std::min(start.z, end.z)),
          high(std::max(start.x, end.x), std::max(start.y, end.y), std::max(start.z, end.z));
      grid.ForEachNear(low - reach, high + reach, [&](int point) {
        if (IsOfFace(point, face)) return;
        const double parameter = (positions[point] - from) * along / along.SquareNorm();
        const double distance = positions[point].DistanceTo(from + along * parameter);
        if (!(parameter > 0 && parameter < 1 && distance < _tolerance)) return;
        const auto found = closest.try_emplace({point, face}, distance, Split{i, parameter, point}).first;
        if (distance < found->second.first) found->second = {distance, {i, parameter, point}};
      });
    }
  }

  std::vector<Split> splits;
  for (const auto& entry : closest) splits.push_back(entry.second.second);
  const auto keyOf = [&](const Split& split) {
    return std::tuple(_borders[split.border].triangle, split.border, split.parameter, split.point);
  };
  std::sort(splits.begin(), splits.end(),
            [&](const Split& a, const Split& b) { return keyOf(a) < keyOf(b); });
  for (std::size_t first = 0, next; first < splits.size(); first = next) {
    const int triangle = _borders[splits[first].border].triangle;
    for (next = first + 1; next < splits.size() && _borders[splits[next].border].triangle == triangle;)
      ++next;
    SplitTriangle({&splits[first], next - first});
  }
  if (!_mesh.bars.empty()) SplitBars(splits);
}

void QORPolyDecoMeshBarsZipper::SplitTriangle(std::span<const Split> splits) {
  const int triangle = _borders[splits[0].border].triangle;
  const std::array<int, 3> corners = _mesh.triangles[triangle].vertices;
  std::vector<int> pieces{triangle};
  int piece = 0, border = -1, from = 0;  // what is left of the side runs from there to its end, on that piece
  for (const Split& split : splits) {
    const int corner = _borders[split.border].corner, start = corners[corner],
              end = corners[(corner + 1) % 3];
    if (split.border != border) {
      border = split.border;
      from = start;
      piece = *std::find_if(pieces.begin(), pieces.end(), [&](int t) {
        const auto& held = _mesh.triangles[t].vertices;
        return std::count(held.begin(), held.end(), start) && std::count(held.begin(), held.end(), end);
      });
    }
    const int vertex = _mesh.AddVertexBetween(start, end, split.parameter);
    _mesh.points[vertex] = split.point;
    QORPolyDecoMeshBars::Triangle rest = _mesh.triangles[piece];
    std::replace(rest.vertices.begin(), rest.vertices.end(), from, vertex);
    auto& held = _mesh.triangles[piece].vertices;
    std::replace(held.begin(), held.end(), end, vertex);
    piece = static_cast<int>(_mesh.triangles.size());
    _mesh.triangles.push_back(rest);
    pieces.push_back(piece);
    from = vertex;
  }
}

void QORPolyDecoMeshBarsZipper::SplitBars(std::vector<Split>& splits) {
  std::map<std::pair<int, int>, std::vector<int>> between;  // from the lower point to the higher one
  for (const Split& split : splits) {
    const Border& border = _borders[split.border];
    auto& points = between[std::minmax(border.from, border.to)];
    points.insert(border.from < border.to ? points.end() : points.begin(), split.point);
  }
  const std::vector<QORPolyDecoMeshBars::Bar> bars = std::exchange(_mesh.bars, {});
  for (const auto& bar : bars) {
    const int first = _mesh.points[bar.first], second = _mesh.points[bar.second];
    const auto found = between.find(std::minmax(first, second));
    int last = first;
    if (found != between.end()) {
      std::vector<int> points = found->second;
      if (first > second) std::reverse(points.begin(), points.end());
      for (const int point : points) _mesh.bars.push_back({std::exchange(last, point), point, bar.support});
    }
    _mesh.bars.push_back({last, second, bar.support});
  }
}
