// The prisms over two neighbouring triangles share a wall at their bar, unless an end of the bar is split:
// then the triangles may have different offset vertices there, and the prisms part. This file closes them.
// Each gets a wall of its own, a *ribbon*, and where the bar is convex, a block fills the wedge between them.
// It is the hull of the two ends and all their offset vertices, and is rounded by `RoundBlock`
// (`FPOffsetSAGSubdivider.cpp`).
//
// What two blocks would have in opposite orientations is never made: walls are only counted at first, in
// `_ribbonEdges`, so that those of a block and of a prism cancel. The triangles at the two ends of a block,
// its *caps*, are left to the blocks around the split vertices, which share the same arcs. If the arcs at
// both ends are twisted against each other, no convex surface lies between them, and the block keeps its
// caps.

#include <algorithm>

#include "FPOffsetBlockSupplier.h"
#include "PolyExceptionHR.h"

namespace Poly::FPOffset {

namespace {

bool Contains(const std::vector<int>& side, int vertex) {
  return std::binary_search(side.begin(), side.end(), vertex);
}

}  // namespace

void BlockSupplier::BarBlockBuilder::Build() {
  for (const Bar& bar : _supplier._ribbonBars) BuildRibbonBar(bar);
  std::vector<Bar>& twisted = _supplier._twistedBars;
  std::sort(twisted.begin(), twisted.end());
  twisted.erase(std::unique(twisted.begin(), twisted.end()), twisted.end());
  for (const Bar& bar : twisted) AddTwistedRibbon(bar);
}

void BlockSupplier::BarBlockBuilder::CollectRibbonEdges(Bar bar) {
  _ends = {bar.first, bar.second};
  _sides = {}, _ribbonEdges = {}, _block = {}, _hasRidge = false;
  ThrowIfFailed(_supplier._operand.mesh->GetTriangleNeighborsOfBar(bar.first, bar.second, _triangles));
  for (const int triangle : _triangles) {
    int offset[2];
    for (int end = 0; end < 2; ++end) {
      offset[end] = _supplier._directions.GetOrAddOffsetVertex(_ends[end], triangle, _mesh);
      std::vector<int>& side = _sides[end];
      if (!Contains(side, offset[end]))
        side.insert(std::lower_bound(side.begin(), side.end(), offset[end]), offset[end]);
    }
    if (_supplier._isPrism[triangle])
      _ribbonEdges[{offset[0], offset[1]}] +=
          _supplier._side * _supplier.GetOrientation(triangle, _ends[0], _ends[1]);
  }
}

void BlockSupplier::BarBlockBuilder::WriteWithRibbons() {
  for (const auto& [top, count] : _ribbonEdges)
    _supplier.AddRibbonQuad(_ends[0], _ends[1], top.first, top.second, count, _block);
  if (!_block.IsEmpty())
    _supplier.WriteBlock(_block, _mesh.triangleFiliation.GetBarSupport(_ends[0], _ends[1]));
}

void BlockSupplier::BarBlockBuilder::AddTwistedRibbon(Bar bar) {
  CollectRibbonEdges(bar);
  WriteWithRibbons();
}

void BlockSupplier::BarBlockBuilder::BuildRibbonBar(Bar bar) {
  CollectRibbonEdges(bar);
  if (_sides[0].size() == 1 && _sides[1].size() == 1) return _supplier._twistedBars.push_back(bar);
  AddRidge();
  if (_hasRidge || NeedsBlock()) {
    std::vector<int> vertices{_ends[0], _ends[1]};
    for (const std::vector<int>& side : _sides) vertices.insert(vertices.end(), side.begin(), side.end());
    _block = _supplier.MakeHull(vertices);
    if (!RoundBetweenArcs()) RoundClosed();
  }
  WriteWithRibbons();
}

void BlockSupplier::BarBlockBuilder::AddRidge() {
  const QORMathVector ahead = GetAheadOfBlade();
  if (ahead == QORMathVector()) return;
  for (const int end : {0, 1}) {
    std::vector<int>& side = _sides[end];
    if (side.size() != 2) continue;
    const QORMathPoint& center = _mesh.points[_ends[end]];
    const QORMathVector middle =
        (_mesh.points[side[0]] - center).Normalized() + (_mesh.points[side[1]] - center).Normalized();
    // What an arc leaves uncovered straight ahead grows with its lean. An arc that leans outwards covers all.
    const bool isNearlyAhead =
        _supplier._offset * (middle * ahead) > (_supplier._offset - 0.5 * _supplier._sag) * middle.Norm();
    const bool leansOutwards = middle * ahead > 0 && middle * (center - _mesh.points[_ends[1 - end]]) > 0;
    if (isNearlyAhead || leansOutwards) continue;
    side.push_back(_supplier._directions.GetOrAddOffsetVertex(_ends[end], _supplier._side * ahead, _mesh));
    _hasRidge = true;
  }
}

QORMathVector BlockSupplier::BarBlockBuilder::GetAheadOfBlade() const {
  if (_triangles.Size() != 2) return {};
  const int orientation = _supplier.GetOrientation(_triangles[1], _ends[0], _ends[1]);
  if (orientation == _supplier.GetOrientation(_triangles[2], _ends[0], _ends[1])) return {};
  const QORMathPoint& origin = _mesh.points[_ends[0]];
  const QORMathVector along = (_mesh.points[_ends[1]] - origin).Normalized();
  QORMathVector inwards[2];
  for (int i = 0; i < 2; ++i)
    for (const int corner : _supplier._operand.GetCorners(_triangles[i + 1]))
      if (corner != _ends[0] && corner != _ends[1]) {
        const QORMathVector toCorner = _mesh.points[corner] - origin;
        inwards[i] = (toCorner - (toCorner * along) * along).Normalized();
      }
  // Where a triangle without thickness folds back, rounding may make a slit of the blade. So a slit that
  // opens by less than the sag counts as one. What the ridge adds to a true slit lies in the solid.
  const double opening =
      _supplier._offset * _supplier._side * orientation * ((along ^ inwards[0]) * inwards[1]);
  const bool isConvex = opening <= _supplier._sag;
  if (!isConvex || inwards[0] * inwards[1] <= 0) return {};
  return -(inwards[0] + inwards[1]).Normalized();
}

// At the edge of a blade the arcs span about half a turn, and may pass the bar on opposite sides although
// their planes are parallel. No convex surface lies between them then.
bool BlockSupplier::BarBlockBuilder::RoundBetweenArcs() {
  const Block closed = _block;
  const auto walls = _ribbonEdges;
  if (!CaptureEndArcs()) return false;
  MoveBaseQuads();
  const QORPolyCell* const source = _mesh.triangleFiliation.GetBarSupport(_ends[0], _ends[1]);
  if (!_block.IsEmpty() && !_supplier.RoundBlock(_block, _ends[0], _ends[1], source)) {
    _block = closed;
    _ribbonEdges = walls;
    return false;
  }
  for (const auto& [arc, count] : _caps) arc->count += count;
  return true;
}

void BlockSupplier::BarBlockBuilder::RoundClosed() {
  if (_block.IsEmpty()) return;
  _supplier.RoundBlock(_block, _ends[0], _ends[1], _mesh.triangleFiliation.GetBarSupport(_ends[0], _ends[1]));
  MoveBaseQuads();
}

bool BlockSupplier::BarBlockBuilder::NeedsBlock() const {
  if (_triangles.Size() != 2) return true;
  int along = _triangles[1], against = _triangles[2];
  const int orientation = _supplier.GetOrientation(along, _ends[0], _ends[1]);
  if (orientation == _supplier.GetOrientation(against, _ends[0], _ends[1])) return true;
  if (orientation != _supplier._side) std::swap(along, against);
  const FPOffsetDirections& directions = _supplier._directions;
  return std::any_of(_ends.begin(), _ends.end(), [&](int end) {
    return _supplier._exact.Orientation3D(_mesh.points[_ends[1]], _mesh.points[_ends[0]],
                                          directions.GetOffsetPoint(end, against),
                                          directions.GetOffsetPoint(end, along)) >= 0;
  });
}

bool BlockSupplier::BarBlockBuilder::CaptureEndArcs() {
  if (!_hasRidge && (_sides[0].size() > 2 || _sides[1].size() > 2)) return false;
  std::vector<std::pair<Corners, NodeArc*>> caps;
  for (const int end : {0, 1}) {
    const std::size_t nbBefore = caps.size();
    for (const int p : _sides[end])
      for (const int q : _sides[end])
        if (const Corners cap{_ends[end], p, q}; p < q && _block.Count(cap) != 0)
          caps.emplace_back(cap, &_supplier.GetOrAddArc(_ends[end], {p, q}));
    // The hull around a short bar may lie across an end that is bent.
    if (_sides[end].size() > 1 && caps.size() == nbBefore) return false;
  }
  if (caps.size() > 1 && std::ranges::any_of(caps, [](const auto& cap) { return cap.second->isDegenerate; }))
    return false;
  _caps.clear();
  for (const auto& [cap, arc] : caps) {
    const int count = _block.Count(cap);
    _caps.emplace_back(arc, count);
    _block.Add(cap, -count);
  }
  return true;
}

void BlockSupplier::BarBlockBuilder::MoveBaseQuads() {
  const auto [a, b] = _ends;
  for (const int x : _sides[0])
    for (const int y : _sides[1])
      for (const int sign : {1, -1})
        for (const auto& halves : {std::array{Corners{y, x, b}, Corners{a, b, x}},
                                   std::array{Corners{y, x, a}, Corners{a, b, y}}}) {
          if (_block.Count(halves[0]) != sign || _block.Count(halves[1]) != sign) continue;
          for (const Corners& half : halves) _block.Add(half, -sign);
          _ribbonEdges[{x, y}] += sign;
        }
}

}  // namespace Poly::FPOffset
