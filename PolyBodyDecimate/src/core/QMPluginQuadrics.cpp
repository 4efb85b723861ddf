// The quadrics that the nodes have before the first collapse.

#include <algorithm>
#include <limits>

#include "PolyTriangleQuadric.h"
#include "QORMath3x3SymMatrix.h"
#include "QORPolyBodyDecimatorQMPlugin.h"
#include "QORTolerance.h"

using namespace Poly::Decimate;
using Plugin = QORPolyBodyDecimatorQMPlugin;

namespace {

/// Texture coordinates are found by the planes of the triangles in a space of positions and coordinates. They
/// are made so short there that a triangle on which they change quickly counts like any other: then a texture
/// that is an affine map of the positions stays exactly that. Any small share will do that is well above
/// rounding.
constexpr double TextureShare = 0x1p-20;

}  // namespace

HRESULT Plugin::PrepareLayers() {
  const QORMathBox box = _graph->GetBoundingBox();
  _origin = box.IsEmpty() ? QORMathVector() : box.GetBoxCenter() - QORMathPoint();

  Frame frame{QuadricLayer(QuadricLayer::Position, _dimension, 0, 0), {}};
  frame.solvedData.resize(QORPolyQMSolver::MaxLayerSize * _graph->GetNbDataLayers());
  _layerWeights.assign(_graph->GetNbDataLayers(), 1.0);
  std::size_t nbConstraints = 0;
  for (int l = 0; l < _graph->GetNbDataLayers(); ++l) {
    const DataVector& layer = _graph->GetSurfaceLayers().GetLayer(l);
    if (layer.isConstraint) {
      frame.dataQuadrics.emplace_back(QuadricLayer::Empty, 0, 0, 0);
      if (nbConstraints < settings.constraintWeights.size())
        _layerWeights[l] = settings.constraintWeights[nbConstraints];
      ++nbConstraints;
      continue;
    }
    frame.dataQuadrics.emplace_back(QuadricLayer::Data, _dimension, layer.GetDimension(), 0);
    _solver->SetLayerSize(layer.GetDimension(), l);
    if (layer.type == DataVector::Doubles) continue;
    // Normals and texture coordinates have no unit, so they are measured by the size of the body.
    _layerWeights[l] = ComputePrincipalExtents().Norm() / 2;
    if (layer.type == DataVector::TextureCoordinates)
      _layerWeights[l] *= TextureShare;
    else if (!(_layerWeights[l] > QORGetDefaultTolerance().GetLengthEpsilon()))
      return E_FAIL;
  }
  _frames.assign(_graph->GetNbFrames(), frame);
  return S_OK;
}

/// The widths of the nodes of frame 0 along their principal axes.
QORMathVector Plugin::ComputePrincipalExtents() const {
  QORMathPoint mean;
  for (const int node : Nodes(*_graph))
    mean = mean + _graph->GetPosition(node) * (1.0 / _graph->GetNbNodes());
  QORMath3x3SymMatrix covariance;
  for (const int node : Nodes(*_graph)) {
    const QORMathVector offset = _graph->GetPosition(node) - mean;
    for (int i = 1; i <= 3; ++i)
      for (int j = i; j <= 3; ++j)
        covariance.SetCoef(i, j, covariance.GetCoef(i, j) + offset[i - 1] * offset[j - 1]);
  }
  double values[3];
  bool isValid[3];
  QORMathVector axes[3];
  if (covariance.EigenVectors(values, isValid, axes) < 3) return {};
  QORMathBox box;
  for (const int node : Nodes(*_graph)) {
    const QORMathVector offset = _graph->GetPosition(node) - mean;
    box.AddInside(offset * axes[0], offset * axes[1], offset * axes[2]);
  }
  return box.GetDiagonal();
}

/// Where constraint values are missing the point is infinitely far, so that no bar at it is ever queued.
Plugin::Point Plugin::GetPoint(int node, int vertex, int frame) const {
  const QORMathPoint position = _graph->GetPosition(node, frame) - _origin;
  Point point{position.x, position.y, position.z};
  int filled = 3;
  for (int l = 0; filled < _dimension && l < _graph->GetNbDataLayers(); ++l) {
    const DataVector& layer = _graph->GetSurfaceLayers().GetLayer(l);
    if (const QORMathVector* const value = layer.isConstraint ? layer.Get(frame, vertex) : nullptr)
      point[filled++] = _layerWeights[l] * value->x;
  }
  if (filled < _dimension) std::fill(point.begin() + 3, point.end(), std::numeric_limits<double>::infinity());
  return point;
}

