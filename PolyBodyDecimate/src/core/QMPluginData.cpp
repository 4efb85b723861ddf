// The normals, texture coordinates and other values of the node that a collapse leaves. The graph itself then
// gives the corners of the removed node the surface vertices of the kept one.

#include <algorithm>

#include "PolySmallVector.h"
#include "QORPolyBodyDecimatorQMPlugin.h"

using namespace Poly::Decimate;
using Plugin = QORPolyBodyDecimatorQMPlugin;

namespace {

constexpr int Stride = QORPolyQMSolver::MaxLayerSize;

}  // namespace

/// Finds the values at a solved placement, with the position quadrics still in the solver.
HRESULT Plugin::SolveLayerData(const Collapse& collapse) {
  const int nbLayers = _graph->GetNbDataLayers();
  if (nbLayers == 0) return S_OK;
  Frame& frame = _frames[collapse.frame];
  for (int l = 0; l < nbLayers; ++l) {
    QuadricLayer& quadrics = frame.dataQuadrics[l];
    _solver->SetCoefficientsData(quadrics.GetDataBlock(collapse.kept),
                                 quadrics.GetDataBlock(collapse.removed), l);
    _solver->SetCoefficientsDataPos(quadrics.GetCrossBlock(collapse.kept),
                                    quadrics.GetCrossBlock(collapse.removed), l);
  }
  Point point;
  if (FAILED(_solver->Solve(point.data(), frame.solvedData.data()))) return E_FAIL;

  int constraint = 3;
  for (int l = 0; l < nbLayers; ++l) {
    double* const values = &frame.solvedData[Stride * l];
    const bool isConstraint = _graph->GetSurfaceLayers().GetLayer(l).isConstraint;
    if (isConstraint && constraint < _dimension) values[0] = point[constraint++];
    if (!(_layerWeights[l] > 0)) values[0] = QORdoubleMax;
    if (values[0] == QORdoubleMax) continue;
    for (int i = 0; i < Stride; ++i) values[i] /= _layerWeights[l];
  }
  return InterpolateLayerData(collapse, GetPosition(collapse, frame.placement));
}

/// Fills the layers that the solver has not placed from the two nodes, the nearer one counting more. A
/// texture would shift by that, so the node has to stay on the bar: E_FAIL.
HRESULT Plugin::InterpolateLayerData(const Collapse& collapse, const QORMathPoint& position) {
  const double toKept = (position - _graph->GetPosition(collapse.kept, collapse.frame)).Norm();
  const double toRemoved = (position - _graph->GetPosition(collapse.removed, collapse.frame)).Norm();
  const double t = toKept + toRemoved > 0 ? toKept / (toKept + toRemoved) : 0.5;
  for (int l = 0; l < _graph->GetNbDataLayers(); ++l) {
    double* const values = &_frames[collapse.frame].solvedData[Stride * l];
    const DataVector& layer = _graph->GetSurfaceLayers().GetLayer(l);
    const QORMathVector* const a =
        layer.Get(collapse.frame, _graph->GetSurfaceVertex(collapse.kept, collapse.bar));
    const QORMathVector* const b =
        layer.Get(collapse.frame, _graph->GetSurfaceVertex(collapse.removed, collapse.bar));
    if (values[0] != QORdoubleMax || (!a && !b)) continue;
    if (!a || !b || layer.type == DataVector::TextureCoordinates) return E_FAIL;
    QORMathVector value = *a * (1 - t) + *b * t;
    if (layer.type == DataVector::Normals) value.Normalize();
    if (layer.type == DataVector::Normals && value == QORMathVector()) return E_FAIL;
    std::copy_n(value.data(), Stride, values);
  }
  return S_OK;
}

/// On each side of the bars that go, the kept node takes the values of the removed one, or the mean of both.
void Plugin::CopyMergedData(int frame, bool average) {
  const int kept = _selected.kept, removed = _selected.removed;
  Poly::SmallVector<int, 4> done;
  const auto copy = [&](int to, int from) {
    if (!done.AppendIfNew(to)) return;
    for (int l = 0; l < _graph->GetNbDataLayers(); ++l) {
      DataVector& layer = _graph->GetSurfaceLayers().GetLayer(l);
      const QORMathVector *const own = layer.Get(frame, to), *const other = layer.Get(frame, from);
      if (other) layer.Set(frame, to, average && own ? (*own + *other) / 2 : *other);
    }
  };
  for (const int bar : BarsAt(*_graph, kept)) {
    if (_graph->GetMate(bar, kept) != removed) continue;
    copy(_graph->GetSurfaceVertex(kept, bar), _graph->GetSurfaceVertexCW(removed, bar));
    copy(_graph->GetSurfaceVertexCW(kept, bar), _graph->GetSurfaceVertex(removed, bar));
  }
}