/// With the constraint values of the node's first corner. A node of wires alone has none, and needs none.
Plugin::Point Plugin::GetPoint(int node, int frame) const {
  if (_dimension > 3)
    for (const int bar : BarsAt(*_graph, node))
      if (_graph->GetAdjacentFace(node, bar))
        return GetPoint(node, _graph->GetSurfaceVertex(node, bar), frame);
  const QORMathPoint position = _graph->GetPosition(node, frame) - _origin;
  return {position.x, position.y, position.z};
}

void Plugin::ComputeNodeQuadrics() {
  const auto forEachLayer = [](Frame& frame, const auto& act) {
    act(frame.positionQuadrics);
    for (QuadricLayer& layer : frame.dataQuadrics) act(layer);
  };
  Frame scratch = _frames[0];
  forEachLayer(scratch, [](QuadricLayer& layer) { layer.Resize(1); });
  for (int frame = 0; frame < _graph->GetNbFrames(); ++frame) {
    forEachLayer(_frames[frame], [&](QuadricLayer& layer) { layer.Resize(_graph->GetMaxNodeIndex()); });
    _graph->ForEachTriangle(
        [&](const Graph::Triangle& triangle) { AccumulateNodeQuadric(triangle, frame, scratch); });
    for (const int bar : Bars(*_graph)) HoldLine(bar, frame);
    ForgetMixedData(frame);
    forEachLayer(_frames[frame], [](QuadricLayer& layer) { layer.Dump(); });
  }
}

/// Where the sides of a bar have data of their own, the terms of both have been added up, and nothing can be
/// solved from them, not even when one of the sides has vanished. So they become NaN, which stays in every
/// later sum.
void Plugin::ForgetMixedData(int frame) {
  for (int l = 0; l < _graph->GetNbDataLayers(); ++l) {
    const DataVector& layer = _graph->GetSurfaceLayers().GetLayer(l);
    if (layer.isConstraint) continue;
    for (const int bar : Bars(*_graph))
      if (IsSeam(bar, layer))
        for (const int node : {_graph->Node0(bar), _graph->Node1(bar)})
          *_frames[frame].dataQuadrics[l].GetDataBlock(node) = std::numeric_limits<double>::quiet_NaN();
  }
}

/// Holds both nodes of the bar to its line where the planes beside it would let them leave it, although the
/// surface or its texture would shift: at knife edges, where the surface turns back by more than a right
/// angle, at free borders, where it turns back into itself, and where a texture has a seam or bends.
void Plugin::HoldLine(int bar, int frame) {
  const int nodes[2] = {_graph->Node0(bar), _graph->Node1(bar)};
  const auto findApex = [&](int node) { return _graph->GetMate(_graph->NextBarInFan(node, bar), node); };
  const int left = findApex(nodes[1]), right = findApex(nodes[0]);
  if (!left && !right) return;
  const QORMathPoint& start = _graph->GetPosition(nodes[0], frame);
  const QORMathVector along = _graph->GetPosition(nodes[1], frame) - start;
  if (along == QORMathVector()) return;
  const QORMathVector toLeft = _graph->GetPosition(left ? left : right, frame) - start;
  const QORMathVector toRight = _graph->GetPosition(right ? right : left, frame) - start;
  const QORMathVector leftNormal = along ^ toLeft, rightNormal = toRight ^ along;
  const double product = leftNormal * rightNormal;
  const double squareScale = leftNormal.SquareNorm() * rightNormal.SquareNorm();
  const double squareCosine = squareScale > 0 ? product * product / squareScale : 1;

  // What a step by 1 away from the bar, within one of the planes, has to cost. The other plane counts the
  // square of the sine, and the line the rest.
  const double cost = product < 0 ? 1 : GetTextureBend(bar, frame), weight = squareCosine - (1 - cost);
  if (!(cost > 0 && weight > 0)) return;
  const QORMathVector direction = along * (1 / along.Norm()), offset = start - _origin - QORMathPoint();
  const QORMathVector toLine = direction * (offset * direction) - offset;
  for (const int node : nodes) {
    double* const matrix = _frames[frame].positionQuadrics.GetPositionBlock(node);
    double* const vector = matrix + _dimension * (_dimension + 1) / 2;
    for (int i = 0, entry = 0; i < 3; ++i) {
      for (int j = 0; j <= i; ++j, ++entry)
        matrix[entry] += weight * ((i == j) - direction[i] * direction[j]);
      vector[i] += weight * toLine[i];
    }
    vector[_dimension] += weight * toLine.SquareNorm();
  }
}

/// Returns the square of the length by which the texture on one side of the bar shifts on the surface when a
/// node steps from the bar to the other side by 1, and takes the texture coordinates that it finds there: 1
/// at a seam, and 0 where the texture goes on across the bar as it comes, with both triangles laid out flat.
double Plugin::GetTextureBend(int bar, int frame) const {
  const DataVector* const textures = _graph->GetSurfaceLayers().FindLayer(DataVector::TextureCoordinates);
  if (!textures || settings.allowVertexMerge) return 0;
  if (IsSeam(bar, *textures)) return 1;
  QORMathVector bend;      // what a step away from the bar adds to the coordinates, summed over both sides
  double squareSlope = 0;  // the most that any step by 1 in these triangles adds to them
  for (const int node : {_graph->Node0(bar), _graph->Node1(bar)}) {
    Graph::Triangle triangle;
    if (!_graph->GetTriangle(node, bar, triangle)) return 0;
    QORMathPoint points[3];
    const QORMathVector* values[3];
    for (int i = 0; i < 3; ++i) {
      points[i] = _graph->GetPosition(triangle.nodes[i], frame);
      values[i] = textures->Get(frame, _graph->GetSurfaceVertex(triangle.nodes[i], triangle.bars[i]));
      if (!values[i]) return 0;
    }
    const QORMathVector along = points[1] - points[0], toApex = points[2] - points[0];
    const double squareLength = along.SquareNorm();
    const double foot = toApex * along / squareLength, height = (toApex - along * foot).Norm();
    const QORMathVector change = *values[1] - *values[0];
    const QORMathVector slope = (*values[2] - *values[0] - change * foot) * (1 / height);
    bend = bend + slope;
    squareSlope = std::max({squareSlope, slope.SquareNorm(), change.SquareNorm() / squareLength});
  }
  return squareSlope > 0 ? std::min(bend.SquareNorm() / squareSlope, 1.0) : 0;
}

/// Adds the quadrics of one triangle to its three nodes; those of the data only to face nodes.
void Plugin::AccumulateNodeQuadric(const Graph::Triangle& triangle, int frame, Frame& scratch) {
  QORMathPoint positions[3];
  std::uint64_t keys[3];
  for (int i = 0; i < 3; ++i) {
    positions[i] = _graph->GetPosition(triangle.nodes[i], frame);
    keys[i] = triangle.bars[i];
  }
  int order[3], vertices[3];
  if (!Poly::OrderTriangleVertices(positions, keys, order)) return;
  Poly::QuadricCorner corners[3] = {};
  for (int i = 0; i < 3; ++i) {
    const int node = triangle.nodes[order[i]];
    vertices[i] = _graph->GetSurfaceVertex(node, triangle.bars[order[i]]);
    std::copy_n(GetPoint(node, vertices[i], frame).begin(), _dimension, corners[i].begin());
  }

  scratch.positionQuadrics.Clear();
  Poly::ComputeTriangleQuadric(corners, _dimension, scratch.positionQuadrics.GetPositionBlock(1));
  for (const int node : triangle.nodes)
    _frames[frame].positionQuadrics.Add(node, scratch.positionQuadrics, 1);

  for (int l = 0; l < _graph->GetNbDataLayers(); ++l) {
    const DataVector& layer = _graph->GetSurfaceLayers().GetLayer(l);
    const auto hasValue = [&](int vertex) { return layer.Get(frame, vertex) != nullptr; };
    if (layer.isConstraint || !std::all_of(vertices, vertices + 3, hasValue)) continue;
    for (int i = 0; i < 3; ++i) {
      const QORMathVector weighted = *layer.Get(frame, vertices[i]) * _layerWeights[l];
      std::copy_n(weighted.data(), 3, corners[i].begin() + _dimension);
    }
    QuadricLayer& own = scratch.dataQuadrics[l];
    own.Clear();
    const QORPolyQMQuadricView view = own.GetView(1);
    Poly::ComputeTriangleQuadric(corners, _dimension, layer.GetDimension(), view.data, view.cross);
    for (const int node : triangle.nodes)
      if (_graph->GetNodeType(node) == Graph::Face) _frames[frame].dataQuadrics[l].Add(node, own, 1);
  }
}