/// A solved placement lies inside a face, away from cuts, where the node has one surface vertex on each side.
/// On an edge that was let go, each face keeps data of its own, and so does each of several sheets.
bool Plugin::TakesSolvedData(const Collapse& collapse) const {
  const int bar = collapse.bar, kept = collapse.kept;
  const auto hasSeveralFans = [&](int node) {
    return _graph->GetNextFan(node, _graph->GetFirstFan(node)) != 0;
  };
  return _graph->GetSurfaceVertex(kept, bar) == _graph->GetSurfaceVertexCW(kept, bar) &&
         _graph->GetNodeType(kept) == Graph::Face && !hasSeveralFans(kept) &&
         !hasSeveralFans(collapse.removed);
}

void Plugin::WriteSolvedData(int frame) {
  if (!TakesSolvedData(_selected)) return CopyMergedData(frame, true);
  for (int l = 0; l < _graph->GetNbDataLayers(); ++l) {
    const double* const values = &_frames[frame].solvedData[Stride * l];
    if (values[0] != QORdoubleMax)
      _graph->GetSurfaceLayers().GetLayer(l).Set(
          frame, _graph->GetSurfaceVertex(_selected.kept, _selected.bar), {values[0], values[1], values[2]});
  }
}

// ---- seams of textures ----

/// Returns true if the values on both sides of the bar differ at one of its ends, or only one side has any.
bool Plugin::IsSeam(int bar, const DataVector& layer) const {
  if (_graph->IsBoundaryBar(bar)) return false;
  for (const int node : {_graph->Node0(bar), _graph->Node1(bar)}) {
    const int left = _graph->GetSurfaceVertex(node, bar), right = _graph->GetSurfaceVertexCW(node, bar);
    for (int frame = 0; left != right && frame < _graph->GetNbFrames(); ++frame) {
      const QORMathVector *const a = layer.Get(frame, left), *const b = layer.Get(frame, right);
      if (a && b ? *a != *b : a != b) return true;
    }
  }
  return false;
}

/// A chart can reach across edges, and then has several surface vertices at a node, which have to follow
/// together. Finds those that both nodes have in the charts beside the selected bar.
Plugin::ChartVertices Plugin::FindChartVertices() const {
  ChartVertices found;
  const DataVector* const textures = _graph->GetSurfaceLayers().FindLayer(DataVector::TextureCoordinates);
  if (!textures) return found;
  const auto walk = [&](int node, int start, bool toLeft, int source) {
    int bar = start;
    do {
      const int next = _graph->NextBarInFan(node, bar), corner = toLeft ? bar : next;
      if (corner) found.AppendIfNew({_graph->GetSurfaceVertex(node, corner), source});
      bar = toLeft ? _graph->PreviousBarInFan(node, bar) : next;
    } while (bar && bar != start && !IsSeam(bar, *textures));
  };
  const int kept = _selected.kept, removed = _selected.removed;
  for (const int bar : BarsAt(*_graph, kept)) {
    if (_graph->GetMate(bar, kept) != removed) continue;
    for (const bool toLeft : {true, false}) {
      const int source = toLeft ? _graph->GetSurfaceVertex(kept, bar) : _graph->GetSurfaceVertexCW(kept, bar);
      if (!source) continue;
      walk(kept, bar, toLeft, source);
      walk(removed, bar, !toLeft, source);
    }
  }
  return found;
}

void Plugin::SpreadTextures(int frame, const ChartVertices& vertices) {
  for (const auto& [vertex, source] : vertices) {
    DataVector& textures = *_graph->GetSurfaceLayers().FindLayer(DataVector::TextureCoordinates);
    if (const QORMathVector* const value = textures.Get(frame, source)) textures.Set(frame, vertex, *value);
  }
}

void Plugin::AddMergedQuadrics(int kept, int removed) {
  for (Frame& frame : _frames) {
    frame.positionQuadrics.Add(kept, frame.positionQuadrics, removed);
    if (_graph->GetNodeType(kept) == Graph::Face)
      for (QuadricLayer& layer : frame.dataQuadrics) layer.Add(kept, layer, removed);
  }
}
